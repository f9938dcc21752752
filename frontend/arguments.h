// The arguments of an operation, as tensors and as numbers.
#pragma once

#include "frontend/context.h"

#include <set>

namespace velt::graph_compiler {

// Thrown while a part of a model is read; whoever reads it reports the place, too. Level 0: somebody has reported
// already.
struct ReadFailure { uint32_t level; std::string text; };
[[noreturn]] inline void fail_reading(const std::string& text) { throw ReadFailure{MessageLevel::error, text}; }

uint64_t qef_op_id(const QEF::IROperation& operation);           // all ones without a valid "qefId"
void read_operation_common(Operation& op, const QEF::IROperation& source, const ParseContext& names);
std::set<std::string> read_string_set_attribute(const QEF::IRObject& object);      // "m2a_attr"

// The tensor behind an argument. A value written in place becomes a constant of the block, which no other operation can
// name. Null when there is none.
Tensor* read_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& operation,
                             std::string_view parameter, size_t index = 0);
Tensor* read_optional_tensor_argument(ParserSubgraphContext& context, const QEF::IROperation& operation,
                                      std::string_view parameter);
// The same for an attribute.
Tensor* read_tensor_attribute(ParserSubgraphContext& context, const QEF::IROperation& operation, std::string_view name);
std::string anonymous_argument_name(const QEF::IROperation& operation, std::string_view parameter);

// Makes a value of the model the constant's data; the model keeps the bytes.
void set_constant_from_qef_value(TensorConstant& constant, const QEF::IRTensorValue& value);

// One element of fp32, fp16, bf16, int32, uint16, uint64 or bool; any other type throws ReadFailure. Floats are
// truncated to integers, where NaN and what does not fit give the most negative value.
float scalar_to_float(const QEF::IRValue& value);
int32_t scalar_to_int32(const QEF::IRValue& value);
half scalar_to_half(const QEF::IRValue& value);
bool scalar_to_bool(const QEF::IRValue& value);

}  // namespace velt::graph_compiler
