// Fusions and rewrites of convolutions. Each case compares the results with those of the original operations.
#include "tests/support/fused_model.h"

namespace velt::test {
namespace {

fp32_tensor make_test_tensor(std::vector<int64_t> sizes) {
  fp32_tensor tensor{std::move(sizes), {}};
  const int64_t count = std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>());
  for (int64_t i = 0; i < count; ++i) tensor.values.push_back(static_cast<float>(i * 7 % 13) - 6);
  return tensor;
}

std::string make_test_constant(std::vector<int64_t> sizes) {
  const fp32_tensor tensor = make_test_tensor(std::move(sizes));
  std::string text = "fp32[";
  for (const int64_t size : tensor.sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(size);
  text += "]{";
  for (const float value : tensor.values) text += (text.back() == '{' ? "" : ", ") + std::to_string(value);
  return text + "}";
}

TEST(ConvolutionRewrite, TakesOverWhatItCan) {
  const std::string convolution = "conv(weight: w, dilations: [1, 1], strides: [1, 1], ",
                    valid_padding = "pad_type: \"valid\", ", w = "const w = " + make_test_constant({5, 2, 3, 3}) + " ",
                    c = w + "c = " + convolution + "x: x, groups: 1, pad_type: \"custom\", pad: [1, 1, 1, 1]) ",
                    padded = " y = " + convolution + valid_padding + "x: p, groups: 1)";
  const auto make_full_window_model = [&](int64_t groups) {
    return "s = reshape(x: x, shape: [3, 8, 3, 3]) const w = " + make_test_constant({8, 8 / groups, 3, 3}) +
           " const b = " + make_test_constant({8}) + " z = " + convolution + valid_padding +
           "x: s, bias: b, groups: " + std::to_string(groups) + ") y = relu(x: z)";
  };
  const struct { std::string text, kernels; } cases[] = {
      // A single activation that the kernels support, also if there is a copy before it.
      {c + "y = relu(x: c)", "CONV_VERSION_2"},
      {c + "y = elu(x: c, alpha: 1.0)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION"},
      {c + "r = relu6(x: c) y = relu(x: r)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION"},
      {c + "f = expand_dims(x: c, axes: [0]) y = relu(x: f)", "CONV_VERSION_2"},
      {c + "r = relu(x: c) y = add(x: c, y: r)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION ARITHMETIC_BINARY"},
      // Zero padding on both sides, but not padding on one side only, or with another value.
      {w + "p = pad(x: x, pad: [1, 1, 2, 2], mode: \"constant\", constant_val: 0.0)" + padded, "CONV_VERSION_2"},
      {w + "p = pad(x: x, pad: [1, 0, 2, 2], mode: \"constant\", constant_val: 0.0)" + padded,
       "PAD_GENERIC CONV_VERSION_2"},
      {w + "p = pad(x: x, pad: [1, 1, 2, 2], mode: \"constant\", constant_val: 1.0)" + padded,
       "PAD_GENERIC CONV_VERSION_2"},
      // Slices of the result, but not slices of its channels.
      {c + "y = slice_by_index(x: c, begin: [0, 0, 2, 1], end: [2, 5, 6, 6], stride: [1, 1, 1, 2])",
       "COPY_GENERIC CONV_VERSION_2"},
      {c + "y = slice_by_index(x: c, begin: [1, 0, 0, 0], end: [2, 5, 9, 5], stride: [1, 1, 1, 1])", "CONV_VERSION_2"},
      {c + "y = slice_by_index(x: c, begin: [0, 1, 0, 0], end: [2, 5, 9, 6], stride: [1, 1, 1, 1])",
       "CONV_VERSION_2 COPY_GENERIC"},
      // Windows that cover the whole input become a matrix product for each group, but not if each channel is a group.
      {make_full_window_model(1), "MATVEC_NEON ELEMENTWISE_ACTIVATION"},
      {make_full_window_model(2),
       "COPY_GENERIC MATVEC_NEON COPY_GENERIC MATVEC_NEON COPY_GENERIC COPY_GENERIC ARITHMETIC_BINARY "
       "ELEMENTWISE_ACTIVATION"},
      {make_full_window_model(8), "CONV_VERSION_2"}};
  model_settings unfused_settings;
  unfused_settings.skipped_passes = {"repeat_until_no_change"};
  for (const auto& [text, kernels] : cases) {
    const std::string model = "function main(x: fp32[2, 2, 9, 6]) opset tza18 { " + text + " return y }";
    text_model fused(model), unfused(model, unfused_settings);
    ASSERT_TRUE(fused.ready() && unfused.ready()) << text << fused.error << unfused.error;
    EXPECT_EQ(fused.kernels(), kernels) << text;
    const fp32_tensor y = fused.run({{"x", make_test_tensor({2, 2, 9, 6})}}).at("y"),
                      expected = unfused.run({{"x", make_test_tensor({2, 2, 9, 6})}}).at("y");
    EXPECT_EQ(y, expected) << text;
  }
}

// The output has static sizes even if the number of input channels is dynamic, but then the kernel can't apply an
// activation.
TEST(ConvolutionRewrite, LeavesActivationsBehindOpenChannels) {
  fused_kernels(
      "function main(x: fp32[1, ?, 4]) opset tza18 { c = conv(x: x, weight: fp32[2, 3, 1]{1}, strides: [1], "
      "dilations: [1], pad_type: \"valid\", groups: 1) y = relu(x: c) return y }");
}

// If models are optimized for size, kernels convert fp16 weights themselves.
TEST(ConvolutionRewrite, ReadsHalfWeights) {
  const std::string text =
      "function main(x: fp32[1, 2, 5], w: fp32[3, 2, 2]) opset tza18 { h: fp16[3, 2, 2] = cast(x: w) "
      "f: fp32[3, 2, 2] = cast(x: h) y = conv(x: x, weight: f, strides: [1], dilations: [1], "
      "pad_type: \"valid\", groups: 1) return y }";
  model_settings small;
  small.optimization_preference = 1;
  text_model default_model(text), small_model(text, small);
  ASSERT_TRUE(default_model.ready() && small_model.ready()) << default_model.error << small_model.error;
  EXPECT_EQ(default_model.kernels(), "CAST_GENERIC CAST_GENERIC CONV_VERSION_2");
  EXPECT_EQ(small_model.kernels(), "CAST_GENERIC CONV_VERSION_2");
  const text_model::arguments arguments = {{"x", make_test_tensor({1, 2, 5})}, {"w", make_test_tensor({3, 2, 2})}};
  EXPECT_EQ(small_model.run(arguments).at("y"), default_model.run(arguments).at("y"));
}

// In a single thread, such a layer adds in another order, but only if it reads fp32 weights.
TEST(ConvolutionRewrite, KeepsConstantHalvesInSmallGraphs) {
  const struct { std::string type; bool single_thread, keeps_halves; } cases[] = {
      {"fp16", true, true}, {"fp32", false, true}, {"fp32", true, false}};
  for (const auto& [type, single_thread, keeps_halves] : cases) {
    const std::string text = "function main(x: fp32[1, 8, 520]) opset tza18 { e = exp(x: x) i: " + type +
                             "[1, 8, 520] = cast(x: e) const h = fp16[64, 8, 80]{0.1} w: " + type +
                             "[64, 8, 80] = cast(x: h) y = conv(x: i, weight: w, strides: [40], pad_type: \"valid\") "
                             "return y }";
    model_settings settings;
    settings.single_thread = single_thread;
    text_model default_model(text, settings);
    settings.optimization_preference = 1;
    text_model small_model(text, settings);
    ASSERT_TRUE(default_model.ready() && small_model.ready()) << default_model.error << small_model.error;
    EXPECT_EQ(small_model.graph().size < default_model.graph().size * 3 / 4, keeps_halves) << type << single_thread;
    const text_model::arguments arguments = {{"x", make_test_tensor({1, 8, 520})}};
    EXPECT_EQ(small_model.run(arguments).at("y"), default_model.run(arguments).at("y")) << type << single_thread;
  }
}

// The fp32 kernel for such rows supports no other type.
TEST(ConvolutionRewrite, NarrowsTransposedRowsWithWideWindows) {
  model_settings settings;
  settings.downconvert_mode = VELTDataTypeFloat16;
  text_model model("function main(x: fp32[1, 1, 2]) opset tza18 { y = conv_transpose(x: x, "
                   "weight: fp32[1, 1, 8]{1}, strides: [6], pad_type: \"valid\") return y }",
                   settings);
  ASSERT_TRUE(model.ready()) << model.error;
  EXPECT_EQ(model.run({{"x", {{1, 1, 2}, {1, 2}}}}).at("y").values,
            (std::vector<float>{1, 1, 1, 1, 1, 1, 3, 3, 2, 2, 2, 2, 2, 2}));
}

}  // namespace
}  // namespace velt::test
