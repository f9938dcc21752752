#include "frontend/readers/readers.h"

namespace velt::graph_compiler {
namespace {

std::unique_ptr<Tensor> make_constant_tensor(const Tensor& prototype, const QEF::IRTensorValue& value) {
  if (const auto strings = value.TryGetDataView<std::string>()) {
    auto literal = std::make_unique<TensorStringLiteral>(prototype.name());
    literal->qef_name = prototype.qef_name;
    literal->set_shape(prototype.shape);
    literal->data_type = prototype.data_type;
    literal->strings.assign(strings->begin(), strings->end());
    return literal;
  }
  auto constant = std::make_unique<TensorConstant>(prototype);
  set_constant_from_qef_value(*constant, value);
  return constant;
}

// Adds the value of a `const` operation as a constant tensor. No operation is created.
int parse_const(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext&) {
  return catch_read_failure(context, qef_op, [&] {
    const QEF::IRNamedValueType& result = qef_op.GetOutputs()[0];
    const auto prototype =
        read_value_type(result.GetName(), result.GetType(), qef_op.GetLocation(), context.get_options());
    if (!prototype) return -1;
    const QEF::IRTensorValue* const value = qef_op.GetAttribute("val").TryAsTensor();
    if (!value) fail_reading("a constant can't be a list: make_list makes those that operations take");
    std::unique_ptr<Tensor> constant = make_constant_tensor(*prototype, *value);
    constant->attribute_strings = read_string_set_attribute(qef_op);
    context.add_tensor(std::move(constant));
    return 0;
  });
}

}  // namespace

ReaderRows constant_readers() { return {{"const", parse_const}}; }

}  // namespace velt::graph_compiler
