// Executes the operations `topk`, `argsort` and `non_maximum_suppression` in compiled graphs, infers the shapes of
// their results, and checks their parameters.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "ops/one_thread.h"
#include "ops/sorting/records.h"
#include "qef/shape_rules_windows.h"

#include <atomic>

namespace velt {

static bool is_valid_operation(const velt_graph_topk_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  const VELTDataType type = operands.type_of(operands.input());
  if (params.k < 1) return false;
  if (rank > max_rank || params.axis < 0 || static_cast<uint32_t>(params.axis) >= rank) return false;
  if (!supports_top_k(type)) return false;
  if (operands.output().rank != rank || operands.type_of(operands.output()) != type) return false;
  if (operands.output_count() == 1) return true;
  constexpr size_t index_output = 1;             // the optional second output
  return operands.output_count() == 2 && operands.output(index_output).rank == rank &&
         is_top_k_index_type(operands.type_of(index_output));
}

static bool is_valid_operation(const velt_graph_argsort_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return can_sort_indices(operands.type_of(operands.input())) &&
         operands.type_of(operands.output()) == VELTDataTypeInt32 && operands.output().rank == rank &&
         rank <= max_rank && params.axis >= 0 && static_cast<uint32_t>(params.axis) < rank;
}

// Whether the operands of a non-maximum suppression have valid types and ranks. `positions` has the indices of those
// outputs that depend on whether the number of selected boxes is an output, too. The last two outputs are scratch
// tensors.
static bool is_valid_operation(const velt_graph_nms_params& params, const Operands& operands) {
  // The number of selected boxes is an output if, and only if, there is a threshold.
  if (params.has_score_threshold > 1 || params.has_n_selected != params.has_score_threshold) return false;
  const nms_operands positions(params);
  if (operands.output_count() != positions.output_count || operands.input_count() < 2) return false;
  const VELTDataType type = operands.type_of(operands.input());
  if (!is_floating(type)) return false;
  const auto has_rank_and_type = [&](const IR::SerializedTensor& tensor, uint32_t rank, VELTDataType expected_type) {
    return tensor.rank == rank && operands.type_of(tensor) == expected_type;
  };
  const IR::SerializedTensor& indices = operands.output(nms_operands::out_indices);
  if (positions.has_selected_count &&
      !has_rank_and_type(operands.output(nms_operands::selected_count), 1, VELTDataTypeInt32))
    return false;
  return has_rank_and_type(operands.input(nms_operands::boxes), 3, type) &&
         has_rank_and_type(operands.input(nms_operands::scores), 3, type) &&
         has_rank_and_type(operands.output(nms_operands::out_boxes), 3, type) &&
         has_rank_and_type(operands.output(nms_operands::out_scores), 3, type) && indices.rank == 2 &&
         is_top_k_index_type(operands.type_of(indices)) &&
         has_rank_and_type(operands.output(positions.best_scores), 1, type) &&
         has_rank_and_type(operands.output(positions.sorted_boxes), 1, VELTDataTypeInt32);
}

namespace {

int execute_topk_op(const OpCall& call, const view& values, const view& input) {
  const auto& params = op_params<velt_graph_topk_params>(call);
  const auto axis = static_cast<size_t>(params.axis);
  view expected_shape = input;
  expected_shape.size[axis] = static_cast<size_t>(params.k);
  if (!have_same_sizes(values, expected_shape)) return -1;
  view indices;                                  // stays without data if the operation has no second output
  if (call.output_count() > 1) {
    indices = make_tensor_view(call.context, call.output(1));
    if (!indices.data || !have_same_sizes(indices, expected_shape)) return -1;
  }
  // without indices, their type is 0, and only the length of the column is checked
  if (!can_hold_top_k_positions(input.size[axis], indices.data_type))
    return call.fail(unsupported, index_type_too_small);
  const bool single_thread = is_single_threaded<velt_graph_topk_params>(call);
  return find_top_k(input, values, indices, axis, params.ascending, single_thread) ? 0 : -1;
}

int execute_argsort_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_argsort_params>(call);
  const auto axis = static_cast<size_t>(params.axis);
  if (!have_same_sizes(in, out)) return -1;
  const size_t row_length = in.size[axis];
  if (!can_hold_indices(out.data_type, row_length)) return call.fail(unsupported, index_type_too_small);

  nest_plan<2> row_plan;                         // each iteration sorts a row along the axis
  for (size_t k = 0; k < in.rank; ++k)
    if (k != axis) row_plan.nest.add_dimension(in.size[k], {out.stride[k], in.stride[k]});
  // Estimated time for sorting an element, relative to the time for adding an element to a sum.
  constexpr size_t element_cost = 32;
  row_plan.split = split_groups({.run_count = row_plan.nest.run_count(),
                                 .group_size = element_cost * row_length,
                                 .single_thread = params.single_thread != 0});
  std::atomic<int> status = 0;
  parallel_runs(row_plan, [&](const auto& offsets, size_t) {
    const auto [out_offset, in_offset] = offsets;
    const bool is_sorted = sort_indices(in.data_type, row_length, element_ptr(in, in_offset), in.stride[axis],
                                        static_cast<int32_t*>(out.data) + out_offset, out.stride[axis],
                                        params.ascending);
    if (!is_sorted) status = -1;
  });
  return status;
}

// Sets the size of the output along the axis to k. If the input is shorter, which is possible for a dynamic size, the
// remaining results are 0.
int deduce_topk_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_topk_params>(call);
  QEF::shape output_shape = input_sizes(call);
  output_shape[static_cast<size_t>(params.axis)] = params.k;
  for (size_t i = 0; i < call.op.output_count; ++i)
    if (const int status = write_output_shape(call, no_error, output_shape, i)) return status;
  return 0;
}

// Infers the shapes of all outputs: the results, whose sizes depend on the boxes and the scores, and then two scratch
// tensors with an element for each box.
int deduce_nms_shapes(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_nms_params>(call);
  const nms_operands operands(params);
  const size_t result_count = operands.best_scores;   // the outputs after the results are scratch tensors
  const QEF::shape boxes = input_sizes(call, nms_operands::boxes);
  const QEF::shape scores = input_sizes(call, nms_operands::scores);
  QEF::shape sizes[4];
  const std::string shape_error = QEF::shape_rules::non_maximum_suppression(
      boxes, scores, static_cast<int64_t>(params.max_boxes), params.has_score_threshold, {sizes, result_count});
  for (size_t i = 0; i < result_count; ++i)
    if (const int status = write_output_shape(call, shape_error, sizes[i], i)) return status;
  const QEF::shape scratch_shape = {boxes[params.box_axis()]};
  if (const int status = write_output_shape(call, no_error, scratch_shape, operands.best_scores)) return status;
  return write_output_shape(call, no_error, scratch_shape, operands.sorted_boxes);
}

constexpr KernelInfo rows[] = {
    kernel<velt_graph_topk_params>(named<KERNEL_TOPK>, {.min_inputs = 1}, execute_with_views<execute_topk_op>,
                                   deduce_topk_shape),
    kernel<velt_graph_argsort_params>(named<KERNEL_ARGSORT>, {.min_inputs = 1}, execute_with_views<execute_argsort_op>,
                                      deduce_same_shape),
    kernel<velt_graph_nms_params>(named<KERNEL_NON_MAXIMUM_SUPPRESSION>, {.min_outputs = 5, .min_inputs = 2},
                                  execute_non_maximum_suppression_op, deduce_nms_shapes),
};

}  // namespace

extern const std::span<const KernelInfo> sorting_kernels = rows;

}  // namespace velt
