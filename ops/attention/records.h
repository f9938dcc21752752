// Fused transformer blocks in the serialized graph. They have no parameter records: all that they need comes as
// operands, whose places the kernel id fixes. Outputs stand before the bar, `?` marks what may be missing.
//
//   0x1d40, 0x1d41  output scratch | queries keys scale values heads
//   0x1d4c          output keys values scratch | queries new_keys old_keys scale new_values old_values
//   0x1d4d          output scratch | queries keys scale values
//   0x1d70          output scratch | queries turned_keys values mask_or_scale?
//   0x1d72          output | input cos sin
//   0x1d80          output scratch | params input rms_scale qkv_bias qkv_weights out_bias out_weights rot_cos? rot_sin?
//
// All elements are fp16, but for rotations (0x1d72), which may be fp32, the output of 0x1d80, which may be fp32 too,
// and the number of heads, an int32.
#pragma once

#include "foundation/checked.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace velt {

// The constant "params" of 0x1d80, given as 32 elements of int8. The rotation tables are there when either is rotated.
struct attention_params {
  enum : uint64_t { rotate_query = 1, rotate_key = 2, scale_query = 4, gate = 8 };
  uint64_t flags;
  uint64_t heads, head_dim;
  float norm_epsilon;                    // added to a row's sum of squares
  float query_scale;                     // of rotated queries, if `scale_query` is set
};
static_assert(sizeof(attention_params) == 32);

// Scratch tensors are fp16 of shape [slots, elements of a slot]. As many threads work as there are slots. These are the
// least elements that a slot must have; nothing when they cannot be counted.

// 0x1d70: the queries of a tile, and their scores or probabilities.
constexpr std::optional<size_t> matmul_softmax_matmul_slot(size_t keys, size_t query_size) {
  const auto columns = checked_add(keys, query_size);
  return columns ? checked_mul<size_t>(64, *columns) : columns;
}

// 0x1d80: three regions for matrices of up to `width` columns, the wider of input and heads, and the scores. Sequences
// and models of a million are beyond any memory, and not counted.
constexpr size_t attention_region(size_t rows, size_t width) {
  return align_up(align_up<size_t>(rows, 64) * width, size_t{8192});
}
constexpr std::optional<size_t> attention_slot(size_t rows, size_t width, size_t heads) {
  if (std::max({rows, width, heads}) >= 1 << 20) return std::nullopt;
  return 3 * attention_region(rows, width) + heads * align_up<size_t>(rows, 64) * rows;
}

}  // namespace velt
