// Two passes: fusions that operations implement themselves (`find_fusion` and `apply_fusion`), and dead code
// elimination.
#include "frontend/passes/passes.h"
#include "graph/compiler/traversal.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Whether all outputs belong to the operation's own block. Operations that copy a result of a branch to the enclosing
// block must not be changed.
bool has_outputs_in_own_block(const Operation& op) {
  return std::ranges::all_of(op.outputs(), [&](const auto& entry) { return entry.second->owner == op.owner; });
}

// Applies the fusions that operations find themselves, such as one with the operation before or after them. Returns
// whether the block changed. `find_fusion` only returns whether a fusion is possible, and `apply_fusion` changes the
// block.
bool fuse_operations(const Subgraph& block) {
  std::vector<Operation*> candidates;
  for_each_operation_in_block(block, [&](Operation& op) {
    if (has_outputs_in_own_block(op) && op.find_fusion()) candidates.push_back(&op);
  });
  bool changed = false;
  for (Operation* op : candidates) {
    // An earlier fusion may have removed the operation, or made its fusion unnecessary.
    if (!block.owns(op) || !op->find_fusion()) continue;
    changed |= op->apply_fusion();
  }
  return changed;
}

}  // namespace

int local_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    for (const Subgraph* block : nested_blocks_first(*function))
      if (fuse_operations(*block)) changed = 1;
  return changed;
}

int dead_code_elimination(Subgraph& root) {
  int changed = 0;
  for (Subgraph* block : nested_blocks_first(root))
    for (Operation* op : block->dag.unreachable_operations()) {
      const std::vector<Operation::NestedSubgraph> blocks_of_op = op->nested_subgraphs();
      block->discard_operation(op);
      for (const Operation::NestedSubgraph& nested : blocks_of_op) block->remove_child(nested.subgraph);
      changed = 1;
    }
  return changed;
}

int dead_code_elimination_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    if (dead_code_elimination(*function) != 0) changed = 1;
  return changed;
}

}  // namespace velt::graph_compiler
