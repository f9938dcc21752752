// Computes the feed-forward part of a transformer in a single fp16 operation: output = gelu(input x w0 + b0) x w1 + b1.
// The output has as many columns as the input. Weights are stored in blocks of 32 columns: [N / 32, K, 32]. Threads
// compute tiles of up to 64 rows. The scratch tensor has a part for each thread, with the hidden rows of its tile.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/contraction/contraction.h"
#include "ops/matmul/product.h"

#include <algorithm>
#include <atomic>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16;
constexpr size_t max_tile_rows = 64, min_tile_rows = 16, block_columns = 32;

struct dense_layer { const half *weights, *bias; size_t input_size, output_size; };

// Computes out = in x weights + bias. The products of a sum are added in the order of k, and the sum is rounded once.
int multiply_and_add_bias(half* out, ptrdiff_t out_stride, const half* in, ptrdiff_t in_stride, size_t rows,
                          const dense_layer& layer) {
  for (size_t i = 0; i < rows; ++i)
    std::copy_n(layer.bias, layer.output_size, out + static_cast<ptrdiff_t>(i) * out_stride);
  contraction_params params;
  params.out_type = params.a_type = params.b_type = fp16;
  params.accumulate = true;
  params.output_nest.add_dimension(block_columns, {1, 0, 1});
  params.output_nest.add_dimension(rows, {out_stride, in_stride, 0});
  params.sum_nest.add_dimension(layer.input_size, {1, block_columns});
  int status = 0;
  for (size_t column = 0; column < layer.output_size && status == 0; column += block_columns)
    status = contract(params, out + column, in, layer.weights + column * layer.input_size, 1);
  return status;
}

int execute_matmul_elementwise_activation_matmul_op(const OpCall& call) {
  const auto shape_view = [&](const IR::SerializedTensor& tensor) {
    return make_tensor_shape_view(call.context, tensor);
  };
  const tensor_rows out = *find_uniform_rows(shape_view(call.output())),
                    in = *find_uniform_rows(shape_view(call.input(0)));
  if (out.count == 0 || out.length == 0) return 0;
  const view scratch = shape_view(call.output(1));
  const size_t worker_count = std::min<size_t>(get_global_config().default_thread_count, scratch.size[0]),
               hidden_size = shape_view(call.input(1)).size[0];
  if (worker_count == 0) return call.fail(error, "VELT_GRAPH: unexpected number of threads");
  auto* const worker_buffers = static_cast<half*>(call.data(1));
  if (!worker_buffers) return call.fail(error, "VELT_GRAPH: error with workspace");
  const half* input_data[5];
  for (size_t i = 0; i < 5; ++i)
    if (!(input_data[i] = static_cast<const half*>(call.data(2 + i)))) return -1;
  auto* const out_data = static_cast<half*>(call.data(0));
  if (!out_data) return -1;

  const dense_layer hidden_layer{input_data[2], input_data[1], in.length, hidden_size},
      output_layer{input_data[4], input_data[3], hidden_size, in.length};
  const VELTActivation gelu{VELTActivationFunctionGELU, 0, 0, {}};
  const size_t tile_rows = std::clamp((in.count - 1) / worker_count + 1, min_tile_rows, max_tile_rows);
  std::atomic<int> status = 0;
  parallel_apply((in.count - 1) / tile_rows + 1, worker_count, [&](size_t tile, size_t worker) {
    const size_t begin = tile * tile_rows, rows = std::min(tile_rows, in.count - begin);
    const auto first_row = static_cast<ptrdiff_t>(begin);
    half* const hidden_rows = worker_buffers + static_cast<ptrdiff_t>(worker) * scratch.stride[0];
    const auto hidden_stride = static_cast<ptrdiff_t>(hidden_size);
    if (multiply_and_add_bias(hidden_rows, hidden_stride, input_data[0] + first_row * in.stride, in.stride, rows,
                              hidden_layer) != 0)
      status = -1;
    apply_bias_and_activation(fp16, hidden_rows, hidden_rows, gelu, rows * hidden_size, 0);
    if (multiply_and_add_bias(out_data + first_row * out.stride, out.stride, hidden_rows, hidden_stride, rows,
                              output_layer) != 0)
      status = -1;
  });
  return status;
}

// Whether the operands have valid types and sizes. They are the output, the scratch tensor, the input, and the bias and
// weights of both layers.
bool has_valid_feed_forward_operands(const Operands& operands) {
  if (operands.output_count() != 2) return false;
  const auto shape_view = [&](size_t i) { return make_tensor_shape_view(operands.graph, operands[i]); };
  for (size_t i = 0; i < 7; ++i)
    if (operands[i].rank == 0 || !operands.is_static(operands[i]) || shape_view(i).data_type != fp16) return false;
  const auto out = find_uniform_rows(shape_view(0)), in = find_uniform_rows(shape_view(2));
  const view scratch = shape_view(1), first_bias = shape_view(3), second_bias = shape_view(5);
  const auto are_rows_contiguous = [](const view& v) { return v.stride[v.rank - 1] == 1 || v.size[v.rank - 1] <= 1; };
  if (!out || !in || out->count != in->count || out->length != in->length || !are_rows_contiguous(shape_view(0)) ||
      !are_rows_contiguous(shape_view(2)) || scratch.rank != 2)
    return false;
  const size_t input_size = in->length, hidden_size = first_bias.size[0];
  const auto weight_bytes = checked_mul(input_size, 2 * hidden_size),
             worker_buffer_size = checked_mul(max_tile_rows, input_size + hidden_size);
  const auto is_bias = [](const view& v, size_t columns) {
    return v.rank == 1 && v.size[0] == columns && v.stride[0] == 1;
  };
  return hidden_size > 0 && input_size % block_columns == 0 && hidden_size % block_columns == 0 &&
         is_bias(first_bias, hidden_size) && is_bias(second_bias, input_size) && weight_bytes && worker_buffer_size &&
         scratch.size[1] >= *worker_buffer_size && scratch.stride[1] == 1 &&
         static_cast<size_t>(scratch.stride[0]) >= scratch.size[1] &&
         operands.byte_size_or_zero(operands[4]) >= *weight_bytes &&
         operands.byte_size_or_zero(operands[6]) >= *weight_bytes;
}

constexpr KernelInfo feed_forward_kernel_table[] = {
    {named<KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL>, execute_matmul_elementwise_activation_matmul_op, nullptr,
     has_valid_feed_forward_operands, 0, 1, 2, 5}};

}  // namespace

extern const std::span<const KernelInfo> feed_forward_kernels = feed_forward_kernel_table;

}  // namespace velt
