// A caller may let an output lie on the memory of an input. Then everybody reads the input before anybody writes the
// output, and an operation that does both has to work in place.
#include "frontend/passes/passes.h"
#include "ops/data_movement/alias_ops.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

Tensor* find_tensor_by_name(const std::string& name, const std::vector<Tensor*>& tensors) {
  const auto found = std::find_if(tensors.begin(), tensors.end(), [&](const Tensor* t) { return t->name() == name; });
  return found == tensors.end() ? nullptr : *found;
}

// Markers of aliases read and write nothing themselves: behind them stand those who do.
OperationSet collect_input_readers(Tensor* input, const Function& function) {
  OperationSet readers;
  std::vector<const Tensor*> open{input};
  while (!open.empty()) {
    const Tensor* tensor = open.back();
    open.pop_back();
    for (Operation* user : function.users_of(tensor))
      if (dynamic_cast<op::alias_view_of*>(user)) open.push_back(user->output("output"));
      else readers.insert(user);
  }
  return readers;
}

OperationSet collect_output_writers(Tensor* output, const Function& function) {
  OperationSet writers;
  std::vector<const Tensor*> open{output};
  while (!open.empty()) {
    const Tensor* tensor = open.back();
    open.pop_back();
    for (Operation* producer : function.producers_of(tensor))
      if (dynamic_cast<op::alias_target_of*>(producer)) open.push_back(producer->inputs().begin()->second);
      else writers.insert(producer);
  }
  return writers;
}

// Whether both are the same elements at the same place.
bool view_chain_matches(const Tensor* tensor, const Tensor* root) {
  for (; tensor != root; tensor = tensor->base())
    if (!tensor->is_view() || static_cast<const TensorView*>(tensor)->byte_offset != 0 ||
        tensor->num_elements() != root->num_elements())
      return false;
  return true;
}

// Exactly one operand is the shared input, in the shape of the result, and the operation is made for that.
bool works_in_place(const Operation& op, const Tensor* input, const Tensor* output) {
  const Tensor* result = op.find_output("output");                  // calls and blocks name theirs otherwise
  if (!result || !view_chain_matches(result, output)) return false;
  int shared = 0;
  for (const auto& [name, operand] : op.inputs()) {
    if (storage_root(operand) != storage_root(input)) continue;
    if (!op.works_in_place_on(name) || !view_chain_matches(operand, input) || operand->shape != result->shape ||
        operand->data_type != result->data_type)
      return false;
    ++shared;
  }
  return shared == 1;
}

int order_overwrite(Function& function, Tensor* input, Tensor* output) {
  const OperationSet readers = collect_input_readers(input, function),
                     writers = collect_output_writers(output, function);
  for (Operation* reader : readers)
    for (Operation* writer : writers) {
      if (reader != writer) {
        function.extra_scheduling_predecessors.edit()[writer].insert(reader);
        function.extra_scheduling_successors.edit()[reader].insert(writer);
      } else if (!works_in_place(*reader, input, output)) {
        invalid(*reader, error, "Op is not known to support in-place");
        return -1;
      }
    }
  return 0;
}

}  // namespace

int reorder_for_io_overwrites(Program& program) {
  for (const auto& function : program.functions) {
    const auto shared = program.options()->shared_io.find(function->name);
    if (shared == program.options()->shared_io.end()) continue;
    for (const auto& [output_name, input_name] : shared->second) {
      Tensor* input = find_tensor_by_name(input_name, function->inputs);
      Tensor* output = find_tensor_by_name(output_name, function->output_list);
      if (input && output && order_overwrite(*function, input, output) < 0) return -1;
    }
    if (!function->dag.has_no_cycle()) {
      function->report_message(error, "",
                               "Cycle introduced when attempting to share data pointers for function " + function->name,
                               ~uint64_t{0});
      return -1;
    }
  }
  return 0;
}

}  // namespace velt::graph_compiler
