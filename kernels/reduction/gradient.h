// Gradients of reductions, with respect to the input and to the weights.
#pragma once

#include "foundation/view.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

#include <array>

namespace velt {

// An fp32 tensor for each batch item. `shape` describes one of them.
struct gradient_operand {
  view shape;
  float* data = nullptr;           // null if the tensor is missing
  size_t batch_stride = 0;
};

// All tensors have the same rank. The output and its gradient have size 1 along the reduced axes.
struct reduction_gradient {
  enum operand : uint8_t { input, weights, output, output_delta, input_delta, weights_delta, operand_count };

  VELTReductionFunction function = 0;
  float epsilon = 0;
  uint32_t reduced_axes = 0;       // bit k: axis k was reduced
  size_t batch_count = 1;
  bool accumulates_input_delta = false;  // adds to the gradient of the input; that of the weights is always added to
  std::array<gradient_operand, operand_count> tensors;
  size_t threads = 0;              // maximum; 0: all cores
};

// Computes the gradients for which `tensors` has data. The function must have a gradient, and the operands that it
// reads must have data. Results don't depend on the number of threads.
void compute_reduction_gradient(const reduction_gradient& args);

}  // namespace velt
