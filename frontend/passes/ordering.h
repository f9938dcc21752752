// A topological order of a subgraph's operations that supports new dependencies. Tells whether a dependency would close
// a cycle, and only visits the operations between both ends.
#pragma once

#include "foundation/arena.h"
#include "graph/compiler/subgraph.h"

#include <map>
#include <vector>

namespace velt::graph_compiler {

class Ordering {
 public:
  explicit Ordering(const Subgraph& block);

  // Returns whether `later` can run after `earlier`, given all dependencies that were accepted before. If so, updates
  // the order, and the caller must add this dependency to the graph. Also returns false once the calls have visited too
  // many operations: thousands of reads and writes of one state would take quadratic time.
  bool try_order(const Operation* earlier, const Operation* later);

  // Adds a new operation, right after `previous`.
  void insert_after(const Operation* previous, const Operation* added);

  // Returns a number that increases in the order of execution, or 0 for dead operations.
  uint64_t position(const Operation* op) const;

 private:
  template <class Next> std::vector<const Operation*> find_reachable(const Operation* start, Next&& visit_next);
  void reorder(std::vector<const Operation*> before, std::vector<const Operation*> after);
  void set_position(int64_t id, uint64_t position);
  void renumber();

  const Subgraph& block_;
  uint64_t visit_budget_;                            // how many operations may still be visited
  std::vector<uint64_t> positions_;                  // index: id of the operation
  // Ids by position. Empty until the first operation is inserted, since many programs never need it.
  std::map<uint64_t, int64_t, std::less<>, arena_allocator<std::pair<const uint64_t, int64_t>>> ids_by_position_;
};

}  // namespace velt::graph_compiler
