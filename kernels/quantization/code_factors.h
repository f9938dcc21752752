// Scales of int8 and uint8 weights that matrix products dequantize in registers.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// A weight is (code - zero) * scale, rounded to `type`. Each row has a scale for every `length` elements: the whole
// row, or a multiple of 8 that divides it. Scales are values of `type`. There are as many zero points as scales, or
// `zero` is null and they are 0. For fp16 and bf16, zero points are integers of 8 bits.
struct weight_scales {
  const float *scale = nullptr, *zero = nullptr;
  size_t length = 0;
  VELTDataType type = 0;

  // Returns the scales of the rows from `first` on. A row has `inner` elements.
  weight_scales from_row(size_t first, size_t inner) const {
    const size_t first_block = first * (inner / length);
    return {scale + first_block, zero ? zero + first_block : nullptr, length, type};
  }
};

// Whether kernels can multiply such weights without storing them dequantized. Elements of a row have to be contiguous,
// and at least 8. False, too, if a scale could make weights overflow `type` or become subnormal.
bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t inner);

}  // namespace velt
