// Matrix products with int8 weights. Each row of weights has a zero point and a scale.
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/blocked_loop_nest.h"
#include "kernels/quantization/quantized_product.h"
#include "ops/matmul/matmul_op.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

// Indices of the inputs of a matrix product with int8 weights, in the order in which `matmul::generate_ir` passes them.
// The bias is optional. The outputs are the product and, optionally, a scratch tensor that only devices use.
enum operand : size_t { weights, x, zero_point, scale, bias, operand_count };

constexpr VELTDataType fp16_type = VELTDataTypeFloat16, int8_type = VELTDataTypeInt8;

// The operands of a matrix product with int8 weights.
struct int8_product_operands {
  view out, inputs[operand_count];
  size_t input_count;

  std::span<const view> present_inputs() const { return {inputs, input_count}; }
  bool has_bias() const { return input_count > bias; }

  bool have_data() const {
    return out.data && std::ranges::all_of(present_inputs(), [](const view& v) { return v.data; });
  }

  bool have_supported_types() const {
    const auto is_fp16_tensor = [](const view& v) { return v.rank >= 2 && v.data_type == fp16_type; };
    const auto is_vector = [](const view& v, VELTDataType type) { return v.rank == 1 && v.data_type == type; };
    return is_fp16_tensor(out) && is_fp16_tensor(inputs[x]) && inputs[weights].rank == 2 &&
           inputs[weights].data_type == int8_type && is_vector(inputs[zero_point], int8_type) &&
           is_vector(inputs[scale], fp16_type) && (!has_bias() || inputs[bias].data_type == fp16_type);
  }

  // Return the sizes of the product: `rows` rows of `k` inputs are multiplied by `n` rows of `k` weights.
  size_t n() const { return inputs[weights].size[0]; }
  size_t k() const { return inputs[weights].size[1]; }
  size_t rows() const { return element_count(out) / out.size[out.rank - 1]; }

  bool have_compatible_shapes() const {
    return out.size[out.rank - 1] == n() && inputs[x].size[inputs[x].rank - 1] == k() &&
           element_count(inputs[x]) == rows() * k() && inputs[zero_point].size[0] == n() &&
           inputs[scale].size[0] == n() && (!has_bias() || element_count(inputs[bias]) == n());
  }

  bool are_all_packed() const {
    return is_packed(out) && std::ranges::all_of(present_inputs(), [](const view& v) { return is_packed(v); });
  }
};

// Computes y = x * transposed weights + bias, with int8 weights. Each row of weights belongs to a column of y
// ("neuron"), and has a zero point and a scale: a weight is (code - zero point) * scale. `inputs` is indexed by the
// enum `operand`.
int execute_matmul_with_affine_quantize_weight_op(const OpCall& call) {
  int8_product_operands operands{.out = make_tensor_view(call.context, call.output()),
                                 .inputs = {},
                                 .input_count = std::min<size_t>(call.input_count(), operand_count)};
  view* const inputs = operands.inputs;
  for (size_t i = 0; i < operands.input_count; ++i) inputs[i] = make_tensor_view(call.context, call.input(i));
  if (element_count(operands.out) == 0) return 0;
  if (!operands.have_data()) return -1;
  if (!operands.have_supported_types())
    return call.fail(error, "VELT MatMul: input/output data rank/type not supported");
  if (!operands.have_compatible_shapes() || !operands.are_all_packed())
    return call.fail(error, "matmul op detected incompatible tensor shapes");

  const quantized_product product{.rows = operands.rows(),
                                  .neurons = operands.n(),
                                  .inner_size = operands.k(),
                                  .x = static_cast<const half*>(inputs[x].data),
                                  .codes = static_cast<const int8_t*>(inputs[weights].data),
                                  .zero_points = static_cast<const int8_t*>(inputs[zero_point].data),
                                  .scales = static_cast<const half*>(inputs[scale].data),
                                  .bias = static_cast<const half*>(inputs[bias].data),
                                  .y = static_cast<half*>(operands.out.data)};
  const bool single_thread = op_params<affine_product_params>(call).single_thread != 0;
  compute_quantized_product(product, thread_limit(single_thread));
  return 0;
}

int deduce_affine_product_shape(const ShapeCall& call) {
  constexpr bool transpose_x = false, transpose_weights = true;
  const QEF::shape weights_shape = input_sizes(call, weights);
  QEF::shape out_shape;
  const auto error_text =
      QEF::shape_rules::matmul(input_sizes(call, x), weights_shape, transpose_x, transpose_weights, out_shape);
  if (const int failure = write_output_shape(call, error_text, out_shape)) return failure;
  const bool has_scratch_tensor = call.op.output_count > 1;
  if (has_scratch_tensor && weights_shape.rank == 2 && weights_shape[1] >= 0)
    call.output_sizes(1).set_if_dynamic(0, weights_shape[1] * int64_t{sizeof(float)});
  return 0;
}

}  // namespace

bool is_valid_operation(const affine_product_params&, const Operands& operands) {
  return operands.output_count() < 2 || operands.output(1).rank == 1;
}

namespace {

constexpr KernelInfo affine_kernel_table[] = {
    // The bias is the last input, and optional.
    kernel<affine_product_params>(named<KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT>, {.min_inputs = bias},
                                  execute_matmul_with_affine_quantize_weight_op, deduce_affine_product_shape),
};

}  // namespace

extern const std::span<const KernelInfo> affine_matmul_kernels = affine_kernel_table;

}  // namespace velt
