// Rewrites that give the product its only user's result to write.
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {
namespace {

void take_over_result(matmul& op, const Operation& user) {
  op.owner->take_over_output(user.output("output"), &op, "output");
}

// The addition that alone reads the product, and what it adds.
struct addition { const binary_arithmetic* op = nullptr; Tensor* other = nullptr; };

addition following_add(const Tensor& product) {
  const auto* add = dynamic_cast<const binary_arithmetic*>(sole_user(&product));
  if (!add || add->function != VELTArithmeticAdd || add->output("output")->shape != product.shape) return {};
  return {add, add->input(add->input("input0") == &product ? "input1" : "input0")};
}

}  // namespace

// fp16 products of some size stay as they are: hardware sums them faster in fp16.
bool matmul_output_cast_fusable(const matmul& op) {
  const Tensor &x = *op.input("input0"), &y = *op.input("input1"), &out = *op.output("output");
  if (x.has_dynamic_shape() || y.has_dynamic_shape() || out.data_type == VELTDataTypeFloat32) return false;
  // The kernel for weights of 8 bits writes fp16.
  if (op.int8_weights || matmul_affine_quantize_weight_fusable(op)) return false;
  const copy* cast = copy_behind(&out);
  if (!cast) return false;
  const Tensor& wide = *cast->output("output");
  if (wide.data_type != VELTDataTypeFloat32 || !wide.is_contiguous() || wide.shape != out.shape) return false;
  const bool is_half = x.data_type == VELTDataTypeFloat16 && y.data_type == VELTDataTypeFloat16 &&
                       out.data_type == VELTDataTypeFloat16;
  return !(op.compute_type != VELTDataTypeFloat32 && is_half && out.shape.back() >= 32 &&
           out.shape[out.rank() - 2] >= 32);
}

bool do_fold_output_copy(matmul& op) {
  take_over_result(op, *sole_user(op.output("output")));
  return true;
}

bool matmul_bias_add_fusable(const matmul& op) {
  const Tensor& out = *op.output("output");
  if (op.preset_kernel_id || op.large_n_repack || op.find_input("bias") || !op.owner->sole_producer_of(&out))
    return false;
  const Tensor* bias = following_add(out).other;
  return bias && !bias->has_dynamic_shape() && bias->rank() >= 1 && bias->shape.back() == out.shape.back() &&
         bias->num_elements() == out.shape.back();
}

void fold_vector_add(matmul& op) {
  if (matmul_bias_add_fusable(op) && following_add(*op.output("output")).other->rank() == 1) do_fold_bias_add(op);
}

bool do_fold_bias_add(matmul& op) {
  const addition add = following_add(*op.output("output"));
  op.set_input("bias", add.other);
  take_over_result(op, *add.op);
  return true;
}

}  // namespace velt::graph_compiler::op
