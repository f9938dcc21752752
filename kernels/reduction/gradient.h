// How the input and the weights of a reduction change its result.
#pragma once

#include "foundation/view.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

#include <array>

namespace velt {

// An fp32 tensor for every item of a batch.
struct gradient_operand {
  view shape;
  float* data = nullptr;           // null: there is none
  size_t batch_stride = 0;
};

// All tensors have one rank. The output and its gradient have size 1 where elements were reduced.
struct reduction_gradient {
  enum operand : uint8_t { input, weights, output, output_delta, input_delta, weights_delta, operands };

  VELTReductionFunction function = 0;
  float epsilon = 0;
  uint32_t covered = 0;            // bit k: dimension k was reduced
  size_t batch = 1;
  bool accumulate = false;         // the input's gradient adds to what is there; that of the weights always does
  std::array<gradient_operand, operands> tensors;
  size_t threads = 0;              // at most; 0: all
};

// The function has a gradient, and the operands that it reads are there. Results don't depend on the threads.
void run_reduction_gradient(const reduction_gradient& work);

}  // namespace velt
