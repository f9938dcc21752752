// Gradients of a convolution's weights and bias, from contiguous fp32 images [image][channel][row][column].
#pragma once

#include "foundation/window.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// The sizes of a convolution, without its tensors.
struct convolution_shape {
  size_t images, groups, inputs, outputs;                // channels of a group
  window_axis rows, columns;
  size_t threads;
  // Of the tensors that the fp32 images were converted from. They decide in which order sums are added.
  VELTDataType input_type = VELTDataTypeFloat32, output_type = VELTDataTypeFloat32, weight_type = VELTDataTypeFloat32;
  bool are_weights_packed = true;

  size_t in_plane() const { return static_cast<size_t>(rows.in * columns.in); }
  size_t out_plane() const { return static_cast<size_t>(rows.out * columns.out); }
  size_t taps() const { return static_cast<size_t>(rows.window * columns.window); }
};

// Computes the gradient of the weights, [group][output][input][row][column]. `deltas` is the gradient of the output.
// Returns 0, or -1 if memory is exhausted.
int compute_weight_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

// Computes the gradient of the bias: for each output channel, the sum of its deltas. Planes have `positions` elements.
void compute_bias_gradient(size_t images, size_t channels, size_t positions, const float* deltas, float* result,
                           size_t threads);

}  // namespace velt
