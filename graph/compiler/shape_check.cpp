#include "graph/compiler/shape_check.h"

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

int check_inferred_shape(const Operation& op, const std::string& error_text, const QEF::shape& inferred_shape,
                         const Tensor& output) {
  if (!error_text.empty()) return reject(op, MessageLevel::error, op.kind + ": " + error_text);
  bool is_compatible = inferred_shape.rank == output.rank();
  for (size_t i = 0; is_compatible && i < inferred_shape.rank; ++i)
    is_compatible = inferred_shape[i] < 0 || output.shape[i] < 0 || inferred_shape[i] == output.shape[i];
  return is_compatible
             ? 0
             : reject(op, MessageLevel::error, op.kind + ": the result has another shape than " + output.name());
}

int check_output_has_input_shape(const Operation& op) {
  return check_inferred_shape(op, "", shape_of(*op.input("input")), *op.output("output"));
}

}  // namespace velt::graph_compiler
