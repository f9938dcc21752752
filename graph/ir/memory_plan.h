// Where workspace tensors lie: the compiler plans functions with fixed shapes, the runtime all others, whenever
// their shapes change.
#pragma once

#include "graph/ir/graph_view.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/messages.h"

#include <vector>

namespace velt {

// Set in the capacity of a tensor that needs more by now, or whose size isn't known. `IR::none` has it, too.
inline constexpr uint64_t outgrown_flag = uint64_t{1} << 63;

// A graph, and what planning writes: places and sizes in its current tensors, which whoever plans may change.
struct WorkspacePlan {
  const GraphView& view;
  std::span<IR::SerializedTensor> tensors;
  std::span<std::byte> shape_area;
  std::span<uint64_t> capacities;                // by tensor: the bytes that it got
  MessageReceiver messages;
  // The context that runs it: operations that it joins leave out results, which then get hardly any memory and count as
  // outgrown. Null: every result gets its place.
  const GraphInternal* context = nullptr;
  bool* elides_results = nullptr;                // set when some do
};
// How many outputs are results. Behind those of operations that run blocks lies memory for these, as large as the last
// planning made it.
uint32_t count_results(const GraphView& graph, const IR::SerializedOperationV3& op);

// How many operations, from the first one on, run as one in that context and leave out large results.
JoinedRoom plan_joined_operations(const GraphView& graph, const GraphInternal& context,
                                  std::span<const IR::SerializedOperationV3> operations);

// For an image in the making, whose own records are written. `capacities` gets a place for each tensor.
WorkspacePlan make_image_plan(const GraphView& image, std::vector<uint64_t>& capacities,
                              const MessageReceiver& messages);

// Places the workspace tensors of a subgraph, with their current shapes, and those of the conditionals and loops
// in it: writes their data offsets and the bytes each one got. Answers the bytes
// that the subgraph needs, or `IR::none`. Mode 2 lets tensors share memory that are not in use together; mode 0
// gives every tensor a place of its own.
uint64_t plan_subgraph_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint32_t mode);
// The same for a loop's own subgraph, in whose workspace tensor both blocks of the loop lie.
uint64_t plan_loop_workspace(const WorkspacePlan& plan, const IR::SerializedOperationV3& op, uint32_t mode);

// What planning took once, for a function of n tensors and a subgraph of w; graphs still state it as scratch memory.
constexpr uint64_t dynamic_plan_table_bytes(uint64_t tensor_count, uint64_t workspace_tensor_count, uint32_t mode) {
  return mode == 2 ? tensor_count * 16 + workspace_tensor_count * 216 : 0;
}

// Adds `base` to the places of a subgraph's workspace tensors, and to those of the branches and blocks below it.
void rebase_subgraph_tree_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint64_t base);

}  // namespace velt
