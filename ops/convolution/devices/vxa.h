// Convolution kernels for the VXA of devices. The host only compiles graphs for them: it decides which layers use the
// VXA, packs the weights, and plans the scratch memory.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Whether a special VXA kernel supports the layer. These kernels are for 3 x 3 windows.
bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation);
weight_format conv_special_weight_format(const conv_layer_parameters& layer);

// Whether A1, the VXA's general convolution engine, supports the layer. If not, logs the reason if dumps of parameters
// are enabled.
bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);
weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer);
// Returns the scratch size in bytes for one thread, or UINT64_MAX on overflow.
uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights);

}  // namespace velt
