// Device kernels that are written for particular layers of particular networks, with KERNELPOOL in their names. The
// host only compiles graphs for them: it chooses the kernel id, and packs weights in the layout of the kernel.
#pragma once

#include "ops/convolution/choice.h"
#include "ops/convolution/weight_formats.h"

namespace velt {

// Ids of the device kernels that are written for particular networks. The first 0x1000 ids are for devices without a
// VXA (a matrix accelerator), and the next ones for VXA generations 1, 2 and 3.
inline constexpr uint32_t first_network_kernel_id = 0x10000, network_ids_per_generation = 0x1000;

// Returns the id of the device kernel that is written for exactly this layer, or 0 if there is none.
uint32_t conv_kernelpool_choose_kernel(const conv_layer_parameters& layer, const conv_settings& settings);

// Returns the format in which a kernel needs the weights.
weight_format conv_kernelpool_repack_format(uint32_t id);
// Returns the size of a kernel's scratch memory in bytes.
uint64_t conv_kernelpool_scratch_size(uint32_t id);

struct conv_kernelpool_params {
  uint32_t group;                        // 256 for kernels without a VXA (matrix accelerator), 512 for VXA generation
                                         // 1, ...
  uint8_t reserved0[60];
  compact_conv_layer_parameters layer;
  uint64_t batch_size;
  uint8_t single_thread, reserved1[3];
  VELTDataType compute_type;
  uint8_t has_bias, reserved2[23];
  uint8_t activation_alpha[64];          // alpha as fp16 or fp32, repeated; 0: no activation
};
static_assert(sizeof(conv_kernelpool_params) == 832 && offsetof(conv_kernelpool_params, activation_alpha) == 768);

conv_kernelpool_params conv_kernelpool_make_params(uint32_t id, const conv_layer_parameters& layer,
                                                   const conv_settings& settings, uint64_t batch_size);

}  // namespace velt
