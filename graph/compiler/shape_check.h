// Op classes check their declared shapes with the shape rules of the model format, the same ones that sized the
// results when the model was read.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/qef/shape.h>

namespace velt::graph_compiler {

inline QEF::shape shape_of(const Tensor& tensor) { return QEF::shape::of(tensor.shape); }

// 0 when the rule was satisfied and its result agrees with the output, where sizes that are not known agree with
// any; else reports the reason and answers 1.
int check_shape(const Operation& op, const std::string& verdict, const QEF::shape& result, const Tensor& output);
// The same for what one of `QEF::shape_rules` says of these arguments.
template <class Rule, class... Arguments>
int check_result(const Operation& op, const Tensor& output, Rule rule, const Arguments&... arguments) {
  QEF::shape result;
  const std::string verdict = rule(arguments..., result);
  return check_shape(op, verdict, result, output);
}
// The same for operations whose "output" has the shape of their "input".
int check_same_shape(const Operation& op);

}  // namespace velt::graph_compiler
