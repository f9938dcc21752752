// The producers and users of each tensor of a subgraph, and topological orders of its operations.
#pragma once

#include "graph/compiler/operation.h"

#include <set>
#include <vector>

namespace velt::graph_compiler {

struct OperationById {
  bool operator()(const Operation* a, const Operation* b) const { return a->id < b->id; }
};
using OperationSet = std::set<Operation*, OperationById>;

// `dependency_order` and `schedule_order` start from the outputs of the subgraph, so they don't contain dead
// operations: those that no output depends on.
class OperationDAG {
 public:
  explicit OperationDAG(const Subgraph& owner) : owner_(owner) {}
  OperationDAG(const OperationDAG&) = delete;

  const OperationList& producers_of(const Tensor* tensor) const;
  const OperationList& users_of(const Tensor* tensor) const;

  // A topological order: every operation comes after its predecessors. These are the producers of its control
  // dependencies, followed by the producers of its inputs in descending order of names. The list isn't updated when the
  // graph changes: skip operations that `Subgraph::owns` doesn't confirm.
  class Order {
   public:
    using const_iterator = std::vector<Operation*>::const_iterator;
    const_iterator begin() const { return operations_->begin(); }
    const_iterator end() const { return operations_->end(); }
    size_t size() const { return operations_->size(); }
    Operation* front() const { return operations_->front(); }
    operator const std::vector<Operation*>&() const { return *operations_; }

   private:
    friend class OperationDAG;
    std::shared_ptr<const std::vector<Operation*>> operations_;
  };
  Order dependency_order() const;
  // Returns the dead operations, which `dependency_order` omits.
  std::vector<Operation*> unreachable_operations() const;
  // Returns the order of execution. It also respects `extra_scheduling_predecessors`. Of the producers that an
  // operation waits for, the one with the largest output runs last.
  std::vector<Operation*> schedule_order() const;
  // Returns an operation on a cycle, or null. Includes dead operations and `extra_scheduling_predecessors`.
  const Operation* find_cycle() const;
  bool has_no_cycle() const { return !find_cycle(); }

 private:
  friend class Operation;
  friend class Subgraph;
  void add_operation(Operation* op);
  void remove_operation(Operation* op);
  void add_user(Operation* op, Binding& binding);
  void remove_user(Binding& binding);
  void add_producer(Operation* op, Binding& binding);
  void remove_producer(Binding& binding);

  TensorBindings& get_or_add_bindings(Tensor* tensor);
  const TensorBindings* find_bindings(const Tensor* tensor) const;
  struct Predecessors;
  template <class F> Predecessors collect_predecessors(bool include_extra, F&& visit) const;
  std::vector<uint32_t> output_producers() const;
  std::vector<Operation*> operations_in_slots(const std::vector<uint32_t>& slots) const;

  const Subgraph& owner_;
  // Bindings of tensors that another subgraph has bound first. Never iterated, since the order depends on addresses.
  arena_map<const Tensor*, TensorBindings> foreign_bindings_;
  // The last result of `dependency_order`, and the outputs that it started from. Valid until a binding changes.
  mutable Order order_;
  mutable std::vector<const Tensor*> order_outputs_;
  mutable const Operation* order_cycle_ = nullptr;     // an operation on a cycle, or null
  mutable bool order_is_current_ = false;
};

}  // namespace velt::graph_compiler
