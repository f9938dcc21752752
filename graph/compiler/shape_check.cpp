#include "graph/compiler/shape_check.h"

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

std::optional<QEF::shape> shape_of(const Tensor& tensor) {
  QEF::shape shape;
  for (const int64_t size : tensor.shape)
    if (!shape.add(size)) return std::nullopt;
  return shape;
}

int check_shape(const Operation& op, const std::string& verdict, const QEF::shape& result, const Tensor& output) {
  if (!verdict.empty()) return invalid(op, MessageLevel::error, op.kind + ": " + verdict);
  bool agrees = result.rank == output.rank();
  for (size_t i = 0; agrees && i < result.rank; ++i)
    agrees = result[i] < 0 || output.shape[i] < 0 || result[i] == output.shape[i];
  return agrees ? 0
                : invalid(op, MessageLevel::error, op.kind + ": the result has another shape than " + output.name());
}

int check_same_shape(const Operation& op) {
  const std::optional<QEF::shape> shape = shape_of(*op.input("input"));
  if (!shape) return invalid(op, MessageLevel::error, op.kind + ": more than 8 dimensions");
  return check_shape(op, "", *shape, *op.output("output"));
}

}  // namespace velt::graph_compiler
