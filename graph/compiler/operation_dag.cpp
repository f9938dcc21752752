#include "graph/compiler/operation_dag.h"

#include "graph/compiler/subgraph.h"

#include <algorithm>
#include <compare>
#include <functional>
#include <numeric>
#include <optional>
#include <span>
#include <utility>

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
  if (added) tensor->bound_later_.edit().push_back(owner_.id);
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
  for (auto& [name, binding] : op->inputs_) add_user(op, binding);
  if (auto* order_after = op->order_after_.get())
    for (Binding& binding : *order_after) add_user(op, binding);
  for (auto& [name, binding] : op->outputs_) add_producer(op, binding);
}

void OperationDAG::remove_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) remove_user(binding);
  if (auto* order_after = op->order_after_.get())
    for (Binding& binding : *order_after) remove_user(binding);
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
//
// Every step from an operation to its tensors and on to their producers reads memory that a large program has long
// lost from the cache. So that is done once, in the order in which the operations lie there; the walks then follow
// numbers, the operations' slots, which are few enough to stay near.

// Those that an operation waits for; from the last to the first, as a stack wants them.
struct OperationDAG::Predecessors {
  std::vector<uint32_t> first{0}, list;      // of the operation in slot k: from first[k] to first[k + 1]

  size_t size() const { return first.size() - 1; }
  std::span<const uint32_t> of(uint32_t slot) const {
    return std::span(list).subspan(first[slot], first[slot + 1] - first[slot]);
  }
};

template <class F> OperationDAG::Predecessors OperationDAG::predecessors(bool with_extra, F&& look) const {
  Predecessors found;
  found.first.reserve(owner_.owned_.size() + 1);
  found.list.reserve(2 * owner_.owned_.size());
  const auto add_producers = [&](const Tensor* tensor) {
    for (const Operation* producer : producers_of(tensor)) found.list.push_back(producer->slot_);
  };
  const decltype(owner_.extra_scheduling_predecessors) none;
  const auto& extra = *(with_extra ? owner_.extra_scheduling_predecessors : none);
  for (Operation* op : FetchedAhead(owner_.owned_)) {
    for (const auto& [name, tensor] : op->inputs()) add_producers(tensor);
    for (const Binding& tensor : op->order_after()) add_producers(tensor);
    if (const auto found_extra = extra.find(op); found_extra != extra.end())
      for (const Operation* before : found_extra->second) found.list.push_back(before->slot_);
    found.first.push_back(static_cast<uint32_t>(found.list.size()));
    look(*op);                               // while it is near
  }
  return found;
}

namespace {

constexpr auto nothing_more = [](const Operation&) {};

struct Visit {
  std::vector<uint32_t> order;               // every operation after those it waits for
  std::optional<uint32_t> on_cycle;          // one that was met again on its own path
};

// Visits the operations on the stack, the last first. `arrange` may sort those that were pushed together.
template <class Predecessors, class Arrange>
Visit visit(const Predecessors& predecessors, std::vector<uint32_t> stack, Arrange&& arrange) {
  enum class state : uint8_t { unseen, entered, left };
  std::vector<state> states(predecessors.size());
  Visit result;
  result.order.reserve(predecessors.size());
  arrange(std::span(stack));
  while (!stack.empty()) {
    const uint32_t op = stack.back();
    if (states[op] == state::unseen) {
      states[op] = state::entered;
      const size_t known = stack.size();
      for (const uint32_t before : predecessors.of(op)) {
        if (states[before] == state::unseen) stack.push_back(before);
        if (states[before] == state::entered) result.on_cycle = before;
      }
      arrange(std::span(stack).subspan(known));
      continue;
    }
    if (states[op] == state::entered) result.order.push_back(op);
    states[op] = state::left;
    stack.pop_back();
  }
  return result;
}
constexpr auto as_they_are = [](std::span<uint32_t>) {};

// An open size is larger than any other, and two of them are larger still. So masks and values run before the scores
// that they meet, and the steps of attention follow each other. Small tensors with one open size are alike: else all
// inputs of an unrolled cell would be computed before its first step, if they are narrower than its state.
double output_size(const Operation& op) {
  constexpr double open = 0x1p64, small = 0x1p12;
  double largest = 0;
  for (const auto& [name, tensor] : op.outputs()) {
    const Tensor& base = *tensor->base();
    double size = 1;
    if (base.has_dynamic_shape()) {
      for (const int64_t n : base.shape) size *= n < 0 ? open : static_cast<double>(n);
      size = std::max(size, open * small);
    } else {
      size = static_cast<double>(base.data_size_in_bytes());
    }
    largest = std::max(largest, size);
  }
  return largest;
}

}  // namespace

std::vector<uint32_t> OperationDAG::output_producers() const {
  std::vector<uint32_t> slots;
  for (const Tensor* output : owner_.outputs)
    for (const Operation* producer : producers_of(output)) slots.push_back(producer->slot_);
  return slots;
}

std::vector<Operation*> OperationDAG::in_slots(const std::vector<uint32_t>& slots) const {
  std::vector<Operation*> operations;
  operations.reserve(slots.size());
  for (const uint32_t slot : slots) operations.push_back(owner_.owned_[slot].get());
  return operations;
}

OperationDAG::Order OperationDAG::dependency_order() const {
  if (order_is_current_ && std::ranges::equal(order_outputs_, owner_.outputs)) return order_;
  order_outputs_.assign(owner_.outputs.begin(), owner_.outputs.end());
  std::vector<uint32_t> roots = output_producers();
  std::ranges::reverse(roots);
  const Visit found = visit(predecessors(false, nothing_more), std::move(roots), as_they_are);
  order_cycle_ = found.on_cycle ? owner_.owned_[*found.on_cycle].get() : nullptr;
  order_.operations_ = std::make_shared<const std::vector<Operation*>>(in_slots(found.order));
  order_is_current_ = true;
  return order_;
}

std::vector<Operation*> OperationDAG::unreachable_operations() const {
  std::vector<Operation*> dead;
  const Order alive = dependency_order();
  if (alive.size() == owner_.owned_.size()) return dead;
  std::vector<bool> reached(owner_.owned_.size());
  for (const Operation* op : alive) reached[op->slot_] = true;
  for (const auto& op : owner_.owned_)
    if (!reached[op->slot_]) dead.push_back(op.get());
  return dead;
}

std::vector<Operation*> OperationDAG::schedule_order() const {
  // Those with less output run first, then those with smaller ids.
  struct rank { double size; int64_t id; auto operator<=>(const rank&) const = default; };
  std::vector<rank> ranks;
  ranks.reserve(owner_.owned_.size());
  const Predecessors before =
      predecessors(true, [&](const Operation& op) { ranks.push_back({output_size(op), op.id}); });
  const auto largest_first = [&](std::span<uint32_t> together) {
    if (together.size() > 1)
      std::ranges::sort(together, std::greater<>(), [&](uint32_t slot) -> const rank& { return ranks[slot]; });
  };
  return in_slots(visit(before, output_producers(), largest_first).order);
}

const Operation* OperationDAG::find_cycle() const {
  if (owner_.extra_scheduling_predecessors->empty() && dependency_order().size() == owner_.owned_.size())
    return order_cycle_;
  std::vector<uint32_t> all(owner_.owned_.size());
  std::iota(all.rbegin(), all.rend(), 0u);
  const Visit found = visit(predecessors(true, nothing_more), std::move(all), as_they_are);
  return found.on_cycle ? owner_.owned_[*found.on_cycle].get() : nullptr;
}

}  // namespace velt::graph_compiler
