/*
 * Turns the gradient operation into a call of the kernel that
 * `execute_conv_create_apply_backward_op` implements. `generate_ir` packs the layer and the three
 * request flags into a `conv_gradient_params`, which the executor reads back to learn which
 * outputs exist. `validate` restricts the operands to fp32, and `to_string` describes the
 * operation as text.
 */
#include "ops/convolution/conv_grad_op.h"

namespace velt::graph_compiler::op {

std::string conv_grad::to_string() const {
  std::string result_names;
  for (const char* name : {"dx", "dw", "db"}) {
    const Tensor* const result = find_output(name);
    if (!result) continue;
    if (!result_names.empty()) result_names += ", ";
    result_names += result->name();
  }
  const auto format_flag = [](bool flag) { return flag ? "1" : "0"; };
  return result_names + " = conv_grad(has_input_grad=" + format_flag(has_input_grad) +
         ", has_weight_grad=" + format_flag(has_weight_grad) + ", has_bias_grad=" + format_flag(has_bias_grad) +
         ", x=" + input("input")->name() + ", weights=" + input("weights")->name() + ", dy=" + input("dy")->name() +
         ", " + format_windows() + ")";
}

int conv_grad::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat32};
  return check_types(*this, types, "conv_grad op only supports fp32 operands");
}

int conv_grad::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  conv_gradient_params params{};
  // dy has the sizes of the convolution's output, so it takes the output's place in the layer.
  params.layer = pack_conv_layer_parameters(make_layer_for_tensors(*input("input"), *input("dy")));
  params.single_thread = has_single_thread_option(*this);
  params.pad_type = pad_type;
  params.compute_type = compute_type;
  params.has_input_grad = has_input_grad;
  params.has_weight_grad = has_weight_grad;
  params.has_bias_grad = has_bias_grad;
  // `gradient_operands` finds tensors by position, so both lists must keep this order.
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_CONV_CREATE_APPLY_BACKWARD, params, {"dx?", "dw?", "db?"},
                          {"dy", "input", "weights"});
}

}  // namespace velt::graph_compiler::op
