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
  const auto min_normal_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p-14f : 0x1p-126f),
             max_allowed_bits = std::bit_cast<uint32_t>(is_fp16 ? 0x1p7f : 0x1p100f);
  uint32_t min_scale_bits = ~uint32_t{0}, max_scale_bits = 0;
  for (size_t i = 0; i < scale_count; ++i) {
    const uint32_t scale_bits = std::bit_cast<uint32_t>(scales[i]) & 0x7fffffff;
    // A scale of 0 is allowed: subtracting 1 from its bits results in the largest integer.
    min_scale_bits = std::min(min_scale_bits, scale_bits - 1), max_scale_bits = std::max(max_scale_bits, scale_bits);
  }
  return min_scale_bits >= min_normal_bits - 1 && max_scale_bits <= max_allowed_bits;
}

bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t row_length) {
  const size_t block_length = weights.block_length;
  return row_length >= 8 && block_length != 0 && row_length % block_length == 0 &&
         (block_length == row_length || block_length % 8 == 0) &&
         (!is_fp16_or_bf16(weights.type) ||
          are_exact_scales(weights.scales, rows * (row_length / block_length), weights.type));
}

}  // namespace velt
