#include "ops/data_movement/insert_copy.h"

#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

namespace velt::graph_compiler {

Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output) {
  const bool is_interleaved_input = op::copy_interleave::is_interleaved(*input);
  const bool is_interleaved_output = op::copy_interleave::is_interleaved(*output);
  if (input->data_type != output->data_type && (is_interleaved_input || is_interleaved_output)) {
    // `copy_interleave` can't convert types, so a second copy converts them.
    Tensor* intermediate =
        add_tensor_like(subgraph, *output, output->name() + (is_interleaved_input ? "_from_groups" : "_for_groups"),
                        is_interleaved_input ? input->data_type : output->data_type);
    insert_copy(subgraph, description, input, intermediate);
    return insert_copy(subgraph, description, intermediate, output);
  }
  std::unique_ptr<Operation> copy;
  if (is_interleaved_input || is_interleaved_output) copy = std::make_unique<op::copy_interleave>();
  else copy = std::make_unique<op::copy>();
  copy->kind = description.kind;
  copy->type = description.type;
  copy->location = description.location;
  copy->set_input("input", input);
  copy->set_output("output", output);
  return subgraph.add_operation(std::move(copy));
}

Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, Tensor* tensor, size_list shape,
                          const std::string& name, bool new_tensor_is_input) {
  Tensor* new_tensor = add_tensor_like(subgraph, *tensor, name);
  new_tensor->set_shape(std::move(shape));
  const std::string kind = new_tensor_is_input ? "expand_dims" : "squeeze";
  insert_copy(subgraph, {kind, "internal." + kind, op.location}, new_tensor_is_input ? new_tensor : tensor,
              new_tensor_is_input ? tensor : new_tensor)
      ->attributes = op.attributes;
  return new_tensor;
}

}  // namespace velt::graph_compiler
