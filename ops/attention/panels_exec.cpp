// Computes attention in fp16: output = softmax(queries x transposed keys, scaled or masked) x values. Threads process
// 64 queries at a time. The scratch tensor has a row for each thread, so the number of its rows limits the number of
// threads.
#include "foundation/checked.h"
#include "foundation/loop_nest.h"
#include "foundation/thread_scratch.h"
#include "ops/attention/executors.h"
#include "ops/attention/panels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// The operands of an attention. Each has a matrix for every batch item, in its last two dimensions.
struct attention_operands {
  view out, scratch, queries, keys, values, mask_or_scale;  // `mask_or_scale` is optional

  size_t query_count() const { return queries.size[queries.rank - 2]; }
  size_t depth() const { return queries.size[queries.rank - 1]; }
  size_t key_count() const { return keys.size[keys.rank - 1]; }
  bool has_scale() const {
    const bool is_single_number = mask_or_scale.rank == 0 || (mask_or_scale.rank == 1 && mask_or_scale.size[0] == 1);
    return mask_or_scale.data && is_single_number;
  }
  bool has_mask() const { return mask_or_scale.data && !has_scale(); }
};

// Loads the operands of an attention. Returns false if a size is unknown or data is missing.
bool load_attention_operands(const OpCall& call, attention_operands& operands) {
  view* const views[] = {&operands.out, &operands.scratch, &operands.queries,
                         &operands.keys, &operands.values, &operands.mask_or_scale};
  const size_t operand_count = std::min(std::size(views), call.output_count() + call.input_count());
  for (size_t i = 0; i < operand_count; ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, i);
    if (has_unknown_size(call.context, tensor)) return false;
    *views[i] = make_tensor_shape_view(call.context, tensor);
    views[i]->data = call.data(i);
    if (!views[i]->data && element_count(*views[i]) > 0) return false;
  }
  return true;
}

// Whether a tensor has a matrix of this size for each batch item of `queries`, with contiguous rows.
bool has_matrices_of_size(const view& tensor, const view& queries, size_t rows, size_t columns) {
  const size_t rank = queries.rank, batch_rank = rank - 2;
  if (tensor.rank != rank || !std::equal(tensor.size, tensor.size + batch_rank, queries.size)) return false;
  const bool has_contiguous_rows = tensor.stride[rank - 1] == 1 || columns < 2;
  return tensor.size[rank - 2] == rows && tensor.size[rank - 1] == columns && has_contiguous_rows;
}

bool have_matching_shapes(const attention_operands& operands) {
  const view& queries = operands.queries;
  if (queries.rank < 2 || operands.keys.rank != queries.rank) return false;
  const size_t query_count = operands.query_count(), depth = operands.depth(), key_count = operands.key_count();
  return has_matrices_of_size(queries, queries, query_count, depth) &&
         has_matrices_of_size(operands.out, queries, query_count, depth) &&
         has_matrices_of_size(operands.keys, queries, depth, key_count) &&
         has_matrices_of_size(operands.values, queries, key_count, depth) &&
         (!operands.has_mask() || has_matrices_of_size(operands.mask_or_scale, queries, query_count, key_count));
}

// A matrix of one batch item, with contiguous rows.
struct item_matrix {
  half* data;
  ptrdiff_t row_stride;

  item_matrix(const view& tensor, ptrdiff_t offset)
      : data(static_cast<half*>(tensor.data) + offset), row_stride(tensor.stride[tensor.rank - 2]) {}
  half* row(size_t i) const { return data + static_cast<ptrdiff_t>(i) * row_stride; }
};

// Returns a loop nest over the batch, with the strides of the output, queries, keys, values and the mask.
loop_nest<5> make_batch_nest(const attention_operands& operands) {
  loop_nest<5> batch;
  for (size_t d = operands.queries.rank - 2; d-- > 0;) {
    const ptrdiff_t mask_stride = operands.has_mask() ? operands.mask_or_scale.stride[d] : 0;
    batch.add_dimension(operands.queries.size[d], {operands.out.stride[d], operands.queries.stride[d],
                                                   operands.keys.stride[d], operands.values.stride[d], mask_stride});
  }
  return batch;
}

// Computes softmax(queries * keys, scaled or masked) * values for up to 64 queries of a batch item. `offsets` has the
// offsets of this item in the operands of `make_batch_nest`. `scale` may be null. Queries, scores and results are
// panels: 64 rows (`panel_rows`) in column-major order. The keys are stored as [depth, keys], so they need no
// transposition. A mask is loaded into the scores first, and the products are added to it.
void compute_query_tile(const attention_operands& operands, const std::array<ptrdiff_t, 5>& offsets, size_t first_query,
                        const float* scale) {
  const auto [out_offset, query_offset, key_offset, value_offset, mask_offset] = offsets;
  const item_matrix out(operands.out, out_offset), queries(operands.queries, query_offset);
  const item_matrix keys(operands.keys, key_offset), values(operands.values, value_offset);
  const size_t query_count = std::min(panel_rows, operands.query_count() - first_query);
  const size_t depth = operands.depth(), key_count = operands.key_count();

  const size_t panel_size = panel_rows * round_up(depth, 8);
  const auto [query_panel, buffer, scores] = scratch_arrays({panel_size, panel_size, panel_rows * key_count});
  load_panel(queries.row(first_query), queries.row_stride, query_count, depth, query_panel);
  if (operands.has_mask()) {
    const item_matrix mask(operands.mask_or_scale, mask_offset);
    load_panel(mask.row(first_query), mask.row_stride, query_count, key_count, scores);
  }
  multiply_panel({.left = query_panel,
                  .depth = depth,
                  .right = right_matrix::row_major(keys.data, keys.row_stride),
                  .columns = key_count,
                  .out = scores,
                  .accumulate = operands.has_mask()});
  select_kernels_for_cpu(panel_table).softmax_rows(scores, key_count, scale);
  float* const out_panel = query_panel;                  // the queries aren't needed any more
  multiply_panel({.left = scores,
                  .depth = key_count,
                  .right = right_matrix::row_major(values.data, values.row_stride),
                  .columns = depth,
                  .out = out_panel});
  store_panel(out_panel, query_count, depth, VELTDataTypeFloat16, out.row(first_query), out.row_stride, buffer);
}

}  // namespace

// Computes an attention for all batch items in parallel. A task computes up to 64 queries (`panel_rows`) of one item:
// with 100 queries, tasks 0 and 1 belong to item 0. `for_each_run` computes the offsets of the item's matrices in all
// operands.
int execute_matmul_softmax_matmul_op(const OpCall& call) {
  attention_operands operands;
  if (!load_attention_operands(call, operands) || !have_matching_shapes(operands)) return -1;
  if (element_count(operands.out) == 0) return 0;
  const float scale = operands.has_scale() ? to_float(*static_cast<const half*>(operands.mask_or_scale.data)) : 1;
  const float* const scale_or_null = operands.has_scale() ? &scale : nullptr;

  const loop_nest<5> batch = make_batch_nest(operands);
  const size_t tiles_per_item = ceil_div(operands.query_count(), panel_rows);
  // The buffers of a thread are elsewhere, but the compiler has set the number of rows of the scratch tensor to the
  // number of threads that shall compute the operation.
  const size_t max_threads = operands.scratch.size[0];
  parallel_apply(batch.run_count() * tiles_per_item, max_threads, [&](size_t i, size_t) {
    const size_t item = i / tiles_per_item, first_query = i % tiles_per_item * panel_rows;
    for_each_run(batch, {item, item + 1}, [&](const auto& offsets, size_t) {
      compute_query_tile(operands, offsets, first_query, scale_or_null);
    });
  });
  return 0;
}

}  // namespace velt
