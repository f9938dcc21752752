// Caches that are kept in few bits, and weights that stay so.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// Codes of 4 bits for groups of 32 numbers that lie `step` apart, in a table of 1024 x 128.
loop codes_of_groups(size_t step) {
  return [step](float* y, inputs x) {
    auto* const codes = reinterpret_cast<uint8_t*>(y);
    for (size_t g = 0; g < 1024 * 4; ++g) {
      const size_t first = g / step * 32 * step + g % step;
      const float* const group = x[0] + first;
      float low = group[0], high = group[0];
      for (size_t k = 1; k < 32; ++k) low = std::min(low, group[k * step]), high = std::max(high, group[k * step]);
      const float inverse = 15 / (high - low);
      for (size_t k = 0; k < 32; ++k) {
        const size_t at = first + k * step;
        const auto code = static_cast<uint8_t>((x[0][at] - low) * inverse + 0.5f);
        codes[at / 2] = static_cast<uint8_t>(at % 2 ? codes[at / 2] | code << 4 : code);
      }
    }
  };
}

}  // namespace

static const uses quantizations{
    graph("keys to 4 bits in groups of 32, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 1)", codes_of_groups(1)),
    graph("keys to 4 bits in groups of 32 rows, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 0)", codes_of_groups(128)),
    graph("one row through a layer of 2048 x 2048 in 4 bits, with zero points", "x: fp32[1, 2048]",
          "w = veltx.kbit_dequantize(x: uint8[2048, 1024]{119}, scale: fp32[2048, 64]{0.5}, "
          "zero_point: fp32[2048, 64]{0.5}, bits: 4, group_size: 32, output_shape: [2048, 2048])\n"
          "  y = linear(x: x, weight: w)",
          [codes = std::vector<uint8_t>(2048 * 1024, 119)](float* y, inputs x) {
            for (size_t i = 0; i < 2048; ++i) {
              y[i] = 0;
              for (size_t k = 0; k < 2048; ++k)
                y[i] += x[0][k] * (static_cast<float>(codes[(i * 2048 + k) / 2] >> k % 2 * 4 & 15) * 0.5f + 0.5f);
            }
          }),
};

}  // namespace velt::bench
