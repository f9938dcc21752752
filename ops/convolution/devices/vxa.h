// Convolutions for the VXA of devices. The host only compiles them: it decides which layers use the VXA, packs their
// weights, and plans their scratch memory.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Whether a special kernel supports the layer. These are for 3 x 3 windows, and keep their rows in a small buffer.
bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation);
weight_format conv_special_weight_format(const conv_layer_parameters& layer);

// Whether A1, the engine for all other layers, supports a layer. Logs the reason if it doesn't and dumps of parameters
// are enabled.
bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);
weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer);
// Returns the size for one thread; the largest number on overflow.
uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights);

}  // namespace velt
