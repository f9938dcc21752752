#include "ops/convolution/devices/matrix_extension.h"

#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/target.h"

#include <algorithm>
#include <bit>

namespace velt {

bool conv_sme2_applicable(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters) {
  if (get_target_hardware(target).matrix_extension < sme2_extension || layer.x_dilation >= 2) return false;
  const VELTDataType type = layer.i_desc.data_type;
  const bool has_16_bit_sums = accumulates_in_16_bits(parameters) && type != VELTDataTypeFloat32;
  if (!is_floating(type) || has_16_bit_sums) return false;
  const bool has_bias = layer.bias.size[0] != 0;
  return layer.w_desc.data_type == type && layer.o_desc.data_type == type &&
         (!has_bias || layer.bias.data_type == type);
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
    constexpr uint64_t min_stride = 0x2000, min_channels = 33;           // elements
    const uint64_t stride = i_desc.stride[2];
    const bool is_static = static_element_count(i_desc) != 0;
    return x_stride == 1 && is_static && stride >= min_stride && std::has_single_bit(stride) &&
           input_channels() >= min_channels;
  }
};

}  // namespace

weight_format conv2d_params_repack_format(const conv_layer_parameters& original) {
  constexpr uint64_t large_image_bytes = 0x800000;         // for each tap of the window, and for each group
  const flattened_layer layer(original);
  const uint64_t groups = std::max<uint64_t>(1, layer.groups), window_width = layer.w_desc.size[0],
                 window_height = layer.w_desc.size[1];
  const uint64_t group_bytes =
      saturating_product({static_element_count(layer.i_desc) / groups, layer.element_size()});
  const bool has_large_image =
      group_bytes > saturating_product({groups, window_width, window_height, large_image_bytes});
  const bool is_general = has_large_image || layer.has_channels_in_same_cache_sets();
  return choose_block_format(layer, layer.o_desc.size[2] / groups, is_general);
}

// Returns the number of elements along an axis of the copy that kernels make for strides above 2. The copy has a plane
// for each phase (position modulo stride), in which elements that were a stride apart are contiguous.
static uint64_t count_phase_elements(const window_axis& axis) {
  const auto step = static_cast<uint64_t>(axis.step), taps = static_cast<uint64_t>(axis.window_size),
             window_extent = static_cast<uint64_t>(axis.dilation) * (taps - 1);
  const uint64_t phase_count = std::min(step, taps + window_extent),
                 elements_per_phase = static_cast<uint64_t>(axis.out_size) + window_extent / step;
  return saturating_product({phase_count, elements_per_phase});
}

// Returns the scratch size in bytes of the kernels for SME, the matrix extension of some devices. They copy a part of
// the input in two cases:
// - All channels map to the same cache sets.
// - Strides are above 2. Elements that were a stride apart then become contiguous: with a stride of 3, the copy has a
//   plane for the columns 0, 3, 6, ..., one for the columns 1, 4, 7, ..., and so on (see `count_phase_elements`).
uint64_t conv2d_params_scratch_size(const conv_layer_parameters& original) {
  const flattened_layer layer(original);
  const uint64_t window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1];
  if (layer.has_channels_in_same_cache_sets()) {           // kernels copy the rows of a window first
    // With a window of one column, they only copy the cache line of each row that they read next.
    constexpr uint64_t cache_line_bytes = 64;
    if (window_width < 2) return saturating_product({layer.input_channels(), window_height, cache_line_bytes});
    return saturating_product(
        {layer.i_desc.size[0], layer.input_channels(), window_height, layer.element_size()});
  }
  if (layer.x_stride <= 2) return 0;
  return saturating_product({count_phase_elements(make_x_axis(layer)), count_phase_elements(make_y_axis(layer)),
                             layer.input_channels(), layer.element_size()});
}

}  // namespace velt
