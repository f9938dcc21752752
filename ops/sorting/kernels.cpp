// Executes the operations `topk`, `argsort` and `non_maximum_suppression` in compiled graphs, infers the shapes of
// their results, and checks their parameters.
#include "foundation/work_split.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/sorting/column_sorter.h"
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

// The operands of a sort along an axis, and a loop nest over all columns. A column has the elements along the axis. The
// nest has the strides between columns in `out` and `in`.
struct argsort_operands {
  const view &out, &in;
  size_t axis;
  bool ascending;
  const loop_nest<2>& column_nest;

  size_t column_length() const { return in.size[axis]; }
  // Whether a `column_sorter` can sort the columns, and is faster than sorting them in place.
  bool has_long_adjacent_columns() const {
    constexpr size_t min_length = 65;            // shorter columns are sorted faster in place
    const auto& [out_strides, in_strides] = column_nest.stride;
    return column_nest.rank > 0 && out_strides[0] == 1 && in_strides[0] == 1 && out.stride[axis] > 0 &&
           in.stride[axis] > 0 && column_length() >= min_length &&
           column_length() <= column_sorter::max_length;
  }
};

// Sort the columns in a range. Return false if an allocation fails.
bool sort_adjacent_columns(const argsort_operands& operands, range columns) {
  const auto& [out, in, axis, ascending, column_nest] = operands;
  column_sorter sorter(in.data_type, operands.column_length(), operands.column_length(), ascending);
  bool succeeded = true;
  for_each_inner_loop(column_nest, columns, [&](const auto& offsets, size_t column_count) {
    for_each_subrange({0, column_count}, sorter.columns_per_load(), [&](range loaded) {
      const auto first_column = static_cast<ptrdiff_t>(loaded.begin);
      sorter.load_columns(element_ptr(in, offsets[1] + first_column), static_cast<size_t>(in.stride[axis]),
                          loaded.size());
      for (size_t c = 0; c < loaded.size(); ++c)
        if (!sorter.sort_column(c)) succeeded = false;
      if (!succeeded) return;
      sorter.write_positions(element_ptr(out, offsets[0] + first_column), static_cast<size_t>(out.stride[axis]));
    });
  });
  return succeeded;
}
bool sort_separate_columns(const argsort_operands& operands, range columns) {
  const auto& [out, in, axis, ascending, column_nest] = operands;
  bool succeeded = true;
  for_each_run(column_nest, columns, [&](const auto& offsets, size_t) {
    auto* const indices = static_cast<int32_t*>(out.data) + offsets[0];
    if (!sort_indices(in.data_type, in.size[axis], element_ptr(in, offsets[1]), in.stride[axis], indices,
                      out.stride[axis], ascending))
      succeeded = false;
  });
  return succeeded;
}

// Splits the columns into chunks for threads.
work_split split_columns(const argsort_operands& operands, bool single_thread) {
  const loop_nest<2>& column_nest = operands.column_nest;
  // Estimated time for sorting an element, relative to the time for adding an element to a sum.
  constexpr size_t element_cost = 32;
  work_split split = split_groups({.run_count = column_nest.run_count(),
                                   .run_length = column_nest.run_length,
                                   .group_size = element_cost * operands.column_length(),
                                   .single_thread = single_thread});
  if (!operands.has_long_adjacent_columns()) return split;
  // Larger chunks load fewer cache lines twice, but there should be enough chunks for all threads.
  constexpr size_t min_chunk_count = 16;
  const size_t columns_per_chunk = std::min(column_sorter::max_columns, split.run_count / min_chunk_count);
  split.runs_per_chunk = std::max(split.runs_per_chunk, columns_per_chunk);
  return split;
}

int execute_argsort_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<velt_graph_argsort_params>(call);
  const auto axis = static_cast<size_t>(params.axis);
  if (!have_same_sizes(in, out)) return -1;
  if (!can_hold_indices(out.data_type, in.size[axis])) return call.fail(unsupported, index_type_too_small);

  loop_nest<2> column_nest;
  for (size_t k = 0; k < in.rank; ++k)
    if (k != axis) column_nest.add_dimension(in.size[k], {out.stride[k], in.stride[k]});
  remove_unit_dimensions(column_nest);
  sort_by_output_stride(column_nest);
  merge_dimensions(column_nest);
  const argsort_operands operands = {
      .out = out, .in = in, .axis = axis, .ascending = params.ascending != 0, .column_nest = column_nest};

  const work_split split = split_columns(operands, params.single_thread != 0);
  std::atomic<int> status = 0;
  for_each_chunk_of_runs(split, [&](range columns) {
    const bool sorts_adjacent_columns = columns.size() > 1 && operands.has_long_adjacent_columns();
    const bool succeeded =
        sorts_adjacent_columns ? sort_adjacent_columns(operands, columns) : sort_separate_columns(operands, columns);
    if (!succeeded) status = -1;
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
