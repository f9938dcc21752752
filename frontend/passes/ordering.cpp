#include "frontend/passes/ordering.h"

#include "graph/compiler/traversal.h"
#include "ops/data_movement/alias_ops.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {

// Distance of the positions of consecutive operations. Leaves space for operations that are inserted later.
constexpr uint64_t position_gap = 1u << 16;

// A list that contains each operation only once.
struct unique_operations {
  explicit unique_operations(const Operation* first) : list{first}, members{first} {}
  void add(const Operation* op) {
    const bool is_new = members.insert(op).second;
    if (is_new) list.push_back(op);
  }

  std::vector<const Operation*> list;
  arena_set<const Operation*> members;
};

// Whether the first output shares the memory of an input, or will do so when views are created.
bool may_return_view(const Operation& op) {
  const AliasDirection direction = op.alias_direction();
  const bool marks_view = dynamic_cast<const op::alias_view_of*>(&op) != nullptr;
  return marks_view || (direction != no_sharing && direction != inputs_in_output);
}

}  // namespace

Ordering::Ordering(const Subgraph& block, uint64_t visits_per_operation)
    : block_(block),
      visit_budget_(100'000 + visits_per_operation * block.operation_count()),
      reader_budget_(visit_budget_) {
  uint64_t next_position = position_gap;
  const OperationDAG::Order operations = block.dag.dependency_order();
  for (const Operation* op : PrefetchedList(operations)) {
    set_position(op->id, next_position);
    next_position += position_gap;
  }
}

uint64_t Ordering::position(const Operation* op) const {
  const auto id = static_cast<size_t>(op->id);
  return id < positions_.size() ? positions_[id] : 0;
}

void Ordering::set_position(int64_t id, uint64_t position) {
  if (size_t(id) >= positions_.size()) positions_.resize(size_t(id) + 1);
  positions_[size_t(id)] = position;
  if (!ids_by_position_.empty()) ids_by_position_[position] = id;
}

void Ordering::insert_after(const Operation* previous, const Operation* added) {
  if (ids_by_position_.empty()) fill_ids_by_position();
  const bool has_free_position = distance_to_next_operation(previous) >= 2;
  if (!has_free_position) renumber_operations();
  set_position(added->id, position(previous) + distance_to_next_operation(previous) / 2);
}

uint64_t Ordering::distance_to_next_operation(const Operation* op) const {
  const auto next = ids_by_position_.upper_bound(position(op));
  const bool is_last = next == ids_by_position_.end();
  return is_last ? 2 * position_gap : next->first - position(op);
}

void Ordering::renumber_operations() {
  uint64_t next_position = position_gap;
  for (const auto& [old_position, id] : ids_by_position_) {
    positions_[size_t(id)] = next_position;
    next_position += position_gap;
  }
  fill_ids_by_position();
}

void Ordering::fill_ids_by_position() {
  ids_by_position_.clear();
  for (size_t id = 0; id < positions_.size(); ++id) {
    const bool is_dead = positions_[id] == 0;
    if (!is_dead) ids_by_position_[positions_[id]] = int64_t(id);
  }
}

// Uses the algorithm of Pearce and Kelly for dynamic topological orders. Only operations between the positions of
// `later_op` and `earlier_op` move: predecessors of `earlier_op` are placed before successors of `later_op`.
bool Ordering::try_schedule_before(const Operation* earlier_op, const Operation* later_op) {
  if (earlier_op == later_op) return false;
  const bool is_before_already = position(earlier_op) < position(later_op);
  if (is_before_already) return true;
  if (visit_budget_ == 0) return false;
  const std::vector<const Operation*> successors = find_successors(later_op, position(earlier_op));
  const bool would_close_cycle = std::ranges::find(successors, earlier_op) != successors.end();
  if (would_close_cycle) return false;
  const std::vector<const Operation*> predecessors = find_predecessors(earlier_op, position(later_op));
  move_before(predecessors, successors);
  return true;
}

std::optional<OperationSet> Ordering::try_schedule_readers_before(const Tensor* tensor,
                                                                  const Operation* overwriting_op) {
  OperationSet readers;
  std::vector<const Tensor*> worklist{tensor};
  while (!worklist.empty()) {
    const Tensor* read_tensor = worklist.back();
    worklist.pop_back();
    for (Operation* user : block_.users_of(read_tensor)) {
      if (reader_budget_ == 0) return std::nullopt;
      --reader_budget_;
      // The operation may not read a view of the tensor, too: `try_schedule_before` then returns false.
      const bool overwrites_tensor = user == overwriting_op && read_tensor == tensor;
      const bool has_only_control_dependency = !user->reads(read_tensor);
      if (overwrites_tensor || has_only_control_dependency) continue;
      // Control dependencies refer to an output of the operation that must run first. If other operations write parts
      // of this output, `overwriting_op` waits for them, too.
      if (user->outputs().empty()) return std::nullopt;
      for (const Operation* producer : block_.producers_of(user->outputs().begin()->second))
        if (!try_schedule_before(producer, overwriting_op)) return std::nullopt;
      // Operations that read a view of the tensor also read its memory.
      const bool is_new = readers.insert(user).second;
      if (is_new && may_return_view(*user)) worklist.push_back(user->output("output"));
    }
  }
  return readers;
}

// Returns `start` and all operations that depend on it, up to the position `last_position`.
std::vector<const Operation*> Ordering::find_successors(const Operation* start, uint64_t last_position) {
  unique_operations successors(start);
  for (size_t i = 0; i < successors.list.size(); ++i)              // the loop appends operations to the list
    for (const auto& [name, output] : successors.list[i]->outputs())
      for (const Operation* user : block_.users_of(output)) {
        const uint64_t user_position = position(user);
        const bool is_dead = user_position == 0;
        if (!is_dead && user_position <= last_position) successors.add(user);
      }
  reduce_visit_budget(successors.list.size());
  return std::move(successors.list);
}

// Returns `start` and all operations on which it depends, down to the position `first_position`.
std::vector<const Operation*> Ordering::find_predecessors(const Operation* start, uint64_t first_position) {
  unique_operations predecessors(start);
  for (size_t i = 0; i < predecessors.list.size(); ++i)            // the loop appends operations to the list
    for (const Tensor* tensor : dependencies_of(*predecessors.list[i]))
      for (const Operation* producer : block_.producers_of(tensor))
        if (position(producer) >= first_position) predecessors.add(producer);
  reduce_visit_budget(predecessors.list.size());
  return std::move(predecessors.list);
}

void Ordering::reduce_visit_budget(size_t visited_count) {
  visit_budget_ -= std::min<uint64_t>(visit_budget_, visited_count);
}

// Places `ops` before `later_ops`, at the positions that all these operations have now. Keeps the order within both
// lists.
void Ordering::move_before(std::vector<const Operation*> ops, std::vector<const Operation*> later_ops) {
  const auto get_position = [&](const Operation* op) { return position(op); };
  std::ranges::sort(ops, {}, get_position);
  std::ranges::sort(later_ops, {}, get_position);
  ops.insert(ops.end(), later_ops.begin(), later_ops.end());
  std::vector<uint64_t> positions;
  for (const Operation* op : ops) positions.push_back(position(op));
  std::ranges::sort(positions);
  for (size_t i = 0; i < ops.size(); ++i) set_position(ops[i]->id, positions[i]);
}

}  // namespace velt::graph_compiler
