// Normalizations are fused with adjacent operations, without changing the results.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Checks the fusion of normalizations by running the same model with and without local_opt_pass.
// The kernel names show what was fused, and the outputs of both runs show that the values stayed
// the same. A second test builds models with unsupported calls, which must not become ready and
// must name the reason in their error. Whether a model is usable is known once it is constructed,
// so this is asserted before it runs.
TEST(NormalizationRewrite, TakesOverWhatFollows) {
  // The transposes swap dimensions of 3 and 2 elements. Three values of gamma along the last axis
  // of t belong to axis 1 of x, so the transposes can go. Six values over both axes are in the
  // order of t and would meet other elements in x.
  const struct { const char *text, *kernels; } cases[] = {
      // An activation and then a residual are fused, but not a second activation.
      {"n = layer_norm(x: x, axes: [2]) a = relu(x: n) y = add(x: r, y: a)", "LAYERNORM"},
      {"n = layer_norm(x: x, axes: [2]) a = relu(x: n) y = sigmoid(x: a)", "LAYERNORM ELEMENTWISE_ACTIVATION"},
      {"n = instance_norm(x: x) s = add(x: n, y: r) y = relu(x: s)", "INSTANCENORM ELEMENTWISE_ACTIVATION"},
      // An addend can't be the normalization itself, or be broadcast.
      {"n = layer_norm(x: x, axes: [1]) y = add(x: n, y: n)", "LAYERNORM_V2 ARITHMETIC_BINARY"},
      {"n = layer_norm(x: x, axes: [1]) y = add(x: n, y: 1.0)", "LAYERNORM_V2 ARITHMETIC_BINARY"},
      // Inverse transposes before and after the normalization are removed, unless gamma would apply to other elements.
      {"t = transpose(x: x, perm: [0, 2, 1]) n = layer_norm(x: t, axes: [2], gamma: [1.0, 2.0, 3.0]) "
       "y = transpose(x: n, perm: [0, 2, 1])", "LAYERNORM_V2"},
      {"t = transpose(x: x, perm: [0, 2, 1]) n = layer_norm(x: t, axes: [1, 2], "
       "gamma: [1.0, 2.0, 3.0, 4.0, 5.0, 6.0]) y = transpose(x: n, perm: [0, 2, 1])",
       "TRANSPOSE2D_GENERIC LAYERNORM TRANSPOSE2D_GENERIC"},
      {"t = transpose(x: x, perm: [0, 2, 1]) n = layer_norm(x: t, axes: [1, 2]) y = transpose(x: n, perm: [0, 2, 1])",
       "LAYERNORM"}};
  const fp32_tensor x{{2, 3, 2}, {1, 5, 2, 8, 0, 3, -1, 4, 7, 7, 1, -2}},
      r{{2, 3, 2}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}};
  model_settings unfused_settings;
  unfused_settings.skipped_passes = {"local_opt_pass"};
  for (const auto& [text, kernels] : cases) {
    // z reads r even in models whose text doesn't, and adds one last kernel. The comparison below
    // cuts its name off at the last space.
    const std::string model = "function main(x: fp32[2, 3, 2], r: fp32[2, 3, 2]) opset tza18 { " + std::string(text) +
                              " z = identity(x: r) return y, z }";
    text_model fused(model), unfused(model, unfused_settings);
    ASSERT_TRUE(fused.ready() && unfused.ready()) << text << fused.error << unfused.error;
    EXPECT_EQ(fused.kernels().substr(0, fused.kernels().rfind(' ')), kernels) << text;
    const fp32_tensor y = fused.run({{"x", x}, {"r", r}}).at("y"), expected = unfused.run({{"x", x}, {"r", r}}).at("y");
    ASSERT_EQ(y.values.size(), expected.values.size());
    for (size_t i = 0; i < y.values.size(); ++i) EXPECT_NEAR(y.values[i], expected.values[i], 1e-6) << text;
  }
}

// h is an fp16 argument, so it is neither a constant nor in the fp32 type of the output. In the
// last call, gamma without beta counts as mixed.
TEST(NormalizationOp, RefusesWhatNoKernelReads) {
  const struct { const char *call, *message; } cases[] = {
      {"layer_norm(x: x, axes: [1], epsilon: -1.0)", "epsilon is negative or not a number"},
      {"batch_norm(x: x, mean: v, variance: v)", "batch_norm needs a variance that is a constant"},
      {"layer_norm(x: x, axes: [1], gamma: h, beta: h)", "needs gamma in the type of its output, or a constant"},
      {"layer_norm_train(x: x, axes: [1], gamma: v)", "does not support mixed-and-matched gamma and beta"}};
  for (const auto& [call, message] : cases) {
    const text_model model("function main(x: fp32[2, 3], v: fp32[3], h: fp16[3]) opset tza18 { y = " +
                           std::string(call) + " return y }");
    EXPECT_FALSE(model.ready()) << call;
    EXPECT_NE(model.error.find(message), std::string::npos) << call << ": " << model.error;
  }
}

}  // namespace
}  // namespace velt::test
