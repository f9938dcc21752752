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
  window_axis y_axis, x_axis;
  size_t threads;
  // The original types of the tensors, which were converted to fp32. They determine the order of additions in the
  // gradient of the input, but not in that of the weights.
  VELTDataType input_type = VELTDataTypeFloat32, output_type = VELTDataTypeFloat32, weight_type = VELTDataTypeFloat32;
  bool are_weights_packed = true;

  size_t input_plane_size() const { return static_cast<size_t>(y_axis.in_size * x_axis.in_size); }
  size_t output_plane_size() const { return static_cast<size_t>(y_axis.out_size * x_axis.out_size); }
  size_t tap_count() const { return static_cast<size_t>(y_axis.window_size * x_axis.window_size); }
};

// Computes the gradient of the weights [group][output channel][input channel][row][column]. `input` is the input of the
// convolution, and `dy` the gradient of its output. Returns 0 on success, and -1 if memory is exhausted.
int compute_weight_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result);

// Computes the gradient of the bias: the sum of `dy` over all images and positions, for each output channel.
// `plane_size` is the number of elements of a plane.
void compute_bias_gradient(size_t images, size_t channels, size_t plane_size, const float* dy, float* result,
                           size_t threads);

}  // namespace velt
