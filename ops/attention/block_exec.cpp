// Computes a whole attention block in fp16: output = input + projection(attention(normalised input)). A thread computes
// one batch item at a time, in panels of 64 rows. It keeps the queries, keys and values of the item in its own row of
// the scratch tensor.
#include "foundation/checked.h"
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

// The operands of KERNEL_ATTENTION, in the order in which the compiler stores them (see records.h).
enum block_operand : size_t {
  out_operand, scratch_operand, params_operand, input_operand, norm_scale_operand, bias_operand, weights_operand,
  out_bias_operand, out_weights_operand, cos_operand, sin_operand
};

struct attention_block {
  attention_params params;
  view out, scratch, input;
  const half *norm_scale, *bias, *weights, *out_bias, *out_weights;
  const half *cos = nullptr, *sin = nullptr;             // only if `has_rotation()`

  size_t rows() const { return input.size[input.rank - 2]; }
  size_t features() const { return input.size[input.rank - 1]; }
  // Returns the number of columns that the queries of all heads have together. Keys and values have as many.
  size_t projection_width() const { return params.heads * params.head_dim; }
  bool has_flag(uint64_t flag) const { return params.flags & flag; }
  size_t gate_count() const { return has_flag(attention_params::gate) ? params.heads : 0; }
  bool has_rotation() const { return has_flag(attention_params::rotate_query | attention_params::rotate_key); }
};

// --- Operands. These functions return false if an operand is missing, or smaller than the parameters require. ---

view load_block_operand(const OpCall& call, block_operand operand) {
  view v = make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, operand));
  v.data = call.data(operand);
  return v;
}

bool load_block_params(const OpCall& call, attention_params& params) {
  constexpr size_t max_size = 1 << 20;
  const view bytes = load_block_operand(call, params_operand);
  if (!bytes.data || element_count(bytes) < sizeof params || bytes.stride[0] != 1) return false;
  std::memcpy(&params, bytes.data, sizeof params);
  return params.heads > 0 && params.heads < max_size && params.head_dim > 0 && params.head_dim < max_size;
}

bool has_contiguous_rows(const view& v) {
  return v.rank >= 3 && v.stride[v.rank - 1] == 1;
}

// Whether the scratch tensor has a sufficient row for each thread.
bool has_sufficient_scratch(const attention_block& block) {
  const view& scratch = block.scratch;
  const auto min_row_size = attention_scratch_size(block.rows(), std::max(block.projection_width(), block.features()),
                                                   block.params.heads);
  if (!min_row_size || scratch.rank != 2 || scratch.size[0] == 0) return false;
  const bool rows_overlap = scratch.size[0] > 1 && static_cast<size_t>(scratch.stride[0]) < *min_row_size;
  return scratch.size[1] >= *min_row_size && scratch.stride[1] == 1 && !rows_overlap;
}

// Returns the data of a constant, or null if it isn't packed or has fewer than `min_elements` elements.
const half* load_block_constant(const OpCall& call, block_operand operand, size_t min_elements) {
  const view v = load_block_operand(call, operand);
  const bool is_sufficient = v.data && element_count(v) >= min_elements && spanned_elements(v) >= min_elements;
  return is_sufficient ? static_cast<const half*>(v.data) : nullptr;
}

bool load_rotation_tables(const OpCall& call, attention_block& block) {
  const size_t operand_count = call.output_count() + call.input_count();
  if (operand_count <= sin_operand || block.params.head_dim % 2 != 0) return false;
  constexpr size_t rows_per_table_block = 32;
  const size_t table_size = round_up(block.rows(), rows_per_table_block) * block.params.head_dim;
  block.cos = load_block_constant(call, cos_operand, table_size);
  block.sin = load_block_constant(call, sin_operand, table_size);
  return block.cos && block.sin;
}

// Loads all operands of the block, and checks their sizes. The weights have a column for each element of the queries,
// keys and values of all heads, and one for the gate of each head, in this order.
bool load_block_operands(const OpCall& call, attention_block& block) {
  if (!load_block_params(call, block.params)) return false;
  block.out = load_block_operand(call, out_operand);
  block.scratch = load_block_operand(call, scratch_operand);
  block.input = load_block_operand(call, input_operand);
  if (!block.out.data || !block.input.data || !have_same_sizes(block.out, block.input)) return false;
  if (!has_contiguous_rows(block.out) || !has_contiguous_rows(block.input)) return false;
  if (!has_sufficient_scratch(block)) return false;

  const size_t features = block.features(), projection_width = block.projection_width();
  const size_t projected_columns = 3 * projection_width + block.gate_count();  // queries, keys, values and gates
  block.norm_scale = load_block_constant(call, norm_scale_operand, features);
  block.bias = load_block_constant(call, bias_operand, projected_columns);
  block.weights = load_block_constant(call, weights_operand, projected_columns * features);
  block.out_bias = load_block_constant(call, out_bias_operand, features);
  block.out_weights = load_block_constant(call, out_weights_operand, projection_width * features);
  if (!block.norm_scale || !block.bias || !block.weights || !block.out_bias || !block.out_weights) return false;
  return !block.has_rotation() || load_rotation_tables(call, block);
}

// --- Execution ---

// Computes the attention block for one batch item, in panels of up to 64 rows. The thread's row of the scratch tensor
// holds the queries, keys, values and gates. There is enough space for the gates because `attention_scratch_size` also
// counts the scores, which this class keeps in memory of its own.
class batch_item_attention {
 public:
  batch_item_attention(const attention_block& block, half* worker_scratch, const half* input, void* output)
      : block_(block), input_(input), output_(output), queries_(worker_scratch),
        keys_(queries_ + block_.rows() * block_.projection_width()),
        values_(keys_ + block_.rows() * block_.projection_width()),
        gates_(values_ + block_.rows() * block_.projection_width()) {
    const size_t max_columns = round_up(std::max(block_.projection_width(), block_.features()), 8);
    input_panel_ = static_cast<float*>(thread_scratch(panel_rows * (3 * max_columns + block_.rows()) * sizeof(float)));
    output_panel_ = input_panel_ + panel_rows * max_columns;
    temp_panel_ = output_panel_ + panel_rows * max_columns;
    scores_ = temp_panel_ + panel_rows * max_columns;
  }

  // The attention reads the keys and values of all rows, so all rows are projected first.
  void compute_all_rows() {
    for (size_t first = 0; first < block_.rows(); first += panel_rows) project_rows(get_panel_range(first));
    for (size_t first = 0; first < block_.rows(); first += panel_rows) {
      const range rows = get_panel_range(first);
      for (size_t head = 0; head < block_.params.heads; ++head) compute_head(head, rows);
      store_output_rows(rows);
    }
  }

 private:
  range get_panel_range(size_t first) const { return {first, std::min(first + panel_rows, block_.rows())}; }

  void load_input_rows(range rows) const {
    const ptrdiff_t row_stride = block_.input.stride[block_.input.rank - 2];
    load_panel(input_ + static_cast<ptrdiff_t>(rows.begin) * row_stride, row_stride, rows.size(),
               block_.features(), input_panel_);
  }

  // Normalizes a range of rows of the input, and computes their queries, keys, values and gates. These are the products
  // with successive ranges of columns of the weights: `width` columns for the queries of all heads, as many for the
  // keys and the values, and one column for the gate of each head. The compiler only sets the flag `scale_query` for
  // rotated queries, so queries are scaled when they are rotated. The scale is rounded to fp16, the type of the
  // queries.
  void project_rows(range rows) const {
    load_input_rows(rows);
    kernels_.rms_normalize_rows(input_panel_, block_.features(), block_.norm_scale, block_.params.norm_epsilon);
    const size_t width = block_.projection_width(), gate_count = block_.gate_count();
    const bool scales_queries = block_.has_flag(attention_params::scale_query);
    const float query_scale = scales_queries ? to_float(to_half(block_.params.query_scale)) : 1;

    project_input_panel({0, width});
    if (block_.has_flag(attention_params::rotate_query)) rotate_heads(rows, query_scale);
    store_projections(queries_, width, rows);
    project_input_panel({width, 2 * width});
    if (block_.has_flag(attention_params::rotate_key)) rotate_heads(rows, 1);
    store_projections(keys_, width, rows);
    project_input_panel({2 * width, 3 * width});
    store_projections(values_, width, rows);
    if (gate_count == 0) return;
    project_input_panel({3 * width, 3 * width + gate_count});
    store_projections(gates_, gate_count, rows);
  }

  // Multiplies the input panel by some columns of the weights. Stores the result in the output panel.
  void project_input_panel(range weight_columns) const {
    const size_t features = block_.features(), column_count = weight_columns.size();
    const half* const weights = block_.weights + weight_columns.begin * features;
    fill_panel_with_bias(block_.bias + weight_columns.begin, column_count, output_panel_);
    multiply_panel({.left = input_panel_,
                    .depth = features,
                    .right = right_matrix::packed_weights(weights, features, column_count),
                    .columns = column_count,
                    .out = output_panel_,
                    .accumulate = true});
  }

  // Rotates the queries or keys in the output panel, and multiplies them by `scale`.
  void rotate_heads(range rows, float scale) const {
    const size_t head_dim = block_.params.head_dim, table_offset = rows.begin * head_dim;
    for (size_t head = 0; head < block_.params.heads; ++head)
      kernels_.rotate_rows(output_panel_ + head * head_dim * panel_rows, head_dim, block_.cos + table_offset,
                           block_.sin + table_offset, rows.size(), scale);
  }

  // Copies the output panel to some rows of a matrix in the scratch tensor.
  void store_projections(half* projections, size_t columns, range rows) const {
    store_panel(output_panel_, rows.size(), columns, VELTDataTypeFloat16, projections + rows.begin * columns,
                static_cast<ptrdiff_t>(columns), temp_panel_);
  }

  // Computes softmax(queries * transposed keys) * values for up to 64 queries of a head. Stores the result in the
  // head's columns of the output panel. If the block has gates, multiplies the result of each query by the sigmoid of
  // its gate. A panel holds 64 rows in column-major order, so column c begins at c * 64. The matrices `queries_`,
  // `keys_` and `values_` are row-major, and have the columns of all heads side by side.
  void compute_head(size_t head, range queries) const {
    const size_t head_dim = block_.params.head_dim, first_column = head * head_dim, key_count = block_.rows();
    const size_t query_count = queries.size(), projection_width = block_.projection_width();
    const auto projection_stride = static_cast<ptrdiff_t>(projection_width);
    float* const head_output = output_panel_ + first_column * panel_rows;
    load_panel(queries_ + queries.begin * projection_width + first_column, projection_stride, query_count, head_dim,
               input_panel_);
    multiply_panel({.left = input_panel_,
                    .depth = head_dim,
                    .right = right_matrix::column_major(keys_ + first_column, projection_stride),
                    .columns = key_count,
                    .out = scores_});
    kernels_.softmax_rows(scores_, key_count, nullptr);  // no scale: `project_rows` has applied it to the queries
    multiply_panel({.left = scores_,
                    .depth = key_count,
                    .right = right_matrix::row_major(values_ + first_column, projection_stride),
                    .columns = head_dim,
                    .out = head_output});
    const size_t gate_count = block_.gate_count();
    if (gate_count == 0) return;
    float* const head_gates = input_panel_;              // the queries aren't needed any more
    load_panel(gates_ + queries.begin * gate_count + head, static_cast<ptrdiff_t>(gate_count), query_count, 1,
               head_gates);
    kernels_.scale_rows_by_gates(head_output, head_dim, head_gates);
  }

  // Computes the last step of the block for a range of rows: output = input + heads * output weights + bias. The
  // outputs of all heads are in the output panel, which holds these rows (up to 64) in column-major order.
  void store_output_rows(range rows) const {
    const size_t features = block_.features(), projection_width = block_.projection_width();
    float* const projected_rows = temp_panel_;
    fill_panel_with_bias(block_.out_bias, features, projected_rows);
    multiply_panel({.left = output_panel_,
                    .depth = projection_width,
                    .right = right_matrix::packed_weights(block_.out_weights, projection_width, features),
                    .columns = features,
                    .out = projected_rows,
                    .accumulate = true});
    load_input_rows(rows);
    kernels_.add_values(input_panel_, projected_rows, panel_rows * features);
    const ptrdiff_t row_stride = block_.out.stride[block_.out.rank - 2];
    const matrix out_matrix(output_, block_.out.data_type, row_stride, 1);
    float* const transpose_buffer = projected_rows;      // the projected rows are in the sum now
    store_panel(input_panel_, rows.size(), features, block_.out.data_type,
                out_matrix.element_ptr(rows.begin, 0), row_stride, transpose_buffer);
  }

  const panel_kernels& kernels_ = select_kernels_for_cpu(panel_table);
  const attention_block& block_;
  const half* const input_;
  void* const output_;
  half *const queries_, *const keys_, *const values_, *const gates_;
  // Panels of 64 rows. `scores_` has a column for each row of the item. The others have space for the columns of the
  // input or of all heads together, whichever are more.
  float *input_panel_, *output_panel_, *temp_panel_, *scores_;
};

}  // namespace

// Computes the block for all batch items in parallel. The scratch tensor has a row for each thread, so the number of
// its rows limits the number of threads. All dimensions except for the last two are batch dimensions. `batch` has their
// strides in the output and the input, from which `for_each_run` computes the offsets of a batch item.
int execute_attention_op(const OpCall& call) {
  if (element_count(make_tensor_shape_view(call.context, call.output())) == 0) return 0;
  if (!call.data(scratch_operand)) return call.fail(error, "VELT_GRAPH: error with workspace");
  attention_block block;
  if (!load_block_operands(call, block)) return -1;
  loop_nest<2> batch;
  for (size_t d = block.out.rank - 2; d-- > 0;)
    batch.add_dimension(block.out.size[d], {block.out.stride[d], block.input.stride[d]});
  const size_t max_threads = block.scratch.size[0];
  parallel_apply(batch.run_count(), max_threads, [&](size_t item, size_t worker) {
    half* const worker_scratch =
        static_cast<half*>(block.scratch.data) + static_cast<ptrdiff_t>(worker) * block.scratch.stride[0];
    for_each_run(batch, {item, item + 1}, [&](const auto& offsets, size_t) {
      const auto [out_offset, input_offset] = offsets;
      const half* const input = static_cast<const half*>(block.input.data) + input_offset;
      void* const output = element_ptr(block.out, out_offset);
      batch_item_attention(block, worker_scratch, input, output).compute_all_rows();
    });
  });
  return 0;
}

}  // namespace velt
