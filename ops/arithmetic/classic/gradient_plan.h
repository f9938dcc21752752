// Plans and runs the loops that compute the gradients of the classic arithmetic layer.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>

namespace velt {

// Indices of operands. Operand 0 is the gradient of the output, followed by the gradients of the inputs, and the
// inputs.
constexpr size_t first_delta = 1, first_input = 4, operand_count = 7;

struct nest_operand {
  const view* tensor = nullptr;  // null if the operand is missing
  bool limits_run_length = false;
};
using nest_operands = std::array<nest_operand, operand_count>;

struct backward_plan {
  loop_nest<operand_count> nest;
  std::array<bool, operand_count> broadcast{};  // whether an operand has one element for a whole run
  // If runs have a single element: the number of runs that a strided kernel call computes. Otherwise 0.
  size_t strided_call_length = 0;
  std::array<ptrdiff_t, operand_count> call_strides{};
  work_split split;
  size_t elements_per_call() const { return strided_call_length ? strided_call_length : nest.run_length; }
};

// Returns a plan for computing the gradients of the inputs. A run covers the innermost dimensions in which all operands
// are contiguous or broadcast.
//
// With several threads, dimensions along which a gradient is summed become the inner loops. So one thread adds all
// terms of an element, in order.
backward_plan plan_backward(const nest_operands& operands, size_t input_count, bool transcendental, size_t threads);

// Executes a plan. `gradients` specify how each gradient is written, and their data pointers are ignored: `operands`
// have the data.
void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const nest_operands& operands,
                  const gradient (&gradients)[3], size_t input_count, size_t threads);

}  // namespace velt
