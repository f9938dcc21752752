// Updates loop variables in place.
#pragma once

#include "ops/control/control_op.h"

namespace velt::graph_compiler {

// After each iteration, a loop copies the results of its body to its variables. This function removes the copies of
// variables that the body can update in place. For this, a chain of operations that can overwrite their input must lead
// from the variable to its next value, and all other operations must be able to read each tensor before it is
// overwritten. Returns whether anything changed.
bool update_variables_in_place(op::while_loop& loop);

}  // namespace velt::graph_compiler
