// Kernels that move data.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/copy_shapes.h"
#include "ops/data_movement/records.h"
#include "ops/data_movement/slice/slice_exec.h"
#include "ops/joined.h"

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

bool verify(const velt_graph_reverse_sequence_params& record, const Operands& operands) {
  const auto rank = static_cast<int32_t>(operands.input().rank);
  const auto is_axis = [&](int32_t axis) { return axis >= 0 && axis < rank; };
  return is_axis(record.seq_axis) && is_axis(record.batch_axis) && record.seq_axis != record.batch_axis &&
         operands.output().rank == operands.input().rank && operands.input(1).rank == 1 &&
         operands.type_of(operands.output()) == operands.type_of(operands.input());
}

bool verify(const velt_graph_concat_and_slice_params& record, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  const VELTDataType type = operands.type_of(operands.output());
  const auto fits = [&](const IR::SerializedTensor& tensor) {
    return tensor.rank == rank && operands.type_of(tensor) == type;
  };
  const uint64_t longest = uint64_t{1} << 62;      // sums stay numbers
  return rank != 0 && rank <= max_rank && element_bytes(type) != 0 && fits(operands.output(1)) &&
         fits(operands.input()) && fits(operands.input(1)) && record.slice_count0 < longest &&
         record.slice_start0 < longest && record.slice_count1 < longest && record.slice_start1 < longest;
}

bool verify(const velt_graph_stack_params& record, const Operands& operands) {
  return record.axis < operands.output().rank;
}

bool verify(const velt_graph_sliding_windows_params& record, const Operands& operands) {
  return record.axis < operands.input().rank && record.size > 0 && record.stride > 0;
}

// Groups are those of the operands' memory, and no dimension has two kinds of them.
bool verify(const velt_graph_interleave_params& record, const Operands& operands) {
  const auto factor_of = [&](const IR::SerializedTensor& tensor, size_t k) -> uint64_t {
    const uint16_t* factors = get_tensor_interleave_factors(operands.graph, tensor);
    return factors ? factors[k] : 1;
  };
  const uint32_t rank = operands.output().rank;
  size_t axes = rank;
  if (operands.input().rank != rank || rank > max_rank) return false;
  for (size_t k = 0; k < rank; ++k) {
    const uint64_t to = std::max(record.output_factors[k], uint64_t{1}),
                   from = std::max(record.input_factors[k], uint64_t{1});
    if (to != factor_of(operands.output(), k) || from != factor_of(operands.input(), k)) return false;
    if (to != 1 && from != 1 && to != from) return false;
    axes += to != 1 || from != 1;
  }
  return axes <= loop_nest<2>::capacity &&
         (operands.inputs() < 2 || operands.type_of(operands.input(1)) == VELTDataTypeInt64);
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

// Bounds are evaluated when they are needed.
bool verify(const velt_graph_slice_expr_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return rank <= max_rank && std::all_of(record.stride, record.stride + rank, [](int64_t step) { return step >= 1; });
}

bool verify(const velt_graph_slice_by_size_params& record, const Operands& operands) {
  const bool is_gradient = operands.op.kernel_id == KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC;
  return has_bounds(operands, is_gradient ? 2 : 1, {record.begin_is_constant, record.size_is_constant}) &&
         places_output(operands);
}

namespace {

constexpr kernel_row copy_record(kernel_name name) {
  kernel_row row = kernel<velt_graph_copy_params>(name, 1, 1, execute_copy_op);
  row.dump = dump_copy_params;
  return row;
}

template <class Record> constexpr kernel_row alias(kernel_name name, uint8_t inputs, int (*shapes)(const ShapeCall&)) {
  kernel_row row = kernel<Record>(name, 1, inputs, execute_alias_op, shapes);
  row.is_alias = true;
  return row;
}
constexpr kernel_row reads_groups(kernel_row row) {
  row.reads_groups = true;
  return row;
}

constexpr kernel_row slice_update_record(kernel_name name) {
  return kernel<velt_graph_slice_update_params>(name, 1, 2, execute_slice_update_op);
}

constexpr kernel_row transpose_of_absent_hardware(kernel_name name) {
  return plain_kernel(name, 1, 1, execute_for_absent_hardware);
}
constexpr kernel_row dynamic_transpose_of_absent_hardware(kernel_name name) {
  return kernel<velt_graph_permute_params>(name, 1, 1, execute_for_absent_hardware, deduce_permute_shape);
}

constexpr kernel_row rows[] = {
    joined(run_joined_copies, copy_record(named<KERNEL_COPY_GENERIC>)),
    copy_record(named<KERNEL_COPY_SME2_0>),
    {named<KERNEL_COPY_VXA1>},
    {named<KERNEL_COPY_VXA2>},
    {named<KERNEL_COPY_VXA3>},
    copy_record(named<KERNEL_CAST_GENERIC>),
    copy_record(named<KERNEL_CAST_SME2_0>),
    {named<KERNEL_CAST_VXA1>},
    {named<KERNEL_CAST_VXA2>},
    {named<KERNEL_CAST_VXA3>},
    kernel<copy_dynamic_params>(named<KERNEL_COPY_DYNAMIC>, 1, 1, execute_copy_dynamic_op, deduce_copy_shape),
    alias<copy_dynamic_params>(named<KERNEL_COPY_ALIAS_DYNAMIC>, 1, deduce_copy_alias_shape),
    kernel<cast_dynamic_params>(named<KERNEL_CAST_DYNAMIC>, 1, 1, execute_cast_dynamic_op, deduce_cast_shape),

    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_DYNAMIC>, 1, 2, execute_reshape_dynamic_op,
                                deduce_reshape_shape),
    alias<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC>, 2, deduce_reshape_alias_shape),
    kernel<copy_dynamic_params>(named<KERNEL_COPY_RESHAPE_LIKE_DYNAMIC>, 1, 4, execute_reshape_dynamic_op,
                                deduce_reshape_like_shape),
    kernel<flatten2d_params>(named<KERNEL_COPY_FLATTEN2D_DYNAMIC>, 1, 1, execute_flatten2d_dynamic_op,
                             deduce_flatten2d_shape),

    kernel<velt_graph_permute_params>(named<KERNEL_COPY_PERMUTE_DYNAMIC>, 1, 1, execute_permute_dynamic_op,
                                      deduce_permute_shape),
    kernel<velt_graph_transpose_params>(named<KERNEL_TRANSPOSE2D_GENERIC>, 1, 1, execute_transpose2d_op),
    kernel<velt_graph_permute_params>(named<KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC>, 1, 1, execute_permute_dynamic_op,
                                      deduce_permute_shape),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_SME2>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA1>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA2>),
    transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA3>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_SME2_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA1_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA2_DYNAMIC>),
    dynamic_transpose_of_absent_hardware(named<KERNEL_TRANSPOSE2D_VXA3_DYNAMIC>),
    kernel<reverse_params>(named<KERNEL_REVERSE>, 1, 1, execute_reverse_op, deduce_same_shape),

    kernel<velt_graph_reverse_sequence_params>(named<KERNEL_REVERSE_SEQUENCE>, 1, 2, execute_reverse_sequence_op,
                                               deduce_same_shape),
    kernel<velt_graph_concat_and_slice_params>(named<KERNEL_CONCAT_AND_SLICE>, 2, 2, execute_concat_and_slice_op,
                                               deduce_leading_dimension),
    kernel<velt_graph_stack_params>(named<KERNEL_COPY_STACK_DYNAMIC>, 1, 1, execute_stack_dynamic_op,
                                    deduce_stack_shape),
    kernel<velt_graph_sliding_windows_params>(named<KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC>, 1, 1,
                                              execute_sliding_windows_dynamic_op, deduce_sliding_windows_shape),
    reads_groups(kernel<velt_graph_interleave_params>(named<KERNEL_COPY_INTERLEAVE_DYNAMIC>, 1, 1,
                                                      execute_copy_interleave_dynamic_op, deduce_same_shape)),

    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON>, 1, 1, execute_concat_dynamic_op,
                                  deduce_concat_shape),
    kernel<concat_dynamic_params>(named<KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON>, 1, 1, execute_concat_dynamic_op,
                                  deduce_concat_shape),

    kernel<velt_graph_slice_by_index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_DYNAMIC>, 1, 1,
                                             execute_slice_by_index_dynamic_op, deduce_slice_by_index_shape),
    alias<velt_graph_slice_by_index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC>, 1,
                                            deduce_slice_by_index_alias_shape),
    kernel<velt_graph_slice_by_size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_DYNAMIC>, 1, 1,
                                            execute_slice_by_size_dynamic_op, deduce_slice_by_size_shape),
    alias<velt_graph_slice_by_size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_ALIAS_DYNAMIC>, 1,
                                           deduce_slice_by_size_alias_shape),

    kernel<velt_graph_slice_expr_params>(named<KERNEL_COPY_SLICE_EXPR>, 1, 1, execute_slice_expr_op,
                                         deduce_slice_expr_shape),
    plain_kernel(named<KERNEL_COPY_APPEND_SLICE_KORV_V0>, 1, 4, execute_append_slice_between_op, deduce_same_shape),
    kernel<velt_graph_slice_expr_params>(named<KERNEL_COPY_APPEND_SLICE_KORV_V1>, 1, 2, execute_append_slice_korv_op,
                                         deduce_same_shape),

    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA1>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA2>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_VXA3>),
    slice_update_record(named<KERNEL_COPY_SLICE_UPDATE_SME2_0>),
    kernel<velt_graph_slice_update_dynamic_params>(named<KERNEL_COPY_SLICE_UPDATE_DYNAMIC>, 1, 2,
                                                   execute_slice_update_dynamic_op, deduce_same_shape),
    alias<velt_graph_slice_update_dynamic_params>(named<KERNEL_COPY_SLICE_UPDATE_ALIAS_DYNAMIC>, 2,
                                                  deduce_slice_update_alias_shape),

    kernel<velt_graph_slice_grad_params>(named<KERNEL_COPY_SLICE_GRAD>, 1, 1, execute_slice_grad_op),
    kernel<velt_graph_slice_by_index_params>(named<KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC>, 1, 2,
                                             execute_slice_by_index_grad_dynamic_op, deduce_slice_grad_shape),
    kernel<velt_graph_slice_by_size_params>(named<KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC>, 1, 2,
                                            execute_slice_by_size_grad_dynamic_op, deduce_slice_grad_shape),

    plain_kernel(named<KERNEL_SHAPE_DEDUCE_RESHAPE>, 1, 2, execute_shape_deduce_reshape_op),
    kernel<shape_concat_params>(named<KERNEL_SHAPE_DEDUCE_CONCAT>, 1, 1, execute_shape_deduce_concat_op),
};

}  // namespace

extern const std::span<const kernel_row> data_movement_kernels = rows;

}  // namespace velt
