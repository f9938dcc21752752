#include "ops/arithmetic/elementwise_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "qef/shape_rules.h"

#include <utility>

namespace velt::graph_compiler::op {
namespace {

// Returns whether the output may reuse the memory of `input`, as a value of `OperandUse`.
uint8_t find_input_use(const Tensor& input, const Operation& op, bool can_overwrite_dynamic_input) {
  const Tensor& output = *op.output("output");
  const bool is_dynamic = input.has_dynamic_shape() || output.has_dynamic_shape();
  if (element_bits(input.data_type) != element_bits(output.data_type) || (is_dynamic && !can_overwrite_dynamic_input))
    return IR::in_use_throughout;
  if (!input.has_dynamic_shape())
    return input.data_size_in_bytes() == output.data_size_in_bytes() ? IR::in_use_during_operation
                                                                     : IR::in_use_throughout;
  // The output may only overwrite an input of the same size. If the size is dynamic and another input may be larger,
  // this is decided at run time.
  uint8_t input_use = IR::in_use_during_operation;
  for (size_t axis_from_end = 1; axis_from_end <= output.rank(); ++axis_from_end) {
    const auto axis_size_of = [&](const Tensor& tensor) {
      return axis_from_end > tensor.rank() ? 0 : tensor.shape[tensor.rank() - axis_from_end];
    };
    if (axis_size_of(output) >= 0) {
      if (axis_size_of(input) != axis_size_of(output)) return IR::in_use_throughout;
      continue;
    }
    if (axis_size_of(input) >= 0) return IR::in_use_throughout;
    for (const auto& [name, other] : op.inputs())
      if (other != &input && (axis_size_of(*other) < 0 || axis_size_of(*other) > 1)) input_use = IR::in_use_by_size;
  }
  return input_use;
}

}  // namespace

bool elementwise_op::can_overwrite_input(std::string_view name) const {
  const Tensor *in = input(name), *out = output("output");
  return in->data_type == out->data_type && in->shape == out->shape;
}

std::string_view elementwise_op::find_operator_name(std::span<const NamedCode> table, uint32_t code) {
  for (const NamedCode& entry : table)
    if (entry.code == code) return entry.name;
  return "undefined";
}

std::string elementwise_op::format_call(std::string_view operator_name) const {
  std::string text = output("output")->name() + " = " + std::string(operator_name) + "(";
  const char* separator = "";
  for (const auto& [binding, tensor] : inputs())
    if (binding.starts_with("input")) text += std::exchange(separator, ", ") + tensor->name();
  return text + ")";
}

int elementwise_op::check_same_type(const Tensor& a, const Tensor& b, const char* message) const {
  if (a.data_type == b.data_type) return 0;
  return reject(*this, MessageLevel::unsupported,
                std::string(message) + ": " + data_type_name(a.data_type) + " and " + data_type_name(b.data_type));
}

int elementwise_op::check_broadcast_shape() const {
  std::vector<QEF::shape> operands;
  for (const auto& [binding, tensor] : inputs())
    if (binding.starts_with("input")) operands.push_back(shape_of(*tensor));
  QEF::shape broadcast_shape;
  const std::string shape_error = QEF::shape_rules::broadcast(operands, broadcast_shape);
  return check_inferred_shape(*this, shape_error, broadcast_shape, *output("output"));
}

IR::gen::Operation elementwise_op::make_elementwise_call(const TensorMap& ir_tensors, uint32_t kernel_id,
                                                         std::initializer_list<std::string_view> inputs) const {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel_id, {"output"}, inputs);
  call.layout_flags[ir_tensors.at(output("output"))] = IR::in_use_after_operation;
  for (const std::string_view name : inputs)
    call.layout_flags.emplace(ir_tensors.at(input(name)),
                              find_input_use(*input(name), *this, can_overwrite_dynamic_inputs()));
  return call;
}

}  // namespace velt::graph_compiler::op
