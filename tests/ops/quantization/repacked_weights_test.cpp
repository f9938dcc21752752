// Tests weights in the packed layout of convolution kernels. Graphs that are compiled for this processor don't use it.
#include "ops/quantization/records.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// 40 channels with 6 weights each: 32 interleaved channels, and a partial group of 8.
TEST(RepackedWeights, HaveTheirChannelsSideBySide) {
  constexpr size_t weights_per_channel = 6, channels = 40, group_size = 32, weight_count = 64 * weights_per_channel;
  HandMadeGraph graph;
  auto* out = graph.output("y", VELTDataTypeFloat16, {64, 3, 2});
  auto* data = graph.input("x", VELTDataTypeInt8, {64, 3, 2});
  std::vector<half> scales;
  std::vector<int8_t> zero_points;
  for (size_t i = 0; i < channels; ++i) scales.push_back(to_half(float(i % 5))), zero_points.push_back(int8_t(i));
  auto* zero_point = graph.constant<int8_t>({channels}, zero_points);
  auto* scale = graph.constant<half>({channels}, scales);
  graph.call(KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK, affine_dequantize_repack_params{0, 0, 1, 0}, {out},
             {data, zero_point, scale});
  std::vector<int8_t> quantized(weight_count);
  for (size_t i = 0; i < weight_count; ++i) quantized[i] = int8_t(i % 100);
  std::vector<half> result(weight_count, half{7});
  ASSERT_EQ(graph.run({result.data(), quantized.data()}), 0);
  for (size_t i = 0; i < weight_count; ++i) {
    const size_t channel = i / (weights_per_channel * group_size) * group_size + i % group_size;
    const float expected = float(quantized[i] - int(channel)) * float(channel % 5);
    EXPECT_EQ(result[i].bits, channel < channels ? to_half(expected).bits : 7) << i;
  }
}

}  // namespace
}  // namespace velt::test
