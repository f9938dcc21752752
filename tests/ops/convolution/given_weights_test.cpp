// Convolutions whose weights are inputs of the model.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// The tail of a model text: it ends the arguments of a convolution and closes the function, so the
// text before it must stop inside the open call, after a comma.
const std::string attributes = "strides: [1, 1], dilations: [1, 1], pad_type: \"valid\", groups: 1) return y }";

TEST(GivenWeights, MustFillTheirLayer) {
  const fp32_tensor x{{1, 1, 2, 4}, {1, 2, 3, 4, 5, 6, 7, 8}}, two_channels{{2, 2, 2, 3}, std::vector<float>(24, 1)};
  fp32_tensor w{{2, 1, 2, 3}, std::vector<float>(12, 1)};
  // Only the top left weight of the second output differs. Its sums gain ten times the first
  // element of each window: 24 + 10 * 1 = 34 and 30 + 10 * 2 = 50.
  w.values[6] = 11;
  // The results must be the same whether the model knows the width or learns it at run time.
  for (const char* width : {"4", "?"}) {
    text_model model(std::string("function main(x: fp32[1, 1, 2, ") + width +
                     "], w: fp32[2, ?, 2, 3]) opset tza18 { y = conv(x: x, weight: w, " + attributes);
    ASSERT_TRUE(model.ready()) << model.error;
    EXPECT_EQ(model.run({{"x", x}, {"w", w}})["y"], (fp32_tensor{{1, 2, 1, 2}, {24, 30, 34, 50}}));
    // These weights fit their declared shape, whose second size is open, but not the single
    // channel of x. So the run has to refuse them, with an empty result.
    EXPECT_TRUE(model.run({{"x", x}, {"w", two_channels}}).empty());
  }
  for (const char* op :
       {"conv(", "conv_transpose(",
        "conv_grad(dy: dy, has_input_grad: true, has_weight_grad: false, has_bias_grad: false, "}) {
    // Only the gradient reads dy, but all three texts share one signature. The open kernel height
    // is what stops the model.
    const text_model dynamic(
        "function main(x: fp32[1, 1, 2, 4], w: fp32[1, 1, ?, 3], dy: fp32[1, 1, ?, 2]) opset tza18 "
        "{ y = " +
        std::string(op) + "x: x, weight: w, " + attributes);
    EXPECT_EQ(dynamic.error, "convolutions need known channels and kernel sizes\n") << op;
  }
}

TEST(GivenInputs, HaveTheChannelsOfTheWeights) {
  struct {
    // further_sizes goes into the shapes of both input and weights, so "1, 1, " turns a row into a
    // volume. Transposed weights begin with the input channels, hence "4, 1".
    std::string op, further_sizes, weights;
    std::vector<int64_t> sizes;
    // With ones everywhere, 4 channels times 2 taps give 8. In the transposed layer only the
    // middle outputs get both taps, so its ends are 4.
    std::vector<float> y;
  } layers[] = {
      {"conv", "", "1, 4", {1, 1, 2}, {8, 8}},
      {"conv", "1, 1, ", "1, 4", {1, 1, 1, 1, 2}, {8, 8}},
      {"conv_transpose", "1, 1, ", "4, 1", {1, 1, 1, 1, 4}, {4, 8, 8, 4}}};
  for (const auto& [op, further_sizes, weights, sizes, y] : layers) {
    text_model model("function main(x: fp32[1, ?, " + further_sizes + "3]) opset tza18 { y = " + op +
                     "(x: x, weight: fp32[" + weights + ", " + further_sizes +
                     "2]{1}, pad_type: \"valid\") return y }");
    ASSERT_TRUE(model.ready()) << model.error;
    const auto ones = [&](int64_t channels) {
      std::vector<int64_t> x(sizes.size(), 1);
      x[1] = channels, x.back() = 3;
      return fp32_tensor{x, std::vector<float>(size_t(3 * channels), 1)};
    };
    EXPECT_EQ(model.run({{"x", ones(4)}})["y"], (fp32_tensor{sizes, y})) << op;
    EXPECT_TRUE(model.run({{"x", ones(5)}}).empty());
    EXPECT_NE(model.error.find("other channels than the weights"), std::string::npos) << model.error;
  }
}

TEST(GivenGradients, MustBeThoseOfTheConvolution) {
  text_model model(
      "function main(dy: fp32[?, 1, ?, ?], x: fp32[?, 1, ?, ?], w: fp32[?, ?, 2, 2]) opset tza18 { dw, db = "
      "conv_grad(dy: dy, x: x, weight: w, has_input_grad: false, has_weight_grad: true, has_bias_grad: true, "
      "pad_type: \"valid\") return dw, db }");
  ASSERT_TRUE(model.ready()) << model.error;
  // Leaves sizes[1] out of the product, so it must be 1.
  const auto ones = [](std::vector<int64_t> sizes) {
    return fp32_tensor{sizes, std::vector<float>(size_t(sizes[0] * sizes[2] * sizes[3]), 1)};
  };
  const fp32_tensor w = ones({1, 1, 2, 2}), x = ones({1, 1, 3, 2});
  // The 3 by 2 input and the 2 by 2 window leave 2 by 1 outputs. So each weight meets two input
  // elements, and the bias gradient sums two values of dy.
  auto gradients = model.run({{"dy", ones({1, 1, 2, 1})}, {"x", x}, {"w", w}});
  EXPECT_EQ(gradients["dw"], (fp32_tensor{{1, 1, 2, 2}, {2, 2, 2, 2}})) << model.error;
  EXPECT_EQ(gradients["db"], (fp32_tensor{{1}, {2}}));
  // One row too few, one column too many, and two images instead of one.
  for (const std::vector<int64_t>& wrong_sizes : {std::vector<int64_t>{1, 1, 1, 1}, {1, 1, 2, 2}, {2, 1, 2, 1}}) {
    EXPECT_TRUE(model.run({{"dy", ones(wrong_sizes)}, {"x", x}, {"w", w}}).empty());
    EXPECT_NE(model.error.find("does not fit the convolution"), std::string::npos) << model.error;
  }
}

TEST(GivenWeights, MayBeAPartOfATensor) {
  text_model model(
      "function main(x: fp32[1, 1, 2, 4], w: fp32[2, 1, 2, 4]) opset tza18 { "
      "part = slice_by_index(x: w, begin: [0, 0, 0, 1], end: [2, 1, 2, 4]) y = conv(x: x, weight: part, " +
      attributes);
  ASSERT_TRUE(model.ready()) << model.error;
  fp32_tensor x{{1, 1, 2, 4}, {1, 2, 3, 4, 5, 6, 7, 8}}, w{{2, 1, 2, 4}, std::vector<float>(16, 1)};
  // These elements are in the first column, which the slice drops. Rows of the part are 4 elements
  // apart in w, so reading them as packed rows of 3 would pick up a 100.
  w.values[0] = w.values[4] = w.values[8] = 100;
  EXPECT_EQ(model.run({{"x", x}, {"w", w}})["y"], (fp32_tensor{{1, 2, 1, 2}, {24, 30, 24, 30}})) << model.kernels();
}

}  // namespace
}  // namespace velt::test
