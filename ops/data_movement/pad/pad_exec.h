// Executors and shape routines of operations that pad, repeat and rearrange tensors, or keep a band of them.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_pad_op(const OpCall& call);          // all modes; amounts from the record or from the second input
int deduce_pad_shape(const ShapeCall& call);
int execute_tile_op(const OpCall& call);
int deduce_tile_shape(const ShapeCall& call);

}  // namespace velt
