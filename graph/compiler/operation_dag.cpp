#include "graph/compiler/operation_dag.h"

#include "graph/compiler/subgraph.h"

#include <algorithm>

namespace velt::graph_compiler {

// --- Index ------------------------------------------------------------------------------------------
//
// Nearly every tensor is bound in one subgraph only, so it carries the entry of the first one itself. Subgraphs are
// known by their ids, which outlive them.

BindingIndex& OperationDAG::entry_of(Tensor* tensor) {
  order_is_current_ = false;
  if (tensor->bound_first_ == -1) tensor->bound_first_ = owner_.id;
  if (tensor->bound_first_ == owner_.id) return tensor->bindings_;
  const auto [entry, added] = foreign_.try_emplace(tensor);
  if (added) tensor->bound_later_.push_back(owner_.id);
  return entry->second;
}

const BindingIndex* OperationDAG::find(const Tensor* tensor) const {
  if (tensor->bound_first_ == owner_.id) return &tensor->bindings_;
  const auto found = foreign_.find(tensor);
  return found == foreign_.end() ? nullptr : &found->second;
}

void OperationDAG::add_user(Operation* op, Binding& binding) { entry_of(binding).users.append(op, binding); }
void OperationDAG::add_producer(Operation* op, Binding& binding) { entry_of(binding).producers.append(op, binding); }
void OperationDAG::remove_user(Binding& binding) { entry_of(binding).users.remove(binding); }
void OperationDAG::remove_producer(Binding& binding) { entry_of(binding).producers.remove(binding); }

void OperationDAG::add_operation(Operation* op) {
  op->mark_ = 0;
  for (auto& [name, binding] : op->inputs_) add_user(op, binding);
  for (Binding& binding : op->order_after_) add_user(op, binding);
  for (auto& [name, binding] : op->outputs_) add_producer(op, binding);
}

void OperationDAG::remove_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) remove_user(binding);
  for (Binding& binding : op->order_after_) remove_user(binding);
  for (auto& [name, binding] : op->outputs_) remove_producer(binding);
}

namespace {
const OperationList nobody;
}
const OperationList& OperationDAG::producers_of(const Tensor* tensor) const {
  const BindingIndex* entry = find(tensor);
  return entry ? entry->producers : nobody;
}
const OperationList& OperationDAG::users_of(const Tensor* tensor) const {
  const BindingIndex* entry = find(tensor);
  return entry ? entry->users : nobody;
}

// --- Walks ------------------------------------------------------------------------------------------

// From the last predecessor to the first, as a stack wants them.
template <class F> void OperationDAG::for_each_producer_before(const Operation* op, F&& f) const {
  for (const auto& [name, tensor] : op->inputs())
    for (Operation* producer : producers_of(tensor)) f(producer);
  for (const Binding& tensor : op->order_after())
    for (Operation* producer : producers_of(tensor)) f(producer);
}

// Extra scheduling dependencies too.
template <class F> void OperationDAG::for_each_before(Operation* op, F&& f) const {
  for_each_producer_before(op, f);
  if (const auto found = owner_.extra_scheduling_predecessors.find(op);
      found != owner_.extra_scheduling_predecessors.end())
    for (Operation* before : found->second) f(before);
}

// The next one on a stack. Those below it come soon.
static Operation* next_on(const std::vector<Operation*>& stack) {
  if (stack.size() > 8) __builtin_prefetch(stack[stack.size() - 8]);
  return stack.back();
}

OperationDAG::Order OperationDAG::dependency_order() const {
  if (order_is_current_ && std::ranges::equal(order_outputs_, owner_.outputs)) return order_;
  order_outputs_.assign(owner_.outputs.begin(), owner_.outputs.end());
  order_cycle_ = nullptr;
  std::vector<Operation*> order, stack;
  for (const Tensor* output : owner_.outputs)
    for (Operation* producer : producers_of(output)) stack.push_back(producer);
  std::reverse(stack.begin(), stack.end());

  const walk now = begin_walk();
  while (!stack.empty()) {
    Operation* op = next_on(stack);
    if (op->mark_ == now.entered) order.push_back(op), op->mark_ = now.left;
    if (op->mark_ == now.left) {
      stack.pop_back();
      continue;
    }
    op->mark_ = now.entered;
    fetch_operation(op, -2);                   // a producer of a producer, most likely
    for_each_producer_before(op, [&](Operation* producer) {
      if (producer->mark_ < now.entered) stack.push_back(producer);
      if (producer->mark_ == now.entered) order_cycle_ = producer;
    });
  }
  order_.operations_ = std::make_shared<const std::vector<Operation*>>(std::move(order));
  order_is_current_ = true;
  return order_;
}

std::vector<Operation*> OperationDAG::unreachable_operations() const {
  std::vector<Operation*> dead;
  if (dependency_order().size() == owner_.owned_.size()) return dead;
  const walk now = begin_walk();
  for (Operation* op : order_) op->mark_ = now.left;
  for (const auto& op : owner_.owned_)
    if (op->mark_ != now.left) dead.push_back(op.get());
  return dead;
}

namespace {
// An unknown size is the largest.
uint64_t output_size(const Operation* op) {
  uint64_t size = 0;
  for (const auto& [name, tensor] : op->outputs())
    size = std::max(size, uint64_t(tensor->base()->data_size_in_bytes()));
  return size;
}
}  // namespace

std::vector<Operation*> OperationDAG::schedule_order() const {
  struct candidate { Operation* op; uint64_t size; };
  std::vector<Operation*> order, stack;
  std::vector<candidate> next;
  // Those with more output come first, then those with larger ids.
  const auto push_sorted = [&] {
    if (next.size() > 1) {
      for (candidate& each : next) each.size = output_size(each.op);
      std::sort(next.begin(), next.end(), [](const candidate& a, const candidate& b) {
        return a.size != b.size ? a.size > b.size : a.op->id > b.op->id;
      });
    }
    for (const candidate& each : next) stack.push_back(each.op);
    next.clear();
  };
  for (const Tensor* output : owner_.outputs)
    for (Operation* producer : producers_of(output)) next.push_back({producer, 0});
  push_sorted();

  const walk now = begin_walk();
  while (!stack.empty()) {
    Operation* op = next_on(stack);
    if (op->mark_ == now.entered) order.push_back(op), op->mark_ = now.left;
    if (op->mark_ == now.left) {
      stack.pop_back();
      continue;
    }
    op->mark_ = now.entered;
    fetch_operation(op, -2);
    for_each_before(op, [&](Operation* before) {
      if (before->mark_ < now.entered) next.push_back({before, 0});
    });
    push_sorted();
  }
  return order;
}

const Operation* OperationDAG::find_cycle() const {
  if (owner_.extra_scheduling_predecessors.empty() && dependency_order().size() == owner_.owned_.size())
    return order_cycle_;
  const walk now = begin_walk();
  const Operation* found = nullptr;
  std::vector<Operation*> stack;
  for (const auto& root : owner_.owned_) {
    if (root->mark_ < now.entered) stack.push_back(root.get());
    while (!stack.empty() && !found) {
      Operation* op = stack.back();
      if (op->mark_ >= now.entered) {
        op->mark_ = now.left;
        stack.pop_back();
        continue;
      }
      op->mark_ = now.entered;
      for_each_before(op, [&](Operation* before) {
        if (before->mark_ == now.entered) found = before;
        if (before->mark_ < now.entered) stack.push_back(before);
      });
    }
  }
  return found;
}

}  // namespace velt::graph_compiler
