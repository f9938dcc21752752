// The one walk over tensors whose blocks share a scale, a zero point or a table.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

#include <algorithm>
#include <array>

namespace velt {

// Elements of a block along each dimension; 0: the whole dimension. The last block of a dimension may be cut.
using block_sizes = std::array<uint64_t, max_rank>;

// A block for each place along one axis.
constexpr block_sizes channels_along(uint64_t axis) {
  block_sizes blocks{};
  if (axis < blocks.size()) blocks[axis] = 1;
  return blocks;
}

constexpr size_t blocks_along(size_t size, uint64_t block) { return block == 0 ? 1 : (size + block - 1) / block; }

// Strides over the blocks of a tensor, for something that has one entry for each, whatever its rank, or a single one
// for all. Nothing when it has another number of entries.
std::optional<std::array<ptrdiff_t, max_rank>> strides_over_blocks(const view& entries, const view& of,
                                                                   const block_sizes& blocks);

// Dimension by dimension: the elements of two tensors, and what stands still over the blocks.
template <size_t N> struct block_walk {
  struct dimension {
    size_t size = 1;
    size_t block = 1;
    std::array<ptrdiff_t, 2> element{};                // strides of the result and of the codes
    std::array<ptrdiff_t, N> entry{};                  // of the entries that belong to the blocks
    size_t blocks() const { return blocks_along(size, block); }
  };
  std::array<dimension, max_rank + 1> dimensions;      // the slowest one first
  size_t rank = 0;
  dimension first;                                     // its `element` and `entry` are where all begins

  // Adds a dimension inside of those there are; both become one where that changes nothing.
  void add(const dimension& inner) {
    if (inner.size == 1 && rank > 0) return;
    if (rank == 0 || !join(dimensions[rank - 1], inner)) dimensions[rank++] = inner;
  }

  // Calls f(elements, entries, last) for every row of the last dimension, with the places where it begins.
  template <class F> void for_each_row(F&& f) const {
    if (rank == 1) return f(first.element, first.entry, dimensions[0]);
    // The place along each outer dimension is an offset like any other.
    loop_nest<2 + max_rank> rows;
    for (size_t k = rank - 1; k-- > 0;) {
      std::array<ptrdiff_t, 2 + max_rank> steps{dimensions[k].element[0], dimensions[k].element[1]};
      steps[2 + k] = 1;
      rows.add(dimensions[k].size, steps);
    }
    for_each_run(rows, all_rows(rows), [&](const auto& at, size_t) {
      std::array<ptrdiff_t, N> entries = first.entry;
      for (size_t k = 0; k + 1 < rank; ++k)
        for (size_t i = 0; i < N; ++i)
          entries[i] += at[2 + k] / static_cast<ptrdiff_t>(dimensions[k].block) * dimensions[k].entry[i];
      f(std::array{first.element[0] + at[0], first.element[1] + at[1]}, entries, dimensions[rank - 1]);
    });
  }

 private:
  static bool join(dimension& outer, const dimension& inner) {
    const auto continues = [](ptrdiff_t far, ptrdiff_t near, size_t n) {
      return far == near * static_cast<ptrdiff_t>(n);
    };
    if (outer.size != 1)
      for (size_t i = 0; i < 2; ++i)
        if (!continues(outer.element[i], inner.element[i], inner.size)) return false;
    if (outer.size == 1) {
      outer = inner;
      return true;
    }
    const size_t blocks = inner.blocks();
    if (blocks == 1) {                                   // a block of the outer dimension is a run of whole rows
      outer.block *= inner.size;
    } else {
      if (outer.block != 1 || inner.size % inner.block != 0) return false;
      for (size_t i = 0; i < N; ++i)
        if (!continues(outer.entry[i], inner.entry[i], blocks)) return false;
      outer.block = inner.block, outer.entry = inner.entry;
    }
    outer.size *= inner.size, outer.element = inner.element;
    return true;
  }
};

}  // namespace velt
