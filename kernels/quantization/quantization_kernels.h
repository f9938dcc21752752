// Codes of a few bits, and what stands for them: the kernels of all builds.
//
// Element i of b bits begins at bit i * b of its tensor, lowest bits first. Codes below 8 bits are first spread into
// bytes, by one routine for each width; all that follows works on bytes.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// A scale and a zero point for every `length` elements, the last ones fewer.
struct block_scales {
  size_t length = 1;
  const float *scale = nullptr, *zero = nullptr;
};

// The numbers x that the 16 codes of 4 bits stand for. Results are (x - zero) * scale, or x * scale + zero if it
// `adds_zero`.
struct nibble_values {
  float numbers[16];
  bool adds_zero = false;
};

// What becomes of exact sums: (sum * factor + offset) >> shift, in integers that wrap around.
struct requantization_params {
  int32_t factor = 1, offset = 0, shift = 0;
};

using scaled_types = type_list<half, float, bf16>;                      // results
using scalable_types = type_list<int8_t, uint8_t, half, float, bf16>;   // whole elements that are scaled
struct code_kernels {
  // bytes[i] = code first + i, for widths of 1 to 7 bits. Reads no byte that holds none of these codes.
  void (*unpack)(unsigned bits, const void* codes, size_t first, size_t n, uint8_t* bytes);
  // out[i] = table[codes[i]], by the size of an entry: 1, 2 or 4 bytes. The table has an entry for every code.
  void (*look_up[3])(void* out, const uint8_t* codes, size_t n, const void* table, size_t entries);
  // out[i] = (in[i] - zero) * scale, by both types.
  void (*scale[scaled_types::size][scalable_types::size])(void* out, const void* in, size_t n,
                                                          const block_scales&);
  // The same for codes of 4 bits, from code `first` on, by the numbers and the rule of the table.
  void (*dequantize_nibbles[scaled_types::size])(void* out, const void* codes, size_t first, size_t n,
                                                 const block_scales&, const nibble_values&);
  // out[i] = in[i] * scale + zero as int8 or uint8, rounded to the nearest even and kept in range; a NaN gives 0.
  void (*quantize[2][scaled_types::size])(void* out, const void* in, size_t n, const block_scales&);
  // The same of whole numbers: of floats, to which `others` are added unless that is null.
  void (*requantize[2])(void* out, const float* in, const int32_t* addends, size_t n, const requantization_params&);
  // The least and the greatest: of some blocks, n neighbours each, that follow each other; of n columns, whose rows lie
  // `step` elements apart. A NaN counts for nothing, and a block without numbers gives infinity and its opposite.
  void (*row_bounds[scaled_types::size])(const void* x, size_t n, size_t blocks, float* low, float* high);
  void (*column_bounds[scaled_types::size])(const void* x, size_t n, size_t rows, ptrdiff_t row_stride, float* low,
                                            float* high);
  // codes[i] = (x[i] - zero) * scale, kept from 0 to 15 and rounded to even or, second, away from zero; a NaN gives 0.
  void (*quantize_nibbles[2][scaled_types::size])(uint8_t* codes, const void* x, size_t n, const block_scales&);
  // How many of 15 borders are less than x[i] * scale.
  void (*quantize_by_thresholds[scaled_types::size])(uint8_t* codes, const void* x, size_t n,
                                                     const block_scales&, const float* thresholds);
  // Pairs of codes in a byte each.
  void (*pack)(uint8_t* packed, const uint8_t* codes, size_t pairs);
};

VELT_BUILDS(code_kernels, code_kernel_table);

}  // namespace velt
