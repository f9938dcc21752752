// Removes copies when states are read and written.
#pragma once

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// In a model, operations read a copy of a state, and write the state by another copy. This function removes copies if
// that doesn't change any result: values are computed directly in the memory of the state, and read from there. Control
// dependencies preserve the order. Returns whether anything changed.
bool optimize_mutable_accesses(Function& function);

}  // namespace velt::graph_compiler
