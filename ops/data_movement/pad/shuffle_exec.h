// Executors and shape routines of operations that shuffle images, or keep a band of matrices.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_shuffle_op(const OpCall& call);
int deduce_shuffle_shape(const ShapeCall& call);
int execute_band_part_op(const OpCall& call);

}  // namespace velt
