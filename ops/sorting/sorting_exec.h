/*
 * Declares the functions that execute top-k, argsort and non-maximum suppression calls.
 */
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_topk_op(const OpCall& call);
int execute_argsort_op(const OpCall& call);
int execute_non_maximum_suppression_op(const OpCall& call);

}  // namespace velt
