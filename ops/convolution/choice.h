// Chooses the kernel id for a convolution in a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/convolution/general_engine.h"

namespace velt {

// Properties of a convolution that decide which kernel computes it, besides those in conv_layer_parameters.
struct conv_settings {
  VELTTargetSystem target = VELTTargetSystemLocal;
  bool has_bias = false, single_thread = false;
  VELTDataType compute_type = 0;         // least precise type that the model allows for sums; 0: not specified
  bool has_constant_weights = true;
  bool decompresses_weights = false;     // the graph dequantizes the weights at each execution; they count as constant
  uint32_t units = ~0u;                  // SupportedUnits that kernels may use, as a bit mask

  // Returns these settings as parameters for a layer of the C interface.
  filter_parameters to_filter_parameters() const;
};

// The convolution algorithms of layers in the C interface (classic layers). Each algorithm adds the products of an
// output element in its own order. A graph uses the algorithm that a classic layer with the same parameters would use,
// so both get the same results. `unspecified` means that none of the other algorithms is required.
// - group_layer: a single group of the layer
// - engine_use: the result of decide_general_engine_use for group_layer
enum class classic_engine : uint8_t { unspecified, general, dedicated, winograd, single_channel };
classic_engine choose_classic_engine(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                     general_engine_use engine_use);

// Returns the kernel id for an ordinary convolution, or 0 if no kernel supports the layer.
uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings);

// Returns the kernel id for a transposed convolution, or 0 if the compiler has to convert the layer to an ordinary
// convolution with a dilated input. Most layers are converted.
uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_1d);
// Whether a transposed layer of the C interface with these parameters is computed by convolve_transposed_by_channels.
bool uses_convolve_transposed_by_channels(const conv_layer_parameters& layer);

// Returns the size in bytes of the scratch memory for Winograd's algorithm on a device, or UINT64_MAX on overflow.
uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer);
// Whether KERNEL_CONV_SPECIAL supports the layer: one input and one output channel, a 3 x 3 or 5 x 5 window, and a
// padding of half the window.
bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer);

}  // namespace velt
