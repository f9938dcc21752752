// Which engine takes a classic layer, and the gradients of any convolution. Engines differ by the order in which terms
// are added, and by what they accept.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/gradient/weight_gradient.h"
#include "ops/convolution/dedicated_kernels.h"

#include <optional>

namespace velt {

struct convolution_engine {
  enum : uint8_t { terms, fully_connected, integers, spread_by_channels } kind = terms;
  sum_rules sums{};                      // of the terms
  bool winograd = false, is_small = false;
  filter_type name = filter_type::convolution_v2;      // in dumps
};

// Callers may only want to know how much of their memory a layer takes. Convolutions take none.
inline bool only_measures(const kept_filter_parameters& parameters) {
  return parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory && parameters.memory->measure_only;
}

// For a layer that is sound, with its strides and pads filled in. Null, with a message, when no engine takes it.
std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

// The layer of fp32 weights that a convolution computes, without strides.
conv_layer_parameters layer_of(const convolution& of);

// A convolution, and the way back from its results to its input: the gradient of the input, and the forward pass of a
// transposed layer. Both are computed by the engine that would take them as a layer. Images, weights, which are the
// convolution's in either case, and what follows the sums are to be filled in.
convolution plan_convolution(const convolution_shape& shape);
convolution plan_way_back(const convolution_shape& shape);

}  // namespace velt
