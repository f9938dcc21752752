// The executor of kernels for hardware that this library doesn't support.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call);     // logs an error and returns -1

}  // namespace velt
