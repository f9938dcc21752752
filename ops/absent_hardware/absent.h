// The executor of kernels for hardware that isn't available on x86.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call);     // Logs an error and returns -1.

}  // namespace velt
