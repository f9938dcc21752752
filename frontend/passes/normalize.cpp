// The first pass: written states become outputs, what nobody needs goes, and constant outputs get a copy that writes
// them.
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"

namespace velt::graph_compiler {

int normalize(Function& function) {
  for (Tensor* input : function.inputs)
    if (MutableTensor* state = input->as_mutable())
      if (MutableTensor* newest = state->newest(); newest->version() != 0) function.add_output(newest);

  // The constants come back from the program, which owns outputs.
  std::vector<std::unique_ptr<Tensor>>& outputs = function.program()->output_tensors;
  for (std::unique_ptr<Tensor>& output : outputs)
    if (output->owner == &function && output->is_function_output && output->is_constant())
      function.add_tensor(std::move(output));
  std::erase(outputs, nullptr);

  // What nobody needs is not looked at from now on, but the blocks of an operation would be.
  int changed = dead_code_elimination(function);
  for (Tensor*& output : function.output_list) {
    if (!output->is_constant()) continue;
    Tensor* constant = output;
    std::unique_ptr<Tensor> written = constant->plain_copy();
    written->set_shape(constant->shape);
    constant->set_name("literal(" + constant->name() + ")");
    constant->is_function_output = false;
    function.outputs.erase(constant);
    output = function.add_tensor(std::move(written));
    function.outputs.insert(output);
    insert_copy(function, {"manifest_literal", "internal.manifest_literal", ""}, constant, output);
    changed = 1;
  }
  return changed;
}

}  // namespace velt::graph_compiler
