#include "ops/data_movement/insert_copy.h"

#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

namespace velt::graph_compiler {

Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output) {
  const bool from_groups = op::copy_interleave::has_groups(*input);
  const bool to_groups = op::copy_interleave::has_groups(*output);
  if (input->data_type != output->data_type && (from_groups || to_groups)) {
    // Copies out of groups, and into them, change no type.
    Tensor* between = add_clone(subgraph, *output, output->name() + (from_groups ? "_from_groups" : "_for_groups"),
                                from_groups ? input->data_type : output->data_type);
    insert_copy(subgraph, description, input, between);
    return insert_copy(subgraph, description, between, output);
  }
  std::unique_ptr<Operation> copy;
  if (from_groups || to_groups) copy = std::make_unique<op::copy_interleave>();
  else copy = std::make_unique<op::copy>();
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
