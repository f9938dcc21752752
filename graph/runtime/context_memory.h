// What a context keeps beside its block, whose size its callers know: memory that follows what runs ask for.
#pragma once

#include "graph/ir/graph_view.h"

#include <memory>
#include <vector>

namespace velt {

// What an operation has planned, for which sizes. See `SizedPlan`.
struct KeptPlan {
  static constexpr uint64_t for_any_sizes = ~uint64_t{0};     // of others: those of the operation never change
  std::unique_ptr<std::byte[]> plan;
  uint64_t sizes = 0;
};

// What no run can change about the shapes of an operation.
struct OpShapes {
  bool has_dynamic_outputs = false;
  bool are_deduced = false;                    // or those of the operations that it runs
};

// A block for some purpose, which a number tells.
struct NumberedBlock {
  uint64_t number;
  MemoryBlock block;
};

struct ContextMemory {
  uint64_t sizes = 1;                          // grows whenever a current size or stride changes
  bool values_told_sizes = false;              // set by deductions that have read what operations computed
  std::vector<KeptPlan> plans;                 // by operation
  std::vector<OpShapes> op_shapes;             // by operation, where some size is unknown
  std::vector<uint64_t> tensor_capacities;
  // By subgraph: those that wait while an input lies in them. Behind the subgraphs' numbers, by output: for outputs
  // that have outgrown their places.
  std::vector<NumberedBlock> more_outputs;
  std::vector<NumberedBlock> outgrown_tensors; // by tensor
  std::vector<Allocator> replaced_allocators;  // of outputs that the caller may still read
};

// After a size or stride has changed: what was planned for others is planned anew.
inline void forget_plans(GraphInternal& context) {
  if (context.memory) ++context.memory->sizes;
}

}  // namespace velt
