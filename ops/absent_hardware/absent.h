// A function that fails. Graphs call it for operations that need hardware that doesn't exist on x86.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call);     // Logs an error and returns -1.

}  // namespace velt
