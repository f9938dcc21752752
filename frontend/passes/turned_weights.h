// Weights that stay in few bits, in the order in which products with few rows get them part by part.
#pragma once

#include "graph/compiler/subgraph.h"

namespace velt::graph_compiler {

// Those that products alone read, and as [K, N], become [N, K] where one of these gains by it. Functions share equal
// constants, so weights that somebody needs as they are stay so for all.
void turn_weights(Program& program);

// Whether all who read what the operation restores, also in blocks inside, could get it the other way round if each of
// these blocks restored it.
bool can_turn_apart(const Operation& restoring);

}  // namespace velt::graph_compiler
