// The fusion of a concatenation with a slice of its result gives the same results as both operations.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using testing::HasSubstr, testing::Not;

TEST(ConcatAndSlicePattern, JoinsWhatFitsAndNothingElse) {
  const char *fused_kernel = "CONCAT_AND_SLICE";
  // The joined tensor has 8 columns, so a begin of -3 means column 5. The fused cases have an open
  // size in the first dimension at most and cut just the last one, in steps of 1. Another axis, a
  // stride of 2, a cut in the middle dimension or an open middle size keeps the operations apart.
  const struct { const char *sizes, *concat_axis, *slice; bool is_fused; } cases[] = {
      {"[2, 3, 4]", "axis: 2", "slice_by_index(x: j, begin: [0, 0, 1], end: [2, 3, 6])", true},
      {"[2, 3, 4]", "axis: 2", "slice_by_size(x: j, begin: [0, 0, 4], size: [2, 3, 2])", true},
      {"[?, 3, 4]", "axis: 2", "slice_by_index(x: j, begin: [0, 0, -3], end: [0, 3, 0], end_mask: [true, true, true])",
       true},
      {"[?, 3, 4]", "axis: 2", "slice_by_size(x: j, begin: [0, 0, 3], size: [-1, 3, 3])", true},
      {"[2, 3, 4]", "axis: 1", "slice_by_index(x: j, begin: [0, 1, 0], end: [2, 5, 4])", false},
      {"[2, 3, 4]", "axis: 2", "slice_by_index(x: j, begin: [0, 0, 1], end: [2, 3, 6], stride: [1, 1, 2])", false},
      {"[2, 3, 4]", "axis: 2", "slice_by_index(x: j, begin: [0, 1, 1], end: [2, 3, 6])", false},
      {"[2, ?, 4]", "axis: 2", "slice_by_size(x: j, begin: [0, 0, 3], size: [2, -1, 3])", false},
      {"[2, 3, 4]", "axis: 2", "square(x: j)", false}};
  for (const auto& [sizes, concat_axis, slice, is_fused] : cases) {
    const std::string type = std::string("fp32") + sizes;
    // Both the whole concatenation and the slice are returned through another operation, so the
    // fused kernel has to produce both.
    const std::string text = "function main(a: " + type + ", b: " + type +
                             ") opset tza18 { j = concat(values: (a, b), " + concat_axis + ") s = " + slice +
                             " y = abs(x: j) z = exp(x: s) return y, z }";
    model_settings unfused_settings;
    unfused_settings.predefined_optimizations = PredefinedOptimization::ZV_Conformer;
    text_model unfused(text, unfused_settings), fused(text);
    // Without this check the comparison below could set the fused kernel against itself.
    EXPECT_THAT(unfused.kernels(), Not(HasSubstr(fused_kernel))) << unfused.error;
    // The two matchers have different types, so one is converted explicitly to give the
    // conditional expression a common type.
    EXPECT_THAT(fused.kernels(),
                is_fused ? testing::Matcher<std::string>(HasSubstr(fused_kernel)) : Not(HasSubstr(fused_kernel)))
        << slice << fused.error;
    // `a` gets whole numbers and `b` gets halves, so no element of one can pass for an element of
    // the other.
    fp32_tensor a{{2, 3, 4}, std::vector<float>(24)}, b = a;
    std::iota(a.values.begin(), a.values.end(), -5.f);
    std::iota(b.values.begin(), b.values.end(), -7.5f);
    const text_model::arguments inputs{{"a", a}, {"b", b}}, expected = unfused.run(inputs);
    // Two failed runs would both be empty and compare equal.
    ASSERT_FALSE(expected.empty()) << slice << unfused.error;
    EXPECT_EQ(fused.run(inputs), expected) << slice << fused.error;
  }
}

}  // namespace
}  // namespace velt::test
