// Convolutions of graphs run sparse if their weights were pruned. The results equal those of dense weights.
#include "tests/support/messages.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <optional>

namespace velt::test {
namespace {

// Returns a constant of small integers, whose sums are exact. At most every `step`-th of them is nonzero.
std::string make_constant(std::vector<int64_t> sizes, int64_t step) {
  // The separator is empty for the first element and a comma after that, since std::exchange
  // returns the old value.
  std::string text = "fp32[", separator;
  int64_t count = 1;
  for (const int64_t size : sizes) text += std::exchange(separator, ", ") + std::to_string(size), count *= size;
  text += "]{";
  separator.clear();
  // With a step of 11, elements 0, 11 and 22 become -6, 6 and 5. A selected element can also be 0,
  // as element 77 is, hence "at most" above.
  for (int64_t i = 0; i < count; ++i)
    text += std::exchange(separator, ", ") + std::to_string(i % step ? 0 : i * 7 % 13 - 6) + ".0";
  return text + "}";
}

fp32_tensor make_image(std::vector<int64_t> sizes) {
  fp32_tensor tensor{std::move(sizes), {}};
  // Uses tensor.sizes because `sizes` has been moved from. The initial value of type int64_t makes
  // the whole product 64 bits wide.
  tensor.values.resize(static_cast<size_t>(
      std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>())));
  // Integers from -5 to 5. Their products with the small integer weights add up exactly in fp32 in
  // any order, which is why sparse and dense results can be compared for equality.
  for (size_t i = 0; i < tensor.values.size(); ++i) tensor.values[i] = static_cast<float>(i * 5 % 11) - 5;
  return tensor;
}

TEST(PrunedConvolution, RunsSparseWithTheSameResults) {
  const std::string unit_strides = "strides: [1, 1], dilations: [1, 1], ",
                    custom_padding = unit_strides + "pad_type: \"custom\", ",
                    bias = "bias: [1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, -8.0], ";
  const struct {
    std::string input_sizes, attributes, next_operation;
    std::vector<int64_t> weight_sizes, image_sizes;
    int64_t step = 11;
    // The name with which the list of kernels of the pruned model must begin. The last two cases
    // stay dense despite the attribute: one has a stride of 2, the other a step of 1, with which
    // only one weight in 13 is 0.
    const char* kernels = "CONV_SPARSE_NEON_DYNAMIC";
  } cases[] = {
      {"2, 8, 9, 6", custom_padding + "pad: [1, 1, 1, 1], " + bias, "relu(x: c)", {8, 8, 3, 3}, {2, 8, 9, 6}},
      {"2, 8, 9, 6", custom_padding + "pad: [2, 1, 1, 0], ", "", {8, 8, 3, 3}, {2, 8, 9, 6}},
      {"2, 8, 9, 1", custom_padding + "pad: [1, 1, 0, 0], ", "", {8, 8, 3, 1}, {2, 8, 9, 1}},
      {"?, 8, ?, ?", custom_padding + "pad: [2, 1, 1, 0], " + bias, "relu6(x: c)", {8, 8, 3, 3}, {2, 8, 7, 12}},
      {"2, 8, ?, 6", unit_strides + "pad_type: \"same\", ", "", {8, 8, 4, 3}, {2, 8, 9, 6}},
      {"2, 8, 20", "strides: [1], dilations: [2], pad_type: \"valid\", ", "", {8, 8, 5}, {2, 8, 20}},
      {"2, 8, 9, 6", "strides: [2, 1], dilations: [1, 1], pad_type: \"valid\", ", "", {8, 8, 3, 3}, {2, 8, 9, 6}, 11,
       "CONV_VERSION_2"},
      {"2, 8, 9, 6", unit_strides + "pad_type: \"valid\", ", "", {8, 8, 3, 3}, {2, 8, 9, 6}, 1, "CONV_VERSION_2"}};
  for (const auto& c : cases) {
    // Both models come from this text and differ only in the attribute of the weights. If a case
    // names no operation to follow the convolution, abs is used.
    const auto make_model_text = [&](const char* weight_attributes) {
      return "function main(x: fp32[" + c.input_sizes +
             "]) opset tza18 { const w = " + make_constant(c.weight_sizes, c.step) + weight_attributes +
             " c = conv(x: x, weight: w, " + c.attributes +
             "groups: 1) y = " + (c.next_operation.empty() ? "abs(x: c)" : c.next_operation) + " return y }";
    };
    const std::string pruned_text = make_model_text(" with (m2a_attr: list(\"VELT_pruned\"))");
    // Optional, so that capturing can end before the checks below, while the models live on.
    std::optional<LogCapture> log(std::in_place);
    text_model pruned(pruned_text), dense(make_model_text(""));
    EXPECT_EQ(log->take(), "") << c.attributes;  // no warning, even if weights stay dense
    log.reset();
    ASSERT_TRUE(pruned.ready() && dense.ready()) << make_model_text("") << pruned.error << dense.error;
    // A position of 0 means that the text starts with the expected name.
    EXPECT_EQ(pruned.kernels().find(c.kernels), 0) << pruned.kernels() << " " << c.attributes;
    EXPECT_EQ(dense.kernels().find("SPARSE"), std::string::npos);
    model_settings vxa_settings;               // the VXA of this target has a kernel for dense weights
    vxa_settings.target = 2000;
    // For this target, the choice between sparse and dense must be the same as with default
    // settings, for the cases that stay dense too.
    EXPECT_EQ(text_model(pruned_text, vxa_settings).kernels().starts_with("CONV_SPARSE"),
              pruned.kernels().starts_with("CONV_SPARSE")) << c.attributes;
    const auto y = pruned.run({{"x", make_image(c.image_sizes)}}),
               expected = dense.run({{"x", make_image(c.image_sizes)}});
    // Stops here if a run gave no output, because at() would throw.
    ASSERT_TRUE(y.contains("y") && expected.contains("y")) << c.attributes << pruned.error << dense.error;
    EXPECT_EQ(y.at("y"), expected.at("y")) << c.attributes;
  }
}

}  // namespace
}  // namespace velt::test
