#include "frontend/passes/ordering.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {
// Distance of the positions of consecutive operations. Leaves space for operations that are inserted later.
constexpr uint64_t gap = 1u << 16;
}

Ordering::Ordering(const Subgraph& block) : block_(block), visit_budget_(100'000 + 100 * block.operation_count()) {
  uint64_t next = gap;
  const OperationDAG::Order operations = block.dag.dependency_order();
  for (const Operation* op : PrefetchedList(operations)) set_position(op->id, next), next += gap;
}

void Ordering::renumber_operations() {
  uint64_t next = gap;
  for (const auto& [old, id] : ids_by_position_) positions_[size_t(id)] = next, next += gap;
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
  const auto free_positions = [&] {
    if (ids_by_position_.empty())
      for (size_t id = 0; id < positions_.size(); ++id)
        if (positions_[id] != 0) ids_by_position_[positions_[id]] = int64_t(id);
    const auto next = ids_by_position_.upper_bound(position(previous));
    return (next == ids_by_position_.end() ? position(previous) + 2 * gap : next->first) - position(previous);
  };
  if (free_positions() < 2) renumber_operations();
  set_position(added->id, position(previous) + free_positions() / 2);
}

template <class Next>
std::vector<const Operation*> Ordering::find_reachable(const Operation* start, Next&& visit_next) {
  std::vector<const Operation*> reached{start};
  arena_set<const Operation*> visited{start};
  for (size_t i = 0; i < reached.size(); ++i)
    visit_next(reached[i], [&](const Operation* op) {
      if (visited.insert(op).second) reached.push_back(op);
    });
  visit_budget_ -= std::min<uint64_t>(visit_budget_, reached.size());
  return reached;
}

// Uses the algorithm of Pearce and Kelly for dynamic topological orders. Only operations between the positions of
// `later` and `earlier` move: predecessors of `earlier` are placed before successors of `later`.
bool Ordering::try_order(const Operation* earlier, const Operation* later) {
  if (earlier == later) return false;
  const uint64_t begin = position(later), end = position(earlier);
  if (end < begin) return true;
  if (visit_budget_ == 0) return false;
  const std::vector<const Operation*> after = find_reachable(later, [&](const Operation* op, auto&& visit) {
    for (const auto& [name, output] : op->outputs())
      for (const Operation* user : block_.users_of(output))
        if (const uint64_t user_position = position(user); user_position != 0 && user_position <= end) visit(user);
  });
  if (std::find(after.begin(), after.end(), earlier) != after.end()) return false;
  reorder(find_reachable(earlier, [&](const Operation* op, auto&& visit) {
            const auto visit_producers = [&](const Tensor* tensor) {
              for (const Operation* producer : block_.producers_of(tensor))
                if (position(producer) >= begin) visit(producer);
            };
            for (const auto& [name, input] : op->inputs()) visit_producers(input);
            for (const Binding& tensor : op->control_dependencies()) visit_producers(tensor);
          }),
          after);
  return true;
}

void Ordering::reorder(std::vector<const Operation*> before, std::vector<const Operation*> after) {
  const auto by_position = [&](const Operation* a, const Operation* b) { return position(a) < position(b); };
  std::sort(before.begin(), before.end(), by_position);
  std::sort(after.begin(), after.end(), by_position);
  before.insert(before.end(), after.begin(), after.end());
  std::vector<uint64_t> positions;
  for (const Operation* op : before) positions.push_back(position(op));
  std::sort(positions.begin(), positions.end());
  for (size_t i = 0; i < before.size(); ++i) set_position(before[i]->id, positions[i]);
}

}  // namespace velt::graph_compiler
