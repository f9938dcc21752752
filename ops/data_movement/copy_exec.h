// Executors and shape routines of copies and casts.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_copy_dynamic_op(const OpCall& call);
int execute_cast_dynamic_op(const OpCall& call);
int execute_copy_alias_op(const OpCall& call);          // the output is a view: nothing to do

int deduce_copy_shape(const ShapeCall& call);
int deduce_copy_alias_shape(const ShapeCall& call);

}  // namespace velt
