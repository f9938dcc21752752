// Products of weights with one row or a few, and with weights that were cut into groups of columns.
#pragma once

#include "foundation/view.h"
#include "graph/runtime/op_call.h"

#include <velt/functions.h>

namespace velt {

int execute_matvec_generic_op(const OpCall& call);
int execute_matvec_op(const OpCall& call);
int execute_matmul_large_n_repack_op(const OpCall& call);
int execute_matmul_large_n_repack_dynamic_op(const OpCall& call);

}  // namespace velt
