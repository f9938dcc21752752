#include "graph/compiler/shape_check.h"

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// Whether two shapes have the same rank and sizes. A dynamic size matches any size.
static bool are_compatible(const QEF::shape& a, const QEF::shape& b) {
  if (a.rank != b.rank) return false;
  for (size_t i = 0; i < a.rank; ++i) {
    const bool is_dynamic = a[i] < 0 || b[i] < 0;
    if (!is_dynamic && a[i] != b[i]) return false;
  }
  return true;
}

int check_inferred_shape(const Operation& op, const std::string& error_text, const QEF::shape& inferred_shape,
                         const Tensor& output) {
  if (!error_text.empty()) return reject(op, MessageLevel::error, op.kind + ": " + error_text);
  if (are_compatible(inferred_shape, shape_of(output))) return 0;
  return reject(op, MessageLevel::error, op.kind + ": the result has another shape than " + output.name());
}

int check_output_has_input_shape(const Operation& op) {
  return check_inferred_shape(op, "", shape_of(*op.input("input")), *op.output("output"));
}

}  // namespace velt::graph_compiler
