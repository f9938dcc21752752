// Caches that are kept in few bits, and weights that stay so.
#include "bench/uses/uses.h"

namespace velt::bench {

static const uses quantizations{
    graph("keys to 4 bits in groups of 32, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 1)"),
    graph("keys to 4 bits in groups of 32 rows, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 0)"),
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
