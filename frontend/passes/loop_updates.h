// Loops whose variables are updated where they lie.
#pragma once

#include "ops/control/control_op.h"

namespace velt::graph_compiler {

// A loop copies what its body gives into its variables. Where operations that work in place lead from a variable to its
// next value, and all others can read before these write, this value lies there from the beginning. Answers whether
// something changed.
bool update_variables_in_place(op::while_loop& loop);

}  // namespace velt::graph_compiler
