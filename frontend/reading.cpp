/*
 * Implements the steps with which readers build one `Operation` from one model operation. The
 * constructor fills in the common fields, then the other methods bind inputs, outputs and
 * constants. Until `add_operation_to_block` hands everything to the context, the parser owns the
 * operation and its pending outputs, so an exception from a failed step destroys them. Constants
 * that are missing don't fail, but give defaults or empty lists.
 */
#include "frontend/reading.h"

namespace velt::graph_compiler {

OperationParserBase::OperationParserBase(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                                         const ParseContext& opsets, std::unique_ptr<Operation> operation)
    : context(context), qef_op(qef_op), opsets(opsets), operation_(std::move(operation)) {
  read_operation_common(*operation_, qef_op, opsets);
}

Tensor& OperationParserBase::read_input(std::string_view name, std::string_view parameter,
                                        const ArgumentOptions& options) {
  Tensor* tensor = read_tensor_argument(context, qef_op, parameter, options.index);
  if (!tensor && !options.message.empty()) fail_reading(options.message);
  if (!tensor) fail_reading("Failed to parse " + std::string(parameter) + " argument");
  operation_->set_input(name, tensor);
  return *tensor;
}

Tensor& OperationParserBase::create_output(std::string_view name, size_t index) {
  if (index >= qef_op.GetOutputs().size()) fail_reading("the operation has too few results");
  const QEF::IRNamedValueType& qef_result = qef_op.GetOutputs()[index];
  auto tensor =
      read_value_type(qef_result.GetName(), qef_result.GetType(), qef_op.GetLocation(), context.get_options());
  // A ReadFailure for the type is reported inside `read_value_type` and arrives here as null, so
  // there is no message left to give.
  if (!tensor) fail_after_report();
  // The operation gets a plain pointer, while `outputs_` keeps the ownership until the tensor is
  // added to the block.
  operation_->set_output(name, tensor.get());
  outputs_.push_back(std::move(tensor));
  return *outputs_.back();
}

Tensor* OperationParserBase::add_output(std::string_view name, size_t index) {
  create_output(name, index);
  Tensor* tensor = context.add_tensor(std::move(outputs_.back()));
  // Removes the entry that the move left empty. Otherwise `add_operation_to_block` would pass a
  // null tensor to the context. Unlike other outputs, this tensor stays in the block if a later
  // step fails.
  outputs_.pop_back();
  return tensor;
}

// Appends the elements of the tensor if they have the type T. Otherwise appends nothing.
template <class T> static void append_if_type_is(const QEF::IRTensorValue& tensor, std::vector<int64_t>& numbers) {
  const auto typed_values = tensor.template TryGetDataView<T>();
  if (typed_values) numbers.insert(numbers.end(), typed_values->begin(), typed_values->end());
}

// Returns a constant argument with integers or booleans. Returns an empty list if the argument is missing, or only
// known at run time. Each call of `append_if_type_is` appends the elements if they have this type, so at most one of
// them does something.
std::vector<int64_t> OperationParserBase::read_ints(std::string_view parameter) const {
  const QEF::IRValue* argument = find_constant_value(parameter);
  if (!argument) return {};
  const QEF::IRTensorValue& tensor = argument->AsTensor();
  std::vector<int64_t> numbers;
  // An element type that isn't tried here, such as float, also gives an empty list, which callers
  // can't tell from a missing argument. Booleans become 0 or 1.
  append_if_type_is<int32_t>(tensor, numbers);
  append_if_type_is<int8_t>(tensor, numbers);
  append_if_type_is<int16_t>(tensor, numbers);
  append_if_type_is<uint32_t>(tensor, numbers);
  append_if_type_is<int64_t>(tensor, numbers);
  append_if_type_is<bool>(tensor, numbers);
  return numbers;
}

// Negative axes are counted from the end: -1 is the last one.
static int64_t count_axis_from_start(int64_t axis, size_t rank) {
  // With rank 4, -1 becomes 3. The range isn't checked: -5 becomes -1, and 7 stays 7.
  return axis < 0 ? axis + static_cast<int64_t>(rank) : axis;
}

int64_t OperationParserBase::read_axis(std::string_view parameter, size_t rank, int64_t default_value) const {
  // The default takes the same path as a value from the model, so a default of -1 also means the
  // last axis.
  const int64_t axis = read_constant<int32_t>(parameter, static_cast<int32_t>(default_value));
  return count_axis_from_start(axis, rank);
}

std::vector<int64_t> OperationParserBase::read_axes(std::string_view parameter, size_t rank) const {
  std::vector<int64_t> axes = read_ints(parameter);
  for (int64_t& axis : axes) axis = count_axis_from_start(axis, rank);
  return axes;
}

float OperationParserBase::read_and_add_weight_scalar(std::string_view parameter, float default_value) {
  const float value = read_constant<float>(parameter, default_value);
  add_scalar_weight_input(parameter, value);
  return value;
}

void OperationParserBase::add_scalar_weight_input(std::string_view parameter, float value) {
  // With inline weights, no input is bound, and the value that `read_and_add_weight_scalar`
  // returns is the only copy the reader gets.
  if (context.weights_inline()) return;
  auto tensor = TensorConstant::make_fp32(anonymous_argument_name(qef_op, parameter), std::span(&value, 1));
  operation_->set_input(parameter, context.add_tensor(std::move(tensor)));
}

void OperationParserBase::add_operation_to_block() {
  // Moves the outputs and the operation out of the parser, so this must be the last step and run
  // only once.
  for (std::unique_ptr<Tensor>& tensor : outputs_) context.add_tensor(std::move(tensor));
  context.subgraph().add_operation(std::move(operation_));
}

}  // namespace velt::graph_compiler
