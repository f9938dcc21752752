#include "graph/compiler/shape_check.h"

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

int check_shape(const Operation& op, const std::string& verdict, const QEF::shape& result, const Tensor& output) {
  if (!verdict.empty()) return invalid(op, MessageLevel::error, op.kind + ": " + verdict);
  bool agrees = result.rank == output.rank();
  for (size_t i = 0; agrees && i < result.rank; ++i)
    agrees = result[i] < 0 || output.shape[i] < 0 || result[i] == output.shape[i];
  return agrees ? 0
                : invalid(op, MessageLevel::error, op.kind + ": the result has another shape than " + output.name());
}

int check_same_shape(const Operation& op) {
  return check_shape(op, "", shape_of(*op.input("input")), *op.output("output"));
}

}  // namespace velt::graph_compiler
