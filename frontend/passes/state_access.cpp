#include "frontend/passes/state_access.h"

#include "frontend/passes/ordering.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// A copy that moves elements as they are: no cast, no other rank, and not one that somebody needs.
op::copy* plain_copy(Operation* op) {
  auto* copy = dynamic_cast<op::copy*>(op);
  return copy && !copy->no_alias && input_output_tensors_match(*copy) ? copy : nullptr;
}

// Blocks of a conditional or loop read and write the tensors of their operation themselves.
bool has_blocks(const Operation& op) { return !op.carried_tensors().empty(); }

class state_accesses {
 public:
  state_accesses(Function& function, Ordering& order) : function_(function), order_(order) {}

  bool run(MutableTensor* first) {
    for (MutableTensor* version = first; version->next(); version = version->next())
      write_in_place(version, version->next());
    for (MutableTensor* version = first; version; version = version->next()) read_directly(version);
    return changed_;
  }

 private:
  // The operation that computes the next version writes it itself, after all readers of the version before.
  void write_in_place(MutableTensor* before, MutableTensor* next) {
    op::copy* write = plain_copy(function_.sole_producer_of(next));
    if (!write) return;
    Tensor* value = write->input("input");
    Operation* source = value->as_mutable() ? nullptr : function_.sole_producer_of(value);
    if (!source || has_blocks(*source) || !(next->is_contiguous() || source->can_use_view(*value, *next))) return;
    if (source->writes(before)) return;    // both versions at once, in the same memory

    TensorSet earlier;                     // what exists before the state may change
    for (Tensor* tensor : write->order_after()) earlier.insert(tensor);
    for (Operation* reader : function_.users_of(before)) {
      if (reader == write || !reader->reads(before)) continue;
      if (!dynamic_cast<op::copy*>(reader)) return;
      earlier.insert(reader->output("output"));
    }
    earlier.erase(value);                  // the source itself may be such a reader
    const Operation::can_wait can_wait = [&](const Operation& op) {
      return std::all_of(earlier.begin(), earlier.end(), [&](Tensor* tensor) {
        const OperationList& producers = function_.producers_of(tensor);
        return std::all_of(producers.begin(), producers.end(),
                           [&](Operation* producer) { return producer == &op || order_.demand(producer, &op); });
      });
    };
    if (!can_wait(*source)) return;

    const bool read_by_others = sole_user(value) != write;
    const std::string location = write->location;
    function_.drop_operation(write);
    source->rebind_outputs(value, next);
    read_in_place(*source, before);
    std::vector<Operation*> writers = source->make_in_place(before, can_wait);
    if (writers.empty()) writers.push_back(source);
    for (Operation* writer : writers)
      for (Tensor* tensor : earlier)
        if (!writer->writes(tensor)) writer->add_order_after(tensor);
    // New operations run one after the other: those that write, what marks the result, and who reads it.
    const Operation* last = source;
    const auto place = [&](const Operation* op) {
      if (order_.position(op) == 0) order_.insert_after(last, op);
      if (order_.position(op) > order_.position(last)) last = op;
    };
    std::ranges::for_each(writers, place);
    std::ranges::for_each(function_.producers_of(next), place);
    if (read_by_others) {
      place(insert_copy(function_, {"read_state", "internal.read_state", location}, next, value));
      if (next->next())
        for (Operation* overwriting : function_.producers_of(next->next()).snapshot())
          overwriting->add_order_after(value);
    }
    writers_[next] = std::move(writers);
    changed_ = true;
  }

  // What writes the next version where it reads the one before needs no snapshot of that.
  void read_in_place(Operation& source, MutableTensor* before) const {
    const Operation::Bindings inputs = source.inputs();
    for (const auto& [name, tensor] : inputs) {
      const op::copy* read = source.works_in_place_on(name) ? plain_copy(function_.sole_producer_of(tensor)) : nullptr;
      if (read && read->input("input") == before) return source.set_input(name, before);
    }
  }

  std::vector<Operation*> writers_of(const MutableTensor* version) const {
    if (const auto known = writers_.find(version); known != writers_.end()) return known->second;
    return function_.producers_of(version).snapshot();
  }

  // Readers of a snapshot read the version itself when they can run before the next one is written. A snapshot that
  // nobody needs any more goes away; one that has to stay must not become a view of the state.
  void read_directly(MutableTensor* version) {
    const std::vector<Operation*> overwriting =
        version->next() ? writers_of(version->next()) : std::vector<Operation*>{};
    for (Operation* reader : function_.users_of(version).snapshot()) {
      op::copy* copy = reader->reads(version) ? plain_copy(reader) : nullptr;
      Tensor* snapshot = copy ? copy->output("output") : nullptr;
      if (!snapshot || storage_root(snapshot)->as_mutable()) continue;      // written into a state, or a part of it
      bool needed = storage_root(snapshot)->is_function_output || function_.outputs.contains(snapshot);
      const std::vector<Operation*> users = function_.users_of(snapshot).snapshot();
      for (Operation* user : users)
        if (user->reads(snapshot) && !read_instead(user, snapshot, version, overwriting)) needed = true;
      copy->no_alias = needed;
      if (needed) continue;
      for (Operation* user : users) user->rebind_inputs(snapshot, version);   // who waited for it waits for the version
      function_.drop_operation(copy);
      changed_ = true;
    }
  }

  bool read_instead(Operation* user, Tensor* snapshot, MutableTensor* version,
                    const std::vector<Operation*>& overwriting) {
    if (has_blocks(*user) || !(version->is_contiguous() || user->can_use_view(*snapshot, *version))) return false;
    for (Operation* writer : overwriting)
      if (!order_.demand(user, writer)) return false;
    const Operation::Bindings inputs = user->inputs();
    for (const auto& [name, tensor] : inputs)
      if (tensor == snapshot) user->set_input(name, version);
    for (Operation* writer : overwriting)
      if (!user->outputs().empty()) writer->add_order_after(user->outputs().begin()->second);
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
