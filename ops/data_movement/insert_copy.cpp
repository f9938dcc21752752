#include "ops/data_movement/insert_copy.h"

#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

namespace velt::graph_compiler {

// Inserts an interleaved copy and a cast, since interleaved copies can't convert types. At least one of the tensors
// must be interleaved. Returns the operation that writes `output`.
static Operation* insert_interleaving_cast(Subgraph& subgraph, const copy_description& description, Tensor* input,
                                           Tensor* output) {
  // The intermediate tensor isn't interleaved. It has the type of the interleaved tensor.
  const bool is_interleaved_input = op::copy_interleave::is_interleaved(*input);
  const std::string name = output->name() + (is_interleaved_input ? "_from_groups" : "_for_groups");
  const VELTDataType type = is_interleaved_input ? input->data_type : output->data_type;
  Tensor* intermediate = add_tensor_like(subgraph, *output, name, type);
  insert_copy(subgraph, description, input, intermediate);
  return insert_copy(subgraph, description, intermediate, output);
}

// Inserts a copy, or a cast if the types differ. A tensor can be interleaved: groups of its elements are then
// contiguous along a dimension, such as groups of eight channels. Only the operation `copy_interleave` supports this
// layout, and it can't convert types. So a cast of such a tensor needs two operations.
Operation* insert_copy(Subgraph& subgraph, const copy_description& description, Tensor* input, Tensor* output) {
  const bool has_interleaved_tensor =
      op::copy_interleave::is_interleaved(*input) || op::copy_interleave::is_interleaved(*output);
  if (has_interleaved_tensor && input->data_type != output->data_type)
    return insert_interleaving_cast(subgraph, description, input, output);
  std::unique_ptr<Operation> copy;
  if (has_interleaved_tensor) copy = std::make_unique<op::copy_interleave>();
  else copy = std::make_unique<op::copy>();
  copy->kind = description.kind;
  copy->type = description.type;
  copy->location = description.location;
  copy->set_input("input", input);
  copy->set_output("output", output);
  return subgraph.add_operation(std::move(copy));
}

Tensor* add_reshaped_copy(Subgraph& subgraph, const Operation& op, operand_role role, Tensor* tensor, size_list shape,
                          const std::string& name) {
  Tensor* new_tensor = add_tensor_like(subgraph, *tensor, name);
  new_tensor->set_shape(std::move(shape));
  const bool is_output = role == operand_role::output;
  Tensor* const copied = is_output ? new_tensor : tensor;
  Tensor* const copy = is_output ? tensor : new_tensor;
  const std::string kind = is_output ? "expand_dims" : "squeeze";
  const copy_description description = {.kind = kind, .type = "internal." + kind, .location = op.location};
  insert_copy(subgraph, description, copied, copy)->attributes = op.attributes;
  return new_tensor;
}

}  // namespace velt::graph_compiler
