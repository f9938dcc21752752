// Softmax and its gradient for the C interface, with elements of any type. A group consists of the elements that one
// softmax covers. Bit k of `axes` is set if dimension k belongs to the groups. All operands have equal sizes. The
// functions return 0 on success. If memory is exhausted, they log an error and return -1.
#pragma once

#include "foundation/view.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/descriptor_conversion.h"

#include <array>

namespace velt {

// Returns a descriptor with the type, scale, bias and palette of a tensor, but without its shape.
inline VELTNDArrayDescriptor element_descriptor_of(const view& tensor) {
  VELTNDArrayDescriptor descriptor = type_descriptor(tensor.data_type);
  descriptor.data_scale = tensor.data_scale;
  descriptor.data_bias = tensor.data_bias;
  descriptor.table_data = tensor.table_data;
  descriptor.table_data_type = tensor.table_data_type;
  return descriptor;
}

// Returns a bit mask of the dimensions that a softmax over an image covers by default: the channels, and also the rows
// and the columns if there is only one.
inline uint32_t default_softmax_axes_of_image(const size_t* size) {
  return 4u | (size[0] == 1 ? 1u : 0u) | (size[1] == 1 ? 2u : 0u);
}

// Computes a softmax. `operands` are the output and the input, which may be the same tensor.
int apply_softmax(const VELTActivation& activation, uint32_t axes, const std::array<view, 2>& operands,
                  const filter_parameters& parameters, size_t threads);

// The operands for computing the gradient of a softmax: the gradient of the input, the gradient of the output, and the
// input or output of the forward call. If `accumulate` is set, the result is added to the old gradient of the input
// instead of overwriting it.
struct softmax_gradient {
  std::array<view, 3> operands;
  bool uses_forward_input = false, accumulate = false;
};
int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads);

}  // namespace velt
