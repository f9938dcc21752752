// Convolution kernels for the VXA, a matrix accelerator of some devices. The host only compiles graphs for them: it
// decides which layers use the VXA, packs the weights, and plans the scratch memory.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Whether one of the VXA's special kernels, which are for 3 x 3 windows, supports the layer. The VXA is a matrix
// accelerator of some devices.
bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation);
weight_format conv_special_weight_format(const conv_layer_parameters& layer);

// Whether the layer is supported by A1, the general convolution algorithm of the VXA (a matrix accelerator of some
// devices). If it isn't, logs the reason if logging of parameters is enabled.
bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);
weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer);
// Returns the size in bytes of A1's scratch memory for one thread, or UINT64_MAX on overflow. A1 is the general
// convolution algorithm of the VXA, a matrix accelerator.
uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights);

}  // namespace velt
