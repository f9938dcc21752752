// Executors and shape routines of gathers and scatters, those of lists among them.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_gather_op(const OpCall& call);
int deduce_gather_shape(const ShapeCall& call);
int execute_scatter_op(const OpCall& call);
int deduce_scatter_shape(const ShapeCall& call);
int execute_list_length_op(const OpCall& call);

}  // namespace velt
