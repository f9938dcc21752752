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
         (keeps_narrow_sums(parameters) ? type == VELTDataTypeFloat32 : is_floating(type)) &&
         layer.w_desc.data_type == type && layer.o_desc.data_type == type &&
         (!layer.bias.size[0] || layer.bias.data_type == type);
}

namespace {

// The layer as these kernels compute it: columns become rows, and so do whole images if the kernel is 1 x 1.
struct normalized_layer : conv_layer_parameters {
  explicit normalized_layer(const conv_layer_parameters& given) : conv_layer_parameters(given) {
    turn_column_into_row(*this);
    if (x_stride == 1) flatten_pointwise(*this);
  }
  uint64_t inputs() const { return w_desc.size[2]; }                   // of one group
  uint64_t element_size() const { return is_fp16_or_bf16(w_desc.data_type) ? 2 : 4; }
  // Whether the distance of channels is a power of two, so that they map to the same cache sets.
  bool has_aliased_channels() const {
    const uint64_t stride = i_desc.stride[2];
    return x_stride == 1 && count_elements(i_desc) && stride >= 0x2000 && std::has_single_bit(stride) && inputs() > 32;
  }
};

}  // namespace

weight_format conv2d_params_repack_format(const conv_layer_parameters& given) {
  const normalized_layer layer(given);
  const uint64_t *const window = layer.w_desc.size, groups = std::max<uint64_t>(1, layer.groups);
  const bool is_large = saturating_product({count_elements(layer.i_desc) / groups, layer.element_size()}) >
                        saturating_product({groups, window[0], window[1], 0x800000});
  return choose_block_format(layer, layer.o_desc.size[2] / groups, is_large || layer.has_aliased_channels());
}

// For strides above 2, the input is copied in phases, so that elements which are a stride apart become contiguous.
uint64_t conv2d_params_scratch_size(const conv_layer_parameters& given) {
  const normalized_layer layer(given);
  const uint64_t* const window = layer.w_desc.size;
  if (layer.has_aliased_channels())
    return window[0] < 2 ? saturating_product({layer.inputs(), window[1], 64})
                         : saturating_product({layer.i_desc.size[0], layer.inputs(), window[1], layer.element_size()});
  if (layer.x_stride <= 2) return 0;
  const auto phases = [](const window_axis& axis) {
    const auto step = static_cast<uint64_t>(axis.step), taps = static_cast<uint64_t>(axis.window),
               window_extent = static_cast<uint64_t>(axis.dilation) * (taps - 1);
    return saturating_product(
        {std::min(step, taps + window_extent), static_cast<uint64_t>(axis.out) + window_extent / step});
  };
  return saturating_product({phases(columns_of(layer)), phases(rows_of(layer)), layer.inputs(), layer.element_size()});
}

}  // namespace velt
