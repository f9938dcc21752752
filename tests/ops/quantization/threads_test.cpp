#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(RestoredWeights, AreTheSameForAnyNumberOfThreads) {
  text_model::arguments inputs{{"x", {{2, 601}, {}}}, {"z", {{601, 420}, {}}}};
  for (auto& [name, tensor] : inputs)
    for (int64_t i = 0; i < tensor.sizes[0] * tensor.sizes[1]; ++i)
      tensor.values.push_back(static_cast<float>(i * i % 1009) / 100);
  for (const char* const axis : {"0", "1"}) {
    const std::string group = std::string(", bits: 4, group_size: 32, axis: ") + axis;
    const std::string text = "function main(x: fp32[2, 601], z: fp32[601, 420]) opset tza18 {\n"
                             "  codes, scale, zero = veltx.kbit_quantize(x: z" + group + ")\n"
                             "  w = veltx.kbit_dequantize(x: codes, scale: scale, zero_point: zero" + group +
                             ", output_shape: [601, 420])\n  y = matmul(x: x, y: w)\n  return y\n}";
    model_settings alone;
    alone.single_thread = true;
    text_model one(text, alone), all(text);
    ASSERT_TRUE(one.ready() && all.ready()) << one.error;
    const fp32_tensor expected = one.run(inputs).at("y");
    EXPECT_GT(expected.values[0], 0);
    EXPECT_EQ(all.run(inputs).at("y"), expected) << axis;
  }
}

}  // namespace
}  // namespace velt::test
