// Reads the arguments of an operation of the model, as tensors or numbers.
#pragma once

#include "frontend/context.h"

#include <set>

namespace velt::graph_compiler {

// Thrown if a part of the model can't be read. The function that catches it reports the text and the location. Level 0
// means that the error was reported already.
struct ReadFailure { uint32_t level; std::string text; };
[[noreturn]] inline void fail_reading(const std::string& text) { throw ReadFailure{MessageLevel::error, text}; }

uint64_t qef_op_id(const QEF::IROperation& operation);           // ~0 if the attribute "qefId" is missing or invalid
void read_operation_common(Operation& op, const QEF::IROperation& source, const ParseContext& names);
std::set<std::string> read_string_set_attribute(const QEF::IRObject& object);      // reads "m2a_attr"

// Return the tensor for an argument, or null if there is none. A literal value becomes a constant of the block, with a
// name that no other operation can refer to.
Tensor* read_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& operation,
                             std::string_view parameter, size_t index = 0);
Tensor* read_optional_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& operation,
                                      std::string_view parameter);
// Returns the tensor for the value of an attribute, or null.
Tensor* read_tensor_attribute(ParserSubgraphContext& context, const QEF::IROperation& operation, std::string_view name);
std::string anonymous_argument_name(const QEF::IROperation& operation, std::string_view parameter);

// Makes the constant refer to a value of the model, whose data isn't copied.
void set_constant_from_qef_value(TensorConstant& constant, const QEF::IRTensorValue& value);

// Convert a scalar of type fp32, fp16, bf16, int32, uint16, uint64 or bool. Other types throw ReadFailure. Floats are
// truncated to integers; NaN and values out of range become the smallest int32.
float scalar_to_float(const QEF::IRValue& value);
int32_t scalar_to_int32(const QEF::IRValue& value);
half scalar_to_half(const QEF::IRValue& value);
bool scalar_to_bool(const QEF::IRValue& value);

}  // namespace velt::graph_compiler
