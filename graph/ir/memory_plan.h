// Plans the workspace of subgraphs: the offsets of intermediate tensors in a common block of memory. The compiler plans
// functions with static shapes. For other functions, the runtime does this whenever shapes change.
#pragma once

#include "graph/ir/graph_view.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/messages.h"

#include <vector>

namespace velt {

// A bit in the capacity of a tensor. It is set if the tensor has outgrown its memory, or if its size is unknown. The
// bit is also set in `IR::none`.
inline constexpr uint64_t outgrown_flag = uint64_t{1} << 63;

// The arguments of the functions that plan memory: a graph, and arrays for the results. These are the offset and the
// capacity of each tensor, and the sizes of tensors that contain the workspace of nested subgraphs.
struct WorkspacePlan {
  const GraphView& graph;
  std::span<IR::SerializedTensor> tensors;
  std::span<std::byte> shape_area;
  std::span<uint64_t> capacities;                // planned bytes of memory for each tensor
  MessageReceiver messages;
  // The context that will execute the graph, or null. A context may fuse operations, which then don't write their
  // intermediate results to memory. Only the first of these results gets a buffer, which the fused operations share.
  // `outgrown_flag` is set for all of them, because their elements don't fit. Without a context, all results get
  // memory.
  const GraphInternal* context = nullptr;
  bool* elides_results = nullptr;                // set to true if fusion saves memory
};
// Returns the number of outputs of an operation. Doesn't count the workspace of subgraphs that the operation executes,
// which is an additional output after the results. The size of this workspace is that of the last plan.
uint32_t count_non_scratch_outputs(const GraphView& graph, const IR::SerializedOperationV3& op);

// Returns how many operations, from the first one on, the context will fuse, and the size of the buffer that they need
// in place of their first result. Returns 0 operations if fusing them doesn't save memory.
FusedMemory plan_fused_memory(const GraphView& graph, const GraphInternal& context,
                              std::span<const IR::SerializedOperationV3> operations);

// Returns the arguments for planning a graph that is being compiled. The results are written into the serialized graph.
// Resizes `capacities`.
WorkspacePlan make_workspace_plan(const GraphView& graph, std::vector<uint64_t>& capacities,
                                  const MessageReceiver& messages);

// Plans the workspace of a subgraph for its current shapes, including nested subgraphs of conditionals and loops. Sets
// the offset and the capacity of each tensor. Returns the size of the workspace in bytes, or `IR::none` on an error. If
// `planning_mode` is 2, tensors share memory if their lifetimes are disjoint. If it is 0, each tensor has its own
// memory, except for tensors of nested subgraphs.
uint64_t plan_subgraph_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint32_t planning_mode);
// Plans the workspace of a loop whose variables change their shape. Such a loop has a subgraph of its own, whose
// workspace contains that of the condition and the body.
uint64_t plan_loop_workspace(const WorkspacePlan& plan, const IR::SerializedOperationV3& op, uint32_t planning_mode);

// Returns the size of tables that earlier versions used for planning. Graphs still contain scratch memory for these
// tables.
constexpr uint64_t dynamic_plan_table_bytes(uint64_t tensor_count, uint64_t workspace_tensor_count, uint32_t mode) {
  return mode == 2 ? tensor_count * 16 + workspace_tensor_count * 216 : 0;
}

// Adds `added_offset` to the offsets of all workspace tensors of a subgraph, and of the branches and loop bodies nested
// in it. Nested subgraphs that are planned when they are executed are left out.
void rebase_subgraph_tree_workspace(const WorkspacePlan& plan, uint32_t subgraph, uint64_t added_offset);

}  // namespace velt
