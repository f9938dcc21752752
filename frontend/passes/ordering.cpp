#include "frontend/passes/ordering.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {
// Distance of the positions of consecutive operations. Leaves space for operations that are inserted later.
constexpr uint64_t position_gap = 1u << 16;
}

Ordering::Ordering(const Subgraph& block) : block_(block), visit_budget_(100'000 + 100 * block.operation_count()) {
  uint64_t next_position = position_gap;
  const OperationDAG::Order operations = block.dag.dependency_order();
  for (const Operation* op : PrefetchedList(operations))
    set_position(op->id, next_position), next_position += position_gap;
}

void Ordering::renumber_operations() {
  uint64_t next_position = position_gap;
  for (const auto& [old, id] : ids_by_position_) positions_[size_t(id)] = next_position, next_position += position_gap;
  ids_by_position_.clear();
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
  const auto distance_to_next_position = [&] {
    if (ids_by_position_.empty())
      for (size_t id = 0; id < positions_.size(); ++id)
        if (positions_[id] != 0) ids_by_position_[positions_[id]] = int64_t(id);
    const auto next = ids_by_position_.upper_bound(position(previous));
    return (next == ids_by_position_.end() ? position(previous) + 2 * position_gap : next->first) - position(previous);
  };
  if (distance_to_next_position() < 2) renumber_operations();
  set_position(added->id, position(previous) + distance_to_next_position() / 2);
}

template <class Next>
std::vector<const Operation*> Ordering::find_reachable(const Operation* start, Next&& visit_adjacent_operations) {
  std::vector<const Operation*> reached{start};
  arena_set<const Operation*> visited{start};
  for (size_t i = 0; i < reached.size(); ++i)
    visit_adjacent_operations(reached[i], [&](const Operation* op) {
      if (visited.insert(op).second) reached.push_back(op);
    });
  visit_budget_ -= std::min<uint64_t>(visit_budget_, reached.size());
  return reached;
}

// Uses the algorithm of Pearce and Kelly for dynamic topological orders. Only operations between the positions of
// `later_op` and `earlier_op` move: predecessors of `earlier_op` are placed before successors of `later_op`.
bool Ordering::try_schedule_before(const Operation* earlier_op, const Operation* later_op) {
  if (earlier_op == later_op) return false;
  const uint64_t later_op_position = position(later_op), earlier_op_position = position(earlier_op);
  if (earlier_op_position < later_op_position) return true;
  if (visit_budget_ == 0) return false;
  const std::vector<const Operation*> successors = find_reachable(later_op, [&](const Operation* op, auto&& visit) {
    for (const auto& [name, output] : op->outputs())
      for (const Operation* user : block_.users_of(output))
        if (const uint64_t user_position = position(user); user_position != 0 && user_position <= earlier_op_position)
          visit(user);
  });
  if (std::find(successors.begin(), successors.end(), earlier_op) != successors.end()) return false;
  move_before(find_reachable(earlier_op, [&](const Operation* op, auto&& visit) {
            const auto visit_producers = [&](const Tensor* tensor) {
              for (const Operation* producer : block_.producers_of(tensor))
                if (position(producer) >= later_op_position) visit(producer);
            };
            for (const auto& [name, input] : op->inputs()) visit_producers(input);
            for (const OperandBinding& tensor : op->control_dependencies()) visit_producers(tensor);
          }),
          successors);
  return true;
}

void Ordering::move_before(std::vector<const Operation*> ops, std::vector<const Operation*> later_ops) {
  const auto by_position = [&](const Operation* a, const Operation* b) { return position(a) < position(b); };
  std::sort(ops.begin(), ops.end(), by_position);
  std::sort(later_ops.begin(), later_ops.end(), by_position);
  ops.insert(ops.end(), later_ops.begin(), later_ops.end());
  std::vector<uint64_t> positions;
  for (const Operation* op : ops) positions.push_back(position(op));
  std::sort(positions.begin(), positions.end());
  for (size_t i = 0; i < ops.size(); ++i) set_position(ops[i]->id, positions[i]);
}

}  // namespace velt::graph_compiler
