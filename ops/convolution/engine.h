// Chooses the algorithm and the order of additions for convolution layers of the C interface, and for the gradients of
// all convolutions. Both together are called an engine.
#pragma once

#include "foundation/filter.h"
#include "foundation/memory.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/gradient/weight_gradient.h"
#include "ops/convolution/dedicated_kernels.h"

#include <optional>

namespace velt {

// The defaults are the general engine, an algorithm for nearly all layers.
struct convolution_engine {
  enum : uint8_t { fp32_convolution, fully_connected, int8, transposed_by_channels } kind = fp32_convolution;
  // Order in which products are added; only for fp32_convolution. The order also decides how calls check their
  // arguments, and which errors they log (see `has_version_2_engine`).
  accumulation_rules accumulation{};
  bool uses_winograd = false, has_small_kernel_order = false;
  filter_type reported_type = filter_type::convolution_v2;  // name of the algorithm in logs; has no other effect
};

// Whether the caller only asks how much preallocated memory a layer needs. Convolutions need none.
inline bool only_measures_memory(const stored_filter_parameters& parameters) {
  return parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory && parameters.memory->measure_only;
}

// Returns the algorithm for a valid layer, whose default strides and padding must be filled in. Returns nullopt and
// logs an error if no algorithm supports the layer.
std::optional<convolution_engine> choose_convolution_engine(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

// Returns the parameters of a C interface layer that computes this convolution with fp32 weights. The caller has to set
// the strides of the tensors.
conv_layer_parameters to_layer_parameters(const convolution& conv);

// plan_convolution returns the convolution from input to output. plan_transposed_convolution returns the one from
// output to input, which computes the gradient of the input, or the forward pass of a transposed layer. Both add
// products in the same order as a layer of the C interface with these sizes. The caller has to set images, bias,
// activation, and the weights of the convolution from input to output.
convolution plan_convolution(const convolution_shape& shape);
convolution plan_transposed_convolution(const convolution_shape& shape);

}  // namespace velt
