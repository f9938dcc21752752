// The gradients of a convolution's weights and bias, on packed fp32 images [image][channel][row][column].
#pragma once

#include "foundation/window.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// A convolution without its tensors.
struct convolution_shape {
  size_t images, groups, inputs, outputs;                // channels of a group
  window_axis rows, columns;
  size_t threads;
  // Of the tensors, whatever the numbers were read from; they decide in which order sums are added.
  VELTDataType input_type = VELTDataTypeFloat32, output_type = VELTDataTypeFloat32, weight_type = VELTDataTypeFloat32;
  bool are_weights_packed = true;

  size_t in_plane() const { return static_cast<size_t>(rows.in * columns.in); }
  size_t out_plane() const { return static_cast<size_t>(rows.out * columns.out); }
  size_t taps() const { return static_cast<size_t>(rows.window * columns.window); }
};

// `deltas` are the gradients of the outputs. The result lies [output][input][row][column], group after group. 0; -1
// without memory.
int gather_weight_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

// One sum for each output channel, over the `positions` of its planes.
void gather_bias_gradient(size_t images, size_t channels, size_t positions, const float* deltas, float* result,
                          size_t threads);

}  // namespace velt
