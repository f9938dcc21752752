// Where workspace tensors lie: the compiler plans functions with fixed shapes, the runtime all others, whenever
// their shapes change. Works on the records of an open graph alone.
#pragma once

#include "graph/ir/graph_view.h"

#include <initializer_list>

namespace velt {

// Places the workspace tensors of a subgraph, with their current shapes, and those of the conditionals and loops
// in it: writes their data offsets and, where the graph keeps them, the bytes each one got. Answers the bytes
// that the subgraph needs, or `IR::none`. Mode 2 lets tensors share memory that are not in use together; mode 0
// gives every tensor a place of its own.
uint64_t plan_subgraph_workspace(GraphInternal& graph, uint32_t subgraph, uint32_t mode);

// What planning took once, for a function of n tensors and a subgraph of w; graphs still state it as scratch memory.
constexpr uint64_t dynamic_plan_table_bytes(uint64_t n, uint64_t w, uint32_t mode) {
  return mode == 2 ? n * 16 + w * 216 : 0;
}

// Sizes the workspace tensor of a loop for the larger of its two blocks, which it plans. 0 or -1.
int plan_while_workspace(GraphInternal& graph, const IR::SerializedOperationV3& op, uint32_t mode);

// Adds the place of an operand, the workspace of a control-flow operation, to the workspace tensors of the
// subgraphs that live in it.
void rebase_subgraph_workspace_offsets(GraphInternal& graph, const IR::SerializedOperationV3& op,
                                       std::initializer_list<uint32_t> subgraphs, uint32_t operand);

// Adds `base` to the places of a subgraph's workspace tensors, and to those of the branches and blocks below it.
void rebase_subgraph_tree_workspace(GraphInternal& graph, uint32_t subgraph, uint64_t base);

}  // namespace velt
