// Computes a whole attention block in fp16: output = input + projection(attention(normalised input)). A thread computes
// one batch item at a time, in panels of 64 rows. It keeps the queries, keys and values of the item in its own row of
// the scratch tensor.
#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"
#include "ops/attention/executors.h"
#include "ops/attention/panels.h"
#include "ops/attention/records.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Holds what all batch items share. `cos` and `sin` are set only if `has_rotation()` is true, and
// must not be read otherwise.
struct attention_block {
  attention_params params;
  view out, scratch, input;
  const half *norm_scale, *bias, *weights, *out_bias, *out_weights, *cos, *sin;

  size_t rows() const { return input.size[input.rank - 2]; }
  size_t features() const { return input.size[input.rank - 1]; }
  // Returns the number of columns that the queries of all heads have together. Keys and values have as many.
  size_t projection_width() const { return params.heads * params.head_dim; }
  // True if at least one of the given bits is set, so `has_rotation` can pass two flags at once.
  // For 0 it is always false, which `project_rows` uses for columns that are never rotated.
  bool has_flag(uint64_t flag) const { return params.flags & flag; }
  size_t gate_count() const { return has_flag(attention_params::gate) ? params.heads : 0; }
  bool has_rotation() const { return has_flag(attention_params::rotate_query | attention_params::rotate_key); }
};

// Only the elements within a row must be adjacent. Rows and batch items may have other strides,
// which is why later code steps by `stride`. The minimum rank of 3 leaves at least one batch
// dimension in front of the rows and features.
bool has_contiguous_rows(const view& v) {
  return v.rank >= 3 && v.stride[v.rank - 1] == 1;
}

// Loads the operands of an attention block. Returns false if an operand is missing, or smaller than the parameters
// require.
bool load_block_operands(const OpCall& call, attention_block& block) {
  const auto load_operand_view = [&](size_t i) {
    view v = make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, i));
    v.data = call.data(i);
    return v;
  };
  const view params_view = load_operand_view(2);
  // The number of elements is compared with a size in bytes, so the parameters are expected as a
  // packed tensor of bytes. They are copied, as such a tensor needn't be aligned for the struct.
  if (!params_view.data || element_count(params_view) < sizeof block.params || params_view.stride[0] != 1) return false;
  std::memcpy(&block.params, params_view.data, sizeof block.params);
  block.out = load_operand_view(0), block.scratch = load_operand_view(1), block.input = load_operand_view(3);
  // Must come before the first use of `rows()` and `features()`, which index the sizes from the
  // end and need a sufficient rank.
  if (!has_contiguous_rows(block.out) || !has_contiguous_rows(block.input) ||
      !have_same_sizes(block.out, block.input) || !block.out.data || !block.input.data)
    return false;
  // With both factors below 2^20, `projection_width()` stays below 2^40, so the sums and products
  // of heads and head size can't overflow 64 bits.
  constexpr size_t max_size = 1 << 20;
  if (block.params.heads == 0 || block.params.heads >= max_size || block.params.head_dim == 0 ||
      block.params.head_dim >= max_size)
    return false;

  // One bias and one weight matrix serve queries, keys, values and gates, stored in this order.
  // For example, 8 heads of 32 columns give a width of 256, and 3 * 256 + 8 = 776 columns with
  // gates, or 768 without.
  const size_t features = block.features(), projection_width = block.projection_width(),
               projected_columns = 3 * projection_width + block.gate_count();
  const auto min_scratch_size =
      attention_scratch_size(block.rows(), std::max(projection_width, features), block.params.heads);
  // Each worker writes to its own row of the scratch tensor. If there are several, a stride below
  // the required size would make the rows of two workers overlap.
  if (!min_scratch_size || block.scratch.rank != 2 || block.scratch.size[0] == 0 ||
      block.scratch.size[1] < *min_scratch_size || block.scratch.stride[1] != 1 ||
      (block.scratch.size[0] > 1 && static_cast<size_t>(block.scratch.stride[0]) < *min_scratch_size))
    return false;
  // Constants must be packed, and have at least `min_elements` elements.
  const auto load_constant = [&](size_t i, const half*& data, size_t min_elements) {
    const view v = load_operand_view(i);
    data = static_cast<const half*>(v.data);
    return data && element_count(v) >= min_elements && spanned_elements(v) >= min_elements;
  };
  // The tables have one row of `head_dim` elements per input row, with the number of rows rounded
  // up to a multiple of 32. For example, 70 rows and a head size of 32 need 96 * 32 = 3072
  // elements in each table.
  const size_t table_size = align_up<size_t>(block.rows(), 32) * block.params.head_dim;
  return load_constant(4, block.norm_scale, features) && load_constant(5, block.bias, projected_columns) &&
         load_constant(6, block.weights, projected_columns * features) && load_constant(7, block.out_bias, features) &&
         load_constant(8, block.out_weights, projection_width * features) &&
         (!block.has_rotation() ||
          (call.input_count() >= 9 && block.params.head_dim % 2 == 0 && load_constant(9, block.cos, table_size) &&
           load_constant(10, block.sin, table_size)));
}

// Computes the attention block for one batch item.
class batch_item_attention {
 public:
  // Splits the worker's scratch row into queries, keys, values and gates. With 100 rows and a
  // width of 256, they start at elements 0, 25600, 51200 and 76800. Each pointer is computed from
  // the one before, so the order in which the members are declared must be kept.
  batch_item_attention(const attention_block& block, half* worker_scratch, const half* input, void* output)
      : block_(block), input_(input), output_(output), queries_(worker_scratch),
        keys_(queries_ + block_.rows() * block_.projection_width()),
        values_(keys_ + block_.rows() * block_.projection_width()),
        gates_(values_ + block_.rows() * block_.projection_width()) {
    // One allocation holds three panels that fit either the projections or the features, and the
    // scores, which have a column per input row. For a width of 256, 300 features and 100 rows,
    // this is 3 * 304 + 100 = 1012 columns of 64 floats.
    const size_t max_columns = round_up(std::max(block_.projection_width(), block_.features()), 8);
    input_panel_ = static_cast<float*>(thread_scratch(panel_rows * (3 * max_columns + block_.rows()) * sizeof(float)));
    output_panel_ = input_panel_ + panel_rows * max_columns;
    temp_panel_ = output_panel_ + panel_rows * max_columns;
    scores_ = temp_panel_ + panel_rows * max_columns;
  }

  // Needs two passes, because each row attends to the keys and values of all rows, so these must
  // be complete first. For 150 rows, the panels start at rows 0, 64 and 128, and the last has 22
  // rows.
  void compute_all_rows() {
    for (size_t first = 0; first < block_.rows(); first += panel_rows) project_rows(first, panel_row_count(first));
    for (size_t first = 0; first < block_.rows(); first += panel_rows) attend_rows(first, panel_row_count(first));
  }

 private:
  size_t panel_row_count(size_t first) const { return std::min(panel_rows, block_.rows() - first); }
  ptrdiff_t projection_stride() const { return static_cast<ptrdiff_t>(block_.projection_width()); }

  void load_input_rows(size_t first_row, size_t row_count) const {
    const ptrdiff_t row_stride = block_.input.stride[block_.input.rank - 2];
    load_panel(input_ + static_cast<ptrdiff_t>(first_row) * row_stride, row_stride, row_count, block_.features(),
               input_panel_);
  }

  // Normalises a range of rows of the input, and computes their queries, keys, values and gates.
  void project_rows(size_t first_row, size_t row_count) const {
    load_input_rows(first_row, row_count);
    kernels_.rms_normalize_rows(input_panel_, block_.features(), block_.norm_scale, block_.params.norm_epsilon);
    size_t first_column = 0;
    // Computes the next `column_count` columns and advances `first_column`. The calls below must
    // therefore follow the order of the columns in the weights.
    const auto project_columns = [&](half* projections, size_t column_count, uint64_t rotation_flag, float scale) {
      // The bias is written first, as the multiplication then adds to the panel rather than
      // overwriting it.
      fill_panel_with_bias(block_.bias + first_column, column_count, output_panel_);
      multiply_panel(input_panel_, block_.features(),
                     right_matrix::packed_weights(block_.weights + first_column * block_.features(), block_.features(),
                                                  column_count),
                     column_count, output_panel_, true);
      if (block_.has_flag(rotation_flag)) rotate_heads(first_row, row_count, scale);
      store_panel(output_panel_, row_count, column_count, VELTDataTypeFloat16, projections + first_row * column_count,
                  static_cast<ptrdiff_t>(column_count), temp_panel_);
      first_column += column_count;
    };
    // The scale is rounded to fp16 and back, so that 0.1 becomes about 0.09998.
    const float query_scale =
        block_.has_flag(attention_params::scale_query) ? to_float(to_half(block_.params.query_scale)) : 1;
    project_columns(queries_, block_.projection_width(), attention_params::rotate_query, query_scale);
    project_columns(keys_, block_.projection_width(), attention_params::rotate_key, 1);
    project_columns(values_, block_.projection_width(), 0, 1);
    if (block_.gate_count()) project_columns(gates_, block_.gate_count(), 0, 1);
  }

  // A panel stores 64 values per column, one column after the other. Head 2 with 32 columns per
  // head thus starts at 2 * 32 * 64 = 4096. The tables are indexed by the row within the item, not
  // within the panel.
  void rotate_heads(size_t first_row, size_t row_count, float scale) const {
    const size_t head_dim = block_.params.head_dim;
    for (size_t head = 0; head < block_.params.heads; ++head)
      kernels_.rotate_rows(output_panel_ + head * head_dim * panel_rows, head_dim, block_.cos + first_row * head_dim,
                           block_.sin + first_row * head_dim, row_count, scale);
  }

  void attend_rows(size_t first_row, size_t row_count) const {
    const size_t head_dim = block_.params.head_dim;
    for (size_t head = 0; head < block_.params.heads; ++head) {
      const size_t column = head * head_dim;
      float* const head_output = output_panel_ + column * panel_rows;
      load_panel(queries_ + first_row * block_.projection_width() + column, projection_stride(), row_count, head_dim,
                 input_panel_);
      // The strides are swapped compared with the values below, which transposes the keys: queries
      // of size 64 x `head_dim` times `head_dim` x `rows()` give one score per pair of rows.
      multiply_panel(input_panel_, head_dim, right_matrix::unpacked(keys_ + column, 1, projection_stride()),
                     block_.rows(), scores_, false);
      kernels_.softmax_rows(scores_, block_.rows(), nullptr);
      multiply_panel(scores_, block_.rows(), right_matrix::unpacked(values_ + column, projection_stride(), 1), head_dim,
                     head_output, false);
      if (block_.gate_count()) {
        // The queries in the input panel are no longer needed once the scores exist, so the panel
        // is reused for this head's single column of gates.
        load_panel(gates_ + first_row * block_.gate_count() + head, static_cast<ptrdiff_t>(block_.gate_count()),
                   row_count, 1, input_panel_);
        kernels_.scale_rows_by_gates(head_output, head_dim, input_panel_);
      }
    }
    // Multiply the outputs of all heads by the output weights, and add the input.
    float* const projected_rows = temp_panel_;
    fill_panel_with_bias(block_.out_bias, block_.features(), projected_rows);
    multiply_panel(output_panel_, block_.projection_width(),
                   right_matrix::packed_weights(block_.out_weights, block_.projection_width(), block_.features()),
                   block_.features(), projected_rows, true);
    // Queries and gates have overwritten the input panel. The input is loaded again, without
    // normalisation, as that is what the residual connection adds.
    load_input_rows(first_row, row_count);
    // Adds full panels even if fewer rows are in use, since `store_panel` writes only `row_count`
    // rows. After this, `projected_rows` is no longer needed, and its memory can serve as
    // temporary space for the store.
    kernels_.add_values(input_panel_, projected_rows, panel_rows * block_.features());
    const ptrdiff_t row_stride = block_.out.stride[block_.out.rank - 2];
    const matrix out_matrix(output_, block_.out.data_type, row_stride, 1);
    store_panel(input_panel_, row_count, block_.features(), block_.out.data_type, out_matrix.element_ptr(first_row, 0),
                row_stride, temp_panel_);
  }

  const panel_kernels& kernels_ = select_kernels_for_cpu(panel_table);
  // Only a reference, so the block must outlive this object.
  const attention_block& block_;
  const half* const input_;
  void* const output_;
  half *const queries_, *const keys_, *const values_, *const gates_;
  float *input_panel_, *output_panel_, *temp_panel_, *scores_;  // panels of 64 rows
};

}  // namespace

// An empty output succeeds before other operands are looked at, so it needs no workspace. A
// missing workspace has its own message, while other unsuitable operands just return -1.
int execute_attention_op(const OpCall& call) {
  attention_block block;
  if (element_count(make_tensor_shape_view(call.context, call.output())) == 0) return 0;
  if (!call.data(1)) return call.fail(error, "VELT_GRAPH: error with workspace");
  if (!load_block_operands(call, block)) return -1;
  loop_nest<2> batch;
  // Visits the batch dimensions from the innermost to the outermost, leaving out rows and
  // features. For rank 4, these are dimensions 1 and 0.
  for (size_t d = block.out.rank - 2; d-- > 0;)
    batch.add_dimension(block.out.size[d], {block.out.stride[d], block.input.stride[d]});
  // The number of scratch rows is passed as the limit for workers, since `worker` selects the row
  // below.
  parallel_apply(batch.run_count(), block.scratch.size[0], [&](size_t i, size_t worker) {
    for_each_run(batch, {i, i + 1}, [&](const auto& offsets, size_t) {
      half* const worker_scratch =
          static_cast<half*>(block.scratch.data) + static_cast<ptrdiff_t>(worker) * block.scratch.stride[0];
      // Used only for its byte pointer and element size: the output offset is scaled to bytes, as
      // its type is known only at run time, while the input is indexed as fp16 directly.
      const matrix out(block.out.data, block.out.data_type, 1, 1);
      batch_item_attention(block, worker_scratch, static_cast<const half*>(block.input.data) + offsets[1],
                           out.data + offsets[0] * static_cast<ptrdiff_t>(out.element_size))
          .compute_all_rows();
    });
  });
  return 0;
}

}  // namespace velt
