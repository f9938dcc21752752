// Convolutions on the VXA of devices. Here they are only compiled for: which layers go there, the order in
// which the weights are read, and the memory that is wanted beside the operands.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Kernels for 3 x 3 windows that keep their rows in a small buffer.
bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation);
weight_format conv_special_weight_format(const conv_layer_parameters& layer);

// A1, the engine for all other layers. Messages say what it refuses, when the layers' parameters are logged.
bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);
weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer);
// For one thread. The largest number for a size that can't be counted.
uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights);

}  // namespace velt
