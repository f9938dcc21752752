// Kernels of devices for particular layers of particular networks. They have KERNELPOOL in their names. The host only
// compiles them: graphs contain their ids, and weights in the layout of each kernel.
#pragma once

#include "ops/convolution/choice.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Each range has this number of ids. The first is for kernels without the VXA, and the others for its generations.
inline constexpr uint32_t first_network_kernel = 0x10000, network_ids_per_generation = 0x1000;

// Returns 0 if there is no kernel for this layer.
uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& layer, const conv_settings& settings);

// Return the properties of a kernel.
weight_format conv_kernelpool_repack_format(uint32_t id);
uint64_t conv_kernelpool_scratch_size(uint32_t id);

struct conv_kernelpool_params {
  uint32_t group;                        // 256, 512, ...: identifies the hardware
  uint8_t reserved0[60];
  compact_conv_layer_parameters layer;
  uint64_t batch_size;
  uint8_t single_thread, reserved1[3];
  VELTDataType compute_type;
  uint8_t has_bias, reserved2[23];
  uint8_t activation_alpha[64];          // repeated, in the type of the output; 0 without an activation
};
static_assert(sizeof(conv_kernelpool_params) == 832 && offsetof(conv_kernelpool_params, activation_alpha) == 768);

conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_settings& settings, uint64_t batch_size);

}  // namespace velt
