#include "ops/arithmetic/elementwise_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "qef/shape_rules.h"

#include <utility>

namespace velt::graph_compiler::op {
namespace {

// How long the memory of an input stays in use, against the other inputs and the output.
uint8_t relation_of(const Tensor& input, const Operation& op, bool reuses_dynamic) {
  const Tensor& output = *op.output("output");
  const bool is_dynamic = input.has_dynamic_shape() || output.has_dynamic_shape();
  if (element_bits(input.data_type) != element_bits(output.data_type) || (is_dynamic && !reuses_dynamic))
    return IR::in_use_throughout;
  if (!input.has_dynamic_shape())
    return input.data_size_in_bytes() == output.data_size_in_bytes() ? IR::in_use_during : IR::in_use_throughout;
  // The sizes must be the same ones. Where another input may be larger, only the run can tell.
  uint8_t relation = IR::in_use_during;
  for (size_t back = 1; back <= output.rank(); ++back) {
    const auto size = [&](const Tensor& tensor) {
      return back > tensor.rank() ? 0 : tensor.shape[tensor.rank() - back];
    };
    if (size(output) >= 0) {
      if (size(input) != size(output)) return IR::in_use_throughout;
      continue;
    }
    if (size(input) >= 0) return IR::in_use_throughout;
    for (const auto& [name, other] : op.inputs())
      if (other != &input && (size(*other) < 0 || size(*other) > 1)) relation = IR::in_use_by_size;
  }
  return relation;
}

}  // namespace

bool elementwise_op::works_in_place_on(std::string_view name) const {
  const Tensor *from = input(name), *to = output("output");
  return from->data_type == to->data_type && from->shape == to->shape;
}

std::string_view elementwise_op::name_of(std::span<const NamedCode> table, uint32_t code) {
  for (const NamedCode& row : table)
    if (row.code == code) return row.name;
  return "undefined";
}

std::string elementwise_op::describe(std::string_view name) const {
  std::string text = output("output")->name() + " = " + std::string(name) + "(";
  const char* separator = "";
  for (const auto& [binding, tensor] : inputs())
    if (binding.starts_with("input")) text += std::exchange(separator, ", ") + tensor->name();
  return text + ")";
}

int elementwise_op::check_same_type(const Tensor& a, const Tensor& b, const char* text) const {
  if (a.data_type == b.data_type) return 0;
  return invalid(*this, MessageLevel::unsupported,
                 std::string(text) + ": " + data_type_name(a.data_type) + " and " + data_type_name(b.data_type));
}

int elementwise_op::check_broadcast() const {
  std::vector<QEF::shape> operands;
  for (const auto& [binding, tensor] : inputs())
    if (binding.starts_with("input")) operands.push_back(shape_of(*tensor));
  QEF::shape result;
  const std::string verdict = QEF::shape_rules::join(operands, result);
  return check_shape(*this, verdict, result, *output("output"));
}

IR::gen::Operation elementwise_op::elementwise_call(const TensorMap& tensors, uint32_t kernel_id,
                                                    std::initializer_list<std::string_view> inputs) const {
  IR::gen::Operation call = make_call(*this, tensors, kernel_id, {"output"}, inputs);
  call.layout_flags[tensors.at(output("output"))] = IR::in_use_after;
  for (const std::string_view name : inputs)
    call.layout_flags.emplace(tensors.at(input(name)), relation_of(*input(name), *this, reuses_dynamic_inputs()));
  return call;
}

}  // namespace velt::graph_compiler::op
