// Weights that products read as codes of 8 bits: (code - zero) * scale, rounded to a type of floats.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Each row of weights has a scale of that type for every `length` of its elements: for all, or for a multiple of 8 that
// divides them. Zeros are as many, or null: 0; beside fp16 and bf16 they are whole numbers of 8 bits.
struct weight_scales {
  const float *scale = nullptr, *zero = nullptr;
  size_t length = 0;
  VELTDataType type = 0;

  // Of rows from `first` on, which have `inner` elements each.
  weight_scales from_row(size_t first, size_t inner) const {
    const size_t first_block = first * (inner / length);
    return {scale + first_block, zero ? zero + first_block : nullptr, length, type};
  }
};

// Whether kernels can read such rows, which have neighbouring elements: not those of fewer than 8 elements, and no
// scales with which weights may be too large for the type, or lose bits as its smallest numbers do.
bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t inner);

}  // namespace velt
