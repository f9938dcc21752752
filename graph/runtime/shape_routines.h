// Shape functions for several families of operations.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/qef/shape.h>

#include <string>

namespace velt {

// Sets the shape of the output to that of the first input.
int deduce_same_shape(const ShapeCall& call);

// Sets the first size of every output to that of the first input. The other sizes are static.
int deduce_leading_dimension(const ShapeCall& call);

// Sets the shape of the output to the broadcast shape of all inputs.
int deduce_broadcast_shape(const ShapeCall& call);

// --- For operations with a function in `QEF::shape_rules` ---

// Returns the current sizes of an input.
QEF::shape input_sizes(const ShapeCall& call, size_t input = 0);

// Writes the result of a shape rule to the dynamic sizes of an output, and compares it with the static ones. Returns 0.
// If `error_text` isn't empty or a size differs, logs an error and returns -1.
int write_output_shape(const ShapeCall& call, const std::string& error_text, const QEF::shape& result,
                       size_t output = 0);
// Calls a function of `QEF::shape_rules` with these arguments, and writes its result to the first output.
template <class Rule, class... Arguments>
int apply_shape_rule(const ShapeCall& call, Rule rule, const Arguments&... arguments) {
  QEF::shape result;
  const std::string error_text = rule(arguments..., result);
  return write_output_shape(call, error_text, result);
}

// Marks the dynamic sizes of an output as unknown until the operation is executed. Returns 2.
int mark_sizes_unknown(const ShapeCall& call, size_t output = 0);

}  // namespace velt
