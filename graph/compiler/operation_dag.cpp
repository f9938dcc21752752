#include "graph/compiler/operation_dag.h"

#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <cassert>

namespace velt::graph_compiler {

// --- Index ------------------------------------------------------------------------------------------

OperationDAG::Entry& OperationDAG::entry_of(Tensor* tensor) {
  Entry& entry = index_[tensor];
  // `replace_tensor` asks the tensor which blocks to visit.
  if (tensor->owner != &owner_ && entry.producers.empty() && entry.users.empty()) tensor->bound_in_.push_back(owner_.id);
  return entry;
}

void OperationDAG::add_user(Operation* op, Binding& binding) {
  OperationList& users = entry_of(binding).users;
  binding.entry_ = users.insert(users.end(), op);
}
void OperationDAG::add_producer(Operation* op, Binding& binding) {
  OperationList& producers = entry_of(binding).producers;
  binding.entry_ = producers.insert(producers.end(), op);
}
void OperationDAG::remove_user(const Binding& binding) { index_.at(binding).users.erase(binding.entry_); }
void OperationDAG::remove_producer(const Binding& binding) { index_.at(binding).producers.erase(binding.entry_); }

void OperationDAG::add_operation(Operation* op) {
  op->mark_ = 0;
  for (auto& [name, binding] : op->inputs_) add_user(op, binding);
  for (Binding& binding : op->order_after_) add_user(op, binding);
  for (auto& [name, binding] : op->outputs_) add_producer(op, binding);
}

void OperationDAG::remove_operation(Operation* op) {
  for (const auto& [name, binding] : op->inputs_) remove_user(binding);
  for (const Binding& binding : op->order_after_) remove_user(binding);
  for (const auto& [name, binding] : op->outputs_) remove_producer(binding);
}

namespace {
const OperationList nobody;
}
const OperationList& OperationDAG::producers_of(const Tensor* tensor) const {
  const auto found = index_.find(tensor);
  return found == index_.end() ? nobody : found->second.producers;
}
const OperationList& OperationDAG::users_of(const Tensor* tensor) const {
  const auto found = index_.find(tensor);
  return found == index_.end() ? nobody : found->second.users;
}

// --- Walks ------------------------------------------------------------------------------------------

// From the last predecessor to the first, as a stack wants them.
template <class F> void OperationDAG::for_each_producer_before(const Operation* op, F&& f) const {
  for (const auto& [name, tensor] : op->inputs())
    for (Operation* producer : producers_of(tensor)) f(producer);
  for (const Binding& tensor : op->order_after())
    for (Operation* producer : producers_of(tensor)) f(producer);
}

std::vector<Operation*> OperationDAG::dependency_order() const {
  std::vector<Operation*> order, stack;
  for (const Tensor* output : owner_.outputs)
    for (Operation* producer : producers_of(output)) stack.push_back(producer);
  std::reverse(stack.begin(), stack.end());

  const walk now = begin_walk();
  while (!stack.empty()) {
    Operation* op = stack.back();
    if (op->mark_ == now.entered) order.push_back(op), op->mark_ = now.left;
    if (op->mark_ == now.left) {
      stack.pop_back();
      continue;
    }
    op->mark_ = now.entered;
    for_each_producer_before(op, [&](Operation* producer) {
      if (producer->mark_ < now.entered) stack.push_back(producer);
    });
  }
  return order;
}

std::vector<Operation*> OperationDAG::unreachable_operations() const {
  dependency_order();
  std::vector<Operation*> dead;
  for (const auto& op : owner_.owned_)
    if (op->mark_ != marks_) dead.push_back(op.get());
  return dead;
}

namespace {
// Goes before another in the sorted order: more output, then the larger id. An unknown size is the largest.
struct by_output_size {
  Operation* op;
  uint64_t size;
  explicit by_output_size(Operation* op) : op(op), size(0) {
    for (const auto& [name, tensor] : op->outputs()) size = std::max(size, uint64_t(tensor->base()->data_size_in_bytes()));
  }
  bool operator<(const by_output_size& other) const { return size != other.size ? size > other.size : op->id > other.op->id; }
  bool operator==(const by_output_size& other) const { return op == other.op; }
};

std::vector<Operation*> sorted(std::vector<by_output_size>&& ops) {
  std::sort(ops.begin(), ops.end());
  ops.erase(std::unique(ops.begin(), ops.end()), ops.end());
  std::vector<Operation*> result;
  for (const by_output_size& entry : ops) result.push_back(entry.op);
  return result;
}
}  // namespace

std::vector<Operation*> OperationDAG::scheduled_before(const Operation* op) const {
  std::vector<by_output_size> before;
  for_each_producer_before(op, [&](Operation* producer) { before.emplace_back(producer); });
  const auto& extra = owner_.extra_scheduling_predecessors;
  if (const auto found = extra.find(const_cast<Operation*>(op)); found != extra.end())
    for (Operation* first : found->second) before.emplace_back(first);
  return sorted(std::move(before));
}

std::vector<Operation*> OperationDAG::schedule_order() const {
  std::vector<by_output_size> roots;
  for (const Tensor* output : owner_.outputs)
    for (Operation* producer : producers_of(output)) roots.emplace_back(producer);

  std::vector<Operation*> order, stack = sorted(std::move(roots));
  const walk now = begin_walk();
  while (!stack.empty()) {
    Operation* op = stack.back();
    if (op->mark_ == now.entered) order.push_back(op), op->mark_ = now.left;
    if (op->mark_ == now.left) {
      stack.pop_back();
      continue;
    }
    op->mark_ = now.entered;
    for (Operation* before : scheduled_before(op))
      if (before->mark_ < now.entered) stack.push_back(before);
  }
  return order;
}

const Operation* OperationDAG::find_cycle() const {
  const walk now = begin_walk();
  std::vector<Operation*> stack;
  for (const auto& root : owner_.owned_) {
    if (root->mark_ < now.entered) stack.push_back(root.get());
    while (!stack.empty()) {
      Operation* op = stack.back();
      if (op->mark_ >= now.entered) {
        op->mark_ = now.left;
        stack.pop_back();
        continue;
      }
      op->mark_ = now.entered;
      for (Operation* before : scheduled_before(op)) {
        if (before->mark_ == now.entered) return before;
        if (before->mark_ < now.entered) stack.push_back(before);
      }
    }
  }
  return nullptr;
}

}  // namespace velt::graph_compiler
