// The kernels that quantize, dequantize and look up palettes. A code is a quantized value or an index into a palette.
// `codes.h` tells how codes of fewer than 8 bits are packed. `unpack` gives each a byte, as the other kernels expect.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// A scale and a zero point for each block of `length` elements. The last block may be shorter.
struct block_scales {
  size_t length = 1;
  const float *scale = nullptr, *zero = nullptr;
};

// The values x of the 16 codes of 4 bits. Results are (x - zero) * scale, or x * scale + zero if `adds_zero`.
struct nibble_values {
  float numbers[16];
  bool adds_zero = false;
};

// Converts integer sums to int8 or uint8: (sum * factor + offset) >> shift, in int32 that wraps around, saturated.
struct requantization_params {
  int32_t factor = 1, offset = 0, shift = 0;
};

using scaled_types = type_list<half, float, bf16>;                      // of dequantized values
using scalable_types = type_list<int8_t, uint8_t, half, float, bf16>;   // that `scale` reads
struct code_kernels {
  // bytes[i] = code first + i, of 1 to 7 bits. Reads only bytes that hold a part of these codes.
  void (*unpack)(unsigned bits, const void* codes, size_t first, size_t n, uint8_t* bytes);
  // out[i] = table[codes[i]], for entries of 1, 2 or 4 bytes. The table has an entry for every possible code.
  void (*look_up[3])(void* out, const uint8_t* codes, size_t n, const void* table, size_t entries);
  // out[i] = (in[i] - zero) * scale, by the types of `out` and `in`.
  void (*scale[scaled_types::size][scalable_types::size])(void* out, const void* in, size_t n,
                                                          const block_scales&);
  // The same for packed codes of 4 bits, from code `first` on, with the values and the formula of the table.
  void (*dequantize_nibbles[scaled_types::size])(void* out, const void* codes, size_t first, size_t n,
                                                 const block_scales&, const nibble_values&);
  // out[i] = in[i] * scale + zero as int8 or uint8: rounded to the nearest, ties to even, and saturated. NaN becomes 0.
  void (*quantize[2][scaled_types::size])(void* out, const void* in, size_t n, const block_scales&);
  // Requantizes integers, which `in` holds as floats, to int8 or uint8. First adds `addends`, unless they are null.
  void (*requantize[2])(void* out, const float* in, const int32_t* addends, size_t n, const requantization_params&);
  // Minimum and maximum of each block of n contiguous elements; of each of n columns. NaN is ignored: where there is
  // nothing else, the minimum is infinity and the maximum -infinity.
  void (*row_bounds[scaled_types::size])(const void* x, size_t n, size_t blocks, float* low, float* high);
  void (*column_bounds[scaled_types::size])(const void* x, size_t n, size_t rows, ptrdiff_t row_stride, float* low,
                                            float* high);
  // codes[i] = (x[i] - zero) * scale, clamped to 0...15 and rounded to the nearest. The first kernels round ties to
  // even, the second ones away from zero. NaN becomes 0.
  void (*quantize_nibbles[2][scaled_types::size])(uint8_t* codes, const void* x, size_t n, const block_scales&);
  // codes[i] = how many of the 15 thresholds are less than x[i] * scale.
  void (*quantize_by_thresholds[scaled_types::size])(uint8_t* codes, const void* x, size_t n,
                                                     const block_scales&, const float* thresholds);
  // Packs codes of 4 bits, two in each byte.
  void (*pack)(uint8_t* packed, const uint8_t* codes, size_t pairs);
};

VELT_BUILDS(code_kernels, code_kernel_table);

}  // namespace velt
