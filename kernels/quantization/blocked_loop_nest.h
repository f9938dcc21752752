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
  dimension start_offsets;                             // the offsets at which the loops start, in the members for
                                                       // strides

  // Adds a dimension inside the others. Merges it with the previous innermost dimension if the memory layout allows
  // this.
  void add(const dimension& inner) {
    if (inner.size == 1 && rank > 0) return;
    if (rank == 0 || !merge_dimensions(dimensions[rank - 1], inner)) dimensions[rank++] = inner;
  }

  // Calls process_run(element_offsets, entry_offsets, innermost_dimension) for each iteration of the outer loops.
  template <class F> void for_each_innermost_run(F&& process_run) const {
    if (rank == 1) return process_run(start_offsets.element_strides, start_offsets.entry_strides, dimensions[0]);
    // The entries of an iteration depend on its position in each loop. To get these positions, `outer_nest` has an
    // additional operand for each loop: its stride is 1 in this loop and 0 in all others, so its offset is the loop
    // index.
    loop_nest<2 + max_rank> outer_nest;
    for (size_t k = rank - 1; k-- > 0;) {
      std::array<ptrdiff_t, 2 + max_rank> strides{dimensions[k].element_strides[0], dimensions[k].element_strides[1]};
      strides[2 + k] = 1;
      outer_nest.add_dimension(dimensions[k].size, strides);
    }
    for_each_run(outer_nest, all_runs(outer_nest), [&](const auto& offsets, size_t) {
      std::array<ptrdiff_t, N> entry_offsets = start_offsets.entry_strides;
      for (size_t k = 0; k + 1 < rank; ++k)
        for (size_t i = 0; i < N; ++i)
          entry_offsets[i] +=
              offsets[2 + k] / static_cast<ptrdiff_t>(dimensions[k].block_size) * dimensions[k].entry_strides[i];
      process_run(
          std::array{start_offsets.element_strides[0] + offsets[0], start_offsets.element_strides[1] + offsets[1]},
          entry_offsets, dimensions[rank - 1]);
    });
  }

 private:
  static bool merge_dimensions(dimension& outer, const dimension& inner) {
    const auto is_contiguous = [](ptrdiff_t outer_stride, ptrdiff_t inner_stride, size_t inner_size) {
      return outer_stride == inner_stride * static_cast<ptrdiff_t>(inner_size);
    };
    if (outer.size != 1)
      for (size_t i = 0; i < 2; ++i)
        if (!is_contiguous(outer.element_strides[i], inner.element_strides[i], inner.size)) return false;
    if (outer.size == 1) {
      outer = inner;
      return true;
    }
    const size_t block_count = inner.block_count();
    if (block_count == 1) {                            // the inner dimension isn't split into several scale blocks
      outer.block_size *= inner.size;
    } else {
      if (outer.block_size != 1 || inner.size % inner.block_size != 0) return false;
      for (size_t i = 0; i < N; ++i)
        if (!is_contiguous(outer.entry_strides[i], inner.entry_strides[i], block_count)) return false;
      outer.block_size = inner.block_size, outer.entry_strides = inner.entry_strides;
    }
    outer.size *= inner.size, outer.element_strides = inner.element_strides;
    return true;
  }
};

}  // namespace velt
