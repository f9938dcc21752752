// Plans the workspace of subgraphs: the memory of their intermediate tensors. The compiler plans functions with static
// shapes, the runtime all others, whenever their shapes change.
#pragma once

#include "graph/ir/graph_view.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/messages.h"

#include <vector>

namespace velt {

// Bit of a capacity: the tensor has outgrown its memory, or its size is unknown. `IR::none` contains this bit.
inline constexpr uint64_t outgrown_flag = uint64_t{1} << 63;

// A graph, and the arrays into which planning writes the offsets, sizes and capacities of its tensors.
struct WorkspacePlan {
  const GraphView& view;
  std::span<IR::SerializedTensor> tensors;
  std::span<std::byte> shape_area;
  std::span<uint64_t> capacities;                // bytes of memory that each tensor got
  MessageReceiver messages;
  // The context that will execute the graph. Results that it elides, because it executes several operations as one, get
  // hardly any memory and count as outgrown. If null, all results get memory.
  const GraphInternal* context = nullptr;
  bool* elides_results = nullptr;                // set to true if there are such results
};
// Returns how many outputs of an operation are results. The outputs after them are scratch memory: the workspace of the
// blocks that the operation executes, with the size that the last planning set.
uint32_t count_results(const GraphView& graph, const IR::SerializedOperationV3& op);

// Returns how many operations, from the first one on, the context executes as one and with large results elided.
FusedMemory plan_fused_operations(const GraphView& graph, const GraphInternal& context,
                                  std::span<const IR::SerializedOperationV3> operations);

// Returns a plan for an image that is being compiled: the records of the image are written. Resizes `capacities`.
WorkspacePlan make_image_plan(const GraphView& image, std::vector<uint64_t>& capacities,
                              const MessageReceiver& messages);

// Plans the workspace of a subgraph with its current shapes, including the blocks of its conditionals and loops. Sets
// the offset and the capacity of each tensor. Returns the bytes that the subgraph needs, or `IR::none` on an error.
// In mode 2, tensors share memory if they aren't in use at the same time; in mode 0, each has its own.
uint64_t plan_subgraph_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint32_t mode);
// The same for a loop that has a subgraph of its own, whose workspace contains both blocks of the loop.
uint64_t plan_loop_workspace(const WorkspacePlan& plan, const IR::SerializedOperationV3& op, uint32_t mode);

// Returns the bytes that planning once took for its tables. Graphs still have scratch memory for them.
constexpr uint64_t dynamic_plan_table_bytes(uint64_t tensor_count, uint64_t workspace_tensor_count, uint32_t mode) {
  return mode == 2 ? tensor_count * 16 + workspace_tensor_count * 216 : 0;
}

// Adds `base` to the offsets of the workspace tensors of a subgraph and of the blocks nested in it.
void rebase_subgraph_tree_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint64_t base);

}  // namespace velt
