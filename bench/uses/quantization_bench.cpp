// Caches that are kept in few bits, and weights that stay so.
#include "bench/uses/uses.h"

namespace velt::bench {

static const uses quantizations{
    graph("keys to 4 bits in groups of 32, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 1)"),
    graph("keys to 4 bits in groups of 32 rows, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 0)"),
};

}  // namespace velt::bench
