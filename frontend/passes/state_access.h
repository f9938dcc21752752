// Removes copies that models make when they read or write states, which are variables that keep their value between
// executions.
#pragma once

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// Models read a state by copying it to a tensor, and write it by copying a tensor to the state. This function removes
// such copies if results don't change: operations then compute values directly in the memory of the state, and read
// values from there. Control dependencies preserve the order of reads and writes. Returns whether anything changed.
bool optimize_mutable_accesses(Function& function);

}  // namespace velt::graph_compiler
