// The orders in which kernels read constant weights. Their numbers stand in stored graphs.
#pragma once

#include <velt/types.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>

namespace velt {

enum class weight_format : uint32_t {
  none,
  fp16_block32,        // [block][input channel][row][column][32 output channels]
  fp32_block32,
  fp32_dense,
  fp16_block64 = 7,
  fp16_paired32,       // the two halves of a block take turns
  fp16_paired64,
  fp16_block16,
  fp32_block64,
  uint4_block64        // [block][row][column][input channel][64]
};

struct weight_order {
  weight_format format;
  VELTDataType type;
  VELTDataLayout layout;
  size_t width;                          // output channels side by side
  bool is_paired;
};
inline constexpr weight_order weight_orders[] = {
    {weight_format::fp16_block32, VELTDataTypeFloat16, 0x40010, 32, false},
    {weight_format::fp32_block32, VELTDataTypeFloat32, 0x40010, 32, false},
    {weight_format::fp32_dense, VELTDataTypeFloat32, VELTDataLayoutConvolutionWeightsOIHW, 1, false},
    {weight_format::fp16_block64, VELTDataTypeFloat16, 0x40011, 64, false},
    {weight_format::fp16_paired32, VELTDataTypeFloat16, 0x40020, 32, true},
    {weight_format::fp16_paired64, VELTDataTypeFloat16, 0x40021, 64, true},
    {weight_format::fp16_block16, VELTDataTypeFloat16, 0x40012, 16, false},
    {weight_format::fp32_block64, VELTDataTypeFloat32, 0x40011, 64, false},
    {weight_format::uint4_block64, VELTDataTypeUInt4, 0x40011, 64, false}};

// Null for `none`.
constexpr const weight_order* find_weight_order(weight_format format) {
  const auto* const found = std::ranges::find(weight_orders, format, &weight_order::format);
  return found == std::end(weight_orders) ? nullptr : found;
}

}  // namespace velt
