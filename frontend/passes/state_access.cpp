#include "frontend/passes/state_access.h"

#include "frontend/passes/ordering.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Returns the operation as a copy if it changes neither type nor shape and may be removed. Otherwise returns null.
op::copy* as_removable_copy(Operation* op) {
  auto* copy = dynamic_cast<op::copy*>(op);
  return copy && !copy->no_alias && input_output_tensors_match(*copy) ? copy : nullptr;
}

// Whether the operation is a conditional or a loop, whose blocks access the operands directly.
bool has_nested_blocks(const Operation& op) { return !op.carried_tensors().empty(); }

class state_accesses {
 public:
  state_accesses(Function& function, Ordering& ordering) : function_(function), ordering_(ordering) {}

  bool remove_copies(MutableTensor* first_version) {
    for (MutableTensor* version = first_version; version->next_version(); version = version->next_version())
      try_write_in_place(version, version->next_version());
    for (MutableTensor* version = first_version; version; version = version->next_version()) remove_snapshots(version);
    return changed_;
  }

 private:
  // Removes the copy that writes the next version of a state: lets the operation that computes the value write to the
  // state directly, after all readers of the previous version. Changes nothing if this order isn't possible.
  void try_write_in_place(MutableTensor* previous_version, MutableTensor* next_version) {
    op::copy* copy_to_state = as_removable_copy(function_.find_sole_producer(next_version));
    if (!copy_to_state) return;
    Tensor* value = copy_to_state->input("input");
    Operation* value_producer = value->as_mutable() ? nullptr : function_.find_sole_producer(value);
    if (!value_producer || has_nested_blocks(*value_producer) ||
        !(next_version->is_contiguous() || value_producer->can_use_view(*value, *next_version)))
      return;
    if (value_producer->writes(previous_version)) return;  // the operation already writes both versions, which share
                                                           // memory

    TensorSet needed_before_write;         // tensors that must be computed before the state changes
    for (Tensor* tensor : copy_to_state->control_dependencies()) needed_before_write.insert(tensor);
    for (Operation* reader : function_.users_of(previous_version)) {
      if (reader == copy_to_state || !reader->reads(previous_version)) continue;
      if (!dynamic_cast<op::copy*>(reader)) return;
      needed_before_write.insert(reader->output("output"));
    }
    needed_before_write.erase(value);      // the producer may itself read the previous version
    const Operation::CanDelay can_be_delayed = [&](const Operation& op) {
      return std::all_of(needed_before_write.begin(), needed_before_write.end(), [&](Tensor* tensor) {
        const OperationList& producers = function_.producers_of(tensor);
        return std::all_of(producers.begin(), producers.end(), [&](Operation* producer) {
          return producer == &op || ordering_.try_schedule_before(producer, &op);
        });
      });
    };
    if (!can_be_delayed(*value_producer)) return;

    const bool has_other_readers = find_sole_user(value) != copy_to_state;
    const std::string location = copy_to_state->location;
    function_.discard_operation(copy_to_state);
    value_producer->rebind_outputs(value, next_version);
    read_state_directly(*value_producer, previous_version);
    std::vector<Operation*> writers = value_producer->make_in_place(previous_version, can_be_delayed);
    if (writers.empty()) writers.push_back(value_producer);
    for (Operation* writer : writers)
      for (Tensor* tensor : needed_before_write)
        if (!writer->writes(tensor)) writer->add_control_dependency(tensor);
    // Add the new operations to the order of execution: the writers, the operations that mark aliases, and the copy for
    // other readers.
    const Operation* last_operation = value_producer;
    const auto add_to_order = [&](const Operation* op) {
      if (ordering_.position(op) == 0) ordering_.insert_after(last_operation, op);
      if (ordering_.position(op) > ordering_.position(last_operation)) last_operation = op;
    };
    std::ranges::for_each(writers, add_to_order);
    std::ranges::for_each(function_.producers_of(next_version), add_to_order);
    if (has_other_readers) {
      add_to_order(insert_copy(function_, {"read_state", "internal.read_state", location}, next_version, value));
      if (next_version->next_version())
        for (Operation* overwriting_operation : function_.producers_of(next_version->next_version()).to_vector())
          overwriting_operation->add_control_dependency(value);
    }
    writers_[next_version] = std::move(writers);
    changed_ = true;
  }

  // Lets an operation that can overwrite its input read the previous version of the state itself, not a copy of it.
  void read_state_directly(Operation& overwriting_op, MutableTensor* state_version) const {
    const Operation::Bindings inputs = overwriting_op.inputs();
    for (const auto& [name, tensor] : inputs) {
      const op::copy* state_read =
          overwriting_op.can_overwrite_input(name) ? as_removable_copy(function_.find_sole_producer(tensor)) : nullptr;
      if (state_read && state_read->input("input") == state_version)
        return overwriting_op.set_input(name, state_version);
    }
  }

  std::vector<Operation*> writers_of(const MutableTensor* version) const {
    if (const auto entry = writers_.find(version); entry != writers_.end()) return entry->second;
    return function_.producers_of(version).to_vector();
  }

  // A snapshot is a copy of a state. Lets the readers of a snapshot read the state itself, if they can be executed
  // before the next version is written. Removes snapshots without remaining readers. Marks other snapshots, so that
  // they don't become views of the state.
  void remove_snapshots(MutableTensor* version) {
    const std::vector<Operation*> overwriting_operations =
        version->next_version() ? writers_of(version->next_version()) : std::vector<Operation*>{};
    for (Operation* reader : function_.users_of(version).to_vector()) {
      op::copy* copy = reader->reads(version) ? as_removable_copy(reader) : nullptr;
      Tensor* snapshot = copy ? copy->output("output") : nullptr;
      // copies to a state, or to a part of one, aren't snapshots
      if (!snapshot || storage_root(snapshot)->as_mutable()) continue;
      bool is_needed = storage_root(snapshot)->is_function_output || function_.outputs.contains(snapshot);
      const std::vector<Operation*> users = function_.users_of(snapshot).to_vector();
      for (Operation* user : users)
        if (user->reads(snapshot) && !try_read_state_directly(user, snapshot, version, overwriting_operations))
          is_needed = true;
      copy->no_alias = is_needed;
      if (is_needed) continue;
      // Control dependencies on the snapshot become dependencies on the state.
      for (Operation* user : users) user->rebind_inputs(snapshot, version);
      function_.discard_operation(copy);
      changed_ = true;
    }
  }

  bool try_read_state_directly(Operation* user, Tensor* snapshot, MutableTensor* version,
                               const std::vector<Operation*>& overwriting_operations) {
    if (has_nested_blocks(*user) || !(version->is_contiguous() || user->can_use_view(*snapshot, *version)))
      return false;
    for (Operation* writer : overwriting_operations)
      if (!ordering_.try_schedule_before(user, writer)) return false;
    const Operation::Bindings inputs = user->inputs();
    for (const auto& [name, tensor] : inputs)
      if (tensor == snapshot) user->set_input(name, version);
    for (Operation* writer : overwriting_operations)
      if (!user->outputs().empty()) writer->add_control_dependency(user->outputs().begin()->second);
    changed_ = true;
    return true;
  }

  Function& function_;
  Ordering& ordering_;
  arena_map<const MutableTensor*, std::vector<Operation*>> writers_;
  bool changed_ = false;
};

}  // namespace

bool optimize_mutable_accesses(Function& function) {
  bool changed = false;
  std::optional<Ordering> ordering;
  for (Tensor* input : function.inputs)
    if (MutableTensor* state = input->as_mutable()) {
      if (!ordering) ordering.emplace(function);
      changed |= state_accesses(function, *ordering).remove_copies(state);
    }
  return changed;
}

}  // namespace velt::graph_compiler
