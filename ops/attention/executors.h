// The executors of fused transformer blocks. `records.h` lists their operands.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_rotation_op(const OpCall& call);

}  // namespace velt
