// Softmax of the classic layers and its gradient, over elements of any type. Bit k of `axes` says that a set covers
// dimension k of the operands, which have equal sizes. Both answer 0; -1, with a message, without memory.
#pragma once

#include "foundation/view.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/descriptor_conversion.h"

#include <array>

namespace velt {

// What the elements of a tensor mean, without their places.
inline VELTNDArrayDescriptor values_of(const view& tensor) {
  VELTNDArrayDescriptor values = elements_of_type(tensor.data_type);
  values.data_scale = tensor.data_scale;
  values.data_bias = tensor.data_bias;
  values.table_data = tensor.table_data;
  values.table_data_type = tensor.table_data_type;
  return values;
}

// What a softmax covers in an image, unless it is told: the channels, and rows and columns of length 1.
inline uint32_t softmax_axes_of_image(const size_t* size) {
  return 4u | (size[0] == 1 ? 1u : 0u) | (size[1] == 1 ? 2u : 0u);
}

// The output, which may be the input, and the input.
int apply_softmax(const VELTActivation& activation, uint32_t axes, const std::array<view, 2>& operands,
                  const filter_parameters& parameters, size_t threads);

// The gradient of the input, which is written or added to, that of the output, and either of the two themselves.
struct softmax_gradient {
  std::array<view, 3> operands;
  bool forward_is_input = false, accumulate = false;
};
int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads);

}  // namespace velt
