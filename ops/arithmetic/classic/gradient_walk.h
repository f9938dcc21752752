// How the gradients of classic arithmetic walk their tensors.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>

namespace velt {

// Operand 0 is the output's gradient, then follow the inputs' gradients and the inputs.
constexpr size_t deltas_at = 1, inputs_at = 4, operand_count = 7;

struct walked_operand {
  const view* tensor = nullptr;  // null: not there
  bool decides_runs = false;
};
using walked_operands = std::array<walked_operand, operand_count>;

struct backward_plan {
  loop_nest<operand_count> nest;
  std::array<bool, operand_count> broadcast{};  // during a run
  size_t line = 0;                          // runs of one element that one call takes, or 0
  std::array<ptrdiff_t, operand_count> step{};
  work_split split;
  size_t length() const { return line ? line : nest.run_length; }
};

// Runs are the longest beginnings that all operands walk as one piece. Where threads share the work, dimensions along
// which a gradient is summed stand inside of the others: one thread takes all that goes into one element, in order.
backward_plan plan_backward(const walked_operands& operands, size_t inputs, bool transcendental, size_t threads);

// `gradients` say how each is written; where, the operands do.
void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const walked_operands& operands,
                  const gradient (&gradients)[3], size_t inputs, size_t threads);

}  // namespace velt
