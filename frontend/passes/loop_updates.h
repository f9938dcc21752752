// Removes copies of loop variables, by updating the variables in place.
#pragma once

#include "ops/control/control_op.h"

namespace velt::graph_compiler {

// After each iteration, a loop copies the results of its body to its variables. This function removes the copies for
// variables that the body can update in place. Returns whether anything changed.
//
// A chain of operations that can overwrite their input must lead from the variable to its next value. All other
// operations that read a tensor of this chain must be able to do so before it is overwritten.
bool update_variables_in_place(op::while_loop& loop);

}  // namespace velt::graph_compiler
