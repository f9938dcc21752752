// Chooses the engines for classic layers, and for the gradients of all convolutions. Engines differ in the order of
// additions, and in the layers that they support.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/gradient/weight_gradient.h"
#include "ops/convolution/dedicated_kernels.h"

#include <optional>

namespace velt {

struct convolution_engine {
  enum : uint8_t { direct, fully_connected, int8, transposed_by_channels } kind = direct;
  sum_rules sums{};                      // of direct convolutions
  bool uses_winograd = false, has_small_kernel_order = false;
  filter_type reported_type = filter_type::convolution_v2;  // in dumps
};

// Whether the caller only wants to know how much preallocated memory a layer takes. Convolutions take none.
inline bool only_measures_memory(const kept_filter_parameters& parameters) {
  return parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory && parameters.memory->measure_only;
}

// Returns the engine for a valid layer with default strides and padding filled in. If no engine supports it, logs an
// error and returns nullopt.
std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

// Returns the layer that a convolution with fp32 weights computes. The strides of its tensors are not set.
conv_layer_parameters describe_as_layer(const convolution& conv);

// plan_convolution returns a convolution. plan_transposed_convolution returns the one from its results to its input,
// for the gradient of the input, and for the forward pass of a transposed layer. Both have the order of additions of
// the engine that would compute them as a layer. The caller has to set images, weights (in both cases those of the
// original convolution), bias and activation.
convolution plan_convolution(const convolution_shape& shape);
convolution plan_transposed_convolution(const convolution_shape& shape);

}  // namespace velt
