// The general engine, a convolution algorithm that supports all layers: which layers use it, and its parameters in
// serialized graphs.
#pragma once

#include "ops/convolution/layer.h"

namespace velt {

// The serialized parameters of a convolution layer with static sizes. The parameters of some kernels start with this
// struct.
struct compact_convolution_params {
  compact_conv_layer_parameters layer;             // the whole layer, with all its groups
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;                       // least precise type that the model allows; 0: not specified
  uint8_t is_complete, reserved1[3];
  uint32_t repack_format;                          // how weights are packed if the graph computes them
};
static_assert(sizeof(compact_convolution_params) == 680);

// The serialized parameters of a layer that is computed by the general engine, a convolution algorithm for all layers.
// The host reads only `given` and `kernel_number`. Devices and other programs read the remaining fields.
struct conv_version_2_params {
  compact_convolution_params given;
  compact_conv_layer_parameters own_layer;         // one group of the layer
  uint32_t flags, thread_count;
  VELTDataType sums_type;
  uint8_t split_rows, split_columns, split_channels, reserved2;
  uint64_t parts, threads, channel_block, column_block, row_block, part_size, extra_blocks, last_extra;
  compact_conv_layer_parameters working_layer;     // one group, with images as one long row if the window is 1 x 1
  uint8_t depthwise_groups, reserved3[7];
  uint64_t group_strides[3];
  uint32_t kernel_number;
  uint8_t reserved4[52];
  float activation_alpha[16];
  uint64_t scratch_bytes;
  uint8_t reserved5[56];
};
static_assert(sizeof(conv_version_2_params) == 2304 && offsetof(conv_version_2_params, own_layer) == 680 &&
              offsetof(conv_version_2_params, parts) == 1360 &&
              offsetof(conv_version_2_params, working_layer) == 1424 &&
              offsetof(conv_version_2_params, kernel_number) == 2120 &&
              offsetof(conv_version_2_params, activation_alpha) == 2176 &&
              offsetof(conv_version_2_params, scratch_bytes) == 2240);

// Returns the serialized parameters of the general convolution algorithm for a layer, which may have groups.
conv_version_2_params plan_general_engine(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                          bool has_bias, int32_t target);

// Whether the target is a device whose general convolution algorithm computes this layer in fp16.
bool has_fp16_engine(int32_t target, const conv_layer_parameters& layer, const filter_parameters* parameters);

// Whether a layer is computed by the general engine, a convolution algorithm for all layers.
// - invalid: no, because the general engine doesn't support the layer's parameters
// - required: yes, because no other algorithm supports the layer
// - has_dedicated_kernel: yes, and the general engine has a kernel for exactly these sizes
// - optional: only if no other algorithm is chosen; others support the layer, too
enum class general_engine_use { invalid, required, has_dedicated_kernel, optional };
// Returns whether the general engine computes a layer. For `invalid`, logs the reason if logging of parameters is
// enabled. `parameters` may be null.
general_engine_use decide_general_engine_use(conv_layer_parameters layer, const filter_parameters* parameters,
                                             int32_t target);

bool is_supported_conv_type(VELTDataType type);

}  // namespace velt
