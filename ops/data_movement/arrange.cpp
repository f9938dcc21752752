#include "ops/data_movement/arrange.h"

#include "foundation/element.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

// Multiplies a size by a stride. If the product overflows, it wraps around, since signed overflow would be undefined
// behaviour. This only happens for tensors without elements, which may have any strides. Their products are never used.
ptrdiff_t wrapping_multiply(int64_t count, ptrdiff_t stride) {
  return static_cast<ptrdiff_t>(static_cast<size_t>(count) * static_cast<size_t>(stride));
}

// Returns a view of the elements of `packed`, which are contiguous, with the sizes of `target`.
view reshape_packed(const view& packed, const view& target) {
  view result = packed;
  result.rank = target.rank;
  ptrdiff_t stride = 1;
  for (size_t k = target.rank; k-- > 0;) {
    result.size[k] = target.size[k];
    result.stride[k] = stride;
    stride = wrapping_multiply(static_cast<int64_t>(target.size[k]), stride);
  }
  return result;
}

// Returns the first dimension from `axis` on whose size isn't 1, or the rank if there is none.
size_t skip_unit_dimensions(const view& tensor, size_t axis) {
  while (axis < tensor.rank && tensor.size[axis] == 1) ++axis;
  return axis;
}

}  // namespace

// Restricts each dimension to the elements that slices[k] selects. For example, the elements 1, 3 and 5 of a dimension
// with stride 1 become a dimension with size 3 and stride 2, and the offset 1. A squeezed dimension has a single
// selected element, and is removed. Returns the offset of the first selected element.
ptrdiff_t slice_view(view& tensor, std::span<const axis_slice> slices) {
  size_t offset = 0;             // of the first selected element; unsigned, since it wraps like `wrapping_multiply`
  size_t new_rank = 0;
  for (size_t k = 0; k < slices.size(); ++k) {
    const axis_slice& slice = slices[k];
    offset += static_cast<size_t>(wrapping_multiply(slice.first, tensor.stride[k]));
    if (slice.is_squeezed) continue;
    tensor.stride[new_rank] = wrapping_multiply(slice.step, tensor.stride[k]);
    tensor.size[new_rank] = static_cast<size_t>(slice.count);
    ++new_rank;
  }
  tensor.rank = new_rank;
  return static_cast<ptrdiff_t>(offset);
}

ptrdiff_t reverse_view_axes(view& tensor, uint32_t axis_mask) {
  ptrdiff_t offset = 0;
  for (size_t k = 0; k < tensor.rank; ++k) {
    const bool is_reversed = axis_mask >> k & 1;
    if (!is_reversed || tensor.size[k] < 2) continue;
    offset += wrapping_multiply(static_cast<int64_t>(tensor.size[k] - 1), tensor.stride[k]);
    tensor.stride[k] = -tensor.stride[k];
  }
  return offset;
}

ptrdiff_t slice_axis(view& tensor, size_t axis, size_t first, size_t count) {
  tensor.size[axis] = count;
  return wrapping_multiply(static_cast<int64_t>(first), tensor.stride[axis]);
}

ptrdiff_t select_index(view& tensor, size_t axis, size_t index) {
  const ptrdiff_t offset = slice_axis(tensor, axis, index, 1);
  std::copy(tensor.size + axis + 1, tensor.size + tensor.rank, tensor.size + axis);
  std::copy(tensor.stride + axis + 1, tensor.stride + tensor.rank, tensor.stride + axis);
  --tensor.rank;
  return offset;
}

void permute_view_axes(view& tensor, std::span<const uint64_t> target_axes) {
  const view original = tensor;
  for (size_t k = 0; k < tensor.rank; ++k) {
    tensor.size[target_axes[k]] = original.size[k];
    tensor.stride[target_axes[k]] = original.stride[k];
  }
}

void unfold_windows(view& tensor, size_t axis, size_t window_size, size_t step) {
  std::copy_backward(tensor.size + axis, tensor.size + tensor.rank, tensor.size + tensor.rank + 1);
  std::copy_backward(tensor.stride + axis, tensor.stride + tensor.rank, tensor.stride + tensor.rank + 1);
  ++tensor.rank;
  tensor.size[axis] = (tensor.size[axis] - window_size) / step + 1;
  tensor.stride[axis] = wrapping_multiply(static_cast<int64_t>(step), tensor.stride[axis]);
  tensor.size[axis + 1] = window_size;
}

void advance_data(view& tensor, ptrdiff_t elements) { tensor.data = element_ptr(tensor, elements); }

// Pairs the dimensions of both tensors in order, and skips those of size 1. For example, a copy from [2, 1, 3] to [2,
// 3] has two axes. Returns nullopt if the sizes of a pair differ, or if dimensions are left.
std::optional<loop_nest<2>> plan_copy(const view& out, const view& in) {
  std::array<copy_axis, max_rank> axes;
  size_t axis_count = 0;
  size_t out_axis = skip_unit_dimensions(out, 0), in_axis = skip_unit_dimensions(in, 0);
  while (out_axis < out.rank && in_axis < in.rank) {
    if (out.size[out_axis] != in.size[in_axis]) return std::nullopt;
    axes[axis_count] = {
        .size = out.size[out_axis], .out_stride = out.stride[out_axis], .in_stride = in.stride[in_axis]};
    ++axis_count;
    out_axis = skip_unit_dimensions(out, out_axis + 1);
    in_axis = skip_unit_dimensions(in, in_axis + 1);
  }
  const bool has_unmatched_dimension = out_axis < out.rank || in_axis < in.rank;
  if (has_unmatched_dimension) return std::nullopt;
  return plan_copy(std::span(axes).first(axis_count));
}

std::optional<loop_nest<2>> plan_reshape(const view& out, const view& in) {
  if (element_count(out) != element_count(in)) return std::nullopt;
  if (is_packed(in)) return plan_copy(out, reshape_packed(in, out));
  if (is_packed(out)) return plan_copy(reshape_packed(out, in), in);
  return std::nullopt;
}

}  // namespace velt
