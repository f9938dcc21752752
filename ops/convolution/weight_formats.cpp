#include "ops/convolution/weight_formats.h"

#include "foundation/element.h"
#include "kernels/convolution/weights.h"

namespace velt {

VELTDataLayout weights_layout(weight_format format) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (!layout) return VELTDataLayoutConvolutionWeightsOIHW;
  return layout->is_general && packs_each_group(format) ? 0x41040 : layout->layout;
}

weight_format choose_block_format(const conv_layer_parameters& layer, uint64_t output_channels, bool is_general) {
  const bool is_16_bit = velt::is_fp16_or_bf16(layer.w_desc.data_type);
  const auto choose_by_type = [&](weight_format format_16_bit, weight_format format_fp32) {
    return is_16_bit ? format_16_bit : format_fp32;
  };
  const weight_format format = is_general || output_channels == 1
                                   ? choose_by_type(weight_format::vxa_general_fp16, weight_format::vxa_general_fp32)
                               : output_channels >= 64 && layer.o_desc.size[0] <= (is_16_bit ? 32 : 16)
                                   ? choose_by_type(weight_format::fp16_block64, weight_format::fp32_block64)
                                   : choose_by_type(weight_format::fp16_block32, weight_format::fp32_block32);
  return layer.groups >= 2 ? with_separate_groups(format) : format;
}

size_t repacked_weight_count(weight_format format, size_t output_channels, size_t groups, size_t weights_per_output) {
  const weight_block_layout* const layout = find_weight_layout(format);
  if (!layout) return 0;
  if (!packs_each_group(format)) groups = 1;
  return groups * packed_panel_floats(output_channels / groups, weights_per_output,
                                      channels_per_block(*layout, output_channels / groups));
}
uint64_t repacked_weight_bytes(weight_format format, const conv_layer_parameters& layer) {
  const size_t* const size = layer.w_desc.size;
  const uint64_t weights_per_output = saturating_product({size[0], size[1], size[2]});
  return saturating_product({repacked_weight_count(format, size[3], layer.groups, weights_per_output),
                             element_bytes(layer.w_desc.data_type)});
}

}  // namespace velt
