#include "ops/convolution/devices/vxa.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/target.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

bool has_1x1_kernel(const conv_layer_parameters& layer) {
  return layer.w_desc.size[0] == 1 && layer.w_desc.size[1] == 1;
}
// Whether the padding is specified for each of the four sides, instead of for each dimension.
bool has_pads_for_each_side(const conv_layer_parameters& layer) {
  return std::ranges::any_of(layer.pad, [](uint64_t pad) { return pad != 0; });
}

}  // namespace

// --- Special kernels ---------------------------------------------------------------------------------------------

namespace {

constexpr uint64_t max_buffer_bytes = 0x80000;

// Whether the kernel for fp16 images and 3 x 3 windows supports the layer. The kernel's buffers have to fit into
// max_buffer_bytes.
bool fits_fp16_kernel(const conv_layer_parameters& layer) {
  const uint64_t *input_size = layer.i_desc.size, *output_size = layer.o_desc.size, *window_size = layer.w_desc.size,
                 width = input_size[0], height = input_size[1], input_channels = input_size[2];
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;
  const VELTDataType weight_type = layer.w_desc.data_type;
  if (layer.i_desc.data_type != fp16 || layer.o_desc.data_type != fp16 || !is_one_of(weight_type, {fp16, fp32}) ||
      (layer.bias.data && layer.bias.data_type != fp32) || window_size[0] != 3 || window_size[1] != 3)
    return false;
  const uint64_t has_activation = layer.activation.function >= 2;
  const auto fit_into_buffers = [](std::initializer_list<uint64_t> buffer_sizes) {
    return saturating_sum(buffer_sizes) <= max_buffer_bytes;
  };
  const auto has_stride = [&](uint64_t n) { return layer.x_stride == n && layer.y_stride == n; };
  const auto has_padding = [&](uint64_t n) { return layer.x_padding == n && layer.y_padding == n; };
  if (has_stride(2) && has_padding(0))
    return fit_into_buffers({saturating_product({192, align_up(output_size[0], uint64_t{64})}),
                             saturating_product({36, input_channels, align_up(output_size[2], uint64_t{16})}),
                             saturating_product({has_activation, 4, output_size[0], output_size[1]})});
  if (!has_stride(1) || !has_padding(1) || weight_type != fp16) return false;
  if (width <= 14 && height <= 14 &&
      fit_into_buffers({saturating_product({832, input_channels}), 0x4000, has_activation * 1024}))
    return true;
  if (width <= 30 &&
      fit_into_buffers({saturating_product({64 * height + 320, input_channels}), 2048 * height, has_activation * 1024}))
    return true;
  return width >= 32 && fit_into_buffers({align_up(saturating_product({128, width}), uint64_t{4096}),
                                          saturating_product({320, input_channels}),
                                          saturating_product({has_activation, 4, width, height})});
}

}  // namespace

bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation) {
  if (generation == 0 || layer.x_dilation > 1 || layer.y_dilation > 1 || layer.o_desc.size[2] == 1 ||
      has_1x1_kernel(layer) || accumulates_in_16_bits(parameters))
    return false;
  if (fits_fp16_kernel(layer)) return true;
  const auto is_fp32 = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  const uint64_t width = layer.o_desc.size[0];
  return layer.x_stride == 2 && layer.y_stride == 2 && layer.x_padding == 0 && layer.y_padding == 0 &&
         layer.w_desc.size[0] == 3 && layer.w_desc.size[1] == 3 && is_fp32(layer.i_desc) && is_fp32(layer.w_desc) &&
         is_fp32(layer.o_desc) && !layer.activation.function && !layer.bias.data &&
         (width % 64 > 48 || (width % 64 == 0 && width > 64));
}

weight_format conv_special_weight_format(const conv_layer_parameters& layer) {
  return fits_fp16_kernel(layer) ? weight_format::none : weight_format::vxa_special;
}

// --- The engine --------------------------------------------------------------------------------------------------

namespace {

// The combination of a layer's types, which decides on its kernel. General kernels support all types. Kernels for
// fp16_with_fp16_sums and bf16_with_bf16_sums may round sums to 16 bits.
enum class operand_type_class : uint8_t { general, fp32, fp16, bf16, fp16_with_fp16_sums, bf16_with_bf16_sums };

operand_type_class classify_operand_types(int32_t target, const conv_layer_parameters& layer,
                                          const filter_parameters& parameters) {
  const target_hardware hardware = get_target_hardware(target);
  const VELTDataType type = layer.i_desc.data_type;
  const bool has_same_types = layer.w_desc.data_type == type && layer.o_desc.data_type == type,
             has_supported_bias = !layer.bias.data || is_one_of(layer.bias.data_type, {type, VELTDataTypeFloat32}),
             allows_fp16_sums = accumulates_in_16_bits(parameters), is_newest_generation = hardware.vxa_generation >= 3;
  if (has_same_types && type == VELTDataTypeFloat16) {
    if (allows_fp16_sums)
      return has_supported_bias ? operand_type_class::fp16_with_fp16_sums : operand_type_class::general;
    return is_newest_generation && hardware.has_matrix_extension <= 0 ? operand_type_class::fp16
                                                                      : operand_type_class::general;
  }
  if (has_same_types && type == VELTDataTypeBFloat16 && is_newest_generation)
    return !allows_fp16_sums ? operand_type_class::bf16
           : has_supported_bias  ? operand_type_class::bf16_with_bf16_sums
                                : operand_type_class::general;
  const bool is_fp32 = type == VELTDataTypeFloat32 && layer.w_desc.data_type == type;
  return is_fp32 && hardware.vxa_generation >= 2 ? operand_type_class::fp32 : operand_type_class::general;
}

bool is_int8(const conv_layer_parameters& layer) {
  return layer.i_desc.data_type == VELTDataTypeInt8 && layer.w_desc.data_type == VELTDataTypeInt8 &&
         !weights_pack_width(&layer.w_desc);
}

bool has_known_types(const conv_layer_parameters& layer) {
  const auto is_known = [](VELTDataType type) {
    return is_floating(type) || is_one_of(type, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32,
                                                 VELTDataTypeUInt8, VELTDataTypeUInt16, VELTDataTypeUInt32});
  };
  return is_known(layer.i_desc.data_type) && is_known(layer.w_desc.data_type) &&
         (!layer.bias.data || is_known(layer.bias.data_type)) &&
         (is_floating(layer.o_desc.data_type) || layer.o_desc.data_type == VELTDataTypeInt32);
}

bool has_supported_strides(const conv_layer_parameters& layer) {
  const uint64_t x_stride = layer.x_stride, y_stride = layer.y_stride, *window = layer.w_desc.size,
                 window_width = static_cast<uint64_t>(window_span(make_x_axis(layer)));
  if (std::max<uint64_t>(1, x_stride) != std::max<uint64_t>(1, y_stride))
    return report_failure_if_verbose<false>("VELT Convolutions A1: asymmetric strides aren't supported (-S %zu %zu)",
                                            x_stride, y_stride);
  if (x_stride >= 3)
    return report_failure_if_verbose<false>(
        "VELT Convolutions A1: strides larger than 2, aren't supported (-S %zu %zu)", x_stride, y_stride);
  if (is_int8(layer) || x_stride <= 1 || window_width < 17) return true;
  if (layer.x_dilation < 2)
    return report_failure_if_verbose<false>(
        "VELT Convolutions A1   FP Engine: kernel with greater than 16 isn't supported (-K %zu %zu)", window[0],
        window[1]);
  return report_failure_if_verbose<false>(
      "VELT Convolutions A1  FP Engine: kernel with greater than 16 isn't supported (-K %zu %zu), "
      "kernel width after dilation: %zu",
      window[0], window[1], window_width);
}

}  // namespace

bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters) {
  const operand_type_class types = classify_operand_types(target, layer, parameters);
  const uint64_t* const input_size = layer.i_desc.size;
  if (types == operand_type_class::general && !has_supported_strides(layer)) return false;
  if (input_size[0] == 0 || input_size[1] == 0)
    return report_failure_if_verbose<false>("VELT Convolutions A1: input is 0, no computation (-I %zu %zu %zu)",
                                            input_size[0], input_size[1], input_size[2]);
  if ((types == operand_type_class::general || types == operand_type_class::fp32) && !has_known_types(layer))
    return false;
  if (types != operand_type_class::fp16 || layer.groups > 1) {
    if (layer.o_desc.size[2] == 1 && (!has_1x1_kernel(layer) || static_element_count(layer.i_desc) < 18000))
      return false;
    if (has_1x1_kernel(layer) && layer.w_desc.size[2] == 1) return false;
  }
  const auto are_at_most_1 = [](uint64_t x, uint64_t y) { return x <= 1 && y <= 1; };
  if (types != operand_type_class::general || is_int8(layer) || are_at_most_1(layer.x_stride, layer.y_stride) ||
      are_at_most_1(layer.x_dilation, layer.y_dilation))
    return true;
  return report_failure_if_verbose<false>(
      "VELT Convolutions A1: dilation is only supported for 1x1 stride (-DS %zu %zu) (-S %zu %zu)", layer.x_dilation,
      layer.y_dilation, layer.x_stride, layer.y_stride);
}

// --- Its weights and its memory ------------------------------------------------------------------------------------

namespace {

bool has_strides(const conv_layer_parameters& layer) { return layer.x_stride > 1 || layer.y_stride > 1; }

// For layers with strides, kernels copy the input first, so that elements which were a stride apart become contiguous.
// `elements` is the size of this copy. `is_split` tells that large images are copied in several steps.
struct phase_copy_plan {
  uint64_t elements = 0x400001;
  bool is_split = false;
};
phase_copy_plan conv_a1_strided_input_plan(const conv_layer_parameters& layer) {
  constexpr uint64_t max_bytes = 0x400000;
  const uint64_t element_size = element_bytes(layer.i_desc.data_type), *weight_size = layer.w_desc.size;
  if (element_size == 0) return {};
  const bool has_few_weights = saturating_product({weight_size[0], weight_size[1], weight_size[2], weight_size[3],
                                                   element_bytes(layer.w_desc.data_type)}) <= max_bytes;
  const window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  const auto count_phase_elements = [](const window_axis& axis, uint64_t output_size) {
    const auto step = static_cast<uint64_t>(axis.step), window_extent = static_cast<uint64_t>(window_span(axis));
    return saturating_product(
        {((output_size - 1) * step + window_extent + step - 1) / step, std::min(step, window_extent)});
  };
  uint64_t rows_per_copy = layer.o_desc.size[1];
  for (phase_copy_plan plan;; rows_per_copy /= 2, plan.is_split = true) {
    plan.elements = saturating_product({count_phase_elements(x_axis, layer.o_desc.size[0]),
                                        count_phase_elements(y_axis, rows_per_copy), layer.i_desc.size[2]});
    if (layer.y_padding != 0 || saturating_product({plan.elements, element_size}) <= max_bytes || !has_few_weights ||
        rows_per_copy < 2 || rows_per_copy % 2)
      return plan;
  }
}

// Whether the stride between channels is a power of two, so that all channels map to the same cache sets.
bool has_channels_in_same_cache_sets(const conv_layer_parameters& layer) {
  const uint64_t stride = layer.i_desc.stride[2];
  return !has_strides(layer) && static_element_count(layer.i_desc) &&
         saturating_product({stride, element_bytes(layer.i_desc.data_type)}) >= 0x4000 && std::has_single_bit(stride) &&
         layer.i_desc.size[2] > 32;
}

bool needs_padded_input(operand_type_class types, const conv_layer_parameters& layer) {
  const VELTDataType in = layer.i_desc.data_type, weights = layer.w_desc.data_type, out = layer.o_desc.data_type;
  const bool reads_type_directly = types == operand_type_class::fp16_with_fp16_sums ||
                                   types == operand_type_class::bf16_with_bf16_sums ||
                                   types == operand_type_class::bf16 || is_int8(layer);
  if (!reads_type_directly && (weights == VELTDataTypeBFloat16 || out == VELTDataTypeBFloat16 ||
                               !is_one_of(in, {VELTDataTypeFloat16, VELTDataTypeFloat32})))
    return true;
  if (!has_pads(layer)) return false;
  if (types == operand_type_class::bf16_with_bf16_sums) return !has_strides(layer) || has_pads_for_each_side(layer);
  if (types != operand_type_class::fp16_with_fp16_sums || has_pads_for_each_side(layer)) return true;
  if (has_strides(layer)) return false;
  const uint64_t width = layer.o_desc.size[0], has_few_output_channels = layer.o_desc.size[2] <= 32,
                 lanes = (out == VELTDataTypeFloat32 ? 16 : 32) * (has_few_output_channels ? 2 : 1);
  return layer.i_desc.size[0] < 32 ||
         (layer.o_desc.stride[1] == width && !has_1x1_kernel(layer) && layer.o_desc.size[1] >= 2 &&
          static_cast<float>(width) / static_cast<float>(align_up(width, lanes)) < 0.8f);
}

uint64_t conv_a1_padded_input_size(operand_type_class types, const conv_layer_parameters& layer) {
  const VELTDataType in = layer.i_desc.data_type;
  const bool has_8_bit_input = is_one_of(in, {VELTDataTypeInt8, VELTDataTypeUInt8}),
             reads_bf16_directly =
                 types == operand_type_class::bf16_with_bf16_sums || types == operand_type_class::bf16,
             has_bf16_weights_or_output =
                 layer.w_desc.data_type == VELTDataTypeBFloat16 || layer.o_desc.data_type == VELTDataTypeBFloat16,
             is_converted = !reads_bf16_directly && types != operand_type_class::fp16_with_fp16_sums &&
                            !is_int8(layer) &&
                            (has_bf16_weights_or_output || !is_one_of(in, {VELTDataTypeFloat16, VELTDataTypeFloat32}));
  const bool is_16_bit = is_converted ? has_8_bit_input && !has_bf16_weights_or_output
                                      : reads_bf16_directly || (in == VELTDataTypeFloat16 &&
                                                                layer.o_desc.data_type == VELTDataTypeFloat16);
  const auto [left, right, top, bottom] = pads_of(layer);
  return saturating_product({is_int8(layer) ? 1u : is_16_bit ? 2u : 4u, layer.i_desc.size[0] + left + right,
                             layer.i_desc.size[1] + top + bottom, layer.i_desc.size[2]});
}

}  // namespace

weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer) {
  const uint64_t *window_size = layer.w_desc.size, image_elements = static_element_count(layer.i_desc),
                 image_bytes = saturating_product({image_elements, element_bytes(layer.i_desc.data_type)});
  return choose_block_format(
      layer, layer.o_desc.size[2],
      image_bytes > saturating_product({layer.groups, window_size[0], window_size[1], 0x800000}) ||
          (image_elements && has_strides(layer) && conv_a1_strided_input_plan(layer).is_split) ||
          has_channels_in_same_cache_sets(layer));
}

uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights) {
  const operand_type_class types = classify_operand_types(target, layer, parameters);
  const uint64_t element_size = element_bytes(layer.i_desc.data_type), *input_size = layer.i_desc.size,
                 *window_size = layer.w_desc.size;
  const bool is_accelerated_fp32 = get_target_hardware(target).vxa_generation > 1 &&
                                   layer.i_desc.data_type == VELTDataTypeFloat32 &&
                                   layer.w_desc.data_type == VELTDataTypeFloat32;
  uint64_t total_bytes = has_constant_weights ? 0 : repacked_weight_bytes(conv_a1_weight_repack_format(layer), layer);
  const auto add_buffer = [&](std::initializer_list<uint64_t> dimensions) {
    total_bytes = saturating_sum({total_bytes, saturating_product(dimensions)});
  };
  if (has_strides(layer) && (types == operand_type_class::fp16_with_fp16_sums ||
                             types == operand_type_class::bf16_with_bf16_sums || is_accelerated_fp32))
    add_buffer({conv_a1_strided_input_plan(layer).elements, element_size});
  if (needs_padded_input(types, layer)) add_buffer({conv_a1_padded_input_size(types, layer)});
  if ((types == operand_type_class::fp16_with_fp16_sums || is_accelerated_fp32) &&
      has_channels_in_same_cache_sets(layer) && layer.i_desc.stride[1] * element_size % 64 == 0)
    window_size[0] < 2 ? add_buffer({input_size[2], window_size[1], 64})
                       : add_buffer({input_size[2], input_size[0], window_size[1], element_size});
  return total_bytes;
}

}  // namespace velt
