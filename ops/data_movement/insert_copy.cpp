#include "ops/data_movement/insert_copy.h"

#include "ops/data_movement/copy_op.h"

namespace velt::graph_compiler {

Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output) {
  auto copy = std::make_unique<op::copy>();
  copy->kind = description.kind;
  copy->type = description.type;
  copy->location = description.location;
  copy->set_input("input", input);
  copy->set_output("output", output);
  return subgraph.add_operation(std::move(copy));
}

Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool from_new) {
  Tensor* added = add_clone(subgraph, *tensor, name);
  added->set_shape(std::move(shape));
  const std::string kind = from_new ? "expand_dims" : "squeeze";
  insert_copy(subgraph, {kind, "internal." + kind, op.location}, from_new ? added : tensor, from_new ? tensor : added)
      ->attributes = op.attributes;
  return added;
}

}  // namespace velt::graph_compiler
