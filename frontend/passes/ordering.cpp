#include "frontend/passes/ordering.h"

#include <algorithm>
#include <utility>

namespace velt::graph_compiler {
namespace {
constexpr uint64_t gap = 1u << 16;       // room for operations that are inserted later
}

Ordering::Ordering(const Subgraph& block) : block_(block), steps_left_(100'000 + 100 * block.operation_count()) {
  uint64_t next = gap;
  const OperationDAG::Order operations = block.dag.dependency_order();
  for (const Operation* op : FetchedAhead(operations)) put(op->id, next), next += gap;
}

void Ordering::spread() {
  uint64_t next = gap;
  for (const auto& [old, id] : order_) positions_[size_t(id)] = next, next += gap;
  order_.clear();
}

uint64_t Ordering::position(const Operation* op) const {
  const auto id = static_cast<size_t>(op->id);
  return id < positions_.size() ? positions_[id] : 0;
}

void Ordering::put(int64_t id, uint64_t position) {
  if (size_t(id) >= positions_.size()) positions_.resize(size_t(id) + 1);
  positions_[size_t(id)] = position;
  if (!order_.empty()) order_[position] = id;
}

void Ordering::insert_after(const Operation* neighbour, const Operation* added) {
  const auto room = [&] {
    if (order_.empty())
      for (size_t id = 0; id < positions_.size(); ++id)
        if (positions_[id] != 0) order_[positions_[id]] = int64_t(id);
    const auto next = order_.upper_bound(position(neighbour));
    return (next == order_.end() ? position(neighbour) + 2 * gap : next->first) - position(neighbour);
  };
  if (room() < 2) spread();
  put(added->id, position(neighbour) + room() / 2);
}

template <class Next> std::vector<const Operation*> Ordering::reach(const Operation* from, Next&& next) {
  std::vector<const Operation*> reached{from};
  arena_set<const Operation*> known{from};
  for (size_t i = 0; i < reached.size(); ++i)
    next(reached[i], [&](const Operation* op) {
      if (known.insert(op).second) reached.push_back(op);
    });
  steps_left_ -= std::min<uint64_t>(steps_left_, reached.size());
  return reached;
}

// The dynamic topological order of Pearce and Kelly: what leads to `earlier` changes places with what follows from
// `later`, and everything else stays where it is.
bool Ordering::demand(const Operation* earlier, const Operation* later) {
  if (earlier == later) return false;
  const uint64_t first = position(later), last = position(earlier);
  if (last < first) return true;
  if (steps_left_ == 0) return false;
  const std::vector<const Operation*> after = reach(later, [&](const Operation* op, auto&& take) {
    for (const auto& [name, output] : op->outputs())
      for (const Operation* user : block_.users_of(output))
        if (const uint64_t place = position(user); place != 0 && place <= last) take(user);
  });
  if (std::find(after.begin(), after.end(), earlier) != after.end()) return false;
  move(reach(earlier, [&](const Operation* op, auto&& take) {
         const auto take_producers = [&](const Tensor* tensor) {
           for (const Operation* producer : block_.producers_of(tensor))
             if (position(producer) >= first) take(producer);
         };
         for (const auto& [name, input] : op->inputs()) take_producers(input);
         for (const Binding& tensor : op->order_after()) take_producers(tensor);
       }),
       after);
  return true;
}

void Ordering::move(std::vector<const Operation*> before, std::vector<const Operation*> after) {
  const auto by_position = [&](const Operation* a, const Operation* b) { return position(a) < position(b); };
  std::sort(before.begin(), before.end(), by_position);
  std::sort(after.begin(), after.end(), by_position);
  before.insert(before.end(), after.begin(), after.end());
  std::vector<uint64_t> places;
  for (const Operation* op : before) places.push_back(position(op));
  std::sort(places.begin(), places.end());
  for (size_t i = 0; i < before.size(); ++i) put(before[i]->id, places[i]);
}

}  // namespace velt::graph_compiler
