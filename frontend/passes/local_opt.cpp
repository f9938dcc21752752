// Two passes: fusions that operations implement themselves (`find_fusion` and `apply_fusion`), and dead code
// elimination.
#include "frontend/passes/passes.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Whether all outputs belong to the operation's own block. Operations that copy a result of a branch to the enclosing
// block must not be changed.
bool has_outputs_in_own_block(const Operation& op) {
  return std::ranges::all_of(op.outputs(), [&](const auto& entry) { return entry.second->owner == op.owner; });
}

bool fuse_operations(const Subgraph& block) {
  std::vector<Operation*> candidates;
  block.visit_operations([&](Operation* op) {
    if (has_outputs_in_own_block(*op) && op->find_fusion()) candidates.push_back(op);
    return 0;
  });
  bool changed = false;
  // An earlier fusion may have removed the operation, or made its fusion unnecessary.
  for (Operation* op : candidates)
    if (block.owns(op) && op->find_fusion()) changed |= op->apply_fusion();
  return changed;
}

}  // namespace

int local_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    visit_subgraphs_post_order(*function,
                               [&](const Subgraph& block) { return changed |= fuse_operations(block), true; });
  return changed;
}

int dead_code_elimination(Subgraph& root) {
  int changed = 0;
  visit_subgraphs_post_order(root, [&](Subgraph& block) {
    for (Operation* op : block.dag.unreachable_operations()) {
      const std::vector<Operation::CarriedTensors> blocks = op->carried_tensors();
      block.discard_operation(op);
      for (const Operation::CarriedTensors& nested : blocks) block.remove_child(nested.subgraph);
      changed = 1;
    }
    return true;
  });
  return changed;
}

int dead_code_elimination_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) changed |= dead_code_elimination(*function);
  return changed;
}

}  // namespace velt::graph_compiler
