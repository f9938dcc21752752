// Chooses the kernels of convolutions in graphs.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/convolution/general_engine.h"

namespace velt {

// What the choice of a kernel depends on, besides the layer.
struct conv_settings {
  VELTTargetSystem target = VELTTargetSystemLocal;
  bool has_bias = false, single_thread = false;
  VELTDataType compute_type = 0;         // the least precise type that the model allows; 0: none
  bool has_constant_weights = true;
  bool decompresses_weights = false;     // at each execution; these count as constant
  uint32_t units = ~0u;                  // mask of `SupportedUnits` that may be used

  filter_parameters to_filter_parameters() const;  // those of the same classic layer
};

// The engine whose order of additions a layer has, so that graphs and classic layers give the same results. `any` means
// that no particular order is required. `group_layer` is one group of the layer, and `verdict` is the result of
// check_general_engine for it.
enum class conv_sum_order : uint8_t { any, general, dedicated, winograd, single_channel };
conv_sum_order choose_sum_order(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                engine_verdict verdict);

// Returns 0 if no kernel supports the layer.
uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings);

// Returns the kernel of a transposed layer. Returns 0 for most of them: these are converted to ordinary convolutions.
uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_row);
// Whether a classic transposed layer is computed by convolve_transposed_by_channels.
bool is_transposed_by_channels(const conv_layer_parameters& layer);

// Returns the scratch size in bytes that devices need for Winograd's algorithm; the largest number on overflow.
uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer);
// Whether the layer has a single input and output channel, and a 3 x 3 or 5 x 5 kernel with its usual padding.
bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer);

}  // namespace velt
