// Functions that read the arguments and attributes of a model operation, as tensors or scalars.
#pragma once

#include "frontend/context.h"

#include <set>

namespace velt::graph_compiler {

// Exception for a part of the model that can't be read. The function that catches the exception reports `text` with the
// location in the model. Level 0 means that the error has already been reported.
struct ReadFailure { uint32_t level; std::string text; };
[[noreturn]] inline void fail_reading(const std::string& text, uint32_t level = MessageLevel::error) {
  throw ReadFailure{level, text};
}
[[noreturn]] inline void fail_after_report() { throw ReadFailure{.level = 0, .text = {}}; }

// The id in messages that don't belong to a single operation, or whose operation has no id.
inline constexpr uint64_t no_qef_op_id = ~uint64_t{0};
// Returns the operation's id from the attribute "qefId", or `no_qef_op_id` if the attribute is missing or invalid.
uint64_t qef_op_id(const QEF::IROperation& qef_op);
void read_operation_common(Operation& op, const QEF::IROperation& qef_op, const ParseContext& opsets);
// Returns the strings in the attribute "m2a_attr", or an empty set if the attribute is missing.
std::set<std::string> read_string_set_attribute(const QEF::IRObject& object);

// Returns the tensor of argument `index` of a parameter, or null if the argument is missing. A literal value becomes a
// constant of the block, with a generated name that no other operation can refer to.
Tensor* read_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                             std::string_view parameter, size_t index = 0);
// Does the same for a parameter with a single argument, which may be missing.
Tensor* read_optional_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                                      std::string_view parameter);
// Returns a constant with the value of an attribute, or null if the attribute is missing.
Tensor* read_tensor_attribute(ParserSubgraphContext& context, const QEF::IROperation& qef_op, std::string_view name);
std::string anonymous_argument_name(const QEF::IROperation& qef_op, std::string_view parameter);

// Points the constant to the data of a model value. The data isn't copied.
void set_constant_from_qef_value(TensorConstant& constant, const QEF::IRTensorValue& value);

// These functions convert a scalar of type fp32, fp16, bf16, int32, uint16, uint64 or bool. They throw ReadFailure for
// scalars of other types. Floats are truncated to integers; NaN and values out of range become the smallest int32.
float scalar_to_float(const QEF::IRValue& value);
int32_t scalar_to_int32(const QEF::IRValue& value);
half scalar_to_half(const QEF::IRValue& value);
bool scalar_to_bool(const QEF::IRValue& value);

}  // namespace velt::graph_compiler
