// The engine that takes every layer: when it is wanted, and what stored records say about it.
#pragma once

#include "ops/convolution/layer.h"

namespace velt {

// The record of a layer, and the beginning of longer ones.
struct compact_convolution_params {
  compact_conv_layer_parameters layer;             // with all groups
  uint8_t has_bias, single_thread;
  uint16_t reserved0;
  VELTDataType compute_type;                       // the least precise one that the model allows; 0: none
  uint8_t is_complete, reserved1[3];
  uint32_t repack_format;                          // for weights that are computed in the graph
};
static_assert(sizeof(compact_convolution_params) == 680);

// Everything that the engine decided for a layer. Only the kernel number is read here; the plan serves other readers.
struct conv_version_2_params {
  compact_convolution_params given;
  compact_conv_layer_parameters own_layer;         // of one group
  uint32_t flags, thread_count;
  VELTDataType sums_type;
  uint8_t split_rows, split_columns, split_channels, reserved2;
  uint64_t parts, threads, channel_block, column_block, row_block, part_size, extra_blocks, last_extra;
  compact_conv_layer_parameters working_layer;     // a pointwise layer is one long row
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

// `layer` may have several groups.
conv_version_2_params plan_general_engine(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                          bool has_bias, int32_t target);

// Whether some devices compute the layer in half precision.
bool has_half_engine(int32_t target, const conv_layer_parameters& layer, const filter_parameters* parameters);

// `needed`: no other engine takes the layer; `has_kernel`: a dedicated one exists for exactly this layer.
enum class engine_verdict { refused, needed, has_kernel, accepted };
// `accepted`, for layers that others take as well, is only answered if the caller wants it; else these are refused,
// too. Refusals send a message where the parameters of layers are logged.
engine_verdict check_general_engine(conv_layer_parameters layer, const filter_parameters* parameters,
                                    bool wants_accepted, int32_t target);

bool is_convolved_type(VELTDataType type);

}  // namespace velt
