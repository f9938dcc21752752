// Matrix products with int8 weights. Each row of weights has a zero point and a scale.
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/blocked_loop_nest.h"
#include "kernels/quantization/quantized_product.h"
#include "ops/matmul/matmul_op.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

// Indices of the inputs of a matrix product with int8 weights. The outputs are the product and, optionally, a scratch
// tensor that only devices use.
enum operand : size_t { weights, x, zero_point, scale, bias, operand_count };

int execute_matmul_with_affine_quantize_weight_op(const OpCall& call) {
  view inputs[operand_count], out = make_tensor_view(call.context, call.output());
  const size_t input_count = std::min<size_t>(call.input_count(), operand_count);
  for (size_t i = 0; i < input_count; ++i) inputs[i] = make_tensor_view(call.context, call.input(i));
  if (element_count(out) == 0) return 0;
  if (!out.data || !std::all_of(inputs, inputs + input_count, [](const view& v) { return v.data; })) return -1;

  constexpr VELTDataType half_type = VELTDataTypeFloat16, byte_type = VELTDataTypeInt8;
  const bool has_bias = input_count > bias;
  const auto is_vector = [&](const view& v, VELTDataType type) { return v.data_type == type && v.rank == 1; };
  if (out.rank < 2 || out.data_type != half_type || inputs[x].rank < 2 || inputs[x].data_type != half_type ||
      inputs[weights].rank != 2 || inputs[weights].data_type != byte_type ||
      !is_vector(inputs[zero_point], byte_type) || !is_vector(inputs[scale], half_type) ||
      (has_bias && inputs[bias].data_type != half_type))
    return call.fail(error, "VELT MatMul: input/output data rank/type not supported");

  const size_t n = inputs[weights].size[0], k = inputs[weights].size[1],
               rows = element_count(out) / out.size[out.rank - 1];
  const bool has_valid_shapes = out.size[out.rank - 1] == n && inputs[x].size[inputs[x].rank - 1] == k &&
                                element_count(inputs[x]) == rows * k && inputs[zero_point].size[0] == n &&
                                inputs[scale].size[0] == n && (!has_bias || element_count(inputs[bias]) == n);
  if (!has_valid_shapes || !is_packed(out) ||
      !std::all_of(inputs, inputs + input_count, [](const view& v) { return is_packed(v); }))
    return call.fail(error, "matmul op detected incompatible tensor shapes");
  const auto as_half = [](const view& v) { return static_cast<const half*>(v.data); };
  const auto as_int8 = [](const view& v) { return static_cast<const int8_t*>(v.data); };
  compute_quantized_product({rows, n, k, as_half(inputs[x]), as_int8(inputs[weights]), as_int8(inputs[zero_point]),
                             as_half(inputs[scale]), as_half(inputs[bias]), static_cast<half*>(out.data)},
                            op_params<affine_product_params>(call).single_thread ? 1 : 0);
  return 0;
}

int deduce_affine_product_shape(const ShapeCall& call) {
  const QEF::shape weights_shape = input_sizes(call, weights);
  QEF::shape result;
  const auto error_text = QEF::shape_rules::matmul(input_sizes(call, x), weights_shape, false, true, result);
  if (const int failure = write_output_shape(call, error_text, result)) return failure;
  if (call.op.output_count > 1 && weights_shape.rank == 2 && weights_shape[1] >= 0)
    call.output_sizes(1).set_if_dynamic(0, weights_shape[1] * int64_t{sizeof(float)});
  return 0;
}

}  // namespace

bool is_valid_operation(const affine_product_params&, const Operands& operands) {
  return operands.output_count() < 2 || operands.output(1).rank == 1;
}

namespace {

constexpr KernelInfo affine_kernel_table[] = {
    kernel<affine_product_params>(named<KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT>, 1, 4,
                                  execute_matmul_with_affine_quantize_weight_op, deduce_affine_product_shape),
};

}  // namespace

extern const std::span<const KernelInfo> affine_matmul_kernels = affine_kernel_table;

}  // namespace velt
