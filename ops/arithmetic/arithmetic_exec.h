// Executors of elementwise operations.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

int execute_arithmetic_unary_op(const OpCall& call);
int execute_arithmetic_unary_dynamic_op(const OpCall& call);
int execute_arithmetic_binary_op(const OpCall& call);
int execute_arithmetic_binary_dynamic_op(const OpCall& call);
int execute_arithmetic_upconvert_add_op(const OpCall& call);
int execute_arithmetic_binary_vxa_op(const OpCall& call);
int execute_arithmetic_binary_sme2_op(const OpCall& call);
int execute_arithmetic_ternary_op(const OpCall& call);
int execute_arithmetic_ternary_dynamic_op(const OpCall& call);
int execute_relational_op(const OpCall& call);
int execute_relational_dynamic_op(const OpCall& call);

}  // namespace velt
