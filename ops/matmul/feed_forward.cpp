// Computes the feed-forward part of a transformer in a single fp16 operation: output = gelu(input x w0 + b0) x w1 + b1.
// The output has as many columns as the input. Weights are stored in blocks of 32 columns: [N / 32, K, 32]. Threads
// compute tiles of up to 64 rows. The scratch tensor has a part for each thread, with the hidden rows of its tile.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/contraction/contraction.h"
#include "ops/matmul/product.h"

#include <algorithm>
#include <atomic>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16;
constexpr size_t max_tile_rows = 64, min_tile_rows = 16;
constexpr size_t block_columns = 32;                   // a block of the weights has this many columns

// The operands, with the outputs before the inputs.
enum feed_forward_operand : size_t {
  out_operand, scratch_operand, in_operand, hidden_bias, hidden_weights, out_bias, out_weights,
  feed_forward_operand_count
};

// Several rows of a matrix. `stride` is the distance between rows, in elements.
template <class T> struct row_block {
  T* data = nullptr;
  ptrdiff_t stride = 0;
  row_block rows_from(size_t first_row) const { return {data + static_cast<ptrdiff_t>(first_row) * stride, stride}; }
};

struct dense_layer { const half *weights, *bias; size_t input_size, output_size; };

// Computes out = in x weights + bias, for one block of 32 columns after another. The weights are stored in such blocks,
// too, [columns / 32, input size, 32], so a block of weights is a contiguous matrix. The products of a sum are added in
// the order of k, and the sum is rounded once.
int multiply_and_add_bias(row_block<half> out, row_block<const half> in, size_t row_count, const dense_layer& layer) {
  for (size_t i = 0; i < row_count; ++i) std::copy_n(layer.bias, layer.output_size, out.rows_from(i).data);
  contraction_params params;
  params.out_type = params.a_type = params.b_type = fp16;
  params.accumulate = true;                            // the output contains the bias already
  // Strides of the output, the input and a block of the weights. The input is the same for all columns.
  params.output_nest.add_dimension(block_columns, {1, 0, 1});
  params.output_nest.add_dimension(row_count, {out.stride, in.stride, 0});
  params.sum_nest.add_dimension(layer.input_size, {1, block_columns});   // strides of the input and the weights
  constexpr size_t threads = 1;
  for (size_t column = 0; column < layer.output_size; column += block_columns) {
    const half* const weight_block = layer.weights + column * layer.input_size;
    const int status = contract(params, out.data + column, in.data, weight_block, threads);
    if (status != 0) return status;
  }
  return 0;
}

// The data of the operation.
struct feed_forward_block {
  row_block<half> out;
  row_block<const half> in;
  row_block<half> hidden_buffers;                      // a buffer for each worker, with the hidden rows of a tile
  size_t row_count;
  dense_layer hidden_layer, output_layer;
};

// Computes some rows of the output. `hidden` is a buffer for as many hidden rows.
int compute_tile(const feed_forward_block& block, range rows, half* hidden) {
  const size_t row_count = rows.size(), hidden_size = block.hidden_layer.output_size;
  const auto hidden_stride = static_cast<ptrdiff_t>(hidden_size);
  const row_block<const half> in = block.in.rows_from(rows.begin);
  if (multiply_and_add_bias({hidden, hidden_stride}, in, row_count, block.hidden_layer) != 0) return -1;
  VELTActivation gelu{};
  gelu.function = VELTActivationFunctionGELU;
  // The hidden rows contain their bias already.
  apply_bias_and_activation(fp16, hidden, gelu, row_count * hidden_size);
  return multiply_and_add_bias(block.out.rows_from(rows.begin), {hidden, hidden_stride}, row_count, block.output_layer);
}

int compute_all_tiles(const feed_forward_block& block, size_t worker_count) {
  const size_t tile_rows = std::clamp(ceil_div(block.row_count, worker_count), min_tile_rows, max_tile_rows);
  std::atomic<int> status = 0;
  parallel_apply(ceil_div(block.row_count, tile_rows), worker_count, [&](size_t tile, size_t worker) {
    const size_t first_row = tile * tile_rows;
    const range rows{first_row, std::min(first_row + tile_rows, block.row_count)};
    if (compute_tile(block, rows, block.hidden_buffers.rows_from(worker).data) != 0) status = -1;
  });
  return status;
}

// Computes gelu(input * hidden weights + hidden bias) * output weights + output bias. The scratch tensor has a row for
// each thread, which holds the hidden values of some rows. `has_valid_feed_forward_operands` has checked all shapes
// when the graph was loaded, so the rows of the input and the output have a constant stride.
int execute_matmul_elementwise_activation_matmul_op(const OpCall& call) {
  const view scratch = make_tensor_shape_view(call.context, call.output(scratch_operand));
  // The hidden bias has an element for each hidden value. `call.input` counts from the first input on.
  constexpr size_t hidden_bias_input = hidden_bias - in_operand;
  const size_t hidden_size = make_tensor_shape_view(call.context, call.input(hidden_bias_input)).size[0];
  const tensor_rows out_rows = *find_uniform_rows(make_tensor_shape_view(call.context, call.output()));
  const tensor_rows in_rows = *find_uniform_rows(make_tensor_shape_view(call.context, call.input()));
  if (out_rows.count == 0 || out_rows.length == 0) return 0;
  const size_t buffer_count = scratch.size[0];
  const size_t worker_count = std::min<size_t>(get_global_config().default_thread_count, buffer_count);
  if (worker_count == 0) return call.fail(error, "VELT_GRAPH: unexpected number of threads");

  // `call.data` counts the outputs first, and then the inputs, as `feed_forward_operand` does.
  half* data[feed_forward_operand_count];
  for (size_t i = 0; i < feed_forward_operand_count; ++i) data[i] = static_cast<half*>(call.data(i));
  if (!data[scratch_operand]) return call.fail(error, "VELT_GRAPH: error with workspace");
  if (std::ranges::find(data, nullptr) != std::end(data)) return -1;

  const size_t row_length = in_rows.length;
  const feed_forward_block block{
      .out = {data[out_operand], out_rows.stride},
      .in = {data[in_operand], in_rows.stride},
      .hidden_buffers = {data[scratch_operand], scratch.stride[0]},
      .row_count = in_rows.count,
      .hidden_layer = {.weights = data[hidden_weights],
                       .bias = data[hidden_bias],
                       .input_size = row_length,
                       .output_size = hidden_size},
      .output_layer = {.weights = data[out_weights],
                       .bias = data[out_bias],
                       .input_size = hidden_size,
                       .output_size = row_length}};
  return compute_all_tiles(block, worker_count);
}

bool are_row_elements_contiguous(const view& v) {
  const size_t last_dimension = v.rank - 1;
  return v.stride[last_dimension] == 1 || v.size[last_dimension] <= 1;
}

// Whether the output and the input have the same number of rows, and the same number of contiguous elements in a row.
bool have_matching_rows(const view& out, const view& in) {
  const std::optional<tensor_rows> out_rows = find_uniform_rows(out), in_rows = find_uniform_rows(in);
  if (!out_rows || !in_rows || out_rows->count != in_rows->count || out_rows->length != in_rows->length) return false;
  return are_row_elements_contiguous(out) && are_row_elements_contiguous(in);
}

bool is_packed_vector(const view& v, size_t size) { return v.rank == 1 && v.size[0] == size && v.stride[0] == 1; }

// Whether the scratch tensor has buffers for the hidden rows of a tile, one for each worker.
bool has_sufficient_scratch(const view& scratch, size_t row_length, size_t hidden_size) {
  const std::optional<size_t> buffer_size = checked_mul(max_tile_rows, row_length + hidden_size);
  return buffer_size && scratch.rank == 2 && scratch.size[1] >= *buffer_size && scratch.stride[1] == 1 &&
         static_cast<size_t>(scratch.stride[0]) >= scratch.size[1];
}

// Whether the operands of a feed-forward block have valid types and sizes. The block has two linear layers: from
// `row_length` inputs to `hidden_size` values, and back to `row_length` outputs. Weights are packed in blocks of 32
// columns, whatever shape their tensors have, so only their sizes in bytes are checked.
bool has_valid_feed_forward_operands(const Operands& operands) {
  if (operands.output_count() != 2) return false;
  view shapes[feed_forward_operand_count];
  for (size_t i = 0; i < feed_forward_operand_count; ++i) {
    if (operands[i].rank == 0 || !operands.is_static(operands[i])) return false;
    shapes[i] = make_tensor_shape_view(operands.graph, operands[i]);
    if (shapes[i].data_type != fp16) return false;
  }

  const view& in = shapes[in_operand];
  if (!have_matching_rows(shapes[out_operand], in)) return false;
  const size_t row_length = in.size[in.rank - 1], hidden_size = shapes[hidden_bias].size[0];
  if (hidden_size == 0 || row_length % block_columns != 0 || hidden_size % block_columns != 0) return false;
  if (!is_packed_vector(shapes[hidden_bias], hidden_size) || !is_packed_vector(shapes[out_bias], row_length))
    return false;

  const std::optional<size_t> weight_bytes = checked_mul(row_length, sizeof(half) * hidden_size);
  if (!weight_bytes || operands.byte_size_or_zero(operands[hidden_weights]) < *weight_bytes ||
      operands.byte_size_or_zero(operands[out_weights]) < *weight_bytes)
    return false;
  return has_sufficient_scratch(shapes[scratch_operand], row_length, hidden_size);
}

constexpr KernelInfo feed_forward_kernel_table[] = {
    verified_by(
        has_valid_feed_forward_operands,
        kernel_without_params(named<KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL>, {.min_outputs = 2, .min_inputs = 5},
                              execute_matmul_elementwise_activation_matmul_op)),
};

}  // namespace

extern const std::span<const KernelInfo> feed_forward_kernels = feed_forward_kernel_table;

}  // namespace velt
