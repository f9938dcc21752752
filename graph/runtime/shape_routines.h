// Shape routines that many families share.
#pragma once

#include "graph/runtime/op_call.h"

#include <velt/qef/shape.h>

#include <string>

namespace velt {

// The one output has the shape of the first input.
int deduce_same_shape(const ShapeCall& call);

// Every output has the first size of the first input; its other sizes are known.
int deduce_leading_dimension(const ShapeCall& call);

// The one output has the shape to which all inputs broadcast.
int deduce_broadcast_shape(const ShapeCall& call);

// --- For routines that ask a shape rule ---

// The current sizes of an input, as shape rules take them.
QEF::shape input_sizes(const ShapeCall& call, size_t input = 0);

// Writes what a rule found into the unknown sizes of an output, and compares the others. Answers 0; -1, after a
// message, when the rule had a complaint or the sizes differ.
int write_sizes(const ShapeCall& call, const std::string& complaint, const QEF::shape& result, size_t output = 0);
// The same for what one of `QEF::shape_rules` says of these arguments.
template <class Rule, class... Arguments>
int write_result(const ShapeCall& call, Rule rule, const Arguments&... arguments) {
  QEF::shape result;
  const std::string complaint = rule(arguments..., result);
  return write_sizes(call, complaint, result);
}

// For sizes that only the run can tell: leaves them unknown and answers 2.
int leave_unknown(const ShapeCall& call, size_t output = 0);

}  // namespace velt
