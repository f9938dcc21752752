#include "ops/matmul/einsum_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler::op {

// --- einsum ---

std::string einsum::to_string() const {
  std::string input_names;
  for (const auto& [name, tensor] : inputs()) input_names += (input_names.empty() ? "" : ",") + tensor->name();
  return output("output")->name() + " = einsum(values=[" + input_names + "], equation=" + equation + ")";
}

int einsum::validate() {
  const Tensor& out = *output("output");
  if (out.data_type != VELTDataTypeFloat16 && out.data_type != VELTDataTypeFloat32)
    return reject(*this, MessageLevel::unsupported, "einsum op only supports FP16, FP32 operands");
  std::vector<QEF::shape> shapes;
  for (const auto& [name, tensor] : inputs()) {
    if (tensor->data_type != out.data_type)
      return reject(*this, MessageLevel::unsupported, "einsum op requires output type to match input type");
    shapes.push_back(shape_of(*tensor));
  }
  const auto is_valid_char = [](char c) { return (c >= 'a' && c <= 'z') || (c != 0 && std::strchr(" ,->_", c)); };
  if (!std::ranges::all_of(equation, is_valid_char))
    return reject(*this, MessageLevel::unsupported, "einsum op equation not valid");
  QEF::shape result;
  const std::string error_text = QEF::shape_rules::einsum(shapes, equation, result);
  return check_inferred_shape(*this, error_text, result, out);
}

int einsum::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_einsum_params params{};
  const size_t arrow = std::min(equation.find("->"), equation.size()), comma = std::min(equation.find(','), arrow);
  // `validate` has checked that subscripts aren't too long
  const auto copy_subscript = [&](char (&subscript)[10], size_t begin, size_t end) {
    if (begin < end) equation.copy(subscript, std::min(end - begin, sizeof(subscript) - 1), begin);
  };
  copy_subscript(params.input0, 0, comma);
  copy_subscript(params.input1, comma + 1, arrow);
  copy_subscript(params.output, arrow + 2, equation.size());
  params.compute_type = resolve_compute_type(*this);
  params.single_thread = has_single_thread_option(*this);
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, input_count == 1 ? KERNEL_EINSUM_ONE_INPUT
                                                                        : KERNEL_EINSUM_TWO_INPUT);
  call.set_parameters(params);
  builder.add_operation(std::move(call));
  return 0;
}

// --- dot_product ---

std::string dot_product::to_string() const {
  return output("output")->name() + " = dot_product(" + input("input0")->name() + ", " + input("input1")->name() + ")";
}

int dot_product::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  // bf16 occurs if a graph is converted to compute in bf16. For bf16 models, the reader creates a matmul instead.
  for (const Tensor* tensor : {&x, &y, &out})
    if (!is_floating(tensor->data_type))
      return reject(*this, MessageLevel::unsupported, "dot_product only supports fp16 and fp32 operands");
  const bool has_valid_shapes = x.rank() == 1 && y.rank() == 1 && out.num_elements() == 1 &&
                                (x.shape[0] < 0 || y.shape[0] < 0 || x.shape[0] == y.shape[0]);
  return has_valid_shapes ? 0 : reject(*this, MessageLevel::error, "dot_product needs two vectors of one length");
}

int dot_product::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return emit_kernel_call(
      builder, *this, ir_tensors, KERNEL_DOT_PRODUCT_GENERIC,
      velt_graph_dot_product_params{resolve_compute_type(*this), has_single_thread_option(*this), {}}, {"output"},
      {"input0", "input1"});
}

}  // namespace velt::graph_compiler::op
