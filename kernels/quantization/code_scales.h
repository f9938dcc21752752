// Scales of int8 and uint8 weights that matrix products dequantize in registers.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// A weight is (code - zero) * scale, rounded to `type`. Each row has a scale for every `length` elements: for the whole
// row, or for a multiple of 8 that divides it. Scales are values of `type`. There are as many zero points as scales, or
// `zero` is null, which means 0. For fp16 and bf16, zero points are 8-bit integers.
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

// Whether kernels can multiply by these weights without storing them dequantized. The rows must be contiguous, and have
// at least 8 elements. Returns false, too, if a scale could make weights overflow `type` or become subnormal.
bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t inner);

}  // namespace velt
