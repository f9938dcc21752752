#include "kernels/quantization/code_scales.h"

#include "foundation/element.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace velt {

// Whether all products of a scale and an 8-bit code are normal numbers of `type` or 0, so that none overflows or
// becomes subnormal. Compares the bits of the scales as integers, which the compiler vectorizes.
static bool are_exact_scales(const float* scale, size_t n, VELTDataType type) {
  const bool is_fp16 = type == VELTDataTypeFloat16;
  const auto min_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p-14f : 0x1p-126f),
             max_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p7f : 0x1p100f);
  uint32_t smallest = ~uint32_t{0}, largest = 0;
  for (size_t i = 0; i < n; ++i) {
    const uint32_t bits = std::bit_cast<uint32_t>(scale[i]) & 0x7fffffff;
    // A scale of 0 is allowed: subtracting 1 makes it the largest integer.
    smallest = std::min(smallest, bits - 1), largest = std::max(largest, bits);
  }
  return smallest >= min_bits - 1 && largest <= max_bits;
}

bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t inner) {
  const size_t length = weights.block_length;
  return inner >= 8 && length != 0 && inner % length == 0 && (length == inner || length % 8 == 0) &&
         (!is_fp16_or_bf16(weights.type) || are_exact_scales(weights.scale, rows * (inner / length), weights.type));
}

}  // namespace velt
