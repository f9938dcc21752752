// Functions that execute elementwise operations in graphs.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/arithmetic/arithmetic.h"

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

// The kernel of a function with one input, and the constants that the kernel reads after the input. The kernel is null
// if the function isn't supported.
struct unary_kernel {
  const arithmetic_kernel* kernel = nullptr;
  element_constant constants[2];
};
unary_kernel find_unary_kernel(const OpCall& call);

}  // namespace velt
