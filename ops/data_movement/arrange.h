// Functions that change sizes, strides and offset of a view. They turn slices, reversals, permutations and sliding
// windows into plain strided copies of the changed view. The compiler calls them for static shapes, and executors for
// dynamic ones.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <optional>
#include <span>

namespace velt {

// The elements of a slice along one dimension. If `is_squeezed`, the dimension is removed.
struct axis_slice { int64_t first = 0, count = 1, step = 1; bool is_squeezed = false; };

// These functions don't change the data pointer. They return the offset of the new first element, in elements, which
// `advance` adds to the pointer.
ptrdiff_t slice_view(view& tensor, std::span<const axis_slice> slices);  // one slice per dimension, within its bounds
ptrdiff_t reverse(view& tensor, uint32_t axes);                          // bit k of `axes`: dimension k

// `narrow` keeps `count` elements of a dimension, from `first` on. `select_index` keeps one and removes the dimension.
ptrdiff_t narrow(view& tensor, size_t axis, size_t first, size_t count);
ptrdiff_t select_index(view& tensor, size_t axis, size_t index);

// Makes dimension k dimension order[k].
void permute(view& tensor, std::span<const uint64_t> order);

// Replaces a dimension by two: the windows, which begin at every `step`-th element, and the `size` elements of a
// window. The dimension has at least `size` elements, and the tensor at most 8 dimensions.
void unfold_windows(view& tensor, size_t axis, size_t size, size_t step);

// Moves the data pointer by a number of elements.
void advance(view& tensor, ptrdiff_t elements);

// Plans a copy between tensors whose shapes differ at most by dimensions of size 1. Returns nullopt for other shapes.
std::optional<loop_nest<2>> plan_copy(const view& out, const view& in);

// Plans a copy that keeps the row-major order of the elements, between any shapes. Returns nullopt if the numbers of
// elements differ, or if neither tensor is packed.
std::optional<loop_nest<2>> plan_reshape(const view& out, const view& in);

}  // namespace velt
