// What kernels do that were compiled for hardware which this library does not serve.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call);     // a message and -1
int execute_kernel_unsupported(const OpCall& call);      // -1 without a word

}  // namespace velt
