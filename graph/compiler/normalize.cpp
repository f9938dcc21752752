// The first pass: written states become outputs, what nobody needs goes, and constant outputs get a copy that writes
// them.
#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler {

int Function::normalize() {
  for (Tensor* input : inputs)
    if (MutableTensor* state = input->as_mutable())
      if (MutableTensor* newest = state->newest(); newest->version() != 0) add_output(newest);

  // The constants come back from the program, which owns outputs.
  for (std::unique_ptr<Tensor>& output : program()->output_tensors)
    if (output->owner == this && output->is_function_output && output->is_constant())
      add_tensor(std::move(output));
  std::erase(program()->output_tensors, nullptr);

  // What nobody needs is not looked at from now on, but the blocks of an operation would be.
  int changed = dead_code_elimination();
  for (Tensor*& output : output_list) {
    if (!output->is_constant()) continue;
    Tensor* constant = output;
    std::unique_ptr<Tensor> written = constant->plain_copy();
    written->set_shape(constant->shape);
    constant->set_name("literal(" + constant->name() + ")");
    constant->is_function_output = false;
    outputs.erase(constant);
    output = add_tensor(std::move(written));
    outputs.insert(output);
    insert_copy(*this, {"manifest_literal", "internal.manifest_literal", ""}, constant, output);
    changed = 1;
  }
  return changed;
}

}  // namespace velt::graph_compiler
