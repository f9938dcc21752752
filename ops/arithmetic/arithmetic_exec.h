// Executors of elementwise operations.
#pragma once

#include "foundation/element.h"
#include "graph/runtime/op_call.h"
#include "ops/arithmetic/records.h"
#include "ops/arithmetic/run_kernel.h"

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

template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const stored_plan<N>& plan, const kernel_operands<N>& operands) {
  const size_t n = plan.runs.contig_size;
  if (plan.is_single_run() && !leaves_caches(n * element_bytes(operands.type[0]), 1))
    kernel.run[form_of(plan.fixed)](operands.data[0], &operands.data[1], n);
  else
    run_kernel(kernel, plan.load(), operands);
}

}  // namespace velt
