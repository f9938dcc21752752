// What kernels do that were compiled for hardware which this library does not serve.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call);     // a message and -1

}  // namespace velt
