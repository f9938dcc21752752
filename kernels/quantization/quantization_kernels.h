// Kernels that quantize and dequantize, and look up palette entries. A code is a quantized value or a palette index.
// Codes of fewer than 8 bits are packed as codes.h describes. `unpack_to_bytes` stores each code in a byte, as most
// kernels expect.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Scales and zero points of successive scale blocks. Each scale block has `block_length` elements, except that the last
// one may be shorter.
struct block_scales {
  size_t block_length = 1;
  const float *scales = nullptr, *zero_points = nullptr;
};

// The values that the 16 possible 4-bit codes represent. The dequantized result is (value - zero_point) * scale, or
// value * scale + zero_point if `adds_zero_point` is true.
struct nibble_values {
  float values[16];
  bool adds_zero_point = false;
};

// Parameters for converting integer sums to int8 or uint8: (sum * factor + offset) >> shift, computed in int32 with
// wraparound, and then saturated.
struct requantization_params {
  int32_t factor = 1, offset = 0, shift = 0;
};

using dequantized_types = type_list<half, float, bf16>;                 // types of dequantized values
using quantized_types = type_list<int8_t, uint8_t, half, float, bf16>;  // types that `dequantize` can read
using byte_types = type_list<int8_t, uint8_t>;                          // types that `quantize` can write

// How a value is rounded that lies exactly between two integers.
enum tie_rounding : size_t { ties_to_even, ties_away_from_zero };

struct code_kernels {
  // Unpacks n codes of 1 to 7 bits, from code `first` on, to one byte each. Reads only the bytes that contain bits of
  // these codes.
  void (*unpack_to_bytes)(unsigned bits, const void* codes, size_t first, size_t n, uint8_t* bytes);
  // Computes out[i] = table[codes[i]]. The three kernels are for entries of 1, 2 and 4 bytes. The table must have an
  // entry for every possible code.
  void (*look_up_entries[3])(void* out, const uint8_t* codes, size_t n, const void* table, size_t entry_count);
  // Computes out[i] = (in[i] - zero_point) * scale. Indexed by the types of `out` and `in`.
  void (*dequantize[dequantized_types::size][quantized_types::size])(void* out, const void* in, size_t n,
                                                                     const block_scales&);
  // Dequantizes n packed 4-bit codes, from code `first` on, with the formula that `nibble_values` describes.
  void (*dequantize_nibbles[dequantized_types::size])(void* out, const void* codes, size_t first, size_t n,
                                                      const block_scales&, const nibble_values&);
  // Computes out[i] = in[i] * scale + zero_point, rounded to nearest even and saturated. NaN becomes 0. The output is
  // int8 or uint8. Indexed by the types of `out` and `in`.
  void (*quantize[byte_types::size][dequantized_types::size])(void* out, const void* in, size_t n, const block_scales&);
  // Converts integer sums, which are stored as floats, to int8 or uint8 (see `requantization_params`). If `addends`
  // isn't null, they are added first.
  void (*requantize[byte_types::size])(void* out, const float* in, const int32_t* addends, size_t n,
                                       const requantization_params&);
  // Find the minimum and the maximum of each block of n contiguous elements, or of each of n columns. NaN is ignored.
  // If all elements are NaN, the minimum is infinity and the maximum is -infinity.
  void (*find_block_bounds[dequantized_types::size])(const void* x, size_t n, size_t block_count, float* minima,
                                                     float* maxima);
  void (*find_column_bounds[dequantized_types::size])(const void* x, size_t n, size_t rows, ptrdiff_t row_stride,
                                                      float* minima, float* maxima);
  // Computes codes[i] = (x[i] - zero_point) * scale, clamped to the range from 0 to 15 and rounded to nearest. NaN
  // becomes 0. Indexed by a `tie_rounding` and the type of `x`.
  void (*quantize_nibbles[2][dequantized_types::size])(uint8_t* codes, const void* x, size_t n, const block_scales&);
  // Sets codes[i] to the number of thresholds that are less than x[i] * scale. There are 15 thresholds.
  void (*quantize_by_thresholds[dequantized_types::size])(uint8_t* codes, const void* x, size_t n,
                                                          const block_scales&, const float* thresholds);
  // Packs pairs of 4-bit codes into one byte each.
  void (*pack_nibbles)(uint8_t* packed, const uint8_t* codes, size_t pairs);
};

VELT_BUILDS(code_kernels, code_kernel_table);

}  // namespace velt
