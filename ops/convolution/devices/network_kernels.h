// Kernels of devices that are written for particular layers of particular networks: those with KERNELPOOL in their
// names. Here they are only compiled for: graphs carry their ids, and weights in the order that each of them reads.
#pragma once

#include "ops/convolution/choice.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Their ids: so many for kernels without the VXA, then as many for each generation of it.
inline constexpr uint32_t first_network_kernel = 0x10000, network_ids = 0x1000;

// 0: none is written for this layer.
uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& layer, const conv_choice& given);

// What else the compiler has to know of one.
weight_format conv_kernelpool_repack_format(uint32_t id);
uint64_t conv_kernelpool_scratch_size(uint32_t id);

struct conv_kernelpool_params {
  uint32_t group;                        // 256, 512, ...: the hardware
  uint8_t reserved0[60];
  compact_conv_layer_parameters layer;
  uint64_t batch_size;
  uint8_t single_thread, reserved1[3];
  VELTDataType compute_type;
  uint8_t has_bias, reserved2[23];
  uint8_t activation_alpha[64];          // copies in the type of the output, where there is an activation
};
static_assert(sizeof(conv_kernelpool_params) == 832 && offsetof(conv_kernelpool_params, activation_alpha) == 768);

conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_choice& given, uint64_t batch_size);

}  // namespace velt
