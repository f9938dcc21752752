// A caller may let an output lie on the memory of an input. Then everybody reads the input before anybody writes the
// output, and an operation that does both has to work in place.
#include "frontend/passes/passes.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/slice/slice_op.h"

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

// Whether an operand, shaped like the result, surely has each element where this is written. Only the run knows which
// elements of an open size a slice shows, and rows of a buffer may have gaps. A dimension of size 1 may have any stride.
bool lies_under(const Function& function, const Tensor* operand, const Tensor& result) {
  for (size_t k = 0; k < result.rank(); ++k)
    if (result.shape[k] != 1 && operand->strides[k] != result.strides[k]) return false;
  const auto is_open_slice = [](const Operation* op) {
    return dynamic_cast<const op::slice*>(op) && op->output("output")->has_dynamic_shape();
  };
  for (; operand->is_view(); operand = operand->base())
    if (std::ranges::any_of(function.producers_of(operand), is_open_slice)) return false;
  return true;
}

// Has an operation that works in place read a copy of the shared input where its elements may lie elsewhere.
void read_apart(Function& function, Operation& op, const Tensor* input) {
  const Operation::Bindings inputs = op.inputs();
  for (const auto& [name, binding] : inputs) {
    Tensor* const operand = binding;
    if (storage_root(operand) != storage_root(input) || lies_under(function, operand, *op.output("output"))) continue;
    Tensor* const copy = add_clone(function, *operand, "copy_of(" + operand->name() + ")");
    copy->set_shape(copy->shape);
    insert_copy(function, {"copy", "internal.copy", op.location}, operand, copy);
    op.set_input(name, copy);
  }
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
      } else {
        read_apart(function, *reader, input);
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
