// Matrices of weights that an operation restores from constants, the other way round.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Whether many neighbours along this dimension of the result share a palette or a scale. Rows of others take several
// times as long to restore.
bool has_long_runs(const Operation& restoring, size_t k);

// Whether `turn_weights` knows how, and makes no rows of short runs, but for scales of single elements where rows are
// long or share them. All operands have to be constants.
bool can_turn_weights(const Operation& restoring);

// The operation gets constants that are turned, and its result is turned, too.
void turn_weights(Operation& restoring);

}  // namespace velt::graph_compiler::op
