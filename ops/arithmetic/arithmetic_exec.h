// Executors of elementwise operations.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/arithmetic/arithmetic.h"
#include "ops/arithmetic/plan.h"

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

// One operand of a kernel: its first element, and bytes per element.
struct kernel_operand { void* data; size_t element_size; };

// Runs a kernel over a plan, operand 0 being the output. Runs of one element, which a transposed operand gives,
// are taken a whole dimension at a time.
template <size_t N>
void run_kernel(const arithmetic_kernel& kernel, const run_plan<N>& plan, const std::array<kernel_operand, N>& operands) {
  const auto at = [&](const auto& offset, auto&& f) {
    const void* in[N - 1];
    for (size_t i = 1; i < N; ++i) {
      const ptrdiff_t bytes = offset[i] * static_cast<ptrdiff_t>(operands[i].element_size);
      in[i - 1] = static_cast<const std::byte*>(operands[i].data) + bytes;
    }
    f(static_cast<std::byte*>(operands[0].data) + offset[0] * static_cast<ptrdiff_t>(operands[0].element_size), in);
  };
  if (plan.nest.run != 1 || plan.nest.rank == 0) {
    unsigned fixed = 0;
    for (size_t i = 1; i < N; ++i) fixed |= unsigned{plan.fixed[i]} << (i - 1);
    run_pieces(plan, [&](const auto& offset, size_t n) {
      at(offset, [&](void* out, const void* const* in) { kernel.run[fixed](out, in, n); });
    });
    return;
  }
  run_plan<N> rows = plan;
  const size_t n = plan.nest.size[0];
  ptrdiff_t strides[N];
  for (size_t i = 0; i < N; ++i) strides[i] = plan.nest.stride[i][0];
  rows.nest.remove(0);
  rows.split = undivided(rows.nest.rows(), 1);
  rows.split.parallel = plan.split.parallel;
  rows.split.rows_per_piece = plan.split.parallel ? (plan.split.rows_per_piece - 1) / n + 1 : rows.split.rows;
  run_pieces(rows, [&](const auto& offset, size_t) {
    at(offset, [&](void* out, const void* const* in) { kernel.singles(out, in, n, strides); });
  });
}

}  // namespace velt
