// Numbers of few bits, and floats, that share given scales and zero points block by block.
#pragma once

#include "kernels/quantization/block_walk.h"

#include <functional>
#include <span>

namespace velt {

struct block_scales;

// out = (codes - zero) * scale, computed in fp32 and rounded once. `codes` are floats or integers of 8 or 4 bits, and
// each operand has its own type. Rows of 4-bit codes may be longer than those of `out`.
struct dequantizer {
  view out, codes, scale;
  view zero;                       // without data: 0
  view table;                      // 16 floats in place of the numbers that 4-bit codes are; without data: none
  block_sizes blocks{};            // that share an element of `scale` and of `zero`
  bool adds_zero = false;               // out = codes * scale + zero, for 4-bit codes
};

// Bytes seen as two codes of 4 bits each; other tensors as they are.
view as_nibbles(view bytes);

// 0; -1, and nothing written, without data, for other types, and for sizes that don't fit each other.
// Uses up to `threads` threads, 0 for all.
int dequantize(const dequantizer& args, size_t threads = 1);

// Some places of the first dimension: the first of them, and where it goes.
struct row_destination {
  size_t first;
  void* out;
};
// The same on one thread for parts of `rows` places each, in any order: what they share is planned once. Several places
// begin with a multiple of their block, and follow with the strides of `out`.
int dequantize_rows(const dequantizer& args, size_t rows, std::span<const row_destination> destinations);

// codes = in * (1 / scale) + zero, rounded to the nearest even integer of 8 bits and kept in range; a NaN gives 0. The
// answer and the threads are as above.
struct quantizer {
  view codes, in, scale;
  view zero;                       // without data: 0
  block_sizes blocks{};
};
int quantize(const quantizer& args, size_t threads = 1);

// The walk behind both, for other arithmetic: calls run(out, in, n, factors) for all elements, n neighbours at a time.
// Those that lie apart are gathered first; they have up to 4 bytes. Scales and zero points of any type become floats.
// The slowest dimension comes first. -1, and no call, for sizes that don't fit each other.
struct scaled_operands {
  const view &out, &in, &scale, &zero;
  const block_sizes& blocks;
  bool inverts_scale = false;            // the factors are 1 / scale
  bool is_per_element = false;            // each element has factors of its own, in runs of up to 1024
};
using chunk_function = std::function<void(void* out, const void* in, size_t n, const block_scales&)>;
int for_each_scaled_chunk(const scaled_operands& args, const chunk_function& function, size_t threads = 1);

}  // namespace velt
