// Matrices of weights that an operation restores from constants, the other way round.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Whether `turn_weights` knows how. All operands have to be constants.
bool can_turn_weights(const Operation& restoring);

// The operation gets constants that are turned, and its result is turned, too.
void turn_weights(Operation& restoring);

}  // namespace velt::graph_compiler::op
