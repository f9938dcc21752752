#include "ops/arithmetic/elementwise_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "qef/shape_rules.h"

namespace velt::graph_compiler::op {
namespace {

// Returns the size of an axis, counted from the last one, which is 1. The size is negative if it is dynamic, and 0 if
// the tensor has fewer axes.
int64_t axis_size_from_end(const Tensor& tensor, size_t axis_from_end) {
  return axis_from_end > tensor.rank() ? 0 : tensor.shape[tensor.rank() - axis_from_end];
}

// Whether the output may have a larger size than `input` along an axis that is dynamic in both. This is possible if the
// dynamic size of `input` can be 1, and another input then determines the size of the output.
bool may_be_broadcast_along(size_t axis_from_end, const Tensor& input, const Operation& op) {
  for (const auto& [name, other] : op.inputs()) {
    if (other == &input) continue;
    const int64_t other_size = axis_size_from_end(*other, axis_from_end);
    const bool is_dynamic = other_size < 0;
    if (is_dynamic || other_size > 1) return true;
  }
  return false;
}

// Returns whether the output may reuse the memory of an input with a dynamic shape, as a value of `OperandUse`. It may
// if both have the same size.
uint8_t find_dynamic_input_use(const Tensor& input, const Tensor& output, const Operation& op) {
  uint8_t input_use = IR::in_use_during_operation;
  for (size_t axis_from_end = 1; axis_from_end <= output.rank(); ++axis_from_end) {
    const int64_t input_size = axis_size_from_end(input, axis_from_end);
    const int64_t output_size = axis_size_from_end(output, axis_from_end);
    const bool are_both_dynamic = input_size < 0 && output_size < 0;
    if (!are_both_dynamic && input_size != output_size) return IR::in_use_throughout;
    // The sizes are only compared when the graph runs.
    if (are_both_dynamic && may_be_broadcast_along(axis_from_end, input, op)) input_use = IR::in_use_by_size;
  }
  return input_use;
}

// Returns whether the output may reuse the memory of `input`, as a value of `OperandUse`.
uint8_t find_input_use(const Tensor& input, const Operation& op, bool can_overwrite_dynamic_input) {
  const Tensor& output = *op.output("output");
  if (element_bits(input.data_type) != element_bits(output.data_type)) return IR::in_use_throughout;
  const bool is_dynamic = input.has_dynamic_shape() || output.has_dynamic_shape();
  if (is_dynamic && !can_overwrite_dynamic_input) return IR::in_use_throughout;
  if (input.has_dynamic_shape()) return find_dynamic_input_use(input, output, op);
  const bool have_same_size = input.data_size_in_bytes() == output.data_size_in_bytes();
  return have_same_size ? IR::in_use_during_operation : IR::in_use_throughout;
}

}  // namespace

bool elementwise_op::can_overwrite_input(std::string_view name) const {
  const Tensor& in = *input(name);
  const Tensor& out = *output("output");
  return in.data_type == out.data_type && in.shape == out.shape;
}

std::string_view elementwise_op::find_operator_name(std::span<const NamedCode> table, uint32_t code) {
  for (const NamedCode& entry : table)
    if (entry.code == code) return entry.name;
  return "undefined";
}

std::string elementwise_op::format_call(std::string_view operator_name) const {
  std::string arguments;
  const char* separator = "";
  for (const auto& [binding, tensor] : inputs()) {
    if (!binding.starts_with("input")) continue;
    arguments += separator + tensor->name();
    separator = ", ";
  }
  return output("output")->name() + " = " + std::string(operator_name) + "(" + arguments + ")";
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
  for (const std::string_view name : inputs) {
    const Tensor* const tensor = input(name);
    call.layout_flags.emplace(ir_tensors.at(tensor), find_input_use(*tensor, *this, can_overwrite_dynamic_inputs()));
  }
  return call;
}

}  // namespace velt::graph_compiler::op
