/*
 * Decides whether 8-bit codes can become weights inside a matrix product: the block layout is
 * tested first, and scales are scanned only for half types.
 */
#include "kernels/quantization/code_factors.h"

#include "foundation/element.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace velt {

// The compiler compares several scales at once if they are bits.
static bool keep_their_bits(const float* scale, size_t n, VELTDataType type) {
  const bool is_fp16 = type == VELTDataTypeFloat16;
  // Code minus zero point is at most 255 in magnitude, so an fp16 weight reaches at most 128 * 255
  // = 32640, below 65504.
  const auto least = std::bit_cast<uint32_t>(is_fp16 ? 0x1p-14f : 0x1p-126f),
             most = std::bit_cast<uint32_t>(is_fp16 ? 0x1p7f : 0x1p100f);
  uint32_t smallest = ~uint32_t{0}, largest = 0;
  for (size_t i = 0; i < n; ++i) {
    // Without the sign, integer order is order of magnitude, and infinities and NaNs exceed
    // `most`.
    const uint32_t bits = std::bit_cast<uint32_t>(scale[i]) & 0x7fffffff;
    smallest = std::min(smallest, bits - 1), largest = std::max(largest, bits);          // 0 is larger than all there
  }
  return smallest >= least - 1 && largest <= most;
}

bool are_readable(const code_factors& factors, size_t rows, size_t inner) {
  const size_t length = factors.length;
  // `length != 0` must precede the remainder and the division.
  return inner >= 8 && length != 0 && inner % length == 0 && (length == inner || length % 8 == 0) &&
         (!is_half(factors.type) || keep_their_bits(factors.scale, rows * (inner / length), factors.type));
}

}  // namespace velt
