// Kernels that make tensors from numbers and places, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"

namespace velt {
namespace {

bool is_int32(const Operands& operands, const IR::SerializedTensor& tensor) {
  return operands.type_of(tensor) == VELTDataTypeInt32;
}
// What a word of a record holds.
bool fits_word(VELTDataType type) { return element_bytes(type) != 0 && element_bytes(type) <= sizeof(uint32_t); }

}  // namespace

static bool verify(const velt_graph_fill_params& record, const Operands& operands) {
  const size_t sizes = record.is_list ? size_t{record.init_length_from_input == 1} + (record.elem_shape_from_input == 1)
                                      : record.shape_from_input == 1;
  return record.init_length_from_input <= 1 && record.elem_shape_from_input <= 1 && record.shape_from_input <= 1 &&
         operands.inputs() >= sizes + (operands.op.kernel_id == KERNEL_MISC_FILL_DYNAMIC_VALUE);
}

static bool verify(const velt_graph_fill_concat_params& record, const Operands& operands) {
  if (record.rank < 0 || record.rank > 8 || operands.output().rank != static_cast<uint32_t>(record.rank)) return false;
  const auto rank = static_cast<size_t>(record.rank);
  size_t numbers = rank;
  for (size_t k = 0; k < rank; ++k) numbers += record.from_shape[k] != 0;
  if (operands.inputs() < numbers + (record.value_from_input != 0)) return false;
  for (size_t k = 0, next = rank; k < rank; ++k)
    if (!is_int32(operands, operands.input(record.from_shape[k] ? next++ : k))) return false;
  return true;
}

static bool verify(const velt_graph_one_hot_params& record, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  return record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank && operands.input().rank + 1 == rank &&
         operands.inputs() > size_t{record.size_from_input != 0} && fits_word(operands.type_of(operands.output()));
}

static bool verify(const velt_graph_range_1d_params& record, const Operands& operands) {
  const uint32_t kernel = operands.op.kernel_id;
  if (operands.output().rank != 1 || operands.type_of(operands.output()) != record.type) return false;
  if (kernel == KERNEL_RANGE_1D_GATHER_SHAPE)
    return record.type == VELTDataTypeInt32 && operands.inputs() == 2 && is_int32(operands, operands.input(1));
  if (kernel == KERNEL_RANGE_1D_N_ELEMENTS) return record.type == VELTDataTypeInt32 && operands.inputs() == 1;
  if (record.type != VELTDataTypeFloat16 && record.type != VELTDataTypeFloat32 && record.type != VELTDataTypeInt32)
    return false;
  const size_t bounds = size_t{record.start_from_input != 0} + (record.end_from_input != 0) +
                        (record.step_from_input != 0);
  if (operands.inputs() != bounds) return false;
  for (size_t i = 0; i < bounds; ++i)
    if (operands.type_of(operands.input(i)) != record.type) return false;
  return true;
}

namespace {

constexpr kernel_row non_zero_row() {
  kernel_row row = plain_kernel(named<KERNEL_MISC_NON_ZERO>, 1, 1, execute_non_zero_op, deduce_non_zero_shape);
  row.verify = [](const Operands& operands) {
    return operands.output().rank == 2 && is_int32(operands, operands.output());
  };
  return row;
}

constexpr kernel_row rows[] = {
    kernel<velt_graph_one_hot_params>(named<KERNEL_MISC_ONE_HOT>, 1, 1, execute_one_hot_op, deduce_one_hot_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL>, 1, 0, execute_fill_op, deduce_fill_shape),
    non_zero_row(),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_LIKE_DYNAMIC>, 1, 1, execute_fill_like_dynamic_op,
                                   deduce_same_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_DYNAMIC_VALUE>, 1, 1, execute_fill_dynamic_value_op,
                                   deduce_fill_shape),
    kernel<velt_graph_fill_concat_params>(named<KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES>, 1, 0,
                                          execute_fill_like_concatenated_shapes_op,
                                          deduce_fill_like_concatenated_shapes_shape),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GENERIC>, 1, 0, execute_range_1d_op,
                                       deduce_range_1d_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GATHER_SHAPE>, 1, 2, execute_range_1d_like_op,
                                       deduce_range_1d_gather_shape_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_N_ELEMENTS>, 1, 1, execute_range_1d_like_op,
                                       deduce_range_1d_n_elements_length),
};

}  // namespace

extern const std::span<const kernel_row> fill_kernels = rows;

}  // namespace velt
