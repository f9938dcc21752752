// What a context keeps beside its block, whose size its callers know: memory that follows what runs ask for.
#pragma once

#include "graph/ir/graph_view.h"

#include <memory>
#include <vector>

namespace velt {

// What an operation has planned, for which sizes. See `SizedPlan`.
struct KeptPlan {
  std::unique_ptr<std::byte[]> plan;
  uint64_t sizes = 0;
};

// Memory of outputs that waits while an input lies in it.
struct WaitingOutputs {
  uint32_t subgraph;
  MemoryBlock block;
};

struct ContextMemory {
  uint64_t sizes = 1;                          // grows whenever a current size or stride changes
  std::vector<KeptPlan> plans;                 // by operation, where some function has open sizes
  std::vector<uint64_t> tensor_capacities;
  std::vector<WaitingOutputs> waiting_outputs;
  std::vector<Allocator> replaced_allocators;  // of outputs that the caller may still read
};

// After a size or stride has changed: what was planned for others is planned anew.
inline void forget_plans(GraphInternal& context) {
  if (context.memory) ++context.memory->sizes;
}

}  // namespace velt
