// Products with weights that stay in 8 bits: each of their rows has a zero point and a scale.
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/block_walk.h"
#include "kernels/quantization/quantized_product.h"
#include "ops/matmul/matmul_op.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

// Operands after the outputs, which are the product and some scratch that only devices use.
enum operand : size_t { weights, x, zero_point, scale, bias, operands };

int execute_matmul_with_affine_quantize_weight_op(const OpCall& call) {
  view of[operands], out = make_tensor_view(call.context, call.output());
  const size_t given = std::min<size_t>(call.input_count(), operands);
  for (size_t i = 0; i < given; ++i) of[i] = make_tensor_view(call.context, call.input(i));
  if (element_count(out) == 0) return 0;
  if (!out.data || !std::all_of(of, of + given, [](const view& v) { return v.data; })) return -1;

  constexpr VELTDataType half_type = VELTDataTypeFloat16, byte_type = VELTDataTypeInt8;
  const bool has_bias = given > bias;
  const auto is_vector = [&](const view& v, VELTDataType type) { return v.data_type == type && v.rank == 1; };
  if (out.rank < 2 || out.data_type != half_type || of[x].rank < 2 || of[x].data_type != half_type ||
      of[weights].rank != 2 || of[weights].data_type != byte_type || !is_vector(of[zero_point], byte_type) ||
      !is_vector(of[scale], half_type) || (has_bias && of[bias].data_type != half_type))
    return call.fail(error, "VELT MatMul: input/output data rank/type not supported");

  const size_t n = of[weights].size[0], k = of[weights].size[1], rows = element_count(out) / out.size[out.rank - 1];
  const bool fits = out.size[out.rank - 1] == n && of[x].size[of[x].rank - 1] == k &&
                    element_count(of[x]) == rows * k && of[zero_point].size[0] == n && of[scale].size[0] == n &&
                    (!has_bias || element_count(of[bias]) == n);
  if (!fits || !is_packed(out) || !std::all_of(of, of + given, [](const view& one) { return is_packed(one); }))
    return call.fail(error, "matmul op detected incompatible tensor shapes");
  const auto halves = [](const view& v) { return static_cast<const half*>(v.data); };
  const auto bytes = [](const view& v) { return static_cast<const int8_t*>(v.data); };
  multiply({rows, n, k, halves(of[x]), bytes(of[weights]), bytes(of[zero_point]), halves(of[scale]), halves(of[bias]),
            static_cast<half*>(out.data)},
           op_params<affine_product_params>(call).single_thread ? 1 : 0);
  return 0;
}

int deduce_affine_product_shape(const ShapeCall& call) {
  const QEF::shape right = input_sizes(call, weights);
  QEF::shape result;
  const auto problem = QEF::shape_rules::matmul(input_sizes(call, x), right, false, true, result);
  if (const int failure = write_sizes(call, problem, result)) return failure;
  if (call.op.output_count > 1 && right.rank == 2 && right[1] >= 0)
    call.sizes(1).set(0, right[1] * int64_t{sizeof(float)});
  return 0;
}

}  // namespace

bool verify(const affine_product_params&, const Operands& operands) {
  return operands.output_count() < 2 || operands.output(1).rank == 1;
}

namespace {

constexpr KernelRow affine_rows[] = {
    kernel<affine_product_params>(named<KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT>, 1, 4,
                                  execute_matmul_with_affine_quantize_weight_op, deduce_affine_product_shape),
};

}  // namespace

extern const std::span<const KernelRow> affine_matmul_kernels = affine_rows;

}  // namespace velt
