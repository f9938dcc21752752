// Loops over the blocks and operations of a function. The function itself is a block, and so is each branch, loop body
// or partition nested in it.
#pragma once

#include "foundation/small_vector.h"
#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// Returns `root` and all blocks nested in it. Each block comes after the blocks that are nested in it.
template <class Root> auto nested_blocks_first(Root& root) {
  using Block = std::conditional_t<std::is_const_v<Root>, const Subgraph, Subgraph>;
  std::vector<Block*> blocks;
  visit_subgraphs_post_order(root, [&](Block& block) {
    blocks.push_back(&block);
    return true;
  });
  return blocks;
}

// Call `process_operation` for each operation in dependency order. Omit dead operations, and operations that an earlier
// call of `process_operation` has removed.
// - `for_each_operation_in_block` visits the operations of a single block.
// - `for_each_operation` visits the operations of `root` and all blocks nested in it, nested blocks first.
template <class F> void for_each_operation_in_block(const Subgraph& block, F&& process_operation) {
  block.visit_operations([&](Operation* op) {
    process_operation(*op);
    return 0;
  });
}
template <class F> void for_each_operation(const Subgraph& root, F&& process_operation) {
  for (const Subgraph* block : nested_blocks_first(root)) for_each_operation_in_block(*block, process_operation);
}

// Returns the operations that call functions, including those in nested blocks. Calls in outer blocks come first.
inline std::vector<Operation*> find_calls(const Function& function) {
  std::vector<Operation*> calls;
  visit_subgraphs_pre_order(function, [&](const Subgraph& block) {
    for_each_operation_in_block(block, [&](Operation& op) {
      if (op.called_function()) calls.push_back(&op);
    });
    return true;
  });
  return calls;
}

// Returns the tensors that must be computed before the operation is executed: its inputs and control dependencies.
inline small_vector<Tensor*, 8> dependencies_of(const Operation& op) {
  small_vector<Tensor*, 8> dependencies;
  for (const auto& [name, input] : op.inputs()) dependencies.push_back(input);
  for (const OperandBinding& tensor : op.control_dependencies()) dependencies.push_back(tensor);
  return dependencies;
}

}  // namespace velt::graph_compiler
