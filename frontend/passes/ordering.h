// A topological order of a subgraph's operations to which dependencies can be added. Detects dependencies that would
// close a cycle. Only visits the operations between both ends of a new dependency.
#pragma once

#include "foundation/arena.h"
#include "graph/compiler/subgraph.h"

#include <map>
#include <optional>
#include <vector>

namespace velt::graph_compiler {

class Ordering {
 public:
  // The functions below give up after visiting 100,000 operations, and `visits_per_operation` more for each operation of
  // the block, so that large programs compile in linear time.
  explicit Ordering(const Subgraph& block, uint64_t visits_per_operation = 100);

  // Returns whether `later_op` can be executed after `earlier_op`, given all dependencies that were accepted before. If
  // so, updates the order, and the caller must add the dependency to the graph.
  //
  // Also returns false if all calls together have visited too many operations. Otherwise, thousands of reads and writes
  // of one state would take quadratic time.
  bool try_schedule_before(const Operation* earlier_op, const Operation* later_op);

  // Finds out whether all other operations that read `tensor`, also through views, can be executed before
  // `overwriting_op` overwrites it. If so, updates the order and returns these operations, and the caller must add the
  // dependencies to the graph. Otherwise returns nullopt, and the order may keep some of them before `overwriting_op`,
  // which does no harm.
  //
  // Also returns nullopt if all calls together have visited too many operations, as for thousands of loop variables
  // that depend on one long chain.
  std::optional<OperationSet> try_schedule_readers_before(const Tensor* tensor, const Operation* overwriting_op);

  // Adds a new operation to the order, directly after `previous`.
  void insert_after(const Operation* previous, const Operation* added);

  // Returns the position of an operation, which increases in the order of execution. Returns 0 for dead operations.
  uint64_t position(const Operation* op) const;

 private:
  std::vector<const Operation*> find_successors(const Operation* start, uint64_t last_position);
  std::vector<const Operation*> find_predecessors(const Operation* start, uint64_t first_position);
  void reduce_visit_budget(size_t visited_count);
  void move_before(std::vector<const Operation*> ops, std::vector<const Operation*> later_ops);
  void set_position(int64_t id, uint64_t position);
  uint64_t distance_to_next_operation(const Operation* op) const;
  void renumber_operations();
  void fill_ids_by_position();

  const Subgraph& block_;
  uint64_t visit_budget_;                            // number of operations that may still be visited
  uint64_t reader_budget_;                           // the same for readers of tensors
  std::vector<uint64_t> positions_;                  // indexed by the id of an operation; 0 if dead
  // The ids of operations, sorted by position. Empty until the first operation is inserted, because most programs never
  // need this map.
  std::map<uint64_t, int64_t, std::less<>, arena_allocator<std::pair<const uint64_t, int64_t>>> ids_by_position_;
};

}  // namespace velt::graph_compiler
