#include "frontend/readers/readers.h"

namespace velt::graph_compiler {
namespace {

// Returns a constant for a literal value of the model. It has the name, type and shape of `declared_tensor`. Strings
// are copied to the constant, which refers to the data of other values in place.
std::unique_ptr<Tensor> make_constant_tensor(const Tensor& declared_tensor, const QEF::IRTensorValue& qef_value) {
  if (const auto strings = qef_value.TryGetDataView<std::string>()) {
    auto literal = std::make_unique<TensorStringLiteral>(declared_tensor.name());
    literal->qef_name = declared_tensor.qef_name;
    literal->set_shape(declared_tensor.shape);
    literal->data_type = declared_tensor.data_type;
    literal->strings.assign(strings->begin(), strings->end());
    return literal;
  }
  auto constant = std::make_unique<TensorConstant>(declared_tensor);
  set_constant_from_qef_value(*constant, qef_value);
  return constant;
}

// Adds the value of a `const` operation as a constant tensor. No operation is created.
void parse_const(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext&) {
  const QEF::IRNamedValueType& qef_output = qef_op.GetOutputs()[0];
  const auto declared_tensor =
      read_value_type(qef_output.GetName(), qef_output.GetType(), qef_op.GetLocation(), context.get_options());
  if (!declared_tensor) fail_after_report();
  const QEF::IRTensorValue* const qef_value = qef_op.GetAttribute("val").TryAsTensor();
  if (!qef_value) fail_reading("a constant can't be a list: make_list makes those that operations take");
  std::unique_ptr<Tensor> constant = make_constant_tensor(*declared_tensor, *qef_value);
  constant->attribute_strings = read_string_set_attribute(qef_op);
  context.add_tensor(std::move(constant));
}

}  // namespace

NamedReaders constant_readers() { return {{"const", parse_const}}; }

}  // namespace velt::graph_compiler
