// The dependencies between the operations of a subgraph: producers and users of each tensor, and topological orders.
#pragma once

#include "graph/compiler/operation.h"

#include <optional>
#include <set>
#include <vector>

namespace velt::graph_compiler {

struct OperationById {
  bool operator()(const Operation* a, const Operation* b) const { return a->id < b->id; }
};
using OperationSet = std::set<Operation*, OperationById>;

// The graph of the dependencies between operations. `dependency_order` and `schedule_order` omit dead operations, which
// no output of the subgraph depends on.
class OperationDAG {
 public:
  explicit OperationDAG(const Subgraph& owner) : owner_(owner) {}
  OperationDAG(const OperationDAG&) = delete;

  const OperationList& producers_of(const Tensor* tensor) const;
  const OperationList& users_of(const Tensor* tensor) const;

  // Operations in topological order. Among the predecessors of an operation, the producers of its control dependencies
  // come first, then the producers of its inputs in descending order of the inputs' names.
  //
  // The list isn't updated when the graph changes. Skip operations that the subgraph doesn't own any more
  // (`Subgraph::owns`).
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
  // Returns the dead operations: those that no output of the subgraph depends on.
  std::vector<Operation*> unreachable_operations() const;
  // Returns the order of execution. Also respects `extra_scheduling_predecessors` of the subgraph. Among the
  // predecessors of an operation, the one with the largest output runs last.
  std::vector<Operation*> schedule_order() const;
  // Returns an operation that depends on itself, or null. Also considers dead operations and
  // `extra_scheduling_predecessors`.
  const Operation* find_operation_on_cycle() const;
  bool has_no_cycle() const { return !find_operation_on_cycle(); }

 private:
  friend class Operation;
  friend class Subgraph;
  void add_operation(Operation* op);
  void remove_operation(Operation* op);
  void add_user(Operation* op, OperandBinding& binding);
  void remove_user(OperandBinding& binding);
  void add_producer(Operation* op, OperandBinding& binding);
  void remove_producer(OperandBinding& binding);

  TensorBindings& get_or_add_bindings(Tensor* tensor);
  const TensorBindings* find_bindings(const Tensor* tensor) const;
  struct Predecessors;
  // Which operations count as predecessors of an operation: the producers of its inputs and control dependencies, and
  // also its entries in the subgraph's `extra_scheduling_predecessors`.
  enum class OrderConstraints { dependencies, dependencies_and_extra_predecessors };
  template <class F> Predecessors collect_predecessors(OrderConstraints constraints, F&& visit_operation) const;
  std::vector<uint32_t> output_producer_indices() const;
  std::vector<Operation*> get_operations(const std::vector<uint32_t>& indices) const;
  Operation* get_operation(std::optional<uint32_t> index) const;         // returns null for nullopt

  const Subgraph& owner_;
  // The operations of this subgraph that use or produce a tensor, if the tensor was bound to an operation of another
  // subgraph first. Never iterate over this map: the order depends on addresses.
  arena_map<const Tensor*, TensorBindings> non_inline_bindings_;
  // The cached result of `dependency_order`, and the subgraph outputs that it was computed for. Valid until a binding
  // changes.
  mutable Order cached_order_;
  mutable std::vector<const Tensor*> cached_order_outputs_;
  mutable const Operation* cached_cycle_operation_ = nullptr;  // an operation on a cycle, or null
  mutable bool is_cached_order_valid_ = false;
};

}  // namespace velt::graph_compiler
