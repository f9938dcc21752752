// Which kernel computes a convolution of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/convolution/general_engine.h"

namespace velt {

// What the choice looks at besides the layer.
struct conv_choice {
  VELTTargetSystem target = VELTTargetSystemLocal;
  bool has_bias = false, single_thread = false;
  VELTDataType compute_type = 0;         // the least precise one that the model allows; 0: none
  bool constant_weights = true;
  bool restores_weights = false;         // from bytes, at every run; they count as constant
  uint32_t units = ~0u;                  // of `SupportedUnits`: where it may run

  filter_parameters parameters() const;  // the same as a classic layer would get it
};

// In which engine's order a layer's terms are added, so that graphs and classic layers agree. `one` is one of its
// groups, and `verdict` what `check_general_engine` says about it. `any`: no rule asks for a particular one.
enum class conv_sums : uint8_t { any, general, dedicated, winograd, one_channel };
conv_sums choose_sums(int32_t target, const conv_layer_parameters& one, uint64_t groups, engine_verdict verdict);

// 0 when no kernel takes the layer.
uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_choice& given);

// The same for transposed layers, of which only a few have kernels; the others become ordinary ones.
uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_choice& given, bool is_row);
// Whether a classic transposed layer spreads its elements over the results, as `spread_by_channels` does.
bool spreads_by_channels(const conv_layer_parameters& layer);

// Bytes beside the operands that devices keep for a layer in Winograd's way; the largest number for a size that can't
// be counted.
uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer);
// One channel to one, 3 x 3 or 5 x 5.
bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer);

}  // namespace velt
