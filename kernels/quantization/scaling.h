// Quantizes and dequantizes with given scales and zero points, which are shared by the elements of a scale block.
#pragma once

#include "kernels/quantization/blocked_loop_nest.h"

#include <functional>
#include <span>

namespace velt {

struct block_scales;

// Computes out = (codes - zero) * scale in fp32, and rounds once. `codes` are integers of 8 or 4 bits, or floats. The
// types of the operands are independent. Rows of 4-bit codes may be longer than those of `out`, because of padding.
struct dequantizer {
  view out, codes, scale;
  view zero;                       // without data: 0
  view table;                      // 16 floats, the values of 4-bit codes; without data, codes are integers
  block_sizes blocks{};            // sizes of the scale blocks
  bool adds_zero = false;          // then out = codes * scale + zero; only for 4-bit codes
};

// Returns a view of bytes as pairs of 4-bit codes. Other tensors are returned as they are.
view as_nibbles(view bytes);

// Returns 0, or -1 without writing anything if data is missing, a type isn't supported or sizes don't match.
// Uses up to `threads` threads, 0 for all.
int dequantize(const dequantizer& args, size_t threads = 1);

// The memory for rows from `first` on. A row has all elements with the same index in the first dimension.
struct row_destination {
  size_t first;
  void* out;
};
// Dequantizes `rows` rows for each destination, with the strides of `out`, on the calling thread. Destinations can be
// in any order; the loops are planned once for all. If `rows` > 1, each `first` must be the first row of a scale block.
int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations);

// Computes codes = in * (1 / scale) + zero as int8 or uint8, rounded to the nearest with ties to even, and saturated.
// NaN becomes 0. The return value and `threads` are those of `dequantize`.
struct quantizer {
  view codes, in, scale;
  view zero;                       // without data: 0
  block_sizes blocks{};
};
int quantize(const quantizer& args, size_t threads = 1);

// The loops of both functions, for other formulas. Calls function(out, in, n, scales) for all elements, in chunks of n
// contiguous elements. Strided elements are gathered into such chunks, and may have up to 4 bytes. Scales and zero
// points of any type are converted to fp32. The dimension with the largest strides comes first. Returns -1 without
// calling the function if sizes don't match.
struct scaled_operands {
  const view &out, &in, &scale, &zero;
  const block_sizes& blocks;
  bool inverts_scale = false;      // the function receives 1 / scale
  bool is_per_element = false;     // the function receives a scale and a zero point for each element, and chunks of up
                                   // to 1024 elements
};
using chunk_function = std::function<void(void* out, const void* in, size_t n, const block_scales&)>;
int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& function, size_t threads = 1);

}  // namespace velt
