// Kernels that quantize, dequantize and look up palettes. A code is a quantized value or an index into a palette.
// codes.h states how codes of fewer than 8 bits are packed. `unpack` stores each code in a byte, as the other kernels
// expect.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// A scale and a zero point for each scale block, which has `length` elements. The last one may be shorter.
struct block_scales {
  size_t length = 1;
  const float *scale = nullptr, *zero = nullptr;
};

// The values x of the 16 possible 4-bit codes. Results are (x - zero) * scale, or x * scale + zero if `adds_zero` is
// set.
struct nibble_values {
  float values[16];
  bool adds_zero = false;
};

// Parameters for converting integer sums to int8 or uint8: (sum * factor + offset) >> shift, computed in int32 with
// wraparound, and then saturated.
struct requantization_params {
  int32_t factor = 1, offset = 0, shift = 0;
};

using dequantized_types = type_list<half, float, bf16>;                 // types of dequantized values
using quantized_types = type_list<int8_t, uint8_t, half, float, bf16>;  // types that `scale` reads
struct code_kernels {
  // Unpacks n codes of 1 to 7 bits, from code `first` on, to a byte each. Reads only bytes that contain bits of these
  // codes.
  void (*unpack)(unsigned bits, const void* codes, size_t first, size_t n, uint8_t* bytes);
  // Computes out[i] = table[codes[i]], for entries of 1, 2 or 4 bytes. The table has an entry for every possible code.
  void (*look_up[3])(void* out, const uint8_t* codes, size_t n, const void* table, size_t entry_count);
  // Computes out[i] = (in[i] - zero) * scale. The indices are the types of `out` and `in`.
  void (*scale[dequantized_types::size][quantized_types::size])(void* out, const void* in, size_t n,
                                                                const block_scales&);
  // Does the same for packed 4-bit codes, from code `first` on, with the values and the formula in `nibble_values`.
  void (*dequantize_nibbles[dequantized_types::size])(void* out, const void* codes, size_t first, size_t n,
                                                      const block_scales&, const nibble_values&);
  // Computes out[i] = in[i] * scale + zero as int8 or uint8, rounded to the nearest with ties to even, and saturated.
  // NaN becomes 0.
  void (*quantize[2][dequantized_types::size])(void* out, const void* in, size_t n, const block_scales&);
  // Requantizes integers, which are stored as floats, to int8 or uint8. Adds `addends` first, unless they are null.
  void (*requantize[2])(void* out, const float* in, const int32_t* addends, size_t n, const requantization_params&);
  // Find the minimum and maximum of each block of n contiguous elements, and of each of n columns. NaN is ignored. If
  // all elements are NaN, the minimum is infinity and the maximum -infinity.
  void (*find_block_bounds[dequantized_types::size])(const void* x, size_t n, size_t block_count, float* minima,
                                                     float* maxima);
  void (*find_column_bounds[dequantized_types::size])(const void* x, size_t n, size_t rows, ptrdiff_t row_stride,
                                                      float* minima, float* maxima);
  // Computes codes[i] = (x[i] - zero) * scale, clamped to 0...15 and rounded to the nearest. The first kernels round
  // ties to even, the second ones away from zero. NaN becomes 0.
  void (*quantize_nibbles[2][dequantized_types::size])(uint8_t* codes, const void* x, size_t n, const block_scales&);
  // Sets codes[i] to the number of thresholds, out of 15, that are less than x[i] * scale.
  void (*quantize_by_thresholds[dequantized_types::size])(uint8_t* codes, const void* x, size_t n,
                                                          const block_scales&, const float* thresholds);
  // Packs 4-bit codes, two in each byte.
  void (*pack)(uint8_t* packed, const uint8_t* codes, size_t pairs);
};

VELT_BUILDS(code_kernels, code_kernel_table);

}  // namespace velt
