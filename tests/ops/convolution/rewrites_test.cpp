// What convolutions take over from the operations around them, what they become, and that results stay the same.
#include "tests/support/fused_model.h"

namespace velt::test {
namespace {

fp32_tensor counted(std::vector<int64_t> sizes) {
  fp32_tensor tensor{std::move(sizes), {}};
  const int64_t count = std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>());
  for (int64_t i = 0; i < count; ++i) tensor.values.push_back(static_cast<float>(i * 7 % 13) - 6);
  return tensor;
}

std::string counted_constant(std::vector<int64_t> sizes) {
  const fp32_tensor tensor = counted(std::move(sizes));
  std::string text = "fp32[";
  for (const int64_t size : tensor.sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(size);
  text += "]{";
  for (const float value : tensor.values) text += (text.back() == '{' ? "" : ", ") + std::to_string(value);
  return text + "}";
}

TEST(ConvolutionRewrite, TakesOverWhatItCan) {
  const std::string common = "conv(weight: w, dilations: [1, 1], strides: [1, 1], ", inner = "pad_type: \"valid\", ",
                    w = "const w = " + counted_constant({5, 2, 3, 3}) + " ",
                    c = w + "c = " + common + "x: x, groups: 1, pad_type: \"custom\", pad: [1, 1, 1, 1]) ",
                    padded = " y = " + common + inner + "x: p, groups: 1)";
  const auto covering = [&](int64_t groups) {
    return "s = reshape(x: x, shape: [3, 8, 3, 3]) const w = " + counted_constant({8, 8 / groups, 3, 3}) +
           " const b = " + counted_constant({8}) + " z = " + common + inner + "x: s, bias: b, groups: " + std::to_string(groups) +
           ") y = relu(x: z)";
  };
  const struct { std::string text, kernels;
  } cases[] = {
      // One activation of those that the kernels know, also from behind a copy.
      {c + "y = relu(x: c)", "CONV_VERSION_2"},
      {c + "y = elu(x: c, alpha: 1.0)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION"},
      {c + "r = relu6(x: c) y = relu(x: r)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION"},
      {c + "f = expand_dims(x: c, axes: [0]) y = relu(x: f)", "CONV_VERSION_2"},
      {c + "r = relu(x: c) y = add(x: c, y: r)", "CONV_VERSION_2 ELEMENTWISE_ACTIVATION ARITHMETIC_BINARY"},
      // Zeros round the input; not in front only, no other number.
      {w + "p = pad(x: x, pad: [1, 1, 2, 2], mode: \"constant\", constant_val: 0.0)" + padded, "CONV_VERSION_2"},
      {w + "p = pad(x: x, pad: [1, 0, 2, 2], mode: \"constant\", constant_val: 0.0)" + padded,
       "PAD_GENERIC CONV_VERSION_2"},
      {w + "p = pad(x: x, pad: [1, 1, 2, 2], mode: \"constant\", constant_val: 1.0)" + padded,
       "PAD_GENERIC CONV_VERSION_2"},
      // A part of the result, but not some of the channels.
      {c + "y = slice_by_index(x: c, begin: [0, 0, 2, 1], end: [2, 5, 6, 6], stride: [1, 1, 1, 2])",
       "COPY_GENERIC CONV_VERSION_2"},
      {c + "y = slice_by_index(x: c, begin: [1, 0, 0, 0], end: [2, 5, 9, 5], stride: [1, 1, 1, 1])", "CONV_VERSION_2"},
      {c + "y = slice_by_index(x: c, begin: [0, 1, 0, 0], end: [2, 5, 9, 6], stride: [1, 1, 1, 1])",
       "CONV_VERSION_2 COPY_GENERIC"},
      // The kernel covers the input: a product for each group, but not for each channel.
      {covering(1), "MATVEC_NEON ELEMENTWISE_ACTIVATION"},
      {covering(2),
       "COPY_GENERIC MATVEC_NEON COPY_GENERIC MATVEC_NEON COPY_GENERIC COPY_GENERIC ARITHMETIC_BINARY "
       "ELEMENTWISE_ACTIVATION"},
      {covering(8), "CONV_VERSION_2"}};
  model_settings apart;
  apart.skipped_passes = {"repeat_until_no_change"};
  for (const auto& [text, kernels] : cases) {
    const std::string model = "function main(x: fp32[2, 2, 9, 6]) opset tza18 { " + text + " return y }";
    text_model fused(model), plain(model, apart);
    ASSERT_TRUE(fused.ready() && plain.ready()) << text << fused.error << plain.error;
    EXPECT_EQ(fused.kernels(), kernels) << text;
    const fp32_tensor y = fused.run({{"x", counted({2, 2, 9, 6})}}).at("y"),
                      expected = plain.run({{"x", counted({2, 2, 9, 6})}}).at("y");
    EXPECT_EQ(y, expected) << text;
  }
}

// The result has known sizes even if the channels of the input are open, but its kernel applies no activation.
TEST(ConvolutionRewrite, LeavesActivationsBehindOpenChannels) {
  fused_kernels(
      "function main(x: fp32[1, ?, 4]) opset tza18 { c = conv(x: x, weight: fp32[2, 3, 1]{1}, strides: [1], "
      "dilations: [1], pad_type: \"valid\", groups: 1) y = relu(x: c) return y }");
}

// Where a small graph is wanted, kernels widen weights themselves.
TEST(ConvolutionRewrite, ReadsHalfWeights) {
  const std::string text =
      "function main(x: fp32[1, 2, 5], w: fp32[3, 2, 2]) opset tza18 { h: fp16[3, 2, 2] = cast(x: w) "
      "f: fp32[3, 2, 2] = cast(x: h) y = conv(x: x, weight: f, strides: [1], dilations: [1], "
      "pad_type: \"valid\", groups: 1) return y }";
  model_settings small;
  small.optimization_preference = 1;
  text_model usual(text), halves(text, small);
  ASSERT_TRUE(usual.ready() && halves.ready()) << usual.error << halves.error;
  EXPECT_EQ(usual.kernels(), "CAST_GENERIC CAST_GENERIC CONV_VERSION_2");
  EXPECT_EQ(halves.kernels(), "CAST_GENERIC CONV_VERSION_2");
  const text_model::arguments given = {{"x", counted({1, 2, 5})}, {"w", counted({3, 2, 2})}};
  EXPECT_EQ(halves.run(given).at("y"), usual.run(given).at("y"));
}

// A single thread adds the terms of such a layer in another order, but only where it reads floats.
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
    text_model usual(text, settings);
    settings.optimization_preference = 1;
    text_model small(text, settings);
    ASSERT_TRUE(usual.ready() && small.ready()) << usual.error << small.error;
    EXPECT_EQ(small.graph().size < usual.graph().size * 3 / 4, keeps_halves) << type << single_thread;
    const text_model::arguments given = {{"x", counted({1, 8, 520})}};
    EXPECT_EQ(small.run(given).at("y"), usual.run(given).at("y")) << type << single_thread;
  }
}

// The kernel that such rows have in fp32 knows no other type.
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
