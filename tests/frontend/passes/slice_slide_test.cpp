#include "tests/support/fused_model.h"

namespace velt::test {
namespace {

// `before` computes z, and y is a slice of z that begins at a row given by an input. `kernels` are consecutive kernels
// of the compiled graph: they show where the slice has moved to.
TEST(SliceSlide, ComputesNoMoreThanTheSliceNeeds) {
  const char *both = "COPY_SLICE_EXPR COPY_SLICE_EXPR ARITHMETIC_BINARY", *one = "COPY_SLICE_EXPR ARITHMETIC_BINARY",
             *none = "ARITHMETIC_BINARY REDUCE_MIN_MAX";
  const struct { const char *arguments, *before, *kernels; } cases[] = {
      {"a: fp32[4, 8], b: fp32[4, 8]", "z = mul(x: a, y: b)", both},
      {"a: fp32[4, 8], b: fp32[8]", "z = mul(x: a, y: b)", one},
      {"a: fp32[4, 1], b: fp32[8]", "z = mul(x: a, y: b)", one},
      {"a: fp32[4, 8], b: fp32", "z = mul(x: a, y: b)", one},
      // z has two users
      {"a: fp32[4, 8], b: fp32[4, 8]", "z = mul(x: a, y: b) s = reduce_max(x: z, axes: [0, 1])", none},
      {"a: fp32[4, 1, 8], b: fp32[8]", "m = mul(x: a, y: b) q = squeeze(x: m, axes: [1]) z = abs(x: q)",
       "COPY_SLICE_EXPR ARITHMETIC_BINARY_DYNAMIC"},
      {"a: fp32[4, 8], b: fp32[8]", "m = sub(x: a, y: b) z = abs(x: m)",
       "COPY_SLICE_EXPR ARITHMETIC_BINARY_DYNAMIC ARITHMETIC_UNARY"},
  };
  for (const auto& [arguments, before, kernels] : cases) {
    const std::string text = std::string("function main(p: fp32[1], ") + arguments + ") opset tza18 { " + before +
                             " i: int32[1] = cast(x: p) j = add(x: i, y: 2) const zero = int32[1]{0} "
                             "const all = int32[1]{8} b0 = concat(values: (i, zero), axis: 0) "
                             "e0 = concat(values: (j, all), axis: 0) y = slice_by_index(x: z, begin: b0, end: e0) "
                             "return y" +
                             (std::string_view(before).find("s = ") == std::string_view::npos ? " }" : ", s }");
    fused_model_check check{.min_input = 1, .max_input = 1.9f};
    check.settings.predefined_optimizations = PredefinedOptimization::KORV;
    const std::string got = fused_kernels(text, check);
    EXPECT_NE(got.find(kernels), got.npos) << text << got;
  }
}

// The slice bounds come from an input, so the compiler doesn't know that the slice's second size is 1. If the slice
// moved before `expand_dims`, the execution would mistake that size for one of a's.
TEST(SliceSlide, StaysBehindAddedDimensions) {
  fused_model_check check{.min_input = 1, .max_input = 1.9f};
  check.settings.predefined_optimizations = PredefinedOptimization::KORV;
  fused_kernels(
      "function main(p: fp32[1], a: fp32[4, 8]) opset tza18 { e = expand_dims(x: a, axes: [1]) z = abs(x: e) "
      "i: int32[1] = cast(x: p) j = add(x: i, y: 2) b = concat(values: (i, int32[2]{0, 0}), axis: 0) "
      "f = concat(values: (j, int32[2]{1, 8}), axis: 0) y = slice_by_index(x: z, begin: b, end: f) return y }",
      check);
}

}  // namespace
}  // namespace velt::test
