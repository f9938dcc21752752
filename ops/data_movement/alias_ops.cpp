/*
 * Links views to their targets with no-ops, and lists the tensors that an operation counts as
 * writing. Both no-ops have the same kind and type, so find_written_tensors tells the direction of
 * a link from the class.
 */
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

Operation* insert_alias_op(const Operation& origin, Tensor* target, Tensor* view, bool view_is_output) {
  std::unique_ptr<Operation> alias_op;
  if (view_is_output) alias_op = std::make_unique<op::alias_view_of>();
  else alias_op = std::make_unique<op::alias_target_of>();
  alias_op->kind = "nop";
  alias_op->type = "internal.nop";
  alias_op->location = origin.location;
  // The tensor written first is the input, so the no-op depends on its producer, and readers of
  // the output depend on the no-op.
  alias_op->set_input("input", view_is_output ? target : view);
  alias_op->set_output("output", view_is_output ? view : target);
  return origin.owner->add_operation(std::move(alias_op));
}

small_vector<Tensor*, 4> find_written_tensors(const Operation& op) {
  small_vector<Tensor*, 4> tensors;
  for (const auto& [name, output] : op.outputs()) tensors.push_back(output);
  const auto* shared_memory_marker = dynamic_cast<const op::alias_target_of*>(&op);
  // For a link from view v to target t, the list is t, then v.
  if (shared_memory_marker) tensors.push_back(shared_memory_marker->input("input"));
  return tensors;
}

}  // namespace velt::graph_compiler
