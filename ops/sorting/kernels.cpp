// The kernels that rank elements, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "ops/sorting/records.h"
#include "ops/sorting/sorting_exec.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt {
namespace {

bool holds_indices(const Operands& operands, const IR::SerializedTensor& tensor) {
  const VELTDataType type = operands.type_of(tensor);
  return type == VELTDataTypeInt32 || type == VELTDataTypeUInt16;
}

}  // namespace

bool verify(const velt_graph_topk_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  const VELTDataType type = operands.type_of(operands.input());
  if (operands.outputs() > 2 || !has_top_k(type) || type != operands.type_of(operands.output())) return false;
  if (operands.outputs() == 2 && (!holds_indices(operands, operands.output(1)) || operands.output(1).rank != rank))
    return false;
  return record.k >= 1 && record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank && rank <= max_rank &&
         operands.output().rank == rank;
}

bool verify(const velt_graph_argsort_params& record, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  return can_sort_indices(operands.type_of(operands.input())) &&
         operands.type_of(operands.output()) == VELTDataTypeInt32 && operands.output().rank == rank &&
         rank <= max_rank && record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank;
}

bool verify(const velt_graph_nms_params& record, const Operands& operands) {
  const bool counts = record.has_n_selected;
  const size_t first_working = counts ? 4 : 3;
  if (record.has_score_threshold > 1 || record.has_n_selected != record.has_score_threshold ||
      operands.outputs() != first_working + 2 || operands.inputs() < 2)
    return false;
  const VELTDataType type = operands.type_of(operands.input());
  const auto is = [&](const IR::SerializedTensor& tensor, uint32_t rank, VELTDataType wanted) {
    return tensor.rank == rank && operands.type_of(tensor) == wanted;
  };
  return is_floating(type) && is(operands.input(0), 3, type) && is(operands.input(1), 3, type) &&
         is(operands.output(0), 3, type) && is(operands.output(1), 3, type) && operands.output(2).rank == 2 &&
         holds_indices(operands, operands.output(2)) && (!counts || is(operands.output(3), 1, VELTDataTypeInt32)) &&
         is(operands.output(first_working), 1, type) && is(operands.output(first_working + 1), 1, VELTDataTypeInt32);
}

namespace {

int deduce_topk_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_topk_params>(call);
  QEF::shape result;
  const std::string problem = QEF::shape_rules::topk(input_sizes(call), record.k, record.axis, {&result, 1});
  for (size_t i = 0; i < call.op.output_count; ++i)
    if (const int status = write_sizes(call, problem, result, i)) return status;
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

constexpr kernel_row rows[] = {
    kernel<velt_graph_topk_params>(named<KERNEL_TOPK>, 1, 1, execute_topk_op, deduce_topk_shape),
    kernel<velt_graph_argsort_params>(named<KERNEL_ARGSORT>, 1, 1, execute_argsort_op, deduce_same_shape),
    kernel<velt_graph_nms_params>(named<KERNEL_NON_MAXIMUM_SUPPRESSION>, 5, 2, execute_non_maximum_suppression_op,
                                  deduce_suppression_shape),
};

}  // namespace

extern const std::span<const kernel_row> sorting_kernels = rows;

}  // namespace velt
