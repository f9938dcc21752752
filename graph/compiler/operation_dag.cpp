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

// --- Producers and users of tensors -----------------------------------------------------------------
//
// Almost every tensor is used in only one subgraph. So the tensor itself holds the lists of users and producers for the
// first subgraph that binds it. Each further subgraph holds its own lists in `foreign_bindings_`. Subgraphs are
// identified by their ids, because a tensor may outlive them.

TensorBindings& OperationDAG::get_or_add_bindings(Tensor* tensor) {
  order_is_current_ = false;
  if (tensor->first_binding_subgraph_ == -1) tensor->first_binding_subgraph_ = owner_.id;
  if (tensor->first_binding_subgraph_ == owner_.id) return tensor->bindings_;
  const auto [entry, added] = foreign_bindings_.try_emplace(tensor);
  if (added) tensor->other_binding_subgraphs_.get_or_create().push_back(owner_.id);
  return entry->second;
}

const TensorBindings* OperationDAG::find_bindings(const Tensor* tensor) const {
  if (tensor->first_binding_subgraph_ == owner_.id) return &tensor->bindings_;
  const auto found = foreign_bindings_.find(tensor);
  return found == foreign_bindings_.end() ? nullptr : &found->second;
}

void OperationDAG::add_user(Operation* op, Binding& binding) { get_or_add_bindings(binding).users.append(op, binding); }
void OperationDAG::add_producer(Operation* op, Binding& binding) {
  get_or_add_bindings(binding).producers.append(op, binding);
}
void OperationDAG::remove_user(Binding& binding) { get_or_add_bindings(binding).users.remove(binding); }
void OperationDAG::remove_producer(Binding& binding) { get_or_add_bindings(binding).producers.remove(binding); }

void OperationDAG::add_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) add_user(op, binding);
  if (auto* dependencies = op->control_dependencies_.get())
    for (Binding& binding : *dependencies) add_user(op, binding);
  for (auto& [name, binding] : op->outputs_) add_producer(op, binding);
}

void OperationDAG::remove_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) remove_user(binding);
  if (auto* dependencies = op->control_dependencies_.get())
    for (Binding& binding : *dependencies) remove_user(binding);
  for (auto& [name, binding] : op->outputs_) remove_producer(binding);
}

namespace {
const OperationList empty_list;
}
const OperationList& OperationDAG::producers_of(const Tensor* tensor) const {
  const TensorBindings* entry = find_bindings(tensor);
  return entry ? entry->producers : empty_list;
}
const OperationList& OperationDAG::users_of(const Tensor* tensor) const {
  const TensorBindings* entry = find_bindings(tensor);
  return entry ? entry->users : empty_list;
}

// --- Traversals -------------------------------------------------------------------------------------
//
// In a large program, following the pointers from an operation to its tensors, and from there to their producers,
// causes a cache miss at each step. So `collect_predecessors` reads all operations once, in memory order, and stores
// the predecessors of each operation as indices ("slots") into the subgraph's list of operations. The traversals only
// read these indices, which fit into the cache.

// For each operation, the operations that must run before it.
struct OperationDAG::Predecessors {
  std::vector<uint32_t> offsets{0}, slots;   // predecessors of k: slots[offsets[k]] to slots[offsets[k + 1] - 1]

  size_t size() const { return offsets.size() - 1; }
  std::span<const uint32_t> of_operation(uint32_t slot) const {
    return std::span(slots).subspan(offsets[slot], offsets[slot + 1] - offsets[slot]);
  }
};

template <class F>
OperationDAG::Predecessors OperationDAG::collect_predecessors(bool include_scheduling_constraints,
                                                              F&& visit_operation) const {
  Predecessors result;
  result.offsets.reserve(owner_.owned_operations_.size() + 1);
  result.slots.reserve(2 * owner_.owned_operations_.size());
  const auto add_producers = [&](const Tensor* tensor) {
    for (const Operation* producer : producers_of(tensor)) result.slots.push_back(producer->slot_);
  };
  const decltype(owner_.extra_scheduling_predecessors) no_predecessors;
  const auto& extra_predecessors =
      *(include_scheduling_constraints ? owner_.extra_scheduling_predecessors : no_predecessors);
  for (Operation* op : PrefetchedList(owner_.owned_operations_)) {
    for (const auto& [name, tensor] : op->inputs()) add_producers(tensor);
    for (const Binding& tensor : op->control_dependencies()) add_producers(tensor);
    if (const auto extra_entry = extra_predecessors.find(op); extra_entry != extra_predecessors.end())
      for (const Operation* predecessor : extra_entry->second) result.slots.push_back(predecessor->slot_);
    result.offsets.push_back(static_cast<uint32_t>(result.slots.size()));
    visit_operation(*op);                    // `op` is in the cache now
  }
  return result;
}

namespace {

constexpr auto ignore_operation = [](const Operation&) {};

struct Traversal {
  std::vector<uint32_t> order;               // topological order: every operation comes after its predecessors
  std::optional<uint32_t> operation_on_cycle;  // set if the graph has a cycle
};

// Visits the operations on the stack and all their predecessors depth-first, starting at the top of the stack.
// `sort_siblings` may reorder the predecessors of an operation before they are visited.
template <class Predecessors, class SortSiblings>
Traversal traverse_depth_first(const Predecessors& predecessors, std::vector<uint32_t> stack,
                               SortSiblings&& sort_siblings) {
  enum class state : uint8_t { unseen, in_progress, finished };
  std::vector<state> states(predecessors.size());
  Traversal result;
  result.order.reserve(predecessors.size());
  sort_siblings(std::span(stack));
  while (!stack.empty()) {
    const uint32_t op = stack.back();
    if (states[op] == state::unseen) {
      states[op] = state::in_progress;
      const size_t first_pushed = stack.size();
      for (const uint32_t predecessor : predecessors.of_operation(op)) {
        if (states[predecessor] == state::unseen) stack.push_back(predecessor);
        if (states[predecessor] == state::in_progress) result.operation_on_cycle = predecessor;
      }
      sort_siblings(std::span(stack).subspan(first_pushed));
      continue;
    }
    if (states[op] == state::in_progress) result.order.push_back(op);
    states[op] = state::finished;
    stack.pop_back();
  }
  return result;
}
constexpr auto keep_order = [](std::span<uint32_t>) {};

// Returns the size in bytes of the operation's largest output. The scheduler computes smaller tensors first.
//
// A dynamic size counts as 2^64, so a tensor with two dynamic sizes is larger than a tensor with one. Thus attention
// computes masks and values before the larger scores, and its steps stay adjacent. Tensors with one dynamic size count
// as equal if their static sizes are small. Otherwise an unrolled recurrent layer would compute the inputs of all steps
// before its first step, if the inputs are narrower than the state.
double estimate_max_output_size(const Operation& op) {
  constexpr double dynamic_size = 0x1p64, small_tensor = 0x1p12;
  double max_size = 0;
  for (const auto& [name, tensor] : op.outputs()) {
    const Tensor& base = *tensor->base();
    double size = 1;
    if (base.has_dynamic_shape()) {
      for (const int64_t n : base.shape) size *= n < 0 ? dynamic_size : static_cast<double>(n);
      size = std::max(size, dynamic_size * small_tensor);
    } else {
      size = static_cast<double>(base.data_size_in_bytes());
    }
    max_size = std::max(max_size, size);
  }
  return max_size;
}

}  // namespace

std::vector<uint32_t> OperationDAG::output_producer_slots() const {
  std::vector<uint32_t> slots;
  for (const Tensor* output : owner_.outputs)
    for (const Operation* producer : producers_of(output)) slots.push_back(producer->slot_);
  return slots;
}

std::vector<Operation*> OperationDAG::operations_in_slots(const std::vector<uint32_t>& slots) const {
  std::vector<Operation*> operations;
  operations.reserve(slots.size());
  for (const uint32_t slot : slots) operations.push_back(owner_.owned_operations_[slot].get());
  return operations;
}

OperationDAG::Order OperationDAG::dependency_order() const {
  if (order_is_current_ && std::ranges::equal(ordered_outputs_, owner_.outputs)) return order_;
  ordered_outputs_.assign(owner_.outputs.begin(), owner_.outputs.end());
  std::vector<uint32_t> roots = output_producer_slots();
  std::ranges::reverse(roots);
  const Traversal traversal =
      traverse_depth_first(collect_predecessors(false, ignore_operation), std::move(roots), keep_order);
  order_cycle_ = traversal.operation_on_cycle ? owner_.owned_operations_[*traversal.operation_on_cycle].get() : nullptr;
  order_.operations_ = std::make_shared<const std::vector<Operation*>>(operations_in_slots(traversal.order));
  order_is_current_ = true;
  return order_;
}

std::vector<Operation*> OperationDAG::unreachable_operations() const {
  std::vector<Operation*> dead;
  const Order reachable = dependency_order();
  if (reachable.size() == owner_.owned_operations_.size()) return dead;
  std::vector<bool> reached(owner_.owned_operations_.size());
  for (const Operation* op : reachable) reached[op->slot_] = true;
  for (const auto& op : owner_.owned_operations_)
    if (!reached[op->slot_]) dead.push_back(op.get());
  return dead;
}

std::vector<Operation*> OperationDAG::schedule_order() const {
  // Operations with smaller outputs run first. If the sizes are equal, the operation with the smaller id runs first.
  struct priority { double size; int64_t id; auto operator<=>(const priority&) const = default; };
  std::vector<priority> priorities;
  priorities.reserve(owner_.owned_operations_.size());
  const Predecessors predecessors = collect_predecessors(
      true, [&](const Operation& op) { priorities.push_back({estimate_max_output_size(op), op.id}); });
  const auto sort_descending = [&](std::span<uint32_t> siblings) {
    if (siblings.size() > 1)
      std::ranges::sort(siblings, std::greater<>(), [&](uint32_t slot) -> const priority& { return priorities[slot]; });
  };
  return operations_in_slots(traverse_depth_first(predecessors, output_producer_slots(), sort_descending).order);
}

const Operation* OperationDAG::find_cycle() const {
  if (owner_.extra_scheduling_predecessors->empty() && dependency_order().size() == owner_.owned_operations_.size())
    return order_cycle_;
  std::vector<uint32_t> stack(owner_.owned_operations_.size());
  std::iota(stack.rbegin(), stack.rend(), 0u);
  const Traversal traversal =
      traverse_depth_first(collect_predecessors(true, ignore_operation), std::move(stack), keep_order);
  return traversal.operation_on_cycle ? owner_.owned_operations_[*traversal.operation_on_cycle].get() : nullptr;
}

}  // namespace velt::graph_compiler
