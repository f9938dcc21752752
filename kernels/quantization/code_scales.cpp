#include "kernels/quantization/code_scales.h"

#include "foundation/element.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace velt {

// Whether no weight of 8 bits overflows `type` or becomes subnormal. The scales are compared as integers, since the
// compiler vectorizes that.
static bool are_exact_scales(const float* scale, size_t n, VELTDataType type) {
  const bool is_fp16 = type == VELTDataTypeFloat16;
  const auto min_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p-14f : 0x1p-126f),
             max_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p7f : 0x1p100f);
  uint32_t smallest = ~uint32_t{0}, largest = 0;
  for (size_t i = 0; i < n; ++i) {
    const uint32_t bits = std::bit_cast<uint32_t>(scale[i]) & 0x7fffffff;
    // subtract 1 so that 0 wraps around and is allowed
    smallest = std::min(smallest, bits - 1), largest = std::max(largest, bits);
  }
  return smallest >= min_bits - 1 && largest <= max_bits;
}

bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t inner) {
  const size_t length = weights.length;
  return inner >= 8 && length != 0 && inner % length == 0 && (length == inner || length % 8 == 0) &&
         (!is_fp16_or_bf16(weights.type) || are_exact_scales(weights.scale, rows * (inner / length), weights.type));
}

}  // namespace velt
