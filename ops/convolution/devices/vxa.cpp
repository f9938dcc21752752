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
// Whether the padding differs on opposite sides. `set_pads` only stores it in `pad` in this case.
bool has_asymmetric_padding(const conv_layer_parameters& layer) {
  return std::ranges::any_of(layer.pad, [](uint64_t pad) { return pad != 0; });
}

}  // namespace

// --- Special kernels ---------------------------------------------------------------------------------------------

namespace {

bool has_stride(const conv_layer_parameters& layer, uint64_t n) { return layer.x_stride == n && layer.y_stride == n; }
bool has_padding(const conv_layer_parameters& layer, uint64_t n) {
  return layer.x_padding == n && layer.y_padding == n;
}

// Whether the buffers of a special kernel together stay below the limit for such kernels. Sizes are in bytes.
bool fit_into_limit(std::initializer_list<uint64_t> buffer_sizes) {
  constexpr uint64_t max_buffer_bytes = 0x80000;
  return saturating_sum(buffer_sizes) <= max_buffer_bytes;
}

// The numbers in the next two functions are the bytes that the buffers of the kernels need for each element.

// Whether the buffers of the kernel for 3 x 3 windows with strides of 2 are small enough for this fp16 layer.
bool fits_strided_kernel(const conv_layer_parameters& layer, bool has_activation) {
  const uint64_t input_channels = layer.i_desc.size[2], width = layer.o_desc.size[0], height = layer.o_desc.size[1],
                 output_channels = layer.o_desc.size[2];
  return fit_into_limit({saturating_product({192, align_up(width, uint64_t{64})}),
                       saturating_product({36, input_channels, align_up(output_channels, uint64_t{16})}),
                       has_activation ? saturating_product({4, width, height}) : 0});
}

// Whether one of the kernels for 3 x 3 windows with strides and padding of 1 supports the size of this fp16 layer. They
// are for small, medium and large images. Each kernel has buffers for the input and the weights, and for the activation
// if there is one, which together must not exceed a limit. The factors are the bytes that a kernel needs for each
// channel, row or column.
bool fits_unstrided_kernel(const conv_layer_parameters& layer, bool has_activation) {
  const uint64_t width = layer.i_desc.size[0], height = layer.i_desc.size[1], input_channels = layer.i_desc.size[2];
  const uint64_t activation_bytes = has_activation ? 1024 : 0;
  const bool fits_small_kernel =
      width <= 14 && height <= 14 &&
      fit_into_limit({saturating_product({832, input_channels}), 0x4000, activation_bytes});
  const bool fits_medium_kernel =
      width <= 30 &&
      fit_into_limit({saturating_product({64 * height + 320, input_channels}), 2048 * height, activation_bytes});
  const bool fits_large_kernel =
      width >= 32 && fit_into_limit({align_up(saturating_product({128, width}), uint64_t{4096}),
                                   saturating_product({320, input_channels}),
                                   has_activation ? saturating_product({4, width, height}) : 0});
  return fits_small_kernel || fits_medium_kernel || fits_large_kernel;
}

// Whether a kernel for fp16 images and 3 x 3 windows supports the layer.
bool fits_fp16_kernel(const conv_layer_parameters& layer) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;
  const VELTDataType weight_type = layer.w_desc.data_type;
  if (layer.i_desc.data_type != fp16 || layer.o_desc.data_type != fp16) return false;
  if (!is_one_of(weight_type, {fp16, fp32}) || (layer.bias.data && layer.bias.data_type != fp32)) return false;
  if (layer.w_desc.size[0] != 3 || layer.w_desc.size[1] != 3) return false;

  const bool has_activation = layer.activation.function > VELTActivationFunctionReLU;    // ReLU needs no memory
  if (has_stride(layer, 2) && has_padding(layer, 0)) return fits_strided_kernel(layer, has_activation);
  if (!has_stride(layer, 1) || !has_padding(layer, 1) || weight_type != fp16) return false;
  return fits_unstrided_kernel(layer, has_activation);
}

}  // namespace

// Special kernels of the VXA (a matrix accelerator) are for 3 x 3 windows. There are several for fp16 images, and one
// for fp32 images. They need more than one output channel.
bool conv_special_kernel_applies(const conv_layer_parameters& layer, const filter_parameters& parameters,
                                 int32_t generation) {
  if (generation == 0 || accumulates_in_16_bits(parameters)) return false;
  if (layer.x_dilation > 1 || layer.y_dilation > 1 || layer.o_desc.size[2] == 1 || has_1x1_kernel(layer)) return false;
  if (fits_fp16_kernel(layer)) return true;

  // The kernel for fp32 images and 3 x 3 windows with strides of 2
  const auto is_fp32 = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  if (!is_fp32(layer.i_desc) || !is_fp32(layer.w_desc) || !is_fp32(layer.o_desc)) return false;
  if (layer.w_desc.size[0] != 3 || layer.w_desc.size[1] != 3) return false;
  if (!has_stride(layer, 2) || !has_padding(layer, 0) || layer.activation.function || layer.bias.data) return false;
  // The kernel computes blocks of 64 columns. The last one must be nearly full, or there must be several full ones.
  const uint64_t width = layer.o_desc.size[0], remaining_columns = width % 64;
  const bool is_last_block_nearly_full = remaining_columns > 48;
  const bool has_several_full_blocks = remaining_columns == 0 && width > 64;
  return is_last_block_nearly_full || has_several_full_blocks;
}

weight_format conv_special_weight_format(const conv_layer_parameters& layer) {
  return fits_fp16_kernel(layer) ? weight_format::none : weight_format::vxa_special;
}

// --- The engine --------------------------------------------------------------------------------------------------

namespace {

// The combination of a layer's types, which decides on its kernel. General kernels support all types. Kernels for
// fp16_with_fp16_sums and bf16_with_bf16_sums may round sums to 16 bits.
enum class operand_type_class : uint8_t { general, fp32, fp16, bf16, fp16_with_fp16_sums, bf16_with_bf16_sums };

// Returns the class whose kernels compute the layer: that of its types if the target has kernels for them, and
// otherwise `general`. Only kernels with 16-bit sums restrict the type of the bias.
operand_type_class classify_operand_types(int32_t target, const conv_layer_parameters& layer,
                                          const filter_parameters& parameters) {
  const target_hardware hardware = get_target_hardware(target);
  const VELTDataType type = layer.i_desc.data_type;
  const bool is_newest_generation = hardware.vxa_generation >= 3;
  const bool allows_16_bit_sums = accumulates_in_16_bits(parameters);
  const bool has_fp32_operands = type == VELTDataTypeFloat32 && layer.w_desc.data_type == type;
  if (has_fp32_operands) return hardware.vxa_generation >= 2 ? operand_type_class::fp32 : operand_type_class::general;

  const bool has_same_types = layer.w_desc.data_type == type && layer.o_desc.data_type == type;
  const bool has_supported_bias = !layer.bias.data || is_one_of(layer.bias.data_type, {type, VELTDataTypeFloat32});
  if (has_same_types && type == VELTDataTypeFloat16) {
    if (allows_16_bit_sums && has_supported_bias) return operand_type_class::fp16_with_fp16_sums;
    // Devices that also have a matrix extension lack this kernel.
    const bool has_fp16_kernel = is_newest_generation && hardware.has_matrix_extension <= 0;
    if (!allows_16_bit_sums && has_fp16_kernel) return operand_type_class::fp16;
  }
  if (has_same_types && type == VELTDataTypeBFloat16 && is_newest_generation) {
    if (!allows_16_bit_sums) return operand_type_class::bf16;
    if (has_supported_bias) return operand_type_class::bf16_with_bf16_sums;
  }
  return operand_type_class::general;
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

// Whether the general kernel of A1 supports the strides of the layer. A1 is the general convolution algorithm of the
// VXA (a matrix accelerator). Otherwise logs the reason if logging of parameters is enabled.
bool has_supported_strides(const conv_layer_parameters& layer) {
  const uint64_t x_stride = layer.x_stride, y_stride = layer.y_stride;
  if (std::max<uint64_t>(1, x_stride) != std::max<uint64_t>(1, y_stride))
    return report_failure_if_verbose<false>("VELT Convolutions A1: asymmetric strides aren't supported (-S %zu %zu)",
                                            x_stride, y_stride);
  if (x_stride >= 3)
    return report_failure_if_verbose<false>(
        "VELT Convolutions A1: strides larger than 2, aren't supported (-S %zu %zu)", x_stride, y_stride);

  constexpr uint64_t max_strided_window = 16;
  const uint64_t window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1],
                 dilated_width = static_cast<uint64_t>(window_span(make_x_axis(layer)));
  if (is_int8(layer) || x_stride <= 1 || dilated_width <= max_strided_window) return true;
  if (layer.x_dilation < 2)
    return report_failure_if_verbose<false>(
        "VELT Convolutions A1   FP Engine: kernel with greater than 16 isn't supported (-K %zu %zu)", window_width,
        window_height);
  return report_failure_if_verbose<false>(
      "VELT Convolutions A1  FP Engine: kernel with greater than 16 isn't supported (-K %zu %zu), "
      "kernel width after dilation: %zu",
      window_width, window_height, dilated_width);
}

// Whether the layer has so many channels that it uses the VXA. With a single output channel, only large images with a
// 1 x 1 window do.
bool has_enough_channels(const conv_layer_parameters& layer) {
  constexpr uint64_t min_elements_for_single_output = 18000;
  const uint64_t input_channels = layer.w_desc.size[2], output_channels = layer.o_desc.size[2];
  if (has_1x1_kernel(layer) && input_channels == 1) return false;
  if (output_channels != 1) return true;
  return has_1x1_kernel(layer) && static_element_count(layer.i_desc) >= min_elements_for_single_output;
}

}  // namespace

// Whether A1, the general convolution algorithm of the VXA (a matrix accelerator), supports the layer. A1 has kernels
// for several combinations of types, and a general kernel for the others. Layers for the general kernel must meet more
// conditions.
bool convolution_a1_check(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters) {
  const operand_type_class types = classify_operand_types(target, layer, parameters);
  const bool uses_general_kernel = types == operand_type_class::general;
  if (uses_general_kernel && !has_supported_strides(layer)) return false;
  const uint64_t* const input_size = layer.i_desc.size;
  if (input_size[0] == 0 || input_size[1] == 0)
    return report_failure_if_verbose<false>("VELT Convolutions A1: input is 0, no computation (-I %zu %zu %zu)",
                                            input_size[0], input_size[1], input_size[2]);
  // The fp16 and bf16 classes determine all types. The others leave some of them open.
  const bool may_have_unknown_types = uses_general_kernel || types == operand_type_class::fp32;
  if (may_have_unknown_types && !has_known_types(layer)) return false;
  const bool supports_any_channels = types == operand_type_class::fp16 && layer.groups <= 1;
  if (!supports_any_channels && !has_enough_channels(layer)) return false;

  const bool has_strides = layer.x_stride > 1 || layer.y_stride > 1,
             is_dilated = layer.x_dilation > 1 || layer.y_dilation > 1;
  const bool is_unsupported_dilation = uses_general_kernel && !is_int8(layer) && has_strides && is_dilated;
  if (!is_unsupported_dilation) return true;
  return report_failure_if_verbose<false>(
      "VELT Convolutions A1: dilation is only supported for 1x1 stride (-DS %zu %zu) (-S %zu %zu)", layer.x_dilation,
      layer.y_dilation, layer.x_stride, layer.y_stride);
}

// --- Its weights and its memory ------------------------------------------------------------------------------------

namespace {

bool has_strides(const conv_layer_parameters& layer) { return layer.x_stride > 1 || layer.y_stride > 1; }

// For layers with strides, kernels copy the input first, so that elements which were a stride apart become contiguous.
// With strides of 2, for example, the copy has four planes (called phases): the even columns of the even rows, the odd
// columns of the even rows, and so on. `elements` is the size of this copy. `is_split` tells that large images are
// copied in several steps.
struct phase_copy_plan {
  uint64_t elements = 0;
  bool is_split = false;
};

// Returns the number of elements of the copy along an axis, for `output_size` output elements. The copy has a plane for
// each phase (position modulo stride) that windows read.
uint64_t count_phase_elements(const window_axis& axis, uint64_t output_size) {
  const auto step = static_cast<uint64_t>(axis.step), window_extent = static_cast<uint64_t>(window_span(axis));
  const uint64_t input_size = (output_size - 1) * step + window_extent,
                 elements_per_phase = (input_size + step - 1) / step, phase_count = std::min(step, window_extent);
  return saturating_product({elements_per_phase, phase_count});
}

// Plans how A1, the general algorithm of the VXA, copies the input of a layer with strides, so that elements which were
// a stride apart become contiguous. If the copy is too large, devices make it in 2, 4, 8, ... steps, for as many parts
// of the output. They don't do this with vertical padding, or if the weights are also too large.
phase_copy_plan conv_a1_strided_input_plan(const conv_layer_parameters& layer) {
  constexpr uint64_t max_bytes = 0x400000;
  const uint64_t element_size = element_bytes(layer.i_desc.data_type);
  if (element_size == 0) return {};
  const uint64_t* const weight_size = layer.w_desc.size;
  const uint64_t weight_bytes = saturating_product(
      {weight_size[0], weight_size[1], weight_size[2], weight_size[3], element_bytes(layer.w_desc.data_type)});
  const bool may_split = weight_bytes <= max_bytes && layer.y_padding == 0;
  const window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  const auto count_elements = [&](uint64_t output_rows) {
    return saturating_product({count_phase_elements(x_axis, layer.o_desc.size[0]),
                               count_phase_elements(y_axis, output_rows), layer.i_desc.size[2]});
  };
  // Halves the rows of a step until their copy is small enough.
  uint64_t rows_per_copy = layer.o_desc.size[1];
  phase_copy_plan plan{.elements = count_elements(rows_per_copy)};
  while (may_split && saturating_product({plan.elements, element_size}) > max_bytes) {
    if (rows_per_copy < 2 || rows_per_copy % 2 != 0) break;
    rows_per_copy /= 2;
    plan.elements = count_elements(rows_per_copy);
    plan.is_split = true;
  }
  return plan;
}

// Whether the stride between channels is a power of two, so that all channels map to the same cache sets.
bool has_channels_in_same_cache_sets(const conv_layer_parameters& layer) {
  constexpr uint64_t min_stride_bytes = 0x4000, min_channels = 33;
  const uint64_t stride = layer.i_desc.stride[2],
                 stride_bytes = saturating_product({stride, element_bytes(layer.i_desc.data_type)});
  const bool is_static = static_element_count(layer.i_desc) != 0;
  return is_static && !has_strides(layer) && stride_bytes >= min_stride_bytes && std::has_single_bit(stride) &&
         layer.i_desc.size[2] >= min_channels;
}

// Whether the last vectors of each output row would have many unused lanes, although the rows are contiguous.
bool has_many_unused_lanes(const conv_layer_parameters& layer) {
  constexpr float min_used_part = 0.8f;
  const uint64_t width = layer.o_desc.size[0], height = layer.o_desc.size[1], output_channels = layer.o_desc.size[2];
  const bool has_contiguous_rows = layer.o_desc.stride[1] == width;
  if (!has_contiguous_rows || height < 2 || has_1x1_kernel(layer)) return false;
  const uint64_t lanes_per_register = layer.o_desc.data_type == VELTDataTypeFloat32 ? 16 : 32,
                 registers_per_row = output_channels <= 32 ? 2 : 1, lanes = lanes_per_register * registers_per_row;
  return static_cast<float>(width) / static_cast<float>(align_up(width, lanes)) < min_used_part;
}

// Whether kernels first copy the input, to convert it or to add its padding. `types` is the class of kernels that
// computes the layer. If nothing is converted, the first line that applies decides:
//
//   no padding                                             no copy
//   kernels without 16-bit sums, or asymmetric padding     copy
//   strides                                                no copy here, but another one: see `phase_copy_plan`
//   kernels with bf16 sums                                 copy
//   kernels with fp16 sums                                 copy if rows are short, so that vectors have unused lanes
bool needs_padded_input(operand_type_class types, const conv_layer_parameters& layer) {
  const VELTDataType in = layer.i_desc.data_type, weights = layer.w_desc.data_type, out = layer.o_desc.data_type;
  const bool has_fp16_sums = types == operand_type_class::fp16_with_fp16_sums,
             has_bf16_sums = types == operand_type_class::bf16_with_bf16_sums;
  // These kernels read the input as it is. All others need a copy of type fp16 or fp32 if the input has another type,
  // or if the weights or the output are bf16.
  const bool reads_input_directly =
      has_fp16_sums || has_bf16_sums || types == operand_type_class::bf16 || is_int8(layer);
  const bool other_kernels_need_copy = weights == VELTDataTypeBFloat16 || out == VELTDataTypeBFloat16 ||
                                       !is_one_of(in, {VELTDataTypeFloat16, VELTDataTypeFloat32});
  if (other_kernels_need_copy && !reads_input_directly) return true;
  if (!has_pads(layer)) return false;
  const bool can_skip_padding = (has_fp16_sums || has_bf16_sums) && !has_asymmetric_padding(layer);
  if (!can_skip_padding) return true;
  if (has_strides(layer)) return false;
  if (has_bf16_sums) return true;
  constexpr uint64_t lanes_per_register = 32;              // of fp16 elements
  const bool is_narrow = layer.i_desc.size[0] < lanes_per_register;
  return is_narrow || has_many_unused_lanes(layer);
}

// Returns the size in bytes of an element in the copy of the input. The copy has the type that the kernel multiplies:
// the type of the input if the kernel reads it directly, and otherwise fp16 or fp32. fp16 is also used for 8-bit
// integers, which it represents exactly.
uint64_t padded_input_element_size(operand_type_class types, const conv_layer_parameters& layer) {
  if (is_int8(layer)) return 1;
  const VELTDataType in = layer.i_desc.data_type, out = layer.o_desc.data_type;
  const bool reads_bf16_directly =
      types == operand_type_class::bf16_with_bf16_sums || types == operand_type_class::bf16;
  if (reads_bf16_directly) return 2;
  const bool has_fp16_images = in == VELTDataTypeFloat16 && out == VELTDataTypeFloat16;
  if (types == operand_type_class::fp16_with_fp16_sums) return has_fp16_images ? 2 : 4;
  const bool has_bf16_weights_or_output =
      layer.w_desc.data_type == VELTDataTypeBFloat16 || out == VELTDataTypeBFloat16;
  if (has_bf16_weights_or_output) return 4;
  const bool has_8_bit_input = is_one_of(in, {VELTDataTypeInt8, VELTDataTypeUInt8});
  return has_8_bit_input || has_fp16_images ? 2 : 4;
}

// Returns the size in bytes of the copy of the input.
uint64_t conv_a1_padded_input_size(operand_type_class types, const conv_layer_parameters& layer) {
  const auto [left, right, top, bottom] = pads_of(layer);
  const auto [width, height, channels] =
      std::to_array({layer.i_desc.size[0], layer.i_desc.size[1], layer.i_desc.size[2]});
  return saturating_product(
      {padded_input_element_size(types, layer), left + width + right, top + height + bottom, channels});
}

}  // namespace

weight_format conv_a1_weight_repack_format(const conv_layer_parameters& layer) {
  constexpr uint64_t large_image_bytes = 0x800000;         // for each tap of the window, and for each group
  const uint64_t window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1],
                 image_elements = static_element_count(layer.i_desc),
                 image_bytes = saturating_product({image_elements, element_bytes(layer.i_desc.data_type)});
  const bool has_large_image =
      image_bytes > saturating_product({layer.groups, window_width, window_height, large_image_bytes});
  const bool is_copied_in_steps =
      image_elements != 0 && has_strides(layer) && conv_a1_strided_input_plan(layer).is_split;
  const bool is_general = has_large_image || is_copied_in_steps || has_channels_in_same_cache_sets(layer);
  return choose_block_format(layer, layer.o_desc.size[2], is_general);
}

// Returns the scratch size in bytes of A1, the general convolution algorithm of the VXA (a matrix accelerator), for one
// thread. It is the sum of all copies that A1 makes of the weights and the input. Returns UINT64_MAX on overflow.
uint64_t conv_a1_scratch_size(int32_t target, const conv_layer_parameters& layer, const filter_parameters& parameters,
                              bool has_constant_weights) {
  const operand_type_class types = classify_operand_types(target, layer, parameters);
  const uint64_t element_size = element_bytes(layer.i_desc.data_type);
  const bool has_fp16_sums = types == operand_type_class::fp16_with_fp16_sums,
             has_bf16_sums = types == operand_type_class::bf16_with_bf16_sums,
             is_accelerated_fp32 = types == operand_type_class::fp32;

  const uint64_t packed_weights =
      has_constant_weights ? 0 : repacked_weight_bytes(conv_a1_weight_repack_format(layer), layer);
  // Kernels for these types need elements that are a stride apart to be contiguous.
  const bool copies_strided_input = has_strides(layer) && (has_fp16_sums || has_bf16_sums || is_accelerated_fp32);
  const uint64_t strided_input =
      copies_strided_input ? saturating_product({conv_a1_strided_input_plan(layer).elements, element_size}) : 0;
  const uint64_t padded_input = needs_padded_input(types, layer) ? conv_a1_padded_input_size(types, layer) : 0;

  // If all channels map to the same cache sets, kernels copy the rows of a window first. With a window of one column,
  // they only copy the cache line of each row that they read next.
  constexpr uint64_t cache_line_bytes = 64;
  const bool has_aligned_rows = layer.i_desc.stride[1] * element_size % cache_line_bytes == 0;
  const bool copies_rows =
      (has_fp16_sums || is_accelerated_fp32) && has_channels_in_same_cache_sets(layer) && has_aligned_rows;
  const uint64_t width = layer.i_desc.size[0], input_channels = layer.i_desc.size[2],
                 window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1],
                 bytes_per_row = window_width < 2 ? cache_line_bytes : saturating_product({width, element_size});
  const uint64_t rows = copies_rows ? saturating_product({input_channels, window_height, bytes_per_row}) : 0;
  return saturating_sum({packed_weights, strided_input, padded_input, rows});
}

}  // namespace velt
