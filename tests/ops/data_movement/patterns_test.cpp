// Two joined tensors and a part of the result, computed at once: the same results as one after the other.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using testing::HasSubstr, testing::Not;

TEST(ConcatAndSlicePattern, JoinsWhatFitsAndNothingElse) {
  const char *both = "CONCAT_AND_SLICE";
  const struct { const char *sizes, *joined, *sliced; bool fits;
  } cases[] = {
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
  for (const auto& [sizes, joined, sliced, fits] : cases) {
    const std::string type = std::string("fp32") + sizes;
    const std::string text = "function main(a: " + type + ", b: " + type +
                             ") opset tza18 { j = concat(values: (a, b), " + joined + ") s = " + sliced +
                             " y = abs(x: j) z = exp(x: s) return y, z }";
    model_settings without;
    without.predefined_optimizations = PredefinedOptimization::ZV_Conformer;
    text_model apart(text, without), together(text);
    EXPECT_THAT(apart.kernels(), Not(HasSubstr(both))) << apart.error;
    EXPECT_THAT(together.kernels(), fits ? testing::Matcher<std::string>(HasSubstr(both)) : Not(HasSubstr(both)))
        << sliced << together.error;
    fp32_tensor a{{2, 3, 4}, std::vector<float>(24)}, b = a;
    std::iota(a.values.begin(), a.values.end(), -5.f);
    std::iota(b.values.begin(), b.values.end(), -7.5f);
    const text_model::arguments inputs{{"a", a}, {"b", b}}, expected = apart.run(inputs);
    ASSERT_FALSE(expected.empty()) << sliced << apart.error;
    EXPECT_EQ(together.run(inputs), expected) << sliced << together.error;
  }
}

}  // namespace
}  // namespace velt::test
