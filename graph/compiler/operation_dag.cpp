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
// first subgraph that binds it. Each further subgraph holds its own lists in `non_inline_bindings_`. Subgraphs are
// identified by their ids, because a tensor may outlive them.

TensorBindings& OperationDAG::get_or_add_bindings(Tensor* tensor) {
  is_cached_order_valid_ = false;
  if (tensor->first_binding_subgraph_id_ == -1) tensor->first_binding_subgraph_id_ = owner_.id;
  if (tensor->first_binding_subgraph_id_ == owner_.id) return tensor->inline_bindings_;
  const auto [entry, added] = non_inline_bindings_.try_emplace(tensor);
  if (added) tensor->other_binding_subgraph_ids_.get_or_create().push_back(owner_.id);
  return entry->second;
}

const TensorBindings* OperationDAG::find_bindings(const Tensor* tensor) const {
  if (tensor->first_binding_subgraph_id_ == owner_.id) return &tensor->inline_bindings_;
  const auto entry = non_inline_bindings_.find(tensor);
  return entry == non_inline_bindings_.end() ? nullptr : &entry->second;
}

void OperationDAG::add_user(Operation* op, OperandBinding& binding) {
  get_or_add_bindings(binding).users.append(op, binding);
}
void OperationDAG::add_producer(Operation* op, OperandBinding& binding) {
  get_or_add_bindings(binding).producers.append(op, binding);
}
void OperationDAG::remove_user(OperandBinding& binding) { get_or_add_bindings(binding).users.remove(binding); }
void OperationDAG::remove_producer(OperandBinding& binding) { get_or_add_bindings(binding).producers.remove(binding); }

void OperationDAG::add_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) add_user(op, binding);
  if (auto* dependencies = op->control_dependencies_.get())
    for (OperandBinding& binding : *dependencies) add_user(op, binding);
  for (auto& [name, binding] : op->outputs_) add_producer(op, binding);
}

void OperationDAG::remove_operation(Operation* op) {
  for (auto& [name, binding] : op->inputs_) remove_user(binding);
  if (auto* dependencies = op->control_dependencies_.get())
    for (OperandBinding& binding : *dependencies) remove_user(binding);
  for (auto& [name, binding] : op->outputs_) remove_producer(binding);
}

namespace {
const OperationList empty_list;
}
const OperationList& OperationDAG::producers_of(const Tensor* tensor) const {
  const TensorBindings* bindings = find_bindings(tensor);
  return bindings ? bindings->producers : empty_list;
}
const OperationList& OperationDAG::users_of(const Tensor* tensor) const {
  const TensorBindings* bindings = find_bindings(tensor);
  return bindings ? bindings->users : empty_list;
}

// --- Traversals -------------------------------------------------------------------------------------
//
// In a large program, following the pointers from an operation to its tensors, and from there to their producers,
// causes a cache miss at each step. So `collect_predecessors` reads all operations once, in memory order, and stores
// the predecessors of each operation as indices ("slots") into the subgraph's list of operations. The traversals only
// read these indices, which fit into the cache.

// The operations that must run before each operation. Operations are represented by their indices in the subgraph's
// list of operations.
struct OperationDAG::Predecessors {
  std::vector<uint32_t> offsets{0}, indices;  // the predecessors of operation k are indices[offsets[k]] to
                                              // indices[offsets[k + 1] - 1]

  size_t size() const { return offsets.size() - 1; }
  std::span<const uint32_t> of_operation(uint32_t operation_index) const {
    return std::span(indices).subspan(offsets[operation_index],
                                      offsets[operation_index + 1] - offsets[operation_index]);
  }
};

// Returns the predecessors of all operations: those that must run before them, because they produce an input or a
// control dependency. With `dependencies_and_extra_predecessors`, also those that the compiler has set to control the
// order. Operations are represented by their indices in the subgraph's list. The predecessors of operation k are
// indices[offsets[k]] to indices[offsets[k + 1] - 1]. Also calls `visit_operation` for each operation.
template <class F>
OperationDAG::Predecessors OperationDAG::collect_predecessors(OrderConstraints constraints, F&& visit_operation) const {
  Predecessors predecessors;
  predecessors.offsets.reserve(owner_.owned_operations_.size() + 1);
  predecessors.indices.reserve(2 * owner_.owned_operations_.size());
  const auto add_producers = [&](const Tensor* tensor) {
    for (const Operation* producer : producers_of(tensor)) predecessors.indices.push_back(producer->index_in_owner_);
  };
  const auto& extra_predecessors = *owner_.extra_scheduling_predecessors;
  const auto add_extra_predecessors = [&](Operation* op) {
    const auto entry = extra_predecessors.find(op);
    if (entry == extra_predecessors.end()) return;
    for (const Operation* predecessor : entry->second) predecessors.indices.push_back(predecessor->index_in_owner_);
  };
  for (Operation* op : PrefetchedList(owner_.owned_operations_)) {
    for (const auto& [name, tensor] : op->inputs()) add_producers(tensor);
    for (const OperandBinding& tensor : op->control_dependencies()) add_producers(tensor);
    if (constraints == OrderConstraints::dependencies_and_extra_predecessors) add_extra_predecessors(op);
    // Where the predecessors of the next operation begin. `offsets` already contains a 0 for the first operation.
    predecessors.offsets.push_back(static_cast<uint32_t>(predecessors.indices.size()));
    visit_operation(*op);                    // The operation is still in the cache, so visit it now.
  }
  return predecessors;
}

namespace {

constexpr auto no_callback = [](const Operation&) {};

struct Traversal {
  std::vector<uint32_t> sorted_indices;      // topological order: every operation comes after its predecessors
  std::optional<uint32_t> operation_on_cycle;  // set if an operation depends on itself
};

// Visits the operations on the stack and all their predecessors (operations that must run before them) depth-first,
// starting at the top of the stack. Operations are represented by their indices. In the result, `sorted_indices` lists
// predecessors first, and `operation_on_cycle` is set if an operation depends on itself.
//
// `sort_siblings` may reorder the predecessors of an operation before they are visited. The last one is visited first.
template <class Predecessors, class SortSiblings>
Traversal traverse_depth_first(const Predecessors& predecessors, std::vector<uint32_t> stack,
                               SortSiblings&& sort_siblings) {
  enum class state : uint8_t { unseen, in_progress, finished };
  std::vector<state> states(predecessors.size());
  Traversal result;
  result.sorted_indices.reserve(predecessors.size());
  const auto push_predecessors = [&](uint32_t index) {
    const size_t predecessors_begin = stack.size();
    for (const uint32_t predecessor : predecessors.of_operation(index)) {
      if (states[predecessor] == state::unseen) stack.push_back(predecessor);
      if (states[predecessor] == state::in_progress) result.operation_on_cycle = predecessor;
    }
    sort_siblings(std::span(stack).subspan(predecessors_begin));
  };
  sort_siblings(std::span(stack));
  while (!stack.empty()) {
    // An operation stays on the stack until all its predecessors are finished. So the loop reads it at least twice, and
    // more often if several operations have pushed it.
    const uint32_t index = stack.back();
    switch (states[index]) {
      case state::unseen:
        states[index] = state::in_progress;
        push_predecessors(index);
        break;
      case state::in_progress:
        states[index] = state::finished;
        result.sorted_indices.push_back(index);
        stack.pop_back();
        break;
      case state::finished: stack.pop_back(); break;
    }
  }
  return result;
}
constexpr auto keep_sibling_order = [](std::span<uint32_t>) {};

// Estimates the size of the operation's largest output. The scheduler uses it to compute smaller tensors first. For a
// static shape, this is the size in bytes, otherwise a number of elements in which each dynamic size counts as 2^64.
//
// So a tensor with two dynamic sizes is larger than a tensor with one. Thus attention computes masks and values before
// the larger scores, and its steps stay adjacent. Tensors with one dynamic size count as equal if their static sizes
// are small. Otherwise an unrolled recurrent layer would compute the inputs of all steps before its first step, if the
// inputs are narrower than the state.
double estimate_max_output_size(const Operation& op) {
  constexpr double assumed_dynamic_size = 0x1p64;
  constexpr double min_static_elements = 0x1p12;
  double max_size = 0;
  for (const auto& [name, tensor] : op.outputs()) {
    const Tensor& base = *tensor->view_target_or_self();
    if (!base.has_dynamic_shape()) {
      max_size = std::max(max_size, static_cast<double>(base.data_size_in_bytes()));
      continue;
    }
    double element_count = 1;
    for (const int64_t size : base.shape) element_count *= size < 0 ? assumed_dynamic_size : static_cast<double>(size);
    max_size = std::max({max_size, element_count, assumed_dynamic_size * min_static_elements});
  }
  return max_size;
}

}  // namespace

std::vector<uint32_t> OperationDAG::output_producer_indices() const {
  std::vector<uint32_t> indices;
  for (const Tensor* output : owner_.outputs)
    for (const Operation* producer : producers_of(output)) indices.push_back(producer->index_in_owner_);
  return indices;
}

std::vector<Operation*> OperationDAG::get_operations(const std::vector<uint32_t>& indices) const {
  std::vector<Operation*> operations;
  operations.reserve(indices.size());
  for (const uint32_t index : indices) operations.push_back(owner_.owned_operations_[index].get());
  return operations;
}

Operation* OperationDAG::get_operation(std::optional<uint32_t> index) const {
  return index ? owner_.owned_operations_[*index].get() : nullptr;
}

// Returns all operations that the outputs of the subgraph depend on, each after those that produce its inputs. The
// order is cached until an operation or the outputs change.
OperationDAG::Order OperationDAG::dependency_order() const {
  if (is_cached_order_valid_ && std::ranges::equal(cached_order_outputs_, owner_.outputs)) return cached_order_;
  cached_order_outputs_.assign(owner_.outputs.begin(), owner_.outputs.end());
  // The traversal begins with the last element, so the producers of the first output run first.
  std::vector<uint32_t> roots = output_producer_indices();
  std::ranges::reverse(roots);
  const Predecessors predecessors = collect_predecessors(OrderConstraints::dependencies, no_callback);
  const Traversal traversal = traverse_depth_first(predecessors, std::move(roots), keep_sibling_order);
  cached_cycle_operation_ = get_operation(traversal.operation_on_cycle);
  cached_order_.operations_ = std::make_shared<const std::vector<Operation*>>(get_operations(traversal.sorted_indices));
  is_cached_order_valid_ = true;
  return cached_order_;
}

std::vector<Operation*> OperationDAG::unreachable_operations() const {
  std::vector<Operation*> dead_operations;
  const Order reachable = dependency_order();
  if (reachable.size() == owner_.owned_operations_.size()) return dead_operations;
  std::vector<bool> is_reachable(owner_.owned_operations_.size());
  for (const Operation* op : reachable) is_reachable[op->index_in_owner_] = true;
  for (const auto& op : owner_.owned_operations_)
    if (!is_reachable[op->index_in_owner_]) dead_operations.push_back(op.get());
  return dead_operations;
}

// Returns the operations in the order of execution. Each operation comes after those that produce its inputs, and after
// those that the compiler has set in addition.
std::vector<Operation*> OperationDAG::schedule_order() const {
  // If several operations can run next, the one with the smallest output runs first, or the one with the smallest id if
  // the sizes are equal.
  struct priority { double max_output_size; int64_t id; auto operator<=>(const priority&) const = default; };
  std::vector<priority> priorities;          // of each operation in the subgraph's list, which `collect_predecessors`
                                             // visits in order
  priorities.reserve(owner_.owned_operations_.size());
  const auto add_priority = [&](const Operation& op) {
    priorities.push_back({.max_output_size = estimate_max_output_size(op), .id = op.id});
  };
  const Predecessors predecessors =
      collect_predecessors(OrderConstraints::dependencies_and_extra_predecessors, add_priority);
  // Siblings are the predecessors of the same operation. The traversal continues with the last of them, so the
  // operation that runs first must be there.
  const auto sort_descending = [&](std::span<uint32_t> siblings) {
    const auto get_priority = [&](uint32_t index) -> const priority& { return priorities[index]; };
    if (siblings.size() > 1) std::ranges::sort(siblings, std::greater<>(), get_priority);
  };
  const Traversal traversal = traverse_depth_first(predecessors, output_producer_indices(), sort_descending);
  return get_operations(traversal.sorted_indices);
}

const Operation* OperationDAG::find_operation_on_cycle() const {
  // The cached order is sufficient if it has all operations, and there are no further constraints.
  const bool has_extra_predecessors = !owner_.extra_scheduling_predecessors->empty();
  if (!has_extra_predecessors && dependency_order().size() == owner_.owned_operations_.size())
    return cached_cycle_operation_;
  std::vector<uint32_t> all_operations(owner_.owned_operations_.size());
  std::iota(all_operations.rbegin(), all_operations.rend(), 0u);
  const Predecessors predecessors =
      collect_predecessors(OrderConstraints::dependencies_and_extra_predecessors, no_callback);
  const Traversal traversal = traverse_depth_first(predecessors, std::move(all_operations), keep_sibling_order);
  return get_operation(traversal.operation_on_cycle);
}

}  // namespace velt::graph_compiler
