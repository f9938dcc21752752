// Steps that several operations on images share.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/fill/fill_exec.h"

namespace velt {

// The dimensions of a batch of images [B, C, H, W].
namespace image_axis {
inline constexpr size_t batch = 0, channel = 1, row = 2, column = 3;
}

// Returns the offset of the element with this index in a dimension.
inline ptrdiff_t offset_along(const view& tensor, size_t axis, size_t index) {
  return static_cast<ptrdiff_t>(index) * tensor.stride[axis];
}

// Returns an element of any type as fp32. `offset` is the offset of the element in the tensor.
inline float read_as_float(const view& tensor, ptrdiff_t offset) {
  constexpr size_t element_count = 1;
  float value = 0;
  convert_elements(element_count, tensor.data_type, element_ptr(tensor, offset), VELTDataTypeFloat32, &value);
  return value;
}

// An affine transform of coordinates. The members must keep their order: `affine_grid_sample` casts rows of fp32
// coefficients to this struct.
struct affine_transform {
  float xx, xy, x0, yx, yy, y0;

  float transform_x(float x, float y) const { return xx * x + xy * y + x0; }
  float transform_y(float x, float y) const { return yx * x + yy * y + y0; }
};

// Reads a transform from a row of a matrix, which has the six coefficients in the order of `affine_transform`.
inline affine_transform read_affine_transform(const view& matrix, size_t row) {
  const ptrdiff_t row_offset = offset_along(matrix, 0, row);
  const auto read = [&](size_t column) { return read_as_float(matrix, row_offset + offset_along(matrix, 1, column)); };
  return {.xx = read(0), .xy = read(1), .x0 = read(2), .yx = read(3), .yy = read(4), .y0 = read(5)};
}

// Sets all elements of a floating-point tensor to `value`.
inline void fill_with_value(const view& tensor, float value) {
  constexpr size_t element_count = 1;
  std::byte element[sizeof(float)];
  convert_elements(element_count, VELTDataTypeFloat32, &value, tensor.data_type, element);
  fill_view(tensor, element);
}

// Calls process_items(range) for each chunk of a split, on several threads. The runs of the split are indivisible
// items, such as rows or crops.
template <class F> void for_each_item_chunk(const work_split& split, F&& process_items) {
  for_each_chunk_of_runs(split, process_items);
}

// Splits independent items with the same number of elements into chunks for `for_each_item_chunk`.
inline work_split split_items(size_t item_count, size_t elements_per_item, bool single_thread) {
  return split_groups({.run_count = item_count, .group_size = elements_per_item, .single_thread = single_thread});
}

}  // namespace velt
