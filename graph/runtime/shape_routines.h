// Shape routines that many families share.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

// The one output has the shape of the first input.
int deduce_same_shape(const ShapeCall& call);

// Every output has the first size of the first input; its other sizes are known.
int deduce_leading_dimension(const ShapeCall& call);

// The one output has the shape to which all inputs broadcast.
int deduce_broadcast_shape(const ShapeCall& call);

}  // namespace velt
