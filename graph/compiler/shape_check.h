// Checks that the shapes of an operation's tensors are consistent. Uses the same shape inference as the model parser.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/qef/shape.h>

namespace velt::graph_compiler {

inline QEF::shape shape_of(const Tensor& tensor) { return QEF::shape::of(tensor.shape); }

// Returns 0 if `error_text` is empty and `inferred_shape` matches the shape of `output`. A dynamic size matches any
// size. Otherwise logs an error and returns 1.
int check_inferred_shape(const Operation& op, const std::string& error_text, const QEF::shape& inferred_shape,
                         const Tensor& output);
// Calls `infer_shape`, a function of `QEF::shape_rules`, and checks that `output` has the inferred shape. Returns 0, or
// logs an error and returns 1.
template <class Rule, class... Arguments>
int infer_and_check_shape(const Operation& op, const Tensor& output, Rule infer_shape, const Arguments&... arguments) {
  QEF::shape inferred_shape;
  const std::string error_text = infer_shape(arguments..., inferred_shape);
  return check_inferred_shape(op, error_text, inferred_shape, output);
}
// Returns 0 if "output" has the same shape as "input". Otherwise logs an error and returns 1.
int check_output_has_input_shape(const Operation& op);

}  // namespace velt::graph_compiler
