// Tests which kernels are chosen for reductions, alone and fused with adjacent operations.
// tests/models/reduction/recognized.qef checks their results.
#include "ops/reduction/records.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(Reduce, ChoosesItsKernelAndTakesNeighboursIn) {
  // `kernels` is the whole expected list with spaces between the names, so a fused case passes
  // only if its neighbours leave no kernel of their own. Returning `b` as well as `y` keeps both
  // transposes: three names in place of one. The last two cases differ in `keep_dims` alone, which
  // is enough to change the kernel. `target` stays 10 where a case doesn't give one.
  const struct { const char *arguments, *body, *kernels; int32_t target = 10; } cases[] = {
      {"x: fp32[2, 3]", "y = reduce_sum(x: x) return y", "REDUCE_FP_SUM"},
      {"x: int32[2, 3]", "y = reduce_sum(x: x) return y", "REDUCE"},
      {"x: int32[2, 3]", "y = reduce_min(x: x) return y", "REDUCE_MIN_MAX"},
      {"x: fp32[2, 4, 5, 3]",
       "a = transpose(x: x, perm: [0, 2, 3, 1]) b = reduce_mean(x: a, axes: [1, 2], keep_dims: true) "
       "y = transpose(x: b, perm: [0, 3, 1, 2]) return y",
       "REDUCE_FP_SUM"},
      {"x: fp32[2, 4, 5, 3]",
       "a = transpose(x: x, perm: [0, 2, 3, 1]) b = reduce_mean(x: a, axes: [1, 2], keep_dims: true) "
       "y = transpose(x: b, perm: [0, 3, 1, 2]) return y, b",
       "TRANSPOSE2D_GENERIC REDUCE_FP_SUM TRANSPOSE2D_GENERIC"},
      {"x: fp16[2, 3]", "a: fp32[2, 3] = cast(x: x) y = reduce_sum(x: a) return y", "REDUCE_FP_SUM"},
      {"x: fp32[5, 16], s: fp32[16]",
       "n = reduce_l2_norm(x: x, axes: [1], keep_dims: true) b = maximum(x: n, y: 0.000001) d = real_div(x: x, y: b) "
       "m = mul(x: d, y: 4.0) y = mul(x: s, y: m) return y",
       "SPATIAL_NORM"},
      // A kernel for this shape only, if the target has a VXA.
      {"x: fp32[32, 240, 256]", "y = reduce_sum(x: x, axes: [2], keep_dims: true) return y",
       "REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA2_FP32", 2004},
      {"x: fp32[32, 240, 256]", "y = reduce_sum(x: x, axes: [2]) return y", "REDUCE_FP_SUM", 2004}};
  for (const auto& [arguments, body, kernels, target] : cases) {
    model_settings settings;
    settings.target = target;
    // `body` brings its own return statement, so a case decides which intermediate results stay
    // visible outside the function.
    const text_model model(std::string("function main(") + arguments + ") opset tza18 {\n" + body + "\n}", settings);
    // A text that doesn't build ends the test with its error; a wrong kernel only fails its own
    // case and the loop goes on.
    ASSERT_TRUE(model.graph().data) << model.error;
    EXPECT_EQ(model.kernels(), kernels) << body;
  }
}

}  // namespace
}  // namespace velt::test
