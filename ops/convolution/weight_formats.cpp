#include "ops/convolution/weight_formats.h"

#include "foundation/element.h"
#include "kernels/convolution/weights.h"

namespace velt {

VELTDataLayout layout_of_weights(weight_format format) {
  const weight_order* const order = find_weight_order(format);
  if (!order) return VELTDataLayoutConvolutionWeightsOIHW;
  return order->is_general && packs_each_group(format) ? 0x41040 : order->layout;
}

weight_format choose_block_format(const conv_layer_parameters& layer, uint64_t outputs, bool is_general) {
  const bool is_half = velt::is_fp16_or_bf16(layer.w_desc.data_type);
  const auto choose = [&](weight_format half, weight_format single) { return is_half ? half : single; };
  const weight_format format = is_general || outputs == 1
                                   ? choose(weight_format::vxa_general_fp16, weight_format::vxa_general_fp32)
                               : outputs >= 64 && layer.o_desc.size[0] <= (is_half ? 32 : 16)
                                   ? choose(weight_format::fp16_block64, weight_format::fp32_block64)
                                   : choose(weight_format::fp16_block32, weight_format::fp32_block32);
  return layer.groups >= 2 ? for_each_group(format) : format;
}

size_t repacked_weight_count(weight_format format, size_t outputs, size_t groups, size_t inputs) {
  const weight_order* const order = find_weight_order(format);
  if (!order) return 0;
  if (!packs_each_group(format)) groups = 1;
  return groups * panel_elements(outputs / groups, inputs, width_of_blocks(*order, outputs / groups));
}
uint64_t repacked_weight_bytes(weight_format format, const conv_layer_parameters& layer) {
  const size_t* const size = layer.w_desc.size;
  const uint64_t inputs = capped_product({size[0], size[1], size[2]});
  return capped_product({repacked_weight_count(format, size[3], layer.groups, inputs),
                         element_bytes(layer.w_desc.data_type)});
}

}  // namespace velt
