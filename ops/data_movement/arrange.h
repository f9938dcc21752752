// Functions that change the sizes, strides and offset of a tensor view without moving elements. A slice, reversal,
// permutation or sliding window then only takes a strided copy of the changed view. The compiler calls these functions
// for static shapes, and graphs call them at run time for dynamic shapes.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <optional>
#include <span>

namespace velt {

// The elements first, first + step, ... of a dimension, `count` in total. If `is_squeezed`, the dimension is removed
// from the result.
struct axis_slice { int64_t first = 0, count = 1, step = 1; bool is_squeezed = false; };

// These functions change the sizes and strides of the view `tensor`, but not its data pointer. They return the offset
// from the old to the new first element, in elements. Callers pass it to `advance_data`.
ptrdiff_t slice_view(view& tensor, std::span<const axis_slice> slices);  // slices[k] selects elements of dimension k
ptrdiff_t reverse_view_axes(view& tensor, uint32_t axis_mask);           // bit k of the mask: reverses dimension k

// `slice_axis` restricts dimension `axis` to `count` elements, beginning with element `first`. `select_index` restricts
// it to a single element, and removes the dimension. Both return the offset of the new first element.
ptrdiff_t slice_axis(view& tensor, size_t axis, size_t first, size_t count);
ptrdiff_t select_index(view& tensor, size_t axis, size_t index);

// Permutes the dimensions: dimension k becomes dimension target_axes[k].
void permute_view_axes(view& tensor, std::span<const uint64_t> target_axes);

// Makes a view of the sliding windows along dimension `axis`. Two dimensions replace `axis`: the index of the window,
// and the position in the window. Successive windows begin `step` elements apart. The dimension must have at least
// `window_size` elements, and the new view at most 8 dimensions.
void unfold_windows(view& tensor, size_t axis, size_t window_size, size_t step);

// Moves the data pointer by a number of elements.
void advance_data(view& tensor, ptrdiff_t elements);

// Returns the loop nest that copies `in` to `out`. The shapes may differ by dimensions of size 1. Returns nullopt if
// they differ otherwise.
std::optional<loop_nest<2>> plan_copy(const view& out, const view& in);

// Returns the loop nest that copies `in` to `out` in row-major order, whatever their shapes. Returns nullopt if the
// numbers of elements differ, or if neither tensor is packed.
std::optional<loop_nest<2>> plan_reshape(const view& out, const view& in);

}  // namespace velt
