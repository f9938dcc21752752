// Weights in the order of a convolution's kernels, which compilations for this processor don't ask for.
#include "ops/quantization/records.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// 40 channels with 6 places each: a group of 32 side by side, and a cut one.
TEST(RepackedWeights, HaveTheirChannelsSideBySide) {
  constexpr size_t places = 6, channels = 40, side = 32, all = 64 * places;
  HandMadeGraph graph;
  auto* out = graph.output("y", VELTDataTypeFloat16, {64, 3, 2});
  auto* data = graph.input("x", VELTDataTypeInt8, {64, 3, 2});
  std::vector<half> scales;
  std::vector<int8_t> zeros;
  for (size_t i = 0; i < channels; ++i) scales.push_back(to_half(float(i % 5))), zeros.push_back(int8_t(i));
  auto* zero = graph.constant<int8_t>({channels}, zeros);
  auto* scale = graph.constant<half>({channels}, scales);
  graph.call(KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK, affine_dequantize_repack_params{0, 0, 1, 0}, {out},
             {data, zero, scale});
  std::vector<int8_t> codes(all);
  for (size_t i = 0; i < all; ++i) codes[i] = int8_t(i % 100);
  std::vector<half> result(all, half{7});
  ASSERT_EQ(graph.run({result.data(), codes.data()}), 0);
  for (size_t i = 0; i < all; ++i) {
    const size_t channel = i / (places * side) * side + i % side;
    const float expected = float(codes[i] - int(channel)) * float(channel % 5);
    EXPECT_EQ(result[i].bits, channel < channels ? to_half(expected).bits : 7) << i;
  }
}

}  // namespace
}  // namespace velt::test
