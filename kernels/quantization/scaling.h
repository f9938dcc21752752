// Quantizes and dequantizes with given scales and zero points, which each block of elements shares.
#pragma once

#include "kernels/quantization/block_walk.h"

#include <functional>
#include <span>

namespace velt {

struct block_scales;

// out = (codes - zero) * scale, computed in fp32 and rounded once. `codes` are integers of 8 or 4 bits, or floats. Each
// operand has a type of its own. Rows of 4-bit codes may be padded: longer than those of `out`.
struct dequantizer {
  view out, codes, scale;
  view zero;                       // may have no data: 0
  view table;                      // 16 floats, the values of 4-bit codes; may have no data: codes are integers
  block_sizes blocks{};            // each shares an element of `scale` and of `zero`
  bool adds_zero = false;          // out = codes * scale + zero; only for 4-bit codes
};

// Returns a view of bytes as pairs of 4-bit codes. Other tensors are returned as they are.
view as_nibbles(view bytes);

// Returns 0, or -1 without writing anything if data is missing, a type isn't supported or sizes don't match.
// Uses up to `threads` threads, 0 for all.
int dequantize(const dequantizer& args, size_t threads = 1);

// Where to write rows from `first` on. A row is all that has the same index in the first dimension.
struct row_destination {
  size_t first;
  void* out;
};
// Dequantizes `rows` rows for each destination, with the strides of `out`, on the calling thread. Destinations may be
// in any order; the loops are planned once for all. If `rows` > 1, each `first` has to be the first row of a block.
int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations);

// codes = in * (1 / scale) + zero as int8 or uint8, rounded to the nearest, ties to even, and saturated; NaN becomes 0.
// Return value and threads are as for `dequantize`.
struct quantizer {
  view codes, in, scale;
  view zero;                       // may have no data: 0
  block_sizes blocks{};
};
int quantize(const quantizer& args, size_t threads = 1);

// The loops of both functions, for other formulas: calls function(out, in, n, scales) for all elements, in chunks of n
// contiguous ones. Strided elements are gathered into such chunks, and may have up to 4 bytes. Scales and zero points
// of any type are converted to fp32. The slowest dimension, with the largest strides, comes first. Returns -1 without a
// call if sizes don't match.
struct scaled_operands {
  const view &out, &in, &scale, &zero;
  const block_sizes& blocks;
  bool inverts_scale = false;      // the function gets 1 / scale
  bool is_per_element = false;     // it gets a scale and a zero point for each element, and chunks of up to 1024
};
using chunk_function = std::function<void(void* out, const void* in, size_t n, const block_scales&)>;
int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& function, size_t threads = 1);

}  // namespace velt
