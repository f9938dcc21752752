// Slices, reversals, transpositions and windows are plain copies of an input that is seen another way: with other sizes
// and strides, and from another first element on. These functions change how a tensor is seen. The compiler calls them
// for sizes that it knows, the executors for those of the run.
#pragma once

#include "foundation/view.h"
#include "ops/data_movement/copy_plan.h"

#include <optional>
#include <span>

namespace velt {

// What a slice takes of one dimension; a squeezed one vanishes.
struct axis_slice { int64_t first = 0, count = 1, step = 1; bool squeezed = false; };

// They leave the data pointer alone, and answer how many elements behind it the first element lies now: `advance` goes
// there.
ptrdiff_t cut(view& tensor, std::span<const axis_slice> slices);         // one per dimension, inside it
ptrdiff_t reverse(view& tensor, uint32_t axes);                          // bit k: dimension k

// `count` elements of one dimension from `first` on; or only element `index`, without the dimension.
ptrdiff_t narrow(view& tensor, size_t axis, size_t first, size_t count);
ptrdiff_t take_member(view& tensor, size_t axis, size_t index);

// Dimension k becomes dimension order[k].
void permute(view& tensor, std::span<const uint64_t> order);

// The dimension becomes two: the windows of `size` elements that begin at every `step`-th one, and what lies in each.
// It holds a window at least, and the tensor has 8 dimensions at most.
void slide(view& tensor, size_t axis, size_t size, size_t step);

// Moves the data by a number of elements.
void advance(view& tensor, ptrdiff_t elements);

// The copy between tensors whose shapes differ by dimensions of size 1 at most; nothing for others.
std::optional<loop_nest<2>> plan_copy(const view& to, const view& from);

// The copy of as many elements in the order of their indices, whatever the shapes; nothing when the numbers differ
// or neither side is packed.
std::optional<loop_nest<2>> plan_reshape(const view& to, const view& from);

}  // namespace velt
