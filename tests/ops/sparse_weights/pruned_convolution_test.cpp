// Convolutions of graphs whose weights were pruned run sparse, with the results of dense ones.
#include "tests/support/messages.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <optional>

namespace velt::test {
namespace {

// Whole numbers, of which all but one in `step` are 0. Their sums are exact.
std::string constant(std::vector<int64_t> sizes, int64_t step) {
  std::string text = "fp32[", separator;
  int64_t count = 1;
  for (const int64_t size : sizes) text += std::exchange(separator, ", ") + std::to_string(size), count *= size;
  text += "]{";
  separator.clear();
  for (int64_t i = 0; i < count; ++i)
    text += std::exchange(separator, ", ") + std::to_string(i % step ? 0 : i * 7 % 13 - 6) + ".0";
  return text + "}";
}

fp32_tensor counted(std::vector<int64_t> sizes) {
  fp32_tensor tensor{std::move(sizes), {}};
  tensor.values.resize(static_cast<size_t>(
      std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>())));
  for (size_t i = 0; i < tensor.values.size(); ++i) tensor.values[i] = static_cast<float>(i * 5 % 11) - 5;
  return tensor;
}

TEST(PrunedConvolution, RunsSparseWithTheSameResults) {
  const std::string two = "strides: [1, 1], dilations: [1, 1], ", padded = two + "pad_type: \"custom\", ",
                    bias = "bias: [1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, -8.0], ";
  const struct {
    std::string type, terms, behind;
    std::vector<int64_t> kernel, image;
    int64_t step = 11;
    const char* kernels = "CONV_SPARSE_NEON_DYNAMIC";
  } cases[] = {
      {"2, 8, 9, 6", padded + "pad: [1, 1, 1, 1], " + bias, "relu(x: c)", {8, 8, 3, 3}, {2, 8, 9, 6}},
      {"2, 8, 9, 6", padded + "pad: [2, 1, 1, 0], ", "", {8, 8, 3, 3}, {2, 8, 9, 6}},
      {"2, 8, 9, 1", padded + "pad: [1, 1, 0, 0], ", "", {8, 8, 3, 1}, {2, 8, 9, 1}},
      {"?, 8, ?, ?", padded + "pad: [2, 1, 1, 0], " + bias, "relu6(x: c)", {8, 8, 3, 3}, {2, 8, 7, 12}},
      {"2, 8, ?, 6", two + "pad_type: \"same\", ", "", {8, 8, 4, 3}, {2, 8, 9, 6}},
      {"2, 8, 20", "strides: [1], dilations: [2], pad_type: \"valid\", ", "", {8, 8, 5}, {2, 8, 20}},
      {"2, 8, 9, 6", "strides: [2, 1], dilations: [1, 1], pad_type: \"valid\", ", "", {8, 8, 3, 3}, {2, 8, 9, 6}, 11,
       "CONV_VERSION_2"},
      {"2, 8, 9, 6", two + "pad_type: \"valid\", ", "", {8, 8, 3, 3}, {2, 8, 9, 6}, 1, "CONV_VERSION_2"}};
  for (const auto& each : cases) {
    const auto model = [&](const char* mark) {
      return "function main(x: fp32[" + each.type + "]) opset tza18 { const w = " + constant(each.kernel, each.step) +
             mark + " c = conv(x: x, weight: w, " + each.terms + "groups: 1) y = " +
             (each.behind.empty() ? "abs(x: c)" : each.behind) + " return y }";
    };
    const std::string marked = model(" with (m2a_attr: list(\"VELT_pruned\"))");
    std::optional<LogCapture> log(std::in_place);
    text_model pruned(marked), dense(model(""));
    EXPECT_EQ(log->take(), "") << each.terms;  // also where weights stay dense
    log.reset();
    ASSERT_TRUE(pruned.ready() && dense.ready()) << model("") << pruned.error << dense.error;
    EXPECT_EQ(pruned.kernels().find(each.kernels), 0) << pruned.kernels() << " " << each.terms;
    EXPECT_EQ(dense.kernels().find("SPARSE"), std::string::npos);
    model_settings device;                     // whose VXA would take dense weights
    device.target = 2000;
    EXPECT_EQ(text_model(marked, device).kernels().starts_with("CONV_SPARSE"),
              pruned.kernels().starts_with("CONV_SPARSE")) << each.terms;
    const auto y = pruned.run({{"x", counted(each.image)}}), expected = dense.run({{"x", counted(each.image)}});
    ASSERT_TRUE(y.contains("y") && expected.contains("y")) << each.terms << pruned.error << dense.error;
    EXPECT_EQ(y.at("y"), expected.at("y")) << each.terms;
  }
}

}  // namespace
}  // namespace velt::test
