// Reads and writes of states without copies.
#pragma once

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// A model reads a state into a snapshot and writes it by a copy. Where nobody can tell the difference, the value is
// computed straight into the state, and readers read the state itself; the order in which this happens is kept by
// `order_after`. Answers whether something changed.
bool optimize_mutable_accesses(Function& function);

}  // namespace velt::graph_compiler
