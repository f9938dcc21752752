// Loop nests for the gradients of the classic arithmetic layer.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>

namespace velt {

// Operand 0 is the gradient of the output. The gradients of the inputs begin at first_delta, and the inputs at
// first_input.
constexpr size_t first_delta = 1, first_input = 4, operand_count = 7;

struct nest_operand {
  const view* tensor = nullptr;  // null if it is missing
  bool limits_runs = false;
};
using nest_operands = std::array<nest_operand, operand_count>;

struct backward_plan {
  loop_nest<operand_count> nest;
  std::array<bool, operand_count> broadcast{};  // in each run
  size_t inner_length = 0;                  // if runs have one element: how many of them a call computes; otherwise 0
  std::array<ptrdiff_t, operand_count> inner_stride{};
  work_split split;
  size_t length() const { return inner_length ? inner_length : nest.run_length; }
};

// A run covers the innermost dimensions in which all operands are contiguous or broadcast. If several threads are used,
// dimensions along which a gradient is summed become the inner loops, so that one thread adds all terms of an element,
// in order.
backward_plan plan_backward(const nest_operands& operands, size_t input_count, bool transcendental, size_t threads);

// `gradients` specify how each gradient is written. Their data is that of `operands`.
void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const nest_operands& operands,
                  const gradient (&gradients)[3], size_t input_count, size_t threads);

}  // namespace velt
