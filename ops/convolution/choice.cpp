#include "ops/convolution/choice.h"

#include "foundation/element.h"
#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/target.h"
#include "graph/compiler/operation.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/devices/vxa.h"
#include "ops/convolution/devices/network_kernels.h"
#include "ops/convolution/devices/records.h"

#include <algorithm>

namespace velt {

filter_parameters conv_settings::to_filter_parameters() const {
  filter_parameters parameters{};
  if (compute_type == no_data_type || is_fp16_or_bf16(compute_type)) parameters.flags = narrow_accumulation_flags;
  parameters.thread_count = single_thread;
  return parameters;
}

// Adds numbers of floats, and rounds the sum up to a multiple of 4096.
static uint64_t rounded_sum(std::initializer_list<uint64_t> float_counts) {
  constexpr uint64_t multiple = 4096;
  const uint64_t sum = saturating_sum({saturating_sum(float_counts), multiple - 1});
  return saturating_product({sum / multiple, multiple});
}

// Devices split the output into tiles of 6 x 6 elements. They transform the input of a tile to 8 x 8 values for each
// channel, and process 8 channels at a time. In the first stage, the cores transform the input. In the second one, they
// compute output channels. A core uses the same memory for both. All buffers have floats, and the sizes that the
// kernels on the devices expect.
uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer) {
  constexpr uint64_t tile_width = 6, transformed_tile_size = 8 * 8, block_channels = 8, tap_count = 3 * 3;
  constexpr uint64_t window_overlap = 2;                   // the windows of a tile cover 2 elements more than the tile
  const target_hardware hardware = get_target_hardware(target);
  // Only the performance cores take part, if there are any.
  const uint64_t core_count = hardware.performance_cores ? hardware.performance_cores
                                                         : std::max<uint64_t>(1, hardware.efficiency_cores);
  const uint64_t input_channels = layer.i_desc.size[2],
                 padded_input_channels = (input_channels + block_channels - 1) / block_channels * block_channels;
  const uint64_t horizontal_tiles = (layer.o_desc.size[0] + tile_width - 1) / tile_width,
                 vertical_tiles = (layer.o_desc.size[1] + tile_width - 1) / tile_width,
                 tile_count = saturating_product({horizontal_tiles, vertical_tiles}),
                 padded_tile_count = saturating_product({(tile_count + 2) / 3, 3});   // 3 tiles at a time

  // Buffers of a core while it transforms the input
  const uint64_t transformed_block = saturating_product({block_channels, transformed_tile_size, padded_tile_count});
  const uint64_t padded_height = tile_width * vertical_tiles + 2 * layer.y_padding + window_overlap,
                 padded_width = tile_width * horizontal_tiles + 2 * layer.x_padding + window_overlap,
                 input_block = saturating_product({padded_height, block_channels * padded_width});
  const uint64_t input_stage = rounded_sum({transformed_block, input_block});

  // Buffers of a core while it computes a block of output channels. The weights are needed before and after their
  // transformation.
  const uint64_t weights = saturating_product({tap_count, block_channels, padded_input_channels}),
                 transformed_weights =
                     saturating_product({transformed_tile_size, block_channels, padded_input_channels}),
                 output_block = saturating_product({tile_width * tile_width, block_channels, tile_count});
  const uint64_t output_stage = rounded_sum({weights, transformed_weights, output_block, transformed_block});

  // Memory for the whole layer. Each core also has a buffer for the weights without padded input channels.
  const uint64_t transformed_input =
                     saturating_product({transformed_tile_size, padded_input_channels, padded_tile_count}),
                 stages_of_all_cores = saturating_product({core_count, std::max(input_stage, output_stage)}),
                 unpadded_weights = saturating_product({core_count, tap_count * block_channels, input_channels});
  return saturating_product(
      {sizeof(float), saturating_sum({transformed_input, stages_of_all_cores, unpadded_weights})});
}

// KERNEL_CONV_SPECIAL supports exactly the four kinds of layers in the table below.
bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  if (in.data_type != VELTDataTypeFloat32 || out.data_type != VELTDataTypeFloat32) return false;
  if (weights.data_type != VELTDataTypeFloat32 && weights.data_type != VELTDataTypeFloat16) return false;
  if (in.size[2] != 1 || out.size[2] != 1) return false;
  const bool has_strided_columns = in.stride[0] > 1 || weights.stride[0] > 1 || out.stride[0] > 1;
  if (has_strided_columns) return false;                   // a stride of 0 is the default, 1

  // `width_multiple` and `min_height` are conditions for the size of the output.
  struct supported_layer { uint64_t window, stride, width_multiple, min_height; };
  constexpr supported_layer supported_layers[] = {{3, 1, 8, 2}, {5, 1, 8, 4}, {3, 2, 8, 2}, {5, 2, 4, 3}};
  return std::ranges::any_of(supported_layers, [&](const supported_layer& supported) {
    const bool has_window = weights.size[0] == supported.window && weights.size[1] == supported.window,
               has_stride = layer.x_stride == supported.stride && layer.y_stride == supported.stride,
               has_padding = std::ranges::count(pads_of(layer), supported.window / 2) == 4;
    return has_window && has_stride && has_padding && out.size[0] % supported.width_multiple == 0 &&
           out.size[1] >= supported.min_height;
  });
}

namespace {

// The matrix accelerators of a device that support a layer.
struct usable_accelerators { bool vxa, sme; };
usable_accelerators find_accelerators(const conv_layer_parameters& layer, const conv_settings& settings,
                                      const filter_parameters& parameters) {
  using graph_compiler::SupportedUnits;
  const bool has_vxa =
      (settings.units & SupportedUnits::VXA) != 0 && get_target_hardware(settings.target).vxa_generation > 0;
  const bool has_sme = (settings.units & SupportedUnits::SME) != 0;
  return {.vxa = has_vxa && convolution_a1_check(settings.target, layer, parameters),
          .sme = has_sme && conv_sme2_applicable(settings.target, layer, parameters)};
}

// Returns the id of a kernel for a matrix accelerator that supports the layer, or 0 if there is none. Layers with
// static sizes use SME only if the VXA supports them, too.
uint32_t choose_static_accelerator_kernel(const conv_layer_parameters& layer, const conv_settings& settings,
                                          const filter_parameters& parameters) {
  const usable_accelerators usable = find_accelerators(layer, settings, parameters);
  if (!usable.vxa) return 0;
  return usable.sme ? KERNEL_CONV_SME2 : KERNEL_CONV_VXA;
}

// Returns the id of a kernel that supports a layer with dynamic sizes.
uint32_t choose_dynamic_kernel(const conv_layer_parameters& layer, const conv_settings& settings) {
  if (layer.groups >= 2) return KERNEL_CONV_VERSION_2_DYNAMIC;
  const usable_accelerators usable = find_accelerators(layer, settings, settings.to_filter_parameters());
  if (usable.sme) return KERNEL_CONV_SME2_DYNAMIC;
  if (usable.vxa) return KERNEL_CONV_VXA_DYNAMIC;
  return KERNEL_CONV_VERSION_2_DYNAMIC;
}

// Returns the id of a device kernel that was written for exactly this layer of a known network (see network_kernels.h),
// or 0. Weights that are dequantized at each execution can't be packed in unblocked or interleaved formats, so kernels
// with such formats are skipped.
uint32_t choose_network_specific_kernel(const conv_layer_parameters& layer, const conv_settings& settings) {
  if (!settings.has_constant_weights) return 0;
  const uint32_t id = conv_kernelpool_choose_kernel(layer, settings);
  if (id == 0 || !settings.decompresses_weights) return id;
  const weight_block_layout* const weight_layout = find_weight_layout(conv_kernelpool_repack_format(id));
  const bool can_decompress =
      !weight_layout || (weight_layout->block_channels > 1 && !weight_layout->interleaves_halves);
  return can_decompress ? id : 0;
}

}  // namespace

// Whether Winograd's algorithm supports the layer and is faster than a direct convolution. A tile of 6 x 6 results
// takes only 64 multiplications for each input channel instead of 324, but the tiles also have to be transformed. The
// algorithm rounds differently, so a change of the limits below would change the results of existing models.
static bool should_use_winograd(int32_t target, const conv_layer_parameters& layer) {
  const VELTDataType weight_type = layer.w_desc.data_type;
  if (layer.i_desc.data_type != VELTDataTypeFloat32 || layer.o_desc.data_type != VELTDataTypeFloat32) return false;
  if (weight_type != VELTDataTypeFloat32 && weight_type != VELTDataTypeFloat16) return false;
  if (layer.bias.data && layer.bias.data_type != VELTDataTypeFloat32) return false;
  if (layer.x_stride != 1 || layer.y_stride != 1) return false;
  if (layer.w_desc.size[0] != 3 || layer.w_desc.size[1] != 3) return false;

  // The transformations only pay off if there are many channels, so that each transformed value is used many times.
  constexpr uint64_t min_input_channels = 8, min_output_channels = 24, min_channel_product = 4096;
  const uint64_t input_channels = layer.i_desc.size[2], output_channels = layer.o_desc.size[2];
  if (input_channels < min_input_channels || output_channels < min_output_channels) return false;
  if (input_channels * output_channels < min_channel_product) return false;

  // Target 2 is the second of the generic hosts that models can be compiled for (see `get_target_hardware`).
  constexpr uint64_t min_output_area = 28 * 28, min_output_area_of_target_2 = 44 * 44;
  constexpr uint64_t target_2_feature = 8;                 // a bit that only this target has
  const bool is_target_2 = (get_target_hardware(target).features & target_2_feature) != 0;
  const uint64_t output_area = layer.o_desc.size[0] * layer.o_desc.size[1];
  return output_area >= (is_target_2 ? min_output_area_of_target_2 : min_output_area);
}

// Returns the algorithm that a layer of the C interface (a classic layer) with these parameters uses. It also
// determines the order of additions, and so the last bits of the results. `group_layer` is a single group of the layer.
// `engine_use` tells whether the layer needs the general engine, an algorithm for nearly all layers. `unspecified`
// means that none of the other algorithms is required.
classic_engine choose_classic_engine(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                     general_engine_use engine_use) {
  if (engine_use == general_engine_use::has_dedicated_kernel) return classic_engine::dedicated;
  // Winograd's algorithm computes some of the layers that otherwise require the general engine: those with groups or
  // packed weights.
  const bool is_required = engine_use == general_engine_use::required,
             is_dilated = group_layer.x_dilation > 1 || group_layer.y_dilation > 1,
             has_groups_or_packed_weights = groups >= 2 || weights_pack_width(&group_layer.w_desc) != 0;
  const bool allows_winograd = !is_required || (has_groups_or_packed_weights && !is_dilated);
  if (allows_winograd && should_use_winograd(target, group_layer)) return classic_engine::winograd;
  if (is_required) return classic_engine::general;
  if (groups < 2 && conv_specialized_kernel_applicable(group_layer)) return classic_engine::single_channel;
  return classic_engine::unspecified;
}

// Returns the id of the kernel for a layer, or 0 if there is none. Tries kernels for particular networks first, then
// those of accelerators. Most other layers get the kernel for the algorithm that a layer of the C interface (a classic
// layer) would use, so that both get the same results.
uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings) {
  if (has_dynamic_sizes(layer.i_desc) || has_dynamic_sizes(layer.o_desc)) return choose_dynamic_kernel(layer, settings);
  if (const uint32_t id = choose_network_specific_kernel(layer, settings)) return id;

  conv_layer_parameters group_layer = layer;
  // The functions below only test whether the pointer to the bias is null, so any address will do.
  if (settings.has_bias) group_layer.bias.data = &group_layer;
  group_layer = make_single_group_layer(group_layer);
  const filter_parameters parameters = settings.to_filter_parameters();
  // First find out if the general engine supports the layer, or is even required. Then choose among all algorithms.
  const general_engine_use engine_use = decide_general_engine_use(group_layer, &parameters, settings.target);
  const classic_engine engine = choose_classic_engine(settings.target, group_layer, layer.groups, engine_use);
  if (engine == classic_engine::dedicated) return KERNEL_CONV_VERSION_2;         // the general engine's own kernel

  const bool has_groups_or_packed_weights = layer.groups >= 2 || weights_pack_width(&group_layer.w_desc) != 0;
  const int32_t vxa_generation = get_target_hardware(settings.target).vxa_generation;
  if (!has_groups_or_packed_weights && conv_special_kernel_applies(group_layer, parameters, vxa_generation))
    return KERNEL_CONV_VXA_SPECIAL;
  if (const uint32_t id = choose_static_accelerator_kernel(group_layer, settings, parameters)) return id;
  if (engine == classic_engine::winograd) return KERNEL_CONV_WINOGRAD;
  if (engine == classic_engine::single_channel) return KERNEL_CONV_SPECIAL;
  const bool does_general_engine_support_layer = engine_use != general_engine_use::invalid;
  if (does_general_engine_support_layer) return KERNEL_CONV_VERSION_2;
  // Only the kernel for dynamic sizes supports images without elements.
  const bool is_empty = static_element_count(group_layer.i_desc) == 0 || static_element_count(group_layer.o_desc) == 0;
  return is_empty ? uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC} : 0;
}

// --- Transposed layers -----------------------------------------------------------------------------------------------

namespace {

bool has_large_stride(const conv_layer_parameters& layer) {
  const bool has_many_channels = layer.i_desc.size[2] >= 128 && layer.o_desc.size[2] >= 128;
  const uint64_t min_stride = has_many_channels ? 32 : 8;
  return layer.x_stride >= min_stride;
}

// Whether KERNEL_CONV_TRANS_VECTOR supports the transposed layer, and is faster than an ordinary convolution with a
// dilated input, which would mostly multiply zeros. This is so for wide windows with a single row if the stride is
// large or there are few output channels. Images must be 1D, except for fp16 sums on devices.
bool transposed_conv_vector_path_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  const VELTDataType type = in.data_type;
  const bool uses_fp16 = type == VELTDataTypeFloat16 && !get_target_hardware(settings.target).is_host &&
                         accumulates_in_16_bits(settings.to_filter_parameters());
  if (type != VELTDataTypeFloat32 && !uses_fp16) return false;
  if (out.data_type != type || weights.data_type != type) return false;
  if (settings.has_bias && layer.bias.data_type != type) return false;

  const bool is_1d = out.size[1] == 1;
  if (out.size[1] != in.size[1] || (!is_1d && !uses_fp16)) return false;
  const bool has_few_output_channels = out.size[2] / std::max<uint64_t>(1, layer.groups) <= 4;
  if (!has_large_stride(layer) && !has_few_output_channels) return false;
  const bool has_wide_window = weights.size[0] >= 8 && weights.size[1] <= 1;
  const auto [left, right, top, bottom] = pads_of(layer);
  return has_wide_window && left < weights.size[0] && top == 0 && layer.x_dilation < 2;
}

// Whether a transposed layer is computed as a matrix product, which only devices do. A device first computes the
// product, and then adds its elements to the overlapping windows of the output. With large strides, this is faster than
// an ordinary convolution with a dilated input.
bool transposed_conv_matrix_kernel_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  if (get_target_hardware(settings.target).is_host) return false;
  constexpr uint64_t min_stride_area = 16;
  const uint64_t stride_area = saturating_product({layer.x_stride, layer.y_stride}),
                 window_area = saturating_product({layer.w_desc.size[0], layer.w_desc.size[1]}),
                 input_channels = layer.i_desc.size[2];
  if (stride_area < min_stride_area) return false;
  // Each output element is the sum of about window_area / stride_area elements of the product. These additions must not
  // outnumber the multiplications for an element of the product, of which there is one for each input channel.
  const bool has_many_additions = window_area > saturating_product({stride_area, input_channels});
  if (has_many_additions) return false;
  if (settings.has_bias && layer.bias.data_type != layer.o_desc.data_type) return false;
  const auto is_image_contiguous = [](VELTNDArrayDescriptor image) {
    for (size_t k = 1; k < 3; ++k)       // the stride of a dimension with one element doesn't matter
      if (image.size[k] == 1) image.stride[k] = image.size[k - 1] * image.stride[k - 1];
    return element_count_if_packed(image) != 0;
  };
  return is_image_contiguous(layer.i_desc) && is_image_contiguous(layer.o_desc);
}

}  // namespace

bool uses_convolve_transposed_by_channels(const conv_layer_parameters& layer) {
  return has_large_stride(layer) && layer.groups <= 1 &&
         transposed_conv_vector_path_eligible(layer, {.has_bias = layer.bias.data != nullptr});
}

uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_1d) {
  const target_hardware hardware = get_target_hardware(settings.target);
  const bool uses_sme = settings.units == graph_compiler::SupportedUnits::SME &&
                        hardware.matrix_extension == sme2_extension;
  if (uses_sme && layer.o_desc.data_type == VELTDataTypeFloat32)
    return is_1d ? KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0 : KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0;
  if (transposed_conv_vector_path_eligible(layer, settings)) return KERNEL_CONV_TRANS_VECTOR;
  if (!transposed_conv_matrix_kernel_eligible(layer, settings)) return 0;
  // The ids for VXA generations 1 to 3 follow the one for processors without a VXA.
  return KERNEL_CONV_TRANS_2D_NEON + static_cast<uint32_t>(std::min(hardware.vxa_generation, 3));
}

}  // namespace velt
