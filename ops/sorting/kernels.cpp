// The kernels that rank elements: what their records must say, executors and shapes.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "ops/one_thread.h"
#include "ops/sorting/records.h"
#include "qef/shape_rules_windows.h"

#include <atomic>

namespace velt {

static bool verify(const velt_graph_topk_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  const VELTDataType type = operands.type_of(operands.input());
  if (operands.output_count() > 2 || !has_top_k(type) || type != operands.type_of(operands.output())) return false;
  if (operands.output_count() == 2 && (!holds_places(operands.type_of(1)) || operands.output(1).rank != rank))
    return false;
  return record.k >= 1 && record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank && rank <= max_rank &&
         operands.output().rank == rank;
}

static bool verify(const velt_graph_argsort_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return can_sort_indices(operands.type_of(operands.input())) &&
         operands.type_of(operands.output()) == VELTDataTypeInt32 && operands.output().rank == rank &&
         rank <= max_rank && record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank;
}

static bool verify(const velt_graph_nms_params& record, const Operands& operands) {
  const bool counts = record.has_n_selected;
  const size_t first_working = counts ? 4 : 3;
  if (record.has_score_threshold > 1 || record.has_n_selected != record.has_score_threshold ||
      operands.output_count() != first_working + 2 || operands.input_count() < 2)
    return false;
  const VELTDataType type = operands.type_of(operands.input());
  const auto is = [&](const IR::SerializedTensor& tensor, uint32_t rank, VELTDataType wanted) {
    return tensor.rank == rank && operands.type_of(tensor) == wanted;
  };
  return is_floating(type) && is(operands.input(0), 3, type) && is(operands.input(1), 3, type) &&
         is(operands.output(0), 3, type) && is(operands.output(1), 3, type) && operands.output(2).rank == 2 &&
         holds_places(operands.type_of(2)) && (!counts || is(operands.output(3), 1, VELTDataTypeInt32)) &&
         is(operands.output(first_working), 1, type) && is(operands.output(first_working + 1), 1, VELTDataTypeInt32);
}

namespace {

int execute_topk_op(const OpCall& call, const view& values, const view& input) {
  const auto& record = op_params<velt_graph_topk_params>(call);
  const bool wants_indices = call.output_count() > 1;
  const view indices = wants_indices ? make_tensor_view(call.context, call.output(1)) : view{};
  view wanted = input;
  wanted.size[record.axis] = static_cast<size_t>(record.k);
  if (!same_sizes(values, wanted) || (wants_indices && !(indices.data && same_sizes(indices, wanted)))) return -1;
  if (!can_search(input.size[record.axis], indices.data_type))
    return call.fail(unsupported, index_type_too_small);
  const bool single_thread = keeps_to_one_thread<velt_graph_topk_params>(call);
  return top_k(input, values, indices, static_cast<size_t>(record.axis), record.ascending, single_thread) ? 0 : -1;
}

int execute_argsort_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<velt_graph_argsort_params>(call);
  const auto axis = static_cast<size_t>(record.axis);
  if (!same_sizes(from, to)) return -1;
  const size_t n = from.size[axis];
  if (!can_hold_indices(to.data_type, n)) return call.fail(unsupported, index_type_too_small);
  nest_plan<2> rows;
  for (size_t k = 0; k < from.rank; ++k)
    if (k != axis) rows.nest.add(from.size[k], {to.stride[k], from.stride[k]});
  constexpr size_t cost = 32;                    // of an element, in those of a sum
  rows.split = split_groups(rows.nest.run_count(), 1, cost * n, record.single_thread);
  std::atomic<int> status = 0;
  parallel_runs(rows, [&](const auto& offset, size_t) {
    if (!sort_indices(from.data_type, n, element_ptr(from, offset[1]), from.stride[axis],
                      static_cast<int32_t*>(to.data) + offset[0], to.stride[axis], record.ascending))
      status = -1;
  });
  return status;
}

// An axis may turn out to be shorter than the list, whether or not the other sizes are known: zeros follow then.
int deduce_topk_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_topk_params>(call);
  QEF::shape result = input_sizes(call);
  result[static_cast<size_t>(record.axis)] = record.k;
  for (size_t i = 0; i < call.op.output_count; ++i)
    if (const int status = write_sizes(call, {}, result, i)) return status;
  return 0;
}

int deduce_suppression_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_nms_params>(call);
  const size_t results = record.has_n_selected ? 4 : 3;
  const QEF::shape boxes = input_sizes(call, 0);
  QEF::shape sizes[4];
  const std::string problem = QEF::shape_rules::non_maximum_suppression(
      boxes, input_sizes(call, 1), static_cast<int64_t>(record.max_boxes), record.has_score_threshold,
      {sizes, results});
  for (size_t i = 0; i < results; ++i)
    if (const int status = write_sizes(call, problem, sizes[i], i)) return status;
  const QEF::shape one_per_box = {boxes[record.has_score_threshold ? 1 : 2]};
  for (size_t i = results; i < results + 2; ++i)
    if (const int status = write_sizes(call, {}, one_per_box, i)) return status;
  return 0;
}

constexpr KernelRow rows[] = {
    kernel<velt_graph_topk_params>(named<KERNEL_TOPK>, 1, 1, with_views<execute_topk_op>, deduce_topk_shape),
    kernel<velt_graph_argsort_params>(named<KERNEL_ARGSORT>, 1, 1, with_views<execute_argsort_op>, deduce_same_shape),
    kernel<velt_graph_nms_params>(named<KERNEL_NON_MAXIMUM_SUPPRESSION>, 5, 2, execute_non_maximum_suppression_op,
                                  deduce_suppression_shape),
};

}  // namespace

extern const std::span<const KernelRow> sorting_kernels = rows;

}  // namespace velt
