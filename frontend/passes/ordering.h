// An order of a subgraph's operations that grows with new demands: whether one operation may wait for another, or
// whether that would close a cycle. Only the operations between the two are looked at.
#pragma once

#include "foundation/arena.h"
#include "graph/compiler/subgraph.h"

#include <map>
#include <vector>

namespace velt::graph_compiler {

class Ordering {
 public:
  explicit Ordering(const Subgraph& block);

  // True, and remembered, when `later` can run after `earlier` along with all that was demanded before. The caller
  // then makes it so. False, too, once the answers have taken very long: thousands of reads and writes of one state
  // would go on for ever.
  bool demand(const Operation* earlier, const Operation* later);

  // A new operation, to run right after another.
  void insert_after(const Operation* neighbour, const Operation* added);

  // Larger for operations that run later; 0 for those that no output depends on.
  uint64_t position(const Operation* op) const;

 private:
  template <class Next> std::vector<const Operation*> reach(const Operation* from, Next&& next);
  void move(std::vector<const Operation*> before, std::vector<const Operation*> after);
  void put(int64_t id, uint64_t position);
  void spread();

  const Subgraph& block_;
  uint64_t steps_left_;                              // operations that may still be looked at
  std::vector<uint64_t> positions_;                  // by the operations' ids
  // The same the other way round. Made when the first operation is inserted: many programs never need it.
  std::map<uint64_t, int64_t, std::less<>, arena_allocator<std::pair<const uint64_t, int64_t>>> order_;
};

}  // namespace velt::graph_compiler
