#include "kernels/quantization/code_scales.h"

#include "foundation/element.h"

#include <algorithm>
#include <bit>
#include <cstdint>

namespace velt {

// Whether all products of a scale and an 8-bit code are 0 or normal numbers of `type`, so that none overflows or
// becomes subnormal. Compares the bits of the scales as integers, which the compiler vectorizes.
static bool are_exact_scales(const float* scales, size_t scale_count, VELTDataType type) {
  const bool is_fp16 = type == VELTDataTypeFloat16;
  const float min_normal = is_fp16 ? 0x1p-14f : 0x1p-126f;
  const float max_allowed = is_fp16 ? 0x1p7f : 0x1p100f;       // times 255 and rounded, it is still finite
  uint32_t min_decremented_bits = ~uint32_t{0}, max_bits = 0;
  for (size_t i = 0; i < scale_count; ++i) {
    const uint32_t magnitude_bits = std::bit_cast<uint32_t>(scales[i]) & 0x7fffffff;
    // A scale of 0 is allowed: subtracting 1 from its bits results in the largest integer.
    min_decremented_bits = std::min(min_decremented_bits, magnitude_bits - 1);
    max_bits = std::max(max_bits, magnitude_bits);
  }
  const bool has_subnormal_products = min_decremented_bits < std::bit_cast<uint32_t>(min_normal) - 1;
  return !has_subnormal_products && max_bits <= std::bit_cast<uint32_t>(max_allowed);
}

bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t row_length) {
  constexpr size_t vector_length = 8;                // kernels load eight codes at a time, which share a scale
  const size_t block_length = weights.block_length;
  if (row_length < vector_length || block_length == 0 || row_length % block_length != 0) return false;
  if (block_length != row_length && block_length % vector_length != 0) return false;
  if (!is_fp16_or_bf16(weights.type)) return true;
  const size_t scale_count = rows * (row_length / block_length);
  return are_exact_scales(weights.scales, scale_count, weights.type);
}

}  // namespace velt
