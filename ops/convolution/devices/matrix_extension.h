// Convolutions on the matrix extension that some devices' processors have. Here they are only compiled for.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

bool conv_sme2_applicable(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);

weight_format conv2d_params_repack_format(const conv_layer_parameters& layer);
// For one thread, without the weights. The largest number for a size that can't be counted.
uint64_t conv2d_params_scratch_size(const conv_layer_parameters& layer);

}  // namespace velt
