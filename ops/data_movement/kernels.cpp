// Kernels that move data.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/records.h"
#include "ops/data_movement/slice_exec.h"

#include <algorithm>

namespace velt {
namespace {

// Where the operation moves nothing, the run places one of its operands inside another: it has to be a view of that,
// with a description that can be written.
bool is_placed_in(const Operands& operands, const IR::SerializedTensor& tensor, const IR::SerializedTensor& target) {
  const GraphInternal& graph = operands.graph;
  return graph.functions[graph.subgraphs[operands.subgraph].function].has_dynamic_sizes() &&
         tensor.id.storage() == IR::Storage::view && tensor.layout != IR::Layout::mutable_version &&
         tensor.target() == target.id;
}
bool places_output(const Operands& operands) {
  const uint32_t kernel = operands.op.kernel_id;
  const bool alias = kernel >= KERNEL_COPY_ALIAS_DYNAMIC && kernel <= KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC;
  return !alias || is_placed_in(operands, operands.output(), operands.input());
}

// Whether there is an input for every list of bounds that is no constant.
bool has_bounds(const Operands& operands, size_t fixed_inputs, std::initializer_list<uint8_t> constant) {
  const auto missing = static_cast<size_t>(std::count(constant.begin(), constant.end(), uint8_t{0}));
  return operands.inputs() >= fixed_inputs + missing;
}
bool has_bounds(const Operands& operands, size_t fixed_inputs, const velt_graph_slice_by_index_params& record) {
  return has_bounds(operands, fixed_inputs,
                    {record.begin_is_constant, record.end_is_constant, record.stride_is_constant,
                     record.begin_mask_is_constant, record.end_mask_is_constant});
}

}  // namespace

// Types, sizes and strides are read from the operands.
bool verify(const copy_dynamic_params&, const Operands& operands) { return places_output(operands); }
bool verify(const cast_dynamic_params&, const Operands&) { return true; }
bool verify(const flatten2d_params&, const Operands&) { return true; }
bool verify(const reverse_params&, const Operands&) { return true; }
bool verify(const shape_concat_params&, const Operands&) { return true; }

bool verify(const velt_graph_permute_params& record, const Operands& operands) {
  const size_t rank = operands.input().rank;
  uint64_t used = 0;
  for (size_t k = 0; k < rank; ++k) used |= record.output_axis[k] < rank ? uint64_t{1} << record.output_axis[k] : 0;
  return used == (uint64_t{1} << rank) - 1 && operands.output().rank == rank;
}

bool verify(const concat_dynamic_params& record, const Operands& operands) {
  if (!record.in_place) return true;
  if (operands.op.param_size < sizeof record + operands.inputs()) return false;
  for (size_t i = 0; i < operands.inputs(); ++i)
    if (record.marks()[i] && !is_placed_in(operands, operands.input(i), operands.output())) return false;
  return true;
}

bool verify(const velt_graph_slice_by_index_params& record, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC;
  if (!has_bounds(operands, is_gradient ? 2 : 1, record) || !places_output(operands)) return false;
  return record.split_axis < 0 ||
         (record.split_count > 0 && record.split_index >= 0 && record.split_index < record.split_count);
}

bool verify(const velt_graph_slice_update_dynamic_params& record, const Operands& operands) {
  const bool alias = operands.op.kernel_id == KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC;
  return has_bounds(operands, 2, record.bounds) && record.bounds.split_axis < 0 &&
         (!alias || is_placed_in(operands, operands.input(1), operands.output()));
}

bool verify(const velt_graph_slice_by_size_params& record, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC;
  return has_bounds(operands, is_gradient ? 2 : 1, {record.begin_is_constant, record.size_is_constant}) &&
         places_output(operands);
}

namespace {

constexpr kernel_row copy_record(uint32_t id, const char* name) {
  kernel_row row = kernel<velt_graph_copy_params>(id, name, 1, 1, execute_copy_op);
  row.dump = dump_copy_params;
  return row;
}

constexpr kernel_row slice_update_record(uint32_t id, const char* name) {
  return kernel<velt_graph_slice_update_params>(id, name, 1, 2, execute_slice_update_op);
}

constexpr kernel_row transpose_of_absent_hardware(uint32_t id, const char* name) {
  return plain_kernel(id, name, 1, 1, execute_for_absent_hardware);
}
constexpr kernel_row dynamic_transpose_of_absent_hardware(uint32_t id, const char* name) {
  return kernel<velt_graph_permute_params>(id, name, 1, 1, execute_for_absent_hardware, deduce_permute_shape);
}

constexpr kernel_row rows[] = {
    copy_record(KERNEL_COPY_GENERIC, "KERNEL_COPY_GENERIC"),
    copy_record(KERNEL_COPY_SME2_0, "KERNEL_COPY_SME2_0"),
    copy_record(KERNEL_CAST_GENERIC, "KERNEL_CAST_GENERIC"),
    copy_record(KERNEL_CAST_SME2_0, "KERNEL_CAST_SME2_0"),
    kernel<copy_dynamic_params>(KERNEL_COPY_DYNAMIC, "KERNEL_COPY_DYNAMIC", 1, 1, execute_copy_dynamic_op,
                                deduce_copy_shape),
    kernel<copy_dynamic_params>(KERNEL_COPY_ALIAS_DYNAMIC, "KERNEL_COPY_ALIAS_DYNAMIC", 1, 1, execute_alias_op,
                                deduce_copy_alias_shape),
    kernel<cast_dynamic_params>(KERNEL_CAST_DYNAMIC, "KERNEL_CAST_DYNAMIC", 1, 1, execute_cast_dynamic_op,
                                deduce_cast_shape),

    kernel<copy_dynamic_params>(KERNEL_COPY_RESHAPE_DYNAMIC, "KERNEL_COPY_RESHAPE_DYNAMIC", 1, 2,
                                execute_reshape_dynamic_op, deduce_reshape_shape),
    kernel<copy_dynamic_params>(KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC, "KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC", 1, 2,
                                execute_alias_op, deduce_reshape_alias_shape),
    kernel<copy_dynamic_params>(KERNEL_COPY_RESHAPE_LIKE_DYNAMIC, "KERNEL_COPY_RESHAPE_LIKE_DYNAMIC", 1, 4,
                                execute_reshape_dynamic_op, deduce_reshape_like_shape),
    kernel<flatten2d_params>(KERNEL_COPY_FLATTEN2D_DYNAMIC, "KERNEL_COPY_FLATTEN2D_DYNAMIC", 1, 1,
                             execute_flatten2d_dynamic_op, deduce_flatten2d_shape),

    kernel<velt_graph_permute_params>(KERNEL_COPY_PERMUTE_DYNAMIC, "KERNEL_COPY_PERMUTE_DYNAMIC", 1, 1,
                                      execute_permute_dynamic_op, deduce_permute_shape),
    kernel<velt_graph_transpose_params>(KERNEL_TRANSPOSE2D_GENERIC, "KERNEL_TRANSPOSE2D_GENERIC", 1, 1,
                                        execute_transpose2d_op),
    kernel<velt_graph_permute_params>(KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC, "KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC", 1, 1,
                                      execute_permute_dynamic_op, deduce_permute_shape),
    transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_SME2, "KERNEL_TRANSPOSE2D_SME2"),
    transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA1, "KERNEL_TRANSPOSE2D_VXA1"),
    transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA2, "KERNEL_TRANSPOSE2D_VXA2"),
    transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA3, "KERNEL_TRANSPOSE2D_VXA3"),
    dynamic_transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_SME2_DYNAMIC, "KERNEL_TRANSPOSE2D_SME2_DYNAMIC"),
    dynamic_transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA1_DYNAMIC, "KERNEL_TRANSPOSE2D_VXA1_DYNAMIC"),
    dynamic_transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA2_DYNAMIC, "KERNEL_TRANSPOSE2D_VXA2_DYNAMIC"),
    dynamic_transpose_of_absent_hardware(KERNEL_TRANSPOSE2D_VXA3_DYNAMIC, "KERNEL_TRANSPOSE2D_VXA3_DYNAMIC"),
    kernel<reverse_params>(KERNEL_REVERSE, "KERNEL_REVERSE", 1, 1, execute_reverse_op, deduce_same_shape),

    kernel<concat_dynamic_params>(KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON, "KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON", 1,
                                  1, execute_concat_dynamic_op, deduce_concat_shape),
    kernel<concat_dynamic_params>(KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON,
                                  "KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON", 1, 1, execute_concat_dynamic_op,
                                  deduce_concat_shape),

    kernel<velt_graph_slice_by_index_params>(KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC, "KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC",
                                             1, 1, execute_slice_by_index_dynamic_op, deduce_slice_by_index_shape),
    kernel<velt_graph_slice_by_index_params>(KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC,
                                             "KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC", 1, 1, execute_alias_op,
                                             deduce_slice_by_index_alias_shape),
    kernel<velt_graph_slice_by_size_params>(KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC, "KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC", 1,
                                            1, execute_slice_by_size_dynamic_op, deduce_slice_by_size_shape),
    kernel<velt_graph_slice_by_size_params>(KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC,
                                            "KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC", 1, 1, execute_alias_op,
                                            deduce_slice_by_size_alias_shape),

    slice_update_record(KERNEL_COPY_SLICE_UPDATE, "KERNEL_COPY_SLICE_UPDATE"),
    slice_update_record(KERNEL_COPY_SLICE_UPDATE_VXA1, "KERNEL_COPY_SLICE_UPDATE_VXA1"),
    slice_update_record(KERNEL_COPY_SLICE_UPDATE_VXA2, "KERNEL_COPY_SLICE_UPDATE_VXA2"),
    slice_update_record(KERNEL_COPY_SLICE_UPDATE_VXA3, "KERNEL_COPY_SLICE_UPDATE_VXA3"),
    slice_update_record(KERNEL_COPY_SLICE_UPDATE_SME2_0, "KERNEL_COPY_SLICE_UPDATE_SME2_0"),
    kernel<velt_graph_slice_update_dynamic_params>(KERNEL_COPY_SLICE_UPDATE_DYNAMIC, "KERNEL_COPY_SLICE_UPDATE_DYNAMIC",
                                                   1, 2, execute_slice_update_dynamic_op, deduce_same_shape),
    kernel<velt_graph_slice_update_dynamic_params>(KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC,
                                                   "KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC", 1, 2, execute_alias_op,
                                                   deduce_slice_update_alias_shape),

    kernel<velt_graph_slice_grad_params>(KERNEL_COPY_SLICE_GRAD, "KERNEL_COPY_SLICE_GRAD", 1, 1, execute_slice_grad_op),
    kernel<velt_graph_slice_by_index_params>(KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC,
                                             "KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC", 1, 2,
                                             execute_slice_by_index_grad_dynamic_op, deduce_slice_grad_shape),
    kernel<velt_graph_slice_by_size_params>(KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC,
                                            "KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC", 1, 2,
                                            execute_slice_by_size_grad_dynamic_op, deduce_slice_grad_shape),

    plain_kernel(KERNEL_SHAPE_DEDUCE_RESHAPE, "KERNEL_SHAPE_DEDUCE_RESHAPE", 1, 2, execute_shape_deduce_reshape_op),
    kernel<shape_concat_params>(KERNEL_SHAPE_DEDUCE_CONCAT, "KERNEL_SHAPE_DEDUCE_CONCAT", 1, 1,
                                execute_shape_deduce_concat_op),
};

}  // namespace

extern const std::span<const kernel_row> data_movement_kernels;
const std::span<const kernel_row> data_movement_kernels = rows;

}  // namespace velt
