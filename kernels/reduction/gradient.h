// Computes the gradients of reductions with respect to the input and the weights.
#pragma once

#include "foundation/view.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

#include <array>

namespace velt {

// An fp32 tensor with a batch dimension. `shape` describes the tensor of one batch item.
struct gradient_operand {
  view shape;
  float* data = nullptr;           // null if the tensor isn't used
  size_t batch_stride = 0;
};

// Arguments of `compute_reduction_gradient`. All tensors have the same rank. The output and the gradient of the output
// have size 1 along the reduced axes.
struct reduction_gradient {
  enum operand : uint8_t { input, weights, output, output_delta, input_delta, weights_delta, operand_count };

  VELTReductionFunction function = 0;
  float epsilon = 0;
  uint32_t reduced_axes = 0;       // bit k is set if axis k was reduced
  size_t batch_count = 1;
  bool accumulates_input_delta = false;  // adds to the gradient of the input instead of overwriting it; the gradient of
                                         // the weights is always added to
  std::array<gradient_operand, operand_count> tensors;
  size_t threads = 0;              // maximum number of threads; 0: all cores
};

// Computes the gradients of the input and the weights, if `tensors` has data for them. The function must have a
// gradient, and `tensors` must have data for all operands that this gradient reads. Results don't depend on the number
// of threads.
void compute_reduction_gradient(const reduction_gradient& args);

}  // namespace velt
