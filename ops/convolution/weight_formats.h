// The orders in which kernels read constant weights. Their numbers stand in stored graphs.
#pragma once

#include "foundation/layout.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <iterator>

namespace velt {

enum class weight_format : uint32_t {
  none,
  fp16_block32,        // [block][input channel][row][column][32 output channels]
  fp32_block32,
  fp32_dense,
  vxa_special,         // the next three are known to devices alone: nothing here packs them
  vxa_general_fp16,
  vxa_general_fp32,
  fp16_block64,
  fp16_paired32,       // the two halves of a block take turns
  fp16_paired64,
  fp16_block16,
  fp32_block64,
  uint4_block64,       // [block][row][column][input channel][64]
  each_group = 0x100   // added to one of the others: each group is packed on its own
};

constexpr bool packs_each_group(weight_format format) { return uint32_t(format) & uint32_t(weight_format::each_group); }
constexpr weight_format for_each_group(weight_format format) {
  return weight_format(uint32_t(format) | uint32_t(weight_format::each_group));
}

struct weight_order {
  weight_format format;
  VELTDataType type;
  VELTDataLayout layout;
  size_t width;                          // output channels side by side
  bool is_paired = false;
  bool fills_blocks = false;             // also for a single output channel
  bool is_general = false;               // one block as wide as needed, in a layout of its own where there are groups
};
inline constexpr weight_order weight_orders[] = {
    {weight_format::fp16_block32, VELTDataTypeFloat16, panels_of_32, 32},
    {weight_format::fp32_block32, VELTDataTypeFloat32, panels_of_32, 32},
    {weight_format::fp32_dense, VELTDataTypeFloat32, VELTDataLayoutConvolutionWeightsOIHW, 1},
    {weight_format::vxa_general_fp16, VELTDataTypeFloat16, VELTDataLayoutConvolutionWeightsOIHW, 32, false, true, true},
    {weight_format::vxa_general_fp32, VELTDataTypeFloat32, VELTDataLayoutConvolutionWeightsOIHW, 16, false, true, true},
    {weight_format::fp16_block64, VELTDataTypeFloat16, panels_of_64, 64},
    {weight_format::fp16_paired32, VELTDataTypeFloat16, 0x40020, 32, true, true},
    {weight_format::fp16_paired64, VELTDataTypeFloat16, 0x40021, 64, true, true},
    {weight_format::fp16_block16, VELTDataTypeFloat16, panels_of_16, 16},
    {weight_format::fp32_block64, VELTDataTypeFloat32, panels_of_64, 64},
    {weight_format::uint4_block64, VELTDataTypeUInt4, panels_of_64, 64, false, true}};

// How each group is packed, or all of them together; null where nothing changes.
constexpr const weight_order* find_weight_order(weight_format format) {
  const auto one = weight_format(uint32_t(format) & ~uint32_t(weight_format::each_group));
  const auto* const found = std::ranges::find(weight_orders, one, &weight_order::format);
  return found == std::end(weight_orders) ? nullptr : found;
}

// Side by side: a single output channel has no neighbours.
constexpr size_t width_of_blocks(const weight_order& order, size_t outputs) {
  return outputs > 1 || order.fills_blocks ? order.width : 1;
}

VELTDataLayout layout_of_weights(weight_format format);

// Elements of `outputs` channels with `inputs` weights each; 0 where nothing changes.
size_t repacked_weight_count(weight_format format, size_t outputs, size_t groups, size_t inputs);
uint64_t repacked_weight_bytes(weight_format format, const conv_layer_parameters& layer);

// The VXA reads blocks of 64 or 32 output channels or, where `is_general`, all channels side by side. `outputs`
// are those that decide.
weight_format choose_block_format(const conv_layer_parameters& layer, uint64_t outputs, bool is_general);

}  // namespace velt
