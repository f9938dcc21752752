// Loop nests over tensors that are split into scale blocks. The elements of a scale block share a scale, a zero point
// or a palette.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <algorithm>
#include <array>

namespace velt {

// Size of a scale block along each dimension, in elements. 0 means the whole dimension. The last block may be shorter.
using block_sizes = std::array<uint64_t, max_rank>;

// Returns the block sizes of a tensor that has one scale per channel. `axis` is the dimension of the channels.
constexpr block_sizes per_channel_blocks(uint64_t axis) {
  block_sizes block_shape{};
  if (axis < block_shape.size()) block_shape[axis] = 1;
  return block_shape;
}

constexpr size_t count_blocks(size_t size, uint64_t block_size) {
  return block_size == 0 ? 1 : (size + block_size - 1) / block_size;
}

// Returns the strides of `entries` from one scale block of `tensor` to the next, for each dimension of `tensor`.
// `entries` must have one element for each scale block, in any shape, or a single element for all blocks. Returns
// nullopt if the number of elements is different.
std::optional<std::array<ptrdiff_t, max_rank>> strides_over_blocks(const view& entries, const view& tensor,
                                                                   const block_sizes& block_shape);

// A loop nest over the elements of two tensors, an output and an input, and over the entries of N other tensors, which
// have one entry for each scale block.
template <size_t N> struct blocked_loop_nest {
  struct dimension {
    size_t size = 1;
    size_t block_size = 1;
    std::array<ptrdiff_t, 2> element_strides{};        // strides of the output and of the input
    std::array<ptrdiff_t, N> entry_strides{};          // strides of the entries between adjacent scale blocks
    size_t block_count() const { return count_blocks(size, block_size); }
  };
  std::array<dimension, max_rank + 1> dimensions;      // the outermost dimension comes first
  size_t rank = 0;
  // The offsets at which the loops start.
  std::array<ptrdiff_t, 2> first_element_offsets{};
  std::array<ptrdiff_t, N> first_entry_offsets{};

  // Adds a dimension inside the others. Merges it with the previous innermost dimension if the memory layout allows
  // this.
  void add(const dimension& inner) {
    if (inner.size == 1 && rank > 0) return;
    if (rank == 0 || !merge_dimensions(dimensions[rank - 1], inner)) dimensions[rank++] = inner;
  }

  // Calls process_run(element_offsets, entry_offsets, innermost_dimension) for each iteration of the outer loops.
  // `element_offsets` has the offsets of the output and the input, and `entry_offsets` those of the entries, such as
  // scales, for the scale block with which the run begins.
  template <class F> void for_each_innermost_run(F&& process_run) const {
    if (rank == 1) return process_run(first_element_offsets, first_entry_offsets, dimensions[0]);
    // The entries of an iteration depend on its index in each loop. To get these indices, `outer_nest` has an
    // additional operand for each loop: its stride is 1 in this loop and 0 in all others, so its offset is the loop
    // index.
    constexpr size_t first_index_operand = 2;          // after the output and the input
    loop_nest<first_index_operand + max_rank> outer_nest;
    for (size_t k = rank - 1; k-- > 0;) {
      std::array<ptrdiff_t, first_index_operand + max_rank> strides{};
      std::ranges::copy(dimensions[k].element_strides, strides.begin());
      strides[first_index_operand + k] = 1;
      outer_nest.add_dimension(dimensions[k].size, strides);
    }
    for_each_run(outer_nest, all_runs(outer_nest), [&](const auto& offsets, size_t) {
      const std::array element_offsets{first_element_offsets[0] + offsets[0], first_element_offsets[1] + offsets[1]};
      process_run(element_offsets, find_entry_offsets(&offsets[first_index_operand]), dimensions[rank - 1]);
    });
  }

 private:
  // Returns the offsets of the entries for an iteration. `loop_indices` has its index in each outer loop.
  std::array<ptrdiff_t, N> find_entry_offsets(const ptrdiff_t* loop_indices) const {
    std::array<ptrdiff_t, N> entry_offsets = first_entry_offsets;
    for (size_t k = 0; k + 1 < rank; ++k) {
      const ptrdiff_t block_index = loop_indices[k] / static_cast<ptrdiff_t>(dimensions[k].block_size);
      for (size_t i = 0; i < N; ++i) entry_offsets[i] += block_index * dimensions[k].entry_strides[i];
    }
    return entry_offsets;
  }

  // Merges `inner` into `outer`, and returns true, if one loop can replace both. `inner` is the loop directly inside
  // `outer`.
  //
  // Example: the loops over a contiguous tensor of 4 x 6 elements become one loop over 24 elements. If each row has its
  // own scale, this loop has blocks of 6 elements.
  static bool merge_dimensions(dimension& outer, const dimension& inner) {
    if (outer.size == 1) {
      outer = inner;
      return true;
    }
    const auto is_contiguous = [](ptrdiff_t outer_stride, ptrdiff_t inner_stride, size_t inner_size) {
      return outer_stride == inner_stride * static_cast<ptrdiff_t>(inner_size);
    };
    for (size_t i = 0; i < 2; ++i)
      if (!is_contiguous(outer.element_strides[i], inner.element_strides[i], inner.size)) return false;

    const size_t inner_block_count = inner.block_count();
    if (inner_block_count == 1) {
      // The scale blocks contain the whole inner dimension.
      outer.block_size *= inner.size;
    } else {
      // The scale blocks only extend along the inner dimension. All must have the same size, and contiguous entries.
      if (outer.block_size != 1 || inner.size % inner.block_size != 0) return false;
      for (size_t i = 0; i < N; ++i)
        if (!is_contiguous(outer.entry_strides[i], inner.entry_strides[i], inner_block_count)) return false;
      outer.block_size = inner.block_size;
      outer.entry_strides = inner.entry_strides;
    }
    outer.size *= inner.size;
    outer.element_strides = inner.element_strides;
    return true;
  }
};

}  // namespace velt
