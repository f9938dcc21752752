// Rewrites that fuse a matrix product with its only consumer, so that the product writes the consumer's result.
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {
namespace {

void take_over_consumer_output(matmul& op, const Operation& consumer) {
  op.owner->take_over_output(consumer.output("output"), &op, "output");
}

// An addition that is the only consumer of a matrix product. `bias` is the tensor that it adds to the product. Both are
// null if there is no such addition.
struct bias_addition { const binary_arithmetic* op = nullptr; Tensor* bias = nullptr; };

bias_addition find_bias_addition(const Tensor& product) {
  const auto* add = dynamic_cast<const binary_arithmetic*>(find_sole_user(&product));
  if (!add || add->function != VELTArithmeticAdd || add->output("output")->shape != product.shape) return {};
  const bool is_product_first = add->input("input0") == &product;
  return {.op = add, .bias = add->input(is_product_first ? "input1" : "input0")};
}

}  // namespace

// Whether the output is only cast to fp32, so that the product can write fp32 instead. Excludes large fp16 products,
// because hardware sums them faster in fp16.
bool matmul_output_cast_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &y = *op.input("input1"), &out = *op.output("output");
  if (x.has_dynamic_shape() || y.has_dynamic_shape() || out.data_type == VELTDataTypeFloat32) return false;
  // The kernel for int8 weights can only write fp16.
  if (op.int8_weights || matmul_affine_quantize_weight_fusable(op)) return false;
  const copy* cast = find_consuming_copy(&out);
  if (!cast) return false;
  const Tensor& fp32_output = *cast->output("output");
  if (fp32_output.data_type != VELTDataTypeFloat32 || !fp32_output.is_contiguous() || fp32_output.shape != out.shape)
    return false;

  const bool is_all_fp16 = x.data_type == VELTDataTypeFloat16 && y.data_type == VELTDataTypeFloat16 &&
                           out.data_type == VELTDataTypeFloat16;
  const bool may_sum_in_fp16 = is_all_fp16 && op.compute_type != VELTDataTypeFloat32;
  const bool is_large = out.shape.back() >= 32 && out.shape[out.rank() - 2] >= 32;
  return !(may_sum_in_fp16 && is_large);
}

bool do_fold_output_copy(matmul& op) {
  take_over_consumer_output(op, *find_sole_user(op.output("output")));
  return true;
}

bool matmul_bias_add_fusable(const matmul& op) {
  const Tensor& out = *op.output("output");
  if (op.preset_kernel_id || op.large_n_repack || op.find_input("bias")) return false;
  if (!op.owner->find_sole_producer(&out)) return false;
  const Tensor* bias = find_bias_addition(out).bias;
  if (!bias || bias->has_dynamic_shape() || bias->rank() == 0) return false;
  const int64_t columns = out.shape.back();
  return bias->shape.back() == columns && bias->num_elements() == columns;
}

void fold_vector_bias(matmul& op) {
  if (!matmul_bias_add_fusable(op)) return;
  const bool is_vector = find_bias_addition(*op.output("output")).bias->rank() == 1;
  if (is_vector) do_fold_bias_add(op);
}

bool do_fold_bias_add(matmul& op) {
  const bias_addition add = find_bias_addition(*op.output("output"));
  op.set_input("bias", add.bias);
  take_over_consumer_output(op, *add.op);
  return true;
}

}  // namespace velt::graph_compiler::op
