#include "ops/convolution/devices/matrix_extension.h"

#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/target.h"

#include <algorithm>
#include <bit>

namespace velt {

bool conv_sme2_applicable(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters) {
  const VELTDataType type = layer.i_desc.data_type;
  return layer.x_dilation < 2 && get_target_hardware(target).matrix_extension >= 0x20000000 &&
         (accumulates_in_16_bits(parameters) ? type == VELTDataTypeFloat32 : is_floating(type)) &&
         layer.w_desc.data_type == type && layer.o_desc.data_type == type &&
         (!layer.bias.size[0] || layer.bias.data_type == type);
}

namespace {

// A layer's parameters after the conversions that the SME kernels make: a single column becomes a row, and so does a
// whole image if the window is 1 x 1.
struct flattened_layer : conv_layer_parameters {
  explicit flattened_layer(const conv_layer_parameters& layer) : conv_layer_parameters(layer) {
    transpose_if_column(*this);
    if (x_stride == 1) flatten_pointwise(*this);
  }
  uint64_t input_channels() const { return w_desc.size[2]; }           // input channels of a group
  uint64_t element_size() const { return is_fp16_or_bf16(w_desc.data_type) ? 2 : 4; }
  // Whether the stride between channels is a power of two, so that all channels map to the same cache sets.
  bool has_channels_in_same_cache_sets() const {
    const uint64_t stride = i_desc.stride[2];
    return x_stride == 1 && static_element_count(i_desc) && stride >= 0x2000 && std::has_single_bit(stride) &&
           input_channels() > 32;
  }
};

}  // namespace

weight_format conv2d_params_repack_format(const conv_layer_parameters& original) {
  const flattened_layer layer(original);
  const uint64_t *const window_size = layer.w_desc.size, groups = std::max<uint64_t>(1, layer.groups);
  const bool has_large_image = saturating_product({static_element_count(layer.i_desc) / groups, layer.element_size()}) >
                               saturating_product({groups, window_size[0], window_size[1], 0x800000});
  return choose_block_format(layer, layer.o_desc.size[2] / groups,
                             has_large_image || layer.has_channels_in_same_cache_sets());
}

// With strides above 2, kernels copy the input first. The copy has a plane for each phase (position modulo stride), in
// which elements that were a stride apart are contiguous.
uint64_t conv2d_params_scratch_size(const conv_layer_parameters& original) {
  const flattened_layer layer(original);
  const uint64_t* const window_size = layer.w_desc.size;
  if (layer.has_channels_in_same_cache_sets())
    return window_size[0] < 2 ? saturating_product({layer.input_channels(), window_size[1], 64})
                              : saturating_product({layer.i_desc.size[0], layer.input_channels(), window_size[1],
                                                    layer.element_size()});
  if (layer.x_stride <= 2) return 0;
  const auto count_phase_elements = [](const window_axis& axis) {
    const auto step = static_cast<uint64_t>(axis.step), taps = static_cast<uint64_t>(axis.window_size),
               window_extent = static_cast<uint64_t>(axis.dilation) * (taps - 1);
    return saturating_product(
        {std::min(step, taps + window_extent), static_cast<uint64_t>(axis.out_size) + window_extent / step});
  };
  return saturating_product({count_phase_elements(make_x_axis(layer)), count_phase_elements(make_y_axis(layer)),
                             layer.input_channels(), layer.element_size()});
}

}  // namespace velt
