// The feed-forward part of a transformer as one operation, in fp16: output = gelu(input x w0 + b0) x w1 + b1, as wide
// as the input. Weights come in blocks of 32 columns: [N / 32, K, 32]. Tiles of up to 64 rows run side by side, and
// each keeps its hidden rows in its worker's slice of the scratch tensor.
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
constexpr size_t most_rows = 64, least_rows = 16, block_columns = 32;

struct layer { const half *weights, *bias; size_t inner, columns; };

// to = from x weights + bias, a sum in the order of its factors that is rounded once.
int multiply(half* to, ptrdiff_t to_stride, const half* from, ptrdiff_t from_stride, size_t rows, const layer& l) {
  for (size_t i = 0; i < rows; ++i) std::copy_n(l.bias, l.columns, to + static_cast<ptrdiff_t>(i) * to_stride);
  contraction_terms terms;
  terms.out_type = terms.a_type = terms.b_type = fp16;
  terms.accumulate = true;
  terms.kept.add(block_columns, {1, 0, 1});
  terms.kept.add(rows, {to_stride, from_stride, 0});
  terms.summed.add(l.inner, {1, block_columns});
  int status = 0;
  for (size_t column = 0; column < l.columns && status == 0; column += block_columns)
    status = contract(terms, to + column, from, l.weights + column * l.inner, 1);
  return status;
}

int execute_matmul_elementwise_activation_matmul_op(const OpCall& call) {
  const auto shape = [&](const IR::SerializedTensor& tensor) { return make_tensor_shape_view(call.context, tensor); };
  const tensor_rows out = *even_rows(shape(call.output())), in = *even_rows(shape(call.input(0)));
  if (out.count == 0 || out.length == 0) return 0;
  const view scratch = shape(call.output(1));
  const size_t workers = std::min<size_t>(get_global_config().default_thread_count, scratch.size[0]),
               hidden = shape(call.input(1)).size[0];
  if (workers == 0) return call.fail(error, "VELT_GRAPH: unexpected number of threads");
  auto* const slices = static_cast<half*>(call.data(1));
  if (!slices) return call.fail(error, "VELT_GRAPH: error with workspace");
  const half* data[5];
  for (size_t i = 0; i < 5; ++i)
    if (!(data[i] = static_cast<const half*>(call.data(2 + i)))) return -1;
  auto* const result = static_cast<half*>(call.data(0));
  if (!result) return -1;

  const layer first{data[2], data[1], in.length, hidden}, second{data[4], data[3], hidden, in.length};
  const VELTActivation gelu{VELTActivationFunctionGELU, 0, 0, {}};
  const size_t tile_rows = std::clamp((in.count - 1) / workers + 1, least_rows, most_rows);
  std::atomic<int> status = 0;
  parallel_apply((in.count - 1) / tile_rows + 1, workers, [&](size_t tile, size_t worker) {
    const size_t begin = tile * tile_rows, rows = std::min(tile_rows, in.count - begin);
    const auto row = static_cast<ptrdiff_t>(begin);
    half* const between = slices + static_cast<ptrdiff_t>(worker) * scratch.stride[0];
    const auto width = static_cast<ptrdiff_t>(hidden);
    if (multiply(between, width, data[0] + row * in.stride, in.stride, rows, first) != 0) status = -1;
    apply_bias_and_activation(fp16, between, between, gelu, rows * hidden, 0);
    if (multiply(result + row * out.stride, out.stride, between, width, rows, second) != 0) status = -1;
  });
  return status;
}

// Operands: the output and the scratch tensor; the input, and bias and weights of both products.
bool fits(const Operands& operands) {
  if (operands.output_count() != 2) return false;
  const auto shape = [&](size_t i) { return make_tensor_shape_view(operands.graph, operands[i]); };
  for (size_t i = 0; i < 7; ++i)
    if (operands[i].rank == 0 || !operands.is_static(operands[i]) || shape(i).data_type != fp16) return false;
  const auto out = even_rows(shape(0)), in = even_rows(shape(2));
  const view scratch = shape(1), first_bias = shape(3), second_bias = shape(5);
  const auto is_dense = [](const view& v) { return v.stride[v.rank - 1] == 1 || v.size[v.rank - 1] <= 1; };
  if (!out || !in || out->count != in->count || out->length != in->length || !is_dense(shape(0)) ||
      !is_dense(shape(2)) || scratch.rank != 2)
    return false;
  const size_t k = in->length, n = first_bias.size[0];
  const auto weights = checked_mul(k, 2 * n), slice = checked_mul(most_rows, k + n);
  const auto is_bias = [](const view& v, size_t columns) {
    return v.rank == 1 && v.size[0] == columns && v.stride[0] == 1;
  };
  return n > 0 && k % block_columns == 0 && n % block_columns == 0 && is_bias(first_bias, n) &&
         is_bias(second_bias, k) && weights && slice && scratch.size[1] >= *slice && scratch.stride[1] == 1 &&
         static_cast<size_t>(scratch.stride[0]) >= scratch.size[1] && operands.extent_bytes(operands[4]) >= *weights &&
         operands.extent_bytes(operands[6]) >= *weights;
}

constexpr KernelRow feed_forward_rows[] = {
    {named<KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL>, execute_matmul_elementwise_activation_matmul_op, nullptr,
     fits, 0, 1, 2, 5}};

}  // namespace

extern const std::span<const KernelRow> feed_forward_kernels = feed_forward_rows;

}  // namespace velt
