#include "frontend/passes/state_access.h"

#include "frontend/passes/ordering.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Returns the operation if it is a copy that changes neither type nor rank and may be removed, otherwise null.
op::copy* as_plain_copy(Operation* op) {
  auto* copy = dynamic_cast<op::copy*>(op);
  return copy && !copy->no_alias && input_output_tensors_match(*copy) ? copy : nullptr;
}

// Whether the operation is a conditional or a loop. Their blocks access the operands directly.
bool has_blocks(const Operation& op) { return !op.carried_tensors().empty(); }

class state_accesses {
 public:
  state_accesses(Function& function, Ordering& order) : function_(function), order_(order) {}

  bool run(MutableTensor* first) {
    for (MutableTensor* version = first; version->next_version(); version = version->next_version())
      write_in_place(version, version->next_version());
    for (MutableTensor* version = first; version; version = version->next_version()) bypass_snapshots(version);
    return changed_;
  }

 private:
  // Lets the operation that computes the next version of a state write it directly, after all readers of the previous
  // version.
  void write_in_place(MutableTensor* previous, MutableTensor* next_version) {
    op::copy* write = as_plain_copy(function_.sole_producer_of(next_version));
    if (!write) return;
    Tensor* value = write->input("input");
    Operation* source = value->as_mutable() ? nullptr : function_.sole_producer_of(value);
    if (!source || has_blocks(*source) ||
        !(next_version->is_contiguous() || source->can_use_view(*value, *next_version)))
      return;
    if (source->writes(previous)) return;  // writes both versions, in the same memory

    TensorSet prerequisites;               // must be computed before the state changes
    for (Tensor* tensor : write->control_dependencies()) prerequisites.insert(tensor);
    for (Operation* reader : function_.users_of(previous)) {
      if (reader == write || !reader->reads(previous)) continue;
      if (!dynamic_cast<op::copy*>(reader)) return;
      prerequisites.insert(reader->output("output"));
    }
    prerequisites.erase(value);            // the source may be one of the readers
    const Operation::CanDelay can_delay = [&](const Operation& op) {
      return std::all_of(prerequisites.begin(), prerequisites.end(), [&](Tensor* tensor) {
        const OperationList& producers = function_.producers_of(tensor);
        return std::all_of(producers.begin(), producers.end(),
                           [&](Operation* producer) { return producer == &op || order_.try_order(producer, &op); });
      });
    };
    if (!can_delay(*source)) return;

    const bool has_other_readers = find_sole_user(value) != write;
    const std::string location = write->location;
    function_.retire_operation(write);
    source->rebind_outputs(value, next_version);
    read_state_directly(*source, previous);
    std::vector<Operation*> writers = source->make_in_place(previous, can_delay);
    if (writers.empty()) writers.push_back(source);
    for (Operation* writer : writers)
      for (Tensor* tensor : prerequisites)
        if (!writer->writes(tensor)) writer->add_control_dependency(tensor);
    // Add the new operations to the order: the writers, the operations that mark aliases, and the reader.
    const Operation* last = source;
    const auto add_to_order = [&](const Operation* op) {
      if (order_.position(op) == 0) order_.insert_after(last, op);
      if (order_.position(op) > order_.position(last)) last = op;
    };
    std::ranges::for_each(writers, add_to_order);
    std::ranges::for_each(function_.producers_of(next_version), add_to_order);
    if (has_other_readers) {
      add_to_order(insert_copy(function_, {"read_state", "internal.read_state", location}, next_version, value));
      if (next_version->next_version())
        for (Operation* overwriting : function_.producers_of(next_version->next_version()).to_vector())
          overwriting->add_control_dependency(value);
    }
    writers_[next_version] = std::move(writers);
    changed_ = true;
  }

  // If the operation can overwrite the previous version, it reads that version, not a snapshot of it.
  void read_state_directly(Operation& source, MutableTensor* previous) const {
    const Operation::Bindings inputs = source.inputs();
    for (const auto& [name, tensor] : inputs) {
      const op::copy* read =
          source.can_overwrite_input(name) ? as_plain_copy(function_.sole_producer_of(tensor)) : nullptr;
      if (read && read->input("input") == previous) return source.set_input(name, previous);
    }
  }

  std::vector<Operation*> writers_of(const MutableTensor* version) const {
    if (const auto entry = writers_.find(version); entry != writers_.end()) return entry->second;
    return function_.producers_of(version).to_vector();
  }

  // Lets readers of a snapshot read the version itself, if they can run before the next version is written. Removes
  // snapshots that become dead. The others must not become views of the state.
  void bypass_snapshots(MutableTensor* version) {
    const std::vector<Operation*> overwriting =
        version->next_version() ? writers_of(version->next_version()) : std::vector<Operation*>{};
    for (Operation* reader : function_.users_of(version).to_vector()) {
      op::copy* copy = reader->reads(version) ? as_plain_copy(reader) : nullptr;
      Tensor* snapshot = copy ? copy->output("output") : nullptr;
      if (!snapshot || storage_root(snapshot)->as_mutable()) continue;      // copied to a state or a part of one
      bool is_needed = storage_root(snapshot)->is_function_output || function_.outputs.contains(snapshot);
      const std::vector<Operation*> users = function_.users_of(snapshot).to_vector();
      for (Operation* user : users)
        if (user->reads(snapshot) && !try_read_version(user, snapshot, version, overwriting)) is_needed = true;
      copy->no_alias = is_needed;
      if (is_needed) continue;
      // Control dependencies on the snapshot become dependencies on the version.
      for (Operation* user : users) user->rebind_inputs(snapshot, version);
      function_.retire_operation(copy);
      changed_ = true;
    }
  }

  bool try_read_version(Operation* user, Tensor* snapshot, MutableTensor* version,
                        const std::vector<Operation*>& overwriting) {
    if (has_blocks(*user) || !(version->is_contiguous() || user->can_use_view(*snapshot, *version))) return false;
    for (Operation* writer : overwriting)
      if (!order_.try_order(user, writer)) return false;
    const Operation::Bindings inputs = user->inputs();
    for (const auto& [name, tensor] : inputs)
      if (tensor == snapshot) user->set_input(name, version);
    for (Operation* writer : overwriting)
      if (!user->outputs().empty()) writer->add_control_dependency(user->outputs().begin()->second);
    changed_ = true;
    return true;
  }

  Function& function_;
  Ordering& order_;
  arena_map<const MutableTensor*, std::vector<Operation*>> writers_;
  bool changed_ = false;
};

}  // namespace

bool optimize_mutable_accesses(Function& function) {
  bool changed = false;
  std::optional<Ordering> order;
  for (Tensor* input : function.inputs)
    if (MutableTensor* state = input->as_mutable()) {
      if (!order) order.emplace(function);
      changed |= state_accesses(function, *order).run(state);
    }
  return changed;
}

}  // namespace velt::graph_compiler
