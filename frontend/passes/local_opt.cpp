// Rewrites that operations know themselves, and the removal of what nothing depends on any more.
#include "frontend/passes/passes.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// The copies that hand a branch's results on write tensors of the blocks around it: they stay as they are.
bool writes_own_tensors(const Operation& op) {
  return std::ranges::all_of(op.outputs(), [&](const auto& entry) { return entry.second->owner == op.owner; });
}

bool rewrite(const Subgraph& block) {
  std::vector<Operation*> candidates;
  block.visit_operations([&](Operation* op) {
    if (writes_own_tensors(*op) && op->find_fusion()) candidates.push_back(op);
    return 0;
  });
  bool changed = false;
  // An earlier rewrite may have removed the operation or done its work.
  for (Operation* op : candidates)
    if (block.owns(op) && op->find_fusion()) changed |= op->apply_fusion();
  return changed;
}

}  // namespace

int local_opt_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    post_order(*function, [&](const Subgraph& block) { return changed |= rewrite(block), true; });
  return changed;
}

int dead_code_elimination(Subgraph& root) {
  int changed = 0;
  post_order(root, [&](Subgraph& block) {
    for (Operation* op : block.dag.unreachable_operations()) {
      const std::vector<Operation::Carried> blocks = op->carried_tensors();
      block.drop_operation(op);
      for (const Operation::Carried& carried : blocks) block.remove_child(carried.subgraph);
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
