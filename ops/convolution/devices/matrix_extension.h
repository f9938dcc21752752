// Convolution kernels for SME, the matrix extension of some devices. The host only compiles graphs for them.
#pragma once

#include "ops/convolution/layer.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// The value of target_hardware::matrix_extension for processors with SME2, the version that the kernels need.
inline constexpr uint32_t sme2_extension = 0x20000000;

// Whether the kernels for SME support the layer, and the target has it.
bool conv_sme2_applicable(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters);

weight_format conv2d_params_repack_format(const conv_layer_parameters& layer);
// Returns the scratch size in bytes for one thread, excluding memory for weights, or UINT64_MAX on overflow.
uint64_t conv2d_params_scratch_size(const conv_layer_parameters& layer);

}  // namespace velt
