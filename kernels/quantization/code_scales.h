// Scales of quantized weights, for matrix products that dequantize the weights in registers.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// A weight is (code - zero_point) * scale, rounded to `type`. A row of weights has one scale for every `block_length`
// elements. `block_length` is the row length, or a multiple of 8 that divides the row length. Scales are values of
// `type`. There are as many zero points as scales. If `zero_points` is null, all zero points are 0. For fp16 and bf16,
// zero points are 8-bit integers.
struct weight_scales {
  const float* scales = nullptr;
  const float* zero_points = nullptr;
  size_t block_length = 0;
  VELTDataType type = 0;
  // For packed 4-bit codes, the values that the 16 possible codes stand for. Null for 8-bit codes, which stand for
  // themselves.
  const float* code_values = nullptr;

  // Returns the scales for the rows from `first_row` on. Each row has `row_length` elements.
  weight_scales starting_at_row(size_t first_row, size_t row_length) const {
    const size_t first_block = first_row * (row_length / block_length);
    return {.scales = scales + first_block,
            .zero_points = zero_points ? zero_points + first_block : nullptr,
            .block_length = block_length,
            .type = type,
            .code_values = code_values};
  }
};

// Whether kernels can dequantize these weights in registers. Rows must be contiguous, and have at least 8 elements.
// Returns false if fp16 or bf16 weights could overflow or become subnormal.
bool can_multiply_codes(const weight_scales& weights, size_t rows, size_t row_length);

}  // namespace velt
