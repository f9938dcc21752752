/*
 * Declares the functions that run reductions and prefix sums, and a reduction's shape routine.
 */
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_reduce_op(const OpCall& call);
int execute_prefix_sum_op(const OpCall& call);

int reduce_runtime_shape(const ShapeCall& call);

}  // namespace velt
