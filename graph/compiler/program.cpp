#include "graph/compiler/subgraph.h"

#include <algorithm>

namespace velt::graph_compiler {

Program::Program(const GraphOptionsInternal* options) : target(options->target), options_(options) {}

Program::~Program() {
  output_tensors.clear();
  functions.clear();
}

Function* Program::find_function(std::string_view name) const {
  const auto found = std::find_if(functions.begin(), functions.end(), [&](const auto& f) { return f->name == name; });
  return found == functions.end() ? nullptr : found->get();
}

size_t Program::total_tensor_count() const {
  size_t count = output_tensors.size();
  for (const auto& function : functions) count += function->total_tensor_count();
  return count;
}

Function::Function(Program* program, std::string name) : Subgraph(this, program), name(std::move(name)) {}

void Function::add_input(Tensor* tensor) {
  storage_root(tensor)->is_function_input = true;
  if (tensor->id == -1) tensor->id = program()->next_tensor_id++;
  inputs.push_back(tensor);
}

// The program owns all function arguments. So a tensor that the function doesn't own is an argument already.
int Function::add_output(Tensor* tensor) {
  if (!owns(tensor)) {
    report_message(error, "func " + name, "Repeated output tensors are not supported", ~uint64_t{0});
    return -1;
  }
  outputs.insert(tensor);
  output_list.push_back(tensor);
  storage_root(tensor)->is_function_output = true;
  program()->output_tensors.push_back(release_tensor(tensor));
  tensor->owner = this;
  return 0;
}

bool Function::has_unbounded_dynamic_input() const {
  return std::any_of(inputs.begin(), inputs.end(),
                     [&](Tensor* input) { return input->has_dynamic_shape() && !default_shapes.contains(input); });
}

}  // namespace velt::graph_compiler
