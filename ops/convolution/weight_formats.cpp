/*
 * Picks a packed format for a layer's weights, and derives the tensor layout and packed size from
 * the format's table entry. The flag each_group travels inside the format: choosing adds it for
 * grouped layers, and the size calculation reads it back to split the output channels.
 */
#include "ops/convolution/weight_formats.h"

#include "foundation/element.h"
#include "kernels/convolution/weights.h"

namespace velt {

VELTDataLayout weights_layout(weight_format format) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (!layout) return VELTDataLayoutConvolutionWeightsOIHW;
  constexpr VELTDataLayout separately_packed_groups = 0x41040;       // a layout that only graphs for devices contain
  return layout->is_general && packs_each_group(format) ? separately_packed_groups : layout->layout;
}

weight_format choose_block_format(const conv_layer_parameters& layer, uint64_t output_channels, bool is_general) {
  const bool is_16_bit = velt::is_fp16_or_bf16(layer.w_desc.data_type);
  // With fp32 weights and 64 output channels, an output width of 16 gives blocks of 64, and a
  // width of 17 blocks of 32.
  const uint64_t max_width_for_block64 = is_16_bit ? 32 : 16;
  weight_format format = is_16_bit ? weight_format::fp16_block32 : weight_format::fp32_block32;
  // A single output channel also takes the general formats, since their table entries pad it to a
  // full block.
  if (is_general || output_channels == 1)
    format = is_16_bit ? weight_format::vxa_general_fp16 : weight_format::vxa_general_fp32;
  else if (output_channels >= 64 && layer.o_desc.size[0] <= max_width_for_block64)
    format = is_16_bit ? weight_format::fp16_block64 : weight_format::fp32_block64;
  return layer.groups >= 2 ? with_separate_groups(format) : format;
}

size_t repacked_weight_count(weight_format format, size_t output_channels, size_t groups, size_t weights_per_output) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (!layout) return 0;
  // The division drops a remainder, so output_channels must be a multiple of groups. With the
  // flag, 64 channels in 2 groups become 2 parts of 32.
  const size_t part_count = packs_each_group(format) ? groups : 1, outputs_per_part = output_channels / part_count;
  return part_count * packed_panel_floats(outputs_per_part, weights_per_output,
                                          channels_per_block(*layout, outputs_per_part));
}
uint64_t repacked_weight_bytes(weight_format format, const conv_layer_parameters& layer) {
  const size_t* const size = layer.w_desc.size;
  const uint64_t weights_per_output = saturating_product({size[0], size[1], size[2]});
  return saturating_product({repacked_weight_count(format, size[3], layer.groups, weights_per_output),
                             element_bytes(layer.w_desc.data_type)});
}

}  // namespace velt
