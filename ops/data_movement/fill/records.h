// Parameters of the operations `fill`, `one_hot`, `non_zero` and of those that write ranges of numbers, as structs that
// are stored in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

#include <cstddef>

namespace velt {

enum : uint32_t {
  KERNEL_MISC_ONE_HOT = 0x1502,
  KERNEL_MISC_FILL,
  KERNEL_MISC_NON_ZERO,
  KERNEL_MISC_FILL_LIKE_DYNAMIC,
  KERNEL_MISC_FILL_DYNAMIC_VALUE = 0x1509,
  KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES,
  KERNEL_RANGE_1D_GENERIC = 0x1800,
  KERNEL_RANGE_1D_GATHER_SHAPE,
  KERNEL_RANGE_1D_N_ELEMENTS
};

// Parameters of `fill` and `make_list`. `value` has the bits of an element of type `value_type`. If the value comes
// from a tensor, this tensor is the last input. Arrays of sizes end at the first 0.
struct velt_graph_fill_params {
  int32_t shape[8];                              // sizes of the output, unless `shape_from_input`
  // For the operation `make_list`, which creates a list of tensors: the length of the list, and the shape of its
  // elements.
  int32_t init_length, elem_shape[8];
  uint8_t shape_from_input, init_length_from_input, elem_shape_from_input, is_list;
  uint32_t value;
  VELTDataType value_type;
};
static_assert(sizeof(velt_graph_fill_params) == 80 && offsetof(velt_graph_fill_params, shape_from_input) == 68);

// Parameters of a `fill` whose output size k is determined by input k. If from_shape[k] is 0, it is the value of this
// input. Otherwise, it is a size of this input's shape, and a further input holds the dimension. These further inputs
// follow the first `rank` inputs.
struct velt_graph_fill_concat_params {
  int32_t from_shape[8];
  uint32_t value;
  int32_t rank;
  VELTDataType value_type;
  uint8_t value_from_input, padding[3];
};
static_assert(sizeof(velt_graph_fill_concat_params) == 48);

struct velt_graph_one_hot_params {
  int32_t axis, one_hot_vector_size;
  uint8_t size_from_input, single_thread, padding[2];
  VELTDataType value_type;
  uint32_t on_value, off_value;
};
static_assert(sizeof(velt_graph_one_hot_params) == 24);

// Parameters of an operation that writes a range of equally spaced numbers. If `start`, `end` or `step` is a constant,
// the field has the bits of an fp32 value if `type` is a floating-point type, and of an int32 value otherwise. If an
// input supplies the value, the input has the type of the output.
struct velt_graph_range_1d_params {
  VELTDataType type;
  uint32_t start, end, step;
  uint8_t start_from_input, end_from_input, step_from_input, padding;
};
static_assert(sizeof(velt_graph_range_1d_params) == 20);

}  // namespace velt
