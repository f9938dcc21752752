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
  if (!copy || copy->no_alias) return nullptr;
  return input_output_tensors_match(*copy) ? copy : nullptr;
}

// Whether the operation is a conditional or a loop, whose blocks access the operands directly.
bool has_nested_blocks(const Operation& op) { return !op.nested_subgraphs().empty(); }

class state_accesses {
 public:
  state_accesses(Function& function, Ordering& ordering) : function_(function), ordering_(ordering) {}

  // Removes copies of one state. Returns whether the function changed.
  bool remove_copies(MutableTensor* first_version) {
    for (MutableTensor* version = first_version; version->next_version(); version = version->next_version())
      try_write_next_version_in_place(version);
    for (MutableTensor* version = first_version; version; version = version->next_version()) remove_snapshots(version);
    return changed_;
  }

 private:
  // A copy that writes a value to the next version of a state.
  struct state_write {
    op::copy* copy;
    Tensor* value;
    Operation* value_producer;
    MutableTensor *previous_version, *next_version;
    TensorSet needed_tensors;              // tensors that must be computed before the state changes
  };

  // Removes the copy that writes the next version of a state. A state is a tensor that keeps its value between
  // executions, and all its versions have the same memory. Lets the operation that computes the new value write to the
  // state directly, after all readers of the previous version. Changes nothing if this order isn't possible.
  //
  // `ordering_` is an order of all operations, which is kept up to date for such checks.
  void try_write_next_version_in_place(MutableTensor* previous_version) {
    const std::optional<state_write> write = find_replaceable_write(previous_version);
    if (!write) return;
    // Moves an operation in `ordering_` after everything that must run before the state changes, such as copies of the
    // previous version. Returns whether this is possible. Doesn't change the function.
    const Operation::CanDelay try_delay = [&](const Operation& op) {
      return try_schedule_after_producers(write->needed_tensors, op);
    };
    if (!try_delay(*write->value_producer)) return;

    const bool has_other_readers = find_sole_user(write->value) != write->copy;
    const std::string location = write->copy->location;
    function_.discard_operation(write->copy);
    // Usually, the producer is the only writer. But it may leave this to other operations, which change only a part of
    // the state.
    const std::vector<Operation*> writers = redirect_producer_to_state(*write, try_delay);
    const Operation* last_operation = write->value_producer;
    for (const Operation* writer : writers) last_operation = add_to_order(writer, last_operation);
    // The next version may also have producers that only mark aliases.
    for (const Operation* producer : function_.producers_of(write->next_version))
      last_operation = add_to_order(producer, last_operation);
    if (has_other_readers) {
      const Operation* state_read = insert_copy(function_, {"read_state", "internal.read_state", location},
                                                write->next_version, write->value);
      add_to_order(state_read, last_operation);
      keep_until_read(write->value, write->next_version);      // a later version must not overwrite this one before
    }
    writers_[write->next_version] = writers;
    changed_ = true;
  }

  // Returns the copy that writes the next version of a state, with the operation that computes the copied value. A
  // state is a tensor that keeps its value between executions, and each write creates a new version of it. Returns
  // nullopt if there is no such copy, or if the operation can't write its result to the state instead.
  std::optional<state_write> find_replaceable_write(MutableTensor* previous_version) const {
    MutableTensor* const next_version = previous_version->next_version();
    op::copy* const copy = as_removable_copy(function_.find_sole_producer(next_version));
    if (!copy) return std::nullopt;
    Tensor* const value = copy->input("input");
    if (value->as_state()) return std::nullopt;
    Operation* const value_producer = function_.find_sole_producer(value);
    if (!value_producer || !can_write_to_state(*value_producer, *value, previous_version, *next_version))
      return std::nullopt;
    // Tensors that must be computed before the state changes, such as copies of its previous version. The value itself
    // may be such a copy, but its producer will write the state, and can't wait for its own result.
    std::optional<TensorSet> needed_tensors = find_tensors_needed_before_write(*copy, previous_version);
    if (!needed_tensors) return std::nullopt;
    needed_tensors->erase(value);
    return state_write{
        .copy = copy,
        .value = value,
        .value_producer = value_producer,
        .previous_version = previous_version,
        .next_version = next_version,
        .needed_tensors = std::move(*needed_tensors)};
  }

  // Lets the operation that computes the value write it to the state. Returns the operations that write to the state
  // from now on: the operation may pass this task to others, which change only a part of the state, if `try_delay`
  // succeeds for them.
  std::vector<Operation*> redirect_producer_to_state(const state_write& write,
                                                     const Operation::CanDelay& try_delay) const {
    Operation& producer = *write.value_producer;
    // `make_in_place` expects the next version as the output, and looks for the previous one among the inputs.
    producer.rebind_outputs(write.value, write.next_version);
    read_state_directly(producer, write.previous_version);
    std::vector<Operation*> writers = producer.make_in_place(write.previous_version, try_delay);
    if (writers.empty()) writers.push_back(&producer);
    for (Operation* writer : writers)
      for (Tensor* tensor : write.needed_tensors)
        if (!writer->writes(tensor)) writer->add_control_dependency(tensor);
    return writers;
  }

  // Whether the operation that computes a value can write it to the state instead.
  static bool can_write_to_state(const Operation& value_producer, const Tensor& value,
                                 const MutableTensor* previous_version, const MutableTensor& next_version) {
    if (has_nested_blocks(value_producer)) return false;
    // The operation may already write the previous version, which has the same memory.
    if (value_producer.writes(previous_version)) return false;
    return next_version.is_contiguous() || value_producer.can_use_view(value, next_version);
  }

  // Returns the tensors that must be computed before the state changes: the copies of its previous version, and the
  // control dependencies of the copy that changes the state. Returns nullopt if an operation other than a copy reads
  // the previous version.
  std::optional<TensorSet> find_tensors_needed_before_write(const op::copy& copy_to_state,
                                                            const MutableTensor* previous_version) const {
    TensorSet tensors;
    for (Tensor* tensor : copy_to_state.control_dependencies()) tensors.insert(tensor);
    for (const Operation* reader : function_.users_of(previous_version)) {
      if (reader == &copy_to_state || !reader->reads(previous_version)) continue;
      const bool is_copy = dynamic_cast<const op::copy*>(reader) != nullptr;
      if (!is_copy) return std::nullopt;
      tensors.insert(reader->output("output"));
    }
    return tensors;
  }

  // Changes the order of operations so that `op` runs after the producers of all tensors. Returns false if this isn't
  // possible.
  bool try_schedule_after_producers(const TensorSet& tensors, const Operation& op) {
    for (const Tensor* tensor : tensors)
      for (const Operation* producer : function_.producers_of(tensor))
        if (producer != &op && !ordering_.try_schedule_before(producer, &op)) return false;
    return true;
  }

  // Adds the operation to the order of execution, after `last_operation`, unless the order contains it already. Returns
  // the later one of the two.
  const Operation* add_to_order(const Operation* op, const Operation* last_operation) {
    const bool is_new = ordering_.position(op) == 0;
    if (is_new) ordering_.insert_after(last_operation, op);
    return ordering_.position(op) > ordering_.position(last_operation) ? op : last_operation;
  }

  // Lets the operations that overwrite a version of the state wait until `copied_value` has been read from it.
  void keep_until_read(Tensor* copied_value, const MutableTensor* version) {
    if (!version->next_version()) return;
    for (Operation* writer : function_.producers_of(version->next_version()).to_vector())
      writer->add_control_dependency(copied_value);
  }

  // Lets an operation that can overwrite its input read the previous version of the state itself, not a copy of it.
  void read_state_directly(Operation& overwriting_op, MutableTensor* state_version) const {
    const Operation::Bindings inputs = overwriting_op.inputs();
    for (const auto& [name, tensor] : inputs) {
      if (!overwriting_op.can_overwrite_input(name)) continue;
      const op::copy* state_read = as_removable_copy(function_.find_sole_producer(tensor));
      if (!state_read || state_read->input("input") != state_version) continue;
      overwriting_op.set_input(name, state_version);
      return;
    }
  }

  // Returns the operations that write a version of the state. Returns an empty list for a null pointer.
  std::vector<Operation*> writers_of(const MutableTensor* version) const {
    if (!version) return {};
    const auto found = writers_.find(version);
    return found == writers_.end() ? function_.producers_of(version).to_vector() : found->second;
  }

  // Removes copies of a state, which is a tensor that keeps its value between executions. Each write creates a new
  // version of the state, in the same memory. A snapshot is a copy of a version. Its readers read the version itself if
  // they can be executed before the next version is written. Snapshots without remaining readers are removed, and
  // others are marked, so that they don't become views of the state.
  void remove_snapshots(MutableTensor* version) {
    const std::vector<Operation*> overwriting_operations = writers_of(version->next_version());
    for (Operation* reader : function_.users_of(version).to_vector()) {
      op::copy* const copy = reader->reads(version) ? as_removable_copy(reader) : nullptr;
      if (!copy) continue;
      Tensor* const snapshot = copy->output("output");
      const bool writes_state = storage_root(snapshot)->as_state() != nullptr;
      if (writes_state) continue;          // copies to a state, or to a part of one, aren't snapshots
      const std::vector<Operation*> users = function_.users_of(snapshot).to_vector();
      // The caller reads the outputs of the function, so copies in them are needed.
      bool is_needed = storage_root(snapshot)->is_function_output || function_.outputs.contains(snapshot);
      for (Operation* user : users) {
        if (!user->reads(snapshot)) continue;
        if (!try_read_state_directly(user, snapshot, version, overwriting_operations)) is_needed = true;
      }
      copy->no_alias = is_needed;
      if (is_needed) continue;
      // Control dependencies on the snapshot become dependencies on the state.
      for (Operation* user : users) user->rebind_inputs(snapshot, version);
      function_.discard_operation(copy);
      changed_ = true;
    }
  }

  // Lets an operation read a version of a state instead of `snapshot`, which is a copy of this version.
  // `overwriting_operations` write the next version to the same memory, so `user` must run before them. Returns false
  // if this isn't possible, or if the operation doesn't support the memory layout of the state. In this case,
  // `ordering_` may keep the operation before some of them, which does no harm.
  bool try_read_state_directly(Operation* user, Tensor* snapshot, MutableTensor* version,
                               const std::vector<Operation*>& overwriting_operations) {
    const bool supports_layout = version->is_contiguous() || user->can_use_view(*snapshot, *version);
    if (has_nested_blocks(*user) || !supports_layout) return false;
    for (const Operation* writer : overwriting_operations)
      if (!ordering_.try_schedule_before(user, writer)) return false;
    const Operation::Bindings inputs = user->inputs();
    for (const auto& [name, tensor] : inputs)
      if (tensor == snapshot) user->set_input(name, version);
    changed_ = true;
    const bool is_dead = user->outputs().empty();          // it isn't executed, so its order doesn't matter
    if (is_dead) return true;
    Tensor* const user_result = user->outputs().begin()->second;
    // The operations that overwrite the state now depend on the result of `user`.
    for (Operation* writer : overwriting_operations) writer->add_control_dependency(user_result);
    return true;
  }

  Function& function_;
  Ordering& ordering_;
  arena_map<const MutableTensor*, std::vector<Operation*>> writers_;   // only for versions that are written in place
  bool changed_ = false;
};

}  // namespace

bool optimize_mutable_accesses(Function& function) {
  bool changed = false;
  std::optional<Ordering> ordering;        // only created if the function has a state
  for (Tensor* input : function.inputs) {
    MutableTensor* const state = input->as_state();
    if (!state) continue;
    if (!ordering) ordering.emplace(function);
    if (state_accesses(function, *ordering).remove_copies(state)) changed = true;
  }
  return changed;
}

}  // namespace velt::graph_compiler
