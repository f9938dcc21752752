// Checks the shapes of operations with the shape inference that the model parser uses.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/qef/shape.h>

namespace velt::graph_compiler {

inline QEF::shape shape_of(const Tensor& tensor) { return QEF::shape::of(tensor.shape); }

// Returns 0 if `error_text` is empty and the inferred shape `result` matches the output. Dynamic sizes match any size.
// Otherwise logs an error and returns 1.
int check_shape(const Operation& op, const std::string& error_text, const QEF::shape& result, const Tensor& output);
// Infers the shape with a function of `QEF::shape_rules`, and checks it against the output.
template <class Rule, class... Arguments>
int check_result_shape(const Operation& op, const Tensor& output, Rule rule, const Arguments&... arguments) {
  QEF::shape result;
  const std::string error_text = rule(arguments..., result);
  return check_shape(op, error_text, result, output);
}
// Checks that "output" has the same shape as "input".
int check_same_shape(const Operation& op);

}  // namespace velt::graph_compiler
