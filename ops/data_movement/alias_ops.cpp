#include "ops/data_movement/alias_ops.h"

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

namespace op {
std::string alias_view_of::to_string() const {
  return output("output")->name() + " = alias_view_of(" + input("input")->name() + ")";
}
std::string alias_target_of::to_string() const {
  return output("output")->name() + " = alias_target_of(" + input("input")->name() + ")";
}
}  // namespace op

Operation* insert_alias_op(const Operation& proposer, Tensor* target, Tensor* view, bool view_is_output) {
  std::unique_ptr<Operation> marker;
  if (view_is_output) marker = std::make_unique<op::alias_view_of>();
  else marker = std::make_unique<op::alias_target_of>();
  marker->kind = "nop";
  marker->type = "internal.nop";
  marker->location = proposer.location;
  marker->set_input("input", view_is_output ? target : view);
  marker->set_output("output", view_is_output ? view : target);
  return proposer.owner->add_operation(std::move(marker));
}

}  // namespace velt::graph_compiler
