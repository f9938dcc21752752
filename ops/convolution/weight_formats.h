// Layouts of packed convolution weights. Serialized graphs contain the numbers of the formats.
#pragma once

#include "foundation/layout.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <iterator>

namespace velt {

enum class weight_format : uint32_t {
  none,
  fp16_block32,        // blocks of 32 output channels: [block][input channel][row][column][32]
  fp32_block32,
  fp32_dense,
  vxa_special,         // the vxa_... formats are only for matrix accelerators; the compiler can't pack them
  vxa_general_fp16,
  vxa_general_fp32,
  fp16_block64,
  fp16_paired32,       // blocks of 32 output channels, in which channels i and i + 16 are adjacent
  fp16_paired64,
  fp16_block16,
  fp32_block64,
  uint4_block64,       // blocks of 64 output channels: [block][row][column][input channel][64]
  each_group = 0x100   // flag that is added to another format: each group is packed separately
};

constexpr bool packs_each_group(weight_format format) { return uint32_t(format) & uint32_t(weight_format::each_group); }
constexpr weight_format with_separate_groups(weight_format format) {
  return weight_format(uint32_t(format) | uint32_t(weight_format::each_group));
}

struct weight_block_layout {
  weight_format format;
  VELTDataType type;
  VELTDataLayout layout;
  size_t block_channels;                 // number of output channels in a block
  bool interleaves_halves = false;
  bool pads_single_output = false;       // a layer with one output channel is padded with zeros to a full block
  bool is_general = false;               // one block has all output channels; `layout` isn't used if each group is
                                         // packed separately
};
// Layouts that only serialized graphs contain
enum : VELTDataLayout { interleaved_panels_of_32 = 0x40020, interleaved_panels_of_64 };

inline constexpr weight_block_layout weight_block_layouts[] = {
    {weight_format::fp16_block32, VELTDataTypeFloat16, panels_of_32, 32},
    {weight_format::fp32_block32, VELTDataTypeFloat32, panels_of_32, 32},
    {weight_format::fp32_dense, VELTDataTypeFloat32, VELTDataLayoutConvolutionWeightsOIHW, 1},
    {.format = weight_format::vxa_general_fp16,
     .type = VELTDataTypeFloat16,
     .layout = VELTDataLayoutConvolutionWeightsOIHW,
     .block_channels = 32,
     .pads_single_output = true,
     .is_general = true},
    {.format = weight_format::vxa_general_fp32,
     .type = VELTDataTypeFloat32,
     .layout = VELTDataLayoutConvolutionWeightsOIHW,
     .block_channels = 16,
     .pads_single_output = true,
     .is_general = true},
    {weight_format::fp16_block64, VELTDataTypeFloat16, panels_of_64, 64},
    {.format = weight_format::fp16_paired32,
     .type = VELTDataTypeFloat16,
     .layout = interleaved_panels_of_32,
     .block_channels = 32,
     .interleaves_halves = true,
     .pads_single_output = true},
    {.format = weight_format::fp16_paired64,
     .type = VELTDataTypeFloat16,
     .layout = interleaved_panels_of_64,
     .block_channels = 64,
     .interleaves_halves = true,
     .pads_single_output = true},
    {weight_format::fp16_block16, VELTDataTypeFloat16, panels_of_16, 16},
    {weight_format::fp32_block64, VELTDataTypeFloat32, panels_of_64, 64},
    {.format = weight_format::uint4_block64,
     .type = VELTDataTypeUInt4,
     .layout = panels_of_64,
     .block_channels = 64,
     .pads_single_output = true}};

// Returns the layout of a format, or null if weight_block_layouts doesn't have it. Ignores the flag each_group.
constexpr const weight_block_layout* find_weight_layout(weight_format format) {
  const auto base_format = weight_format(uint32_t(format) & ~uint32_t(weight_format::each_group));
  const auto* const found = std::ranges::find(weight_block_layouts, base_format, &weight_block_layout::format);
  return found == std::end(weight_block_layouts) ? nullptr : found;
}

// Returns the number of output channels in a block. A single output channel is only padded for some layouts.
constexpr size_t channels_per_block(const weight_block_layout& layout, size_t output_channels) {
  return output_channels > 1 || layout.pads_single_output ? layout.block_channels : 1;
}

VELTDataLayout weights_layout(weight_format format);

// repacked_weight_count returns the number of elements of packed weights, and repacked_weight_bytes their size in
// bytes. Both return 0 if weight_block_layouts doesn't have the format.
size_t repacked_weight_count(weight_format format, size_t output_channels, size_t groups, size_t weights_per_output);
uint64_t repacked_weight_bytes(weight_format format, const conv_layer_parameters& layer);

// Returns the weight format for a kernel of a matrix accelerator (VXA or SME): with `is_general`, one block for all
// output channels, and else blocks of 32 or 64, depending on `output_channels` and the width of the output.
weight_format choose_block_format(const conv_layer_parameters& layer, uint64_t output_channels, bool is_general);

}  // namespace velt
