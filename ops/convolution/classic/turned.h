// The mathematics behind gradients and transposed layers, on packed fp32 images [image][channel][row][column].
#pragma once

#include "foundation/window.h"
#include "ops/convolution/classic/engine.h"

#include <vector>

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

// The engine that takes it as a layer, but for a single product of a matrix and a vector.
convolution_engine engine_of(const convolution_shape& shape);

image_planes packed_planes(const float* data, size_t channels, int64_t height, int64_t width);

// What each element of the input did to the outputs, whose gradients are `slopes`: the gradient of the input, and the
// forward pass of a transposed layer. `weights` are the convolution's, [output][input][row][column]; bias and
// activation may follow. 0; -1 without memory.
int convolve_back(const convolution_shape& shape, const float* weights, const float* slopes, const image_planes& result,
                  const float* bias = nullptr, const VELTActivation& activation = {});

// The gradient of the weights, in their order. 0; -1 without memory.
int gather_weight_gradient(const convolution_shape& shape, const float* images, const float* slopes, float* result);

}  // namespace velt
