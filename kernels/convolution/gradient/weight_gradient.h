// Gradients of the weights and the bias of a convolution. All tensors are contiguous and fp32, and images are
// [image][channel][row][column].
#pragma once

#include "foundation/window.h"

#include <velt/types.h>

#include <cstddef>

namespace velt {

// The sizes and parameters of a convolution, without its tensors.
struct convolution_shape {
  size_t images, groups, input_channels, output_channels;  // input_channels, output_channels: channels of a group
  window_axis rows, columns;
  size_t threads;
  // The original types of the tensors, which were converted to fp32. They determine the order of additions.
  VELTDataType input_type = VELTDataTypeFloat32, output_type = VELTDataTypeFloat32, weight_type = VELTDataTypeFloat32;
  bool are_weights_packed = true;

  size_t input_plane_size() const { return static_cast<size_t>(rows.in_size * columns.in_size); }
  size_t output_plane_size() const { return static_cast<size_t>(rows.out_size * columns.out_size); }
  size_t taps() const { return static_cast<size_t>(rows.window_size * columns.window_size); }
};

// Computes the gradient of the weights [group][output channel][input channel][row][column]. `images` is the input, and
// `deltas` the gradient of the output. Returns 0, or -1 if memory is exhausted.
int compute_weight_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

// Computes the gradient of the bias: the sum of all deltas of each output channel. `positions` is the number of
// elements of a plane.
void compute_bias_gradient(size_t images, size_t channels, size_t positions, const float* deltas, float* result,
                           size_t threads);

}  // namespace velt
