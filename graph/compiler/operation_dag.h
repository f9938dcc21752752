// Who produces and who uses each tensor of a subgraph, and the walks over its operations.
#pragma once

#include "graph/compiler/operation.h"

#include <set>
#include <vector>

namespace velt::graph_compiler {

struct OperationById {
  bool operator()(const Operation* a, const Operation* b) const { return a->id < b->id; }
};
using OperationSet = std::set<Operation*, OperationById>;

// Both walks start at the subgraph's outputs: an operation that no output depends on is never reached.
class OperationDAG {
 public:
  explicit OperationDAG(const Subgraph& owner) : owner_(owner) {}
  OperationDAG(const OperationDAG&) = delete;

  const OperationList& producers_of(const Tensor* tensor) const;
  const OperationList& users_of(const Tensor* tensor) const;

  // Every operation after those it depends on. Its predecessors are the producers of `order_after`, then of its
  // inputs in descending name order. A snapshot: skip operations that were removed since, with `Subgraph::owns`.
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
  // Those that it leaves out.
  std::vector<Operation*> unreachable_operations() const;
  // The order of execution: follows extra scheduling dependencies too, and runs the producer with the largest
  // output last.
  std::vector<Operation*> schedule_order() const;
  // Some operation on a cycle, or null. Extra scheduling dependencies count; dead operations too.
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

  BindingIndex& entry_of(Tensor* tensor);
  const BindingIndex* find(const Tensor* tensor) const;
  struct Predecessors;
  template <class F> Predecessors predecessors(bool with_extra, F&& look) const;
  std::vector<uint32_t> output_producers() const;
  std::vector<Operation*> in_slots(const std::vector<uint32_t>& slots) const;

  const Subgraph& owner_;
  // Tensors that another subgraph bound first; looked up, never iterated.
  arena_map<const Tensor*, BindingIndex> foreign_;
  // The last dependency order, and the outputs it started from; kept while no binding changes.
  mutable Order order_;
  mutable std::vector<const Tensor*> order_outputs_;
  mutable const Operation* order_cycle_ = nullptr;     // an operation that it met again on its own path
  mutable bool order_is_current_ = false;
};

}  // namespace velt::graph_compiler
