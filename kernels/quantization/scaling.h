// Quantizes and dequantizes tensors, given the scales and zero points. The elements of a scale block share a scale and
// a zero point.
#pragma once

#include "kernels/quantization/blocked_loop_nest.h"

#include <functional>
#include <span>

namespace velt {

struct block_scales;
struct nibble_values;

// Arguments for computing out = (codes - zero_point) * scale. The result is computed in fp32, and rounded once. `codes`
// are 8-bit or 4-bit integers, or floats. All operands may have different types. Rows of 4-bit codes may be longer than
// rows of `out`, because of padding.
struct dequantizer {
  view out, codes, scale;
  view zero_point;                 // without data, zero points are 0
  view table;                      // 16 floats: the values of the 4-bit codes; without data, codes are integers
  block_sizes block_shape{};       // sizes of the scale blocks
  bool adds_zero_point = false;    // computes out = codes * scale + zero_point instead; only for 4-bit codes

  // Whether some rows have other scales than the first one. If not, a single scale block covers all rows.
  bool has_several_blocks_of_rows() const { return block_shape[0] != 0 && block_shape[0] < out.size[0]; }
};

// Returns a view of a byte tensor in which each byte is a pair of 4-bit codes. Returns other tensors unchanged.
view view_as_nibbles(view bytes);

// Whether `codes` has a code for each element of `tensor`. Rows of 4-bit codes may be longer than rows of `tensor`,
// because models can pad them to whole bytes.
bool has_code_for_each_element(const view& codes, const view& tensor);

// Whether the operands have data, supported types and matching numbers of elements.
bool can_dequantize(const dequantizer& args);

// Returns the values that the 16 possible 4-bit codes stand for. Requires `can_dequantize`.
nibble_values make_nibble_values(const dequantizer& args);

// Converts `count` contiguous scales or zero points to fp32, from element `first` on. `can_dequantize` must support
// their type.
void convert_scales_to_fp32(const view& scales, size_t first, size_t count, float* fp32_scales);

// Dequantizes the codes. Returns 0 on success. Returns -1 and writes nothing if data is missing, a type isn't supported
// or sizes don't match. `threads` is the maximum number of threads, or 0 for all cores.
int dequantize(const dequantizer& args, size_t threads = 1);

// A buffer `out` for the rows of a tensor from `first_row` on. A row consists of all elements with the same index in
// the first dimension.
struct row_destination {
  size_t first_row;
  void* out;
};
// Dequantizes `rows` rows for each destination, on the calling thread. Destinations have the strides of `args.out`, and
// can be in any order. The loops are planned only once. If `rows` is more than 1, each destination must begin with the
// first row of a scale block.
int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations);

// Arguments for computing codes = in * (1 / scale) + zero_point as int8 or uint8, rounded to nearest even and
// saturated. NaN becomes 0. `quantize` has the same return value and the same parameter `threads` as `dequantize`.
struct quantizer {
  view codes, in, scale;
  view zero_point;                 // without data, zero points are 0
  block_sizes block_shape{};
};
int quantize(const quantizer& args, size_t threads = 1);

// Applies any function to a tensor, chunk by chunk, with the matching scales and zero points. Calls process_chunk(out,
// in, n, scales) for chunks of n contiguous elements.
// - Strided elements are gathered into contiguous chunks, and must have at most 4 bytes.
// - Scales and zero points of any type are converted to fp32.
// - The dimension with the largest strides must come first.
//
// Returns -1 without calling the function if sizes don't match.
struct scaled_operands {
  const view &out, &in, &scale, &zero_point;
  const block_sizes& block_shape;
  bool inverts_scale = false;      // passes 1 / scale to the function
  bool is_per_element = false;     // passes a scale and a zero point for each element, and chunks of up to 1024
                                   // elements
};
using chunk_function = std::function<void(void* out, const void* in, size_t n, const block_scales&)>;
int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& process_chunk, size_t threads = 1);

}  // namespace velt
