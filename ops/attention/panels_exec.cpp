// Computes attention in fp16: output = softmax(queries x transposed keys, scaled or masked) x values. Threads process
// 64 queries at a time. The scratch tensor has a row for each thread, so the number of its rows limits the number of
// threads.
#include "foundation/loop_nest.h"
#include "foundation/thread_scratch.h"
#include "ops/attention/executors.h"
#include "ops/attention/panels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

// The operands of an attention. Each has a matrix for every batch item, in its last two dimensions.
struct attention_operands {
  view out, scratch, queries, keys, values, mask_or_scale;  // `mask_or_scale` is optional
  loop_nest<5> batch;                                    // has the strides of all operands except the scratch tensor

  size_t query_count() const { return queries.size[queries.rank - 2]; }
  size_t depth() const { return queries.size[queries.rank - 1]; }
  size_t key_count() const { return keys.size[keys.rank - 1]; }
  bool has_scale() const {
    return mask_or_scale.data && (mask_or_scale.rank == 0 || (mask_or_scale.rank == 1 && mask_or_scale.size[0] == 1));
  }
  const half* mask() const { return has_scale() ? nullptr : static_cast<const half*>(mask_or_scale.data); }
};

// Loads the operands of an attention. Returns false if their shapes don't match, or if rows aren't contiguous.
bool load_attention_operands(const OpCall& call, attention_operands& operands) {
  view* const views[] = {&operands.out, &operands.scratch, &operands.queries,
                         &operands.keys, &operands.values, &operands.mask_or_scale};
  for (size_t i = 0; i < std::min<size_t>(6, call.output_count() + call.input_count()); ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, i);
    if (has_unknown_size(call.context, tensor)) return false;
    *views[i] = make_tensor_shape_view(call.context, tensor);
    views[i]->data = call.data(i);
    if (!views[i]->data && element_count(*views[i]) > 0) return false;
  }
  const size_t rank = operands.queries.rank;
  const auto has_shape = [&](const view& v, size_t rows, size_t columns) {
    return v.rank == rank && std::equal(v.size, v.size + rank - 2, operands.queries.size) && v.size[rank - 2] == rows &&
           v.size[rank - 1] == columns && (v.stride[rank - 1] == 1 || columns < 2);
  };
  if (rank < 2 || !has_shape(operands.queries, operands.query_count(), operands.depth()) ||
      !has_shape(operands.out, operands.query_count(), operands.depth()) || operands.keys.rank != rank ||
      !has_shape(operands.keys, operands.depth(), operands.key_count()) ||
      !has_shape(operands.values, operands.key_count(), operands.depth()) ||
      (operands.mask() && !has_shape(operands.mask_or_scale, operands.query_count(), operands.key_count())))
    return false;
  for (size_t d = rank - 2; d-- > 0;)
    operands.batch.add_dimension(operands.queries.size[d],
                                 {operands.out.stride[d], operands.queries.stride[d], operands.keys.stride[d],
                                  operands.values.stride[d], operands.mask() ? operands.mask_or_scale.stride[d] : 0});
  return true;
}

// Computes the output of a range of queries. `offsets` has the offset of the batch item in each operand.
void compute_query_tile(const attention_operands& operands, const std::array<ptrdiff_t, 5>& offsets, size_t first_query,
                        size_t query_count, const float* scale) {
  const size_t depth = operands.depth(), key_count = operands.key_count(), rank = operands.queries.rank;
  const auto row_stride = [&](const view& v) { return v.stride[rank - 2]; };
  const auto matrix_data = [&](const view& v, size_t operand_index) {
    return static_cast<half*>(v.data) + offsets[operand_index];
  };
  const auto first_row_data = [&](const view& v, size_t operand_index) {
    return matrix_data(v, operand_index) + static_cast<ptrdiff_t>(first_query) * row_stride(v);
  };
  const size_t padded_depth = round_up(depth, 8);
  float* const queries =
      static_cast<float*>(thread_scratch(panel_rows * (2 * padded_depth + key_count) * sizeof(float)));
  float *const buffer = queries + panel_rows * padded_depth, *const scores = buffer + panel_rows * padded_depth;
  load_panel(first_row_data(operands.queries, 1), row_stride(operands.queries), query_count, depth, queries);
  if (operands.mask())
    load_panel(first_row_data(operands.mask_or_scale, 4), row_stride(operands.mask_or_scale), query_count, key_count,
               scores);
  multiply_panel(queries, depth, right_matrix::unpacked(matrix_data(operands.keys, 2), row_stride(operands.keys), 1),
                 key_count, scores, operands.mask());
  select_kernels_for_cpu(panel_table).softmax_rows(scores, key_count, scale);
  multiply_panel(scores, key_count,
                 right_matrix::unpacked(matrix_data(operands.values, 3), row_stride(operands.values), 1), depth,
                 queries, false);
  store_panel(queries, query_count, depth, VELTDataTypeFloat16, first_row_data(operands.out, 0),
              row_stride(operands.out), buffer);
}

}  // namespace

int execute_matmul_softmax_matmul_op(const OpCall& call) {
  attention_operands operands;
  if (!load_attention_operands(call, operands)) return -1;
  if (element_count(operands.out) == 0) return 0;
  const float scale = operands.has_scale() ? to_float(*static_cast<const half*>(operands.mask_or_scale.data)) : 1;
  const size_t tile_count = (operands.query_count() - 1) / panel_rows + 1;
  parallel_apply(operands.batch.run_count() * tile_count, operands.scratch.size[0], [&](size_t i, size_t) {
    const size_t first_query = i % tile_count * panel_rows;
    for_each_run(operands.batch, {i / tile_count, i / tile_count + 1}, [&](const auto& offsets, size_t) {
      compute_query_tile(operands, offsets, first_query, std::min(panel_rows, operands.query_count() - first_query),
                         operands.has_scale() ? &scale : nullptr);
    });
  });
  return 0;
}

}  // namespace velt
