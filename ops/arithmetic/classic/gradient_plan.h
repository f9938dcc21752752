// Plans and executes the loops that compute the gradients of arithmetic layers of the C interface.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>

namespace velt {

// Indices of the operands of a gradient computation: first the gradient of the output, then the gradients of the
// inputs, then the inputs.
constexpr size_t output_delta = 0, first_delta = 1, first_input = 4, operand_count = 7;

struct nest_operand {
  const view* tensor = nullptr;  // null if the operand is missing
  bool limits_run_length = false;
};
using nest_operands = std::array<nest_operand, operand_count>;

struct backward_plan {
  loop_nest<operand_count> nest;
  std::array<bool, operand_count> broadcast{};  // whether all elements of a run use the same element of an operand
  // If runs have a single element, kernels are called for many runs at a time. This is the number of runs per call.
  // Otherwise it is 0.
  size_t strided_call_length = 0;
  std::array<ptrdiff_t, operand_count> call_strides{};
  work_split split;
  size_t elements_per_call() const { return strided_call_length ? strided_call_length : nest.run_length; }
};

// Returns a plan for computing the gradients of the inputs. A run, which one kernel call processes, covers the
// innermost dimensions in which each operand is contiguous or broadcast.
//
// If there are several threads, dimensions along which a gradient is summed become the inner loops. A single thread
// then adds all terms of an element, in order.
backward_plan plan_backward(const nest_operands& operands, size_t input_count, bool transcendental, size_t threads);

// Computes the gradients as `plan` describes. `gradients` specify how each gradient is written, but their data pointers
// are ignored: `operands` have the addresses.
void run_backward(const arithmetic_backward_kernel& kernel, const backward_plan& plan, const nest_operands& operands,
                  const gradient (&gradients)[3], size_t input_count, size_t threads);

}  // namespace velt
