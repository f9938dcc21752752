// The engine that supports all layers: when it is used, and what serialized records say about it.
#pragma once

#include "ops/convolution/layer.h"

namespace velt {

// The record of a layer. Longer records start with it.
struct compact_convolution_params {
  compact_conv_layer_parameters layer;             // with all groups
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;                       // the least precise type that the model allows; 0: none
  uint8_t is_complete, reserved1[3];
  uint32_t repack_format;                          // of weights that are computed in the graph
};
static_assert(sizeof(compact_convolution_params) == 680);

// The engine's plan for a layer. The host only reads the kernel number. Everything else is for other readers.
struct conv_version_2_params {
  compact_convolution_params given;
  compact_conv_layer_parameters own_layer;         // with a single group
  uint32_t flags, thread_count;
  VELTDataType sums_type;
  uint8_t split_rows, split_columns, split_channels, reserved2;
  uint64_t parts, threads, channel_block, column_block, row_block, part_size, extra_blocks, last_extra;
  compact_conv_layer_parameters working_layer;     // with a pointwise layer as one long row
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

// Returns the plan for a layer, which may have several groups.
conv_version_2_params plan_general_engine(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                          bool has_bias, int32_t target);

// Whether the target is a device that computes the layer in fp16.
bool has_fp16_engine(int32_t target, const conv_layer_parameters& layer, const filter_parameters* parameters);

// required: no other engine supports the layer. has_dedicated_kernel: there is a kernel for exactly this layer.
enum class engine_verdict { rejected, required, has_dedicated_kernel, accepted };
// Returns whether the general engine computes a layer. Layers that other engines support as well are `accepted` with
// `reports_accepted`, and otherwise rejected. Logs the reason of a rejection if dumps of parameters are enabled.
engine_verdict check_general_engine(conv_layer_parameters layer, const filter_parameters* parameters,
                                    bool reports_accepted, int32_t target);

bool is_supported_conv_type(VELTDataType type);

}  // namespace velt
