// Supports callers that pass the same memory for an input and an output of a function. All operations that read the
// input must be executed before those that write the output. An operation that does both must work in place.
#include "frontend/passes/passes.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/slice/slice_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Returns the tensor with this name, or null.
Tensor* find_tensor_by_name(const std::string& name, const std::vector<Tensor*>& tensors) {
  const auto has_name = [&](const Tensor* tensor) { return tensor->name() == name; };
  const auto found = std::ranges::find_if(tensors, has_name);
  return found == tensors.end() ? nullptr : *found;
}

// Returns the operations that read the memory of a function input, also through views. `alias_view_of` only creates a
// view, so the search continues with the operations that read the view.
OperationSet collect_input_readers(Tensor* input, const Function& function) {
  OperationSet readers;
  std::vector<const Tensor*> worklist{input};
  while (!worklist.empty()) {
    const Tensor* tensor = worklist.back();
    worklist.pop_back();
    for (Operation* user : function.users_of(tensor)) {
      const bool creates_view = dynamic_cast<op::alias_view_of*>(user) != nullptr;
      if (creates_view) worklist.push_back(user->output("output"));
      else readers.insert(user);
    }
  }
  return readers;
}

// Returns the operations that write the memory of a function output, also through views. An `alias_target_of` operation
// writes nothing itself. It only marks that its input is a view of its output, so the search continues with the
// operations that write this input.
OperationSet collect_output_writers(Tensor* output, const Function& function) {
  OperationSet writers;
  std::vector<const Tensor*> worklist{output};
  while (!worklist.empty()) {
    const Tensor* tensor = worklist.back();
    worklist.pop_back();
    for (Operation* producer : function.producers_of(tensor)) {
      const bool marks_view = dynamic_cast<op::alias_target_of*>(producer) != nullptr;
      if (marks_view) worklist.push_back(producer->input("input"));
      else writers.insert(producer);
    }
  }
  return writers;
}

// Whether the tensor is `root`, or a view of `root` with the same address and the same number of elements.
bool has_same_address_and_size(const Tensor* tensor, const Tensor* root) {
  while (tensor != root) {
    if (!tensor->is_view() || tensor->num_elements() != root->num_elements()) return false;
    const auto* view = static_cast<const TensorView*>(tensor);
    if (view->byte_offset != 0) return false;
    tensor = view->target;
  }
  return true;
}

// Whether the operation can overwrite a function input with its result, if the caller passes the same memory for this
// input and an output. The operation must read the input through exactly one operand, which has the shape and type of
// the result. A storage root is the tensor that owns the memory of a view.
bool can_run_in_place(const Operation& op, const Tensor* input, const Tensor* output) {
  const Tensor* result = op.find_output("output");                  // null for calls and control flow
  if (!result || !has_same_address_and_size(result, output)) return false;
  int shared_operand_count = 0;
  for (const auto& [name, operand] : op.inputs()) {
    const bool reads_function_input = storage_root(operand) == storage_root(input);
    if (!reads_function_input) continue;
    if (!op.can_overwrite_input(name) || !has_same_address_and_size(operand, input)) return false;
    if (operand->shape != result->shape || operand->data_type != result->data_type) return false;
    ++shared_operand_count;
  }
  return shared_operand_count == 1;
}

// Whether each element of the operand is known to have the same address as the corresponding element of the result.
// Returns false if strides differ, for example because rows of a buffer are padded. Strides of dimensions of size 1
// don't matter. Also returns false for slices with dynamic sizes, whose address is unknown.
bool has_same_element_addresses(const Function& function, const Tensor* operand, const Tensor& result) {
  for (size_t k = 0; k < result.rank(); ++k)
    if (result.shape[k] != 1 && operand->strides[k] != result.strides[k]) return false;
  const auto is_dynamic_slice = [](const Operation* op) {
    return dynamic_cast<const op::slice*>(op) && op->output("output")->has_dynamic_shape();
  };
  while (operand->is_view()) {
    if (std::ranges::any_of(function.producers_of(operand), is_dynamic_slice)) return false;
    operand = operand->view_target_or_self();
  }
  return true;
}

// Prepares an operation for overwriting a function input with its result. If the operation reads elements of the input
// at other addresses than it writes the corresponding results, it could overwrite elements before reading them. So such
// operands are copied first.
void copy_operands_at_other_addresses(Function& function, Operation& op, const Tensor* input) {
  const Tensor& result = *op.output("output");
  const Operation::Bindings original_inputs = op.inputs();             // the loop changes the inputs of the operation
  for (const auto& [name, binding] : original_inputs) {
    Tensor* const operand = binding;
    const bool reads_function_input = storage_root(operand) == storage_root(input);  // also through views
    if (!reads_function_input || has_same_element_addresses(function, operand, result)) continue;
    Tensor* const copy = add_tensor_like(function, *operand, "copy_of(" + operand->name() + ")");
    copy->set_shape(copy->shape);                                      // makes the copy contiguous
    insert_copy(function, {"copy", "internal.copy", op.location}, operand, copy);
    op.set_input(name, copy);
  }
}

// Lets all operations that read the input run before those that write the output, because the caller passes the same
// memory for both. Returns 0, or reports an error and returns -1 if an operation does both and can't work in place.
int order_reads_before_writes(Function& function, Tensor* input, Tensor* output) {
  const OperationSet readers = collect_input_readers(input, function);
  const OperationSet writers = collect_output_writers(output, function);
  for (Operation* reader : readers)
    for (Operation* writer : writers) {
      if (reader != writer) {
        function.extra_scheduling_predecessors.get_or_create()[writer].insert(reader);
        function.extra_scheduling_successors.get_or_create()[reader].insert(writer);
        continue;
      }
      if (!can_run_in_place(*reader, input, output)) {
        reject(*reader, error, "Op is not known to support in-place");
        return -1;
      }
      copy_operands_at_other_addresses(function, *reader, input);
    }
  return 0;
}

}  // namespace

// Handles the pairs of an input and an output that may have the same memory. The compile options list these pairs for
// each function.
int reorder_for_io_overwrites(Program& program) {
  const auto& shared_arguments_by_function = program.options()->shared_io;
  for (const auto& function : program.functions) {
    const auto shared_arguments = shared_arguments_by_function.find(function->name);
    if (shared_arguments == shared_arguments_by_function.end()) continue;
    for (const auto& [output_name, input_name] : shared_arguments->second) {
      Tensor* input = find_tensor_by_name(input_name, function->inputs);
      Tensor* output = find_tensor_by_name(output_name, function->output_list);
      if (!input || !output) {
        const std::string missing = output ? "input " + input_name + " to share memory with " + output_name
                                           : "output " + output_name + " to share memory with " + input_name;
        function->report_message(warning, "", function->name + " has no " + missing, no_model_operation);
        continue;
      }
      if (order_reads_before_writes(*function, input, output) != 0) return -1;
    }
    if (function->dag.has_no_cycle()) continue;
    function->report_message(error, "",
                             "Cycle introduced when attempting to share data pointers for function " + function->name,
                             no_model_operation);
    return -1;
  }
  return 0;
}

}  // namespace velt::graph_compiler
