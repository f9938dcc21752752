// Chooses the kernel id for a convolution in a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/convolution/general_engine.h"

namespace velt {

// The properties of a convolution, besides the layer's parameters, that the choice of its kernel depends on.
struct conv_settings {
  VELTTargetSystem target = VELTTargetSystemLocal;
  bool has_bias = false, single_thread = false;
  VELTDataType compute_type = 0;         // least precise type that the model allows; 0: not specified
  bool has_constant_weights = true;
  bool decompresses_weights = false;     // weights are dequantized at each execution
  uint32_t units = ~0u;                  // SupportedUnits that kernels may use, as a bit mask

  // Returns the parameters for a classic layer that computes the same convolution.
  filter_parameters to_filter_parameters() const;
};

// The engine that a classic layer uses for these parameters. Engines add the products of a sum in different orders, and
// graphs use the order of the classic layer, so that both give the same results. `any`: no engine prescribes an order.
// - group_layer: a single group of the layer
// - verdict: the result of check_general_engine for group_layer
enum class conv_sum_order : uint8_t { any, general, dedicated, winograd, single_channel };
conv_sum_order choose_sum_order(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                engine_verdict verdict);

// Returns the kernel id for an ordinary convolution, or 0 if no kernel supports the layer.
uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings);

// Returns the kernel id for a transposed convolution, or 0 if the compiler has to convert the layer to an ordinary
// convolution with a dilated input. Most layers are converted.
uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_row);
// Whether classic transposed layers with these parameters call convolve_transposed_by_channels.
bool uses_convolve_transposed_by_channels(const conv_layer_parameters& layer);

// Returns the size in bytes of the scratch memory for Winograd's algorithm on a device, or UINT64_MAX on overflow.
uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer);
// Whether KERNEL_CONV_SPECIAL supports the layer: one input and one output channel, a 3 x 3 or 5 x 5 window, and a
// padding of half the window.
bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer);

}  // namespace velt
