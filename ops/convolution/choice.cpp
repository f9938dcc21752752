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
  if (compute_type == 0 || is_fp16_or_bf16(compute_type)) parameters.flags = narrow_accumulation_flags;
  parameters.thread_count = single_thread;
  return parameters;
}

uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer) {
  const target_hardware hardware = get_target_hardware(target);
  const uint64_t core_count = hardware.performance_cores ? hardware.performance_cores
                                                         : std::max<uint64_t>(1, hardware.efficiency_cores),
                 input_channels = layer.i_desc.size[2], horizontal_tiles = (layer.o_desc.size[0] + 5) / 6,
                 vertical_tiles = (layer.o_desc.size[1] + 5) / 6, input_channel_blocks = (input_channels + 7) / 8;
  const uint64_t padded_tile_count =
                     saturating_product({(saturating_product({horizontal_tiles, vertical_tiles}) + 2) / 3, 3}),
                 staging_floats = saturating_product(
                     {6 * vertical_tiles + 2 * layer.y_padding + 2, 16 * (layer.x_padding + 3 * horizontal_tiles + 1)}),
                 output_floats = saturating_product({512, padded_tile_count});
  // Adds numbers of floats, and rounds the sum up to a multiple of 4096.
  const auto page_aligned_sum = [&](std::initializer_list<uint64_t> float_counts) {
    return saturating_product({saturating_sum({saturating_sum(float_counts), 4095}) / 4096, 4096});
  };
  const uint64_t floats_per_core =
      std::max(page_aligned_sum({output_floats, staging_floats}),
               page_aligned_sum({saturating_product({584, 8, input_channel_blocks}),
                                 saturating_product({288, horizontal_tiles, vertical_tiles}), output_floats}));
  return saturating_product({4, saturating_sum({saturating_product({512, input_channel_blocks, padded_tile_count}),
                                                saturating_product({core_count, floats_per_core}),
                                                saturating_product({core_count, 72, input_channels})})});
}

bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  if (in.data_type != VELTDataTypeFloat32 || out.data_type != VELTDataTypeFloat32 ||
      (weights.data_type != VELTDataTypeFloat32 && weights.data_type != VELTDataTypeFloat16) || in.size[2] != 1 ||
      out.size[2] != 1 || in.stride[0] > 1 || weights.stride[0] > 1 || out.stride[0] > 1)
    return false;
  struct supported_layer { uint64_t window, stride, width_multiple, min_height; };
  constexpr supported_layer supported_layers[] = {{3, 1, 8, 2}, {5, 1, 8, 4}, {3, 2, 8, 2}, {5, 2, 4, 3}};
  return std::ranges::any_of(supported_layers, [&](const supported_layer& supported) {
    return weights.size[0] == supported.window && weights.size[1] == supported.window &&
           layer.x_stride == supported.stride && layer.y_stride == supported.stride &&
           std::ranges::all_of(pads_of(layer), [&](uint64_t pad) { return pad == supported.window / 2; }) &&
           out.size[0] % supported.width_multiple == 0 && out.size[1] >= supported.min_height;
  });
}

namespace {

// Returns the id of a kernel for a matrix accelerator (VXA or SME) that supports the layer, or 0 if there is none.
uint32_t choose_accelerator_kernel(const conv_layer_parameters& layer, const conv_settings& settings,
                                   const filter_parameters& parameters, bool has_dynamic_sizes) {
  using graph_compiler::SupportedUnits;
  const bool can_use_vxa = settings.units & SupportedUnits::VXA &&
                           get_target_hardware(settings.target).vxa_generation > 0 &&
                           convolution_a1_check(settings.target, layer, parameters);
  const bool can_use_sme =
      settings.units & SupportedUnits::SME && conv_sme2_applicable(settings.target, layer, parameters);
  if (!can_use_vxa && !(can_use_sme && has_dynamic_sizes)) return 0;
  if (can_use_sme) return has_dynamic_sizes ? KERNEL_CONV_SME2_DYNAMIC : KERNEL_CONV_SME2;
  return has_dynamic_sizes ? KERNEL_CONV_VXA_DYNAMIC : KERNEL_CONV_VXA;
}

// Returns the id of a device kernel that was written for exactly this layer of a known network (see network_kernels.h),
// or 0. Weights that are dequantized at each execution can't be packed in unblocked or interleaved formats, so kernels
// with such formats are skipped.
uint32_t choose_network_specific_kernel(const conv_layer_parameters& layer, const conv_settings& settings) {
  const uint32_t id = settings.has_constant_weights ? conv_kernelpool_choose_kernel(layer, settings) : 0;
  const weight_block_layout* const weight_layout =
      id && settings.decompresses_weights ? find_weight_layout(conv_kernelpool_repack_format(id)) : nullptr;
  return weight_layout && (weight_layout->block_channels == 1 || weight_layout->interleaves_halves) ? 0 : id;
}

}  // namespace

// Whether Winograd's algorithm supports the layer and is faster than a direct convolution. A tile of 6 x 6 results
// takes only 64 multiplications for each input channel instead of 324, but the tiles also have to be transformed.
static bool should_use_winograd(int32_t target, const conv_layer_parameters& layer) {
  const VELTDataType weight_type = layer.w_desc.data_type;
  if (layer.i_desc.data_type != VELTDataTypeFloat32 || layer.o_desc.data_type != VELTDataTypeFloat32 ||
      (weight_type != VELTDataTypeFloat32 && weight_type != VELTDataTypeFloat16) ||
      (layer.bias.data && layer.bias.data_type != VELTDataTypeFloat32))
    return false;
  if (layer.x_stride != 1 || layer.y_stride != 1 || layer.w_desc.size[0] != 3 || layer.w_desc.size[1] != 3)
    return false;
  const uint64_t input_channels = layer.i_desc.size[2], output_channels = layer.o_desc.size[2],
                 width = layer.o_desc.size[0], height = layer.o_desc.size[1], output_area = width * height;
  if (input_channels < 8 || output_channels < 24 || input_channels * output_channels < 4096 || output_area < 784)
    return false;
  if (get_target_hardware(target).features & 8 && output_area < 1936) return false;
  const uint64_t tile_count = (width + 5) / 6 * ((height + 5) / 6);
  return tile_count > 5 || (tile_count >= 4 && output_channels <= 48 && input_channels >= 64);
}

classic_engine choose_classic_engine(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                     general_engine_use engine_use) {
  if (engine_use == general_engine_use::has_dedicated_kernel) return classic_engine::dedicated;
  const bool is_required = engine_use == general_engine_use::required,
             is_dilated = group_layer.x_dilation > 1 || group_layer.y_dilation > 1,
             is_ungrouped_and_unpacked = groups < 2 && !weights_pack_width(&group_layer.w_desc);
  if (!(is_required && (is_ungrouped_and_unpacked || is_dilated)) && should_use_winograd(target, group_layer))
    return classic_engine::winograd;
  if (is_required) return classic_engine::general;
  return groups < 2 && conv_specialized_kernel_applicable(group_layer) ? classic_engine::single_channel
                                                                       : classic_engine::unspecified;
}

uint32_t choose_conv_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings) {
  if (has_dynamic_sizes(layer.i_desc) || has_dynamic_sizes(layer.o_desc)) {
    const uint32_t id =
        layer.groups < 2 ? choose_accelerator_kernel(layer, settings, settings.to_filter_parameters(), true) : 0;
    return id ? id : uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC};
  }
  if (const uint32_t id = choose_network_specific_kernel(layer, settings)) return id;
  conv_layer_parameters group_layer = layer;
  // The functions below only test whether the pointer to the bias is null, so any address will do.
  if (settings.has_bias) group_layer.bias.data = &group_layer;
  group_layer = make_single_group_layer(group_layer);
  filter_parameters parameters = settings.to_filter_parameters();
  if (layer.groups >= 2) parameters.flags |= VELTFlagsUseClientPtr;
  const general_engine_use engine_use = decide_general_engine_use(group_layer, &parameters, true, settings.target);
  const classic_engine engine = choose_classic_engine(settings.target, group_layer, layer.groups, engine_use);
  if (engine != classic_engine::dedicated) {
    if (layer.groups < 2 && !weights_pack_width(&group_layer.w_desc) &&
        conv_special_kernel_applies(group_layer, parameters, get_target_hardware(settings.target).vxa_generation))
      return KERNEL_CONV_VXA_SPECIAL;
    if (const uint32_t id = choose_accelerator_kernel(group_layer, settings, parameters, false)) return id;
  }
  switch (engine) {
    case classic_engine::winograd: return KERNEL_CONV_WINOGRAD;
    case classic_engine::single_channel: return KERNEL_CONV_SPECIAL;
    case classic_engine::unspecified:
      if (engine_use == general_engine_use::optional) return KERNEL_CONV_VERSION_2;
      // Only the kernel for dynamic sizes supports images without elements.
      return static_element_count(group_layer.i_desc) && static_element_count(group_layer.o_desc)
                 ? 0
                 : uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC};
    default: return KERNEL_CONV_VERSION_2;
  }
}

// --- Transposed layers -----------------------------------------------------------------------------------------------

namespace {

bool has_large_stride(const conv_layer_parameters& layer) {
  return layer.x_stride >= (layer.i_desc.size[2] >= 128 && layer.o_desc.size[2] >= 128 ? 32 : 8);
}

// Whether KERNEL_CONV_TRANS_VECTOR supports the transposed layer, and is faster than an ordinary convolution with a
// dilated input, which would mostly multiply zeros. This is so for wide windows with a single row if the stride is
// large or there are few output channels. Images must be 1D, except for fp16 sums on devices.
bool transposed_conv_vector_path_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  const VELTDataType type = in.data_type;
  const bool uses_fp16 = type == VELTDataTypeFloat16 && !get_target_hardware(settings.target).is_host &&
                         accumulates_in_16_bits(settings.to_filter_parameters());
  if ((type != VELTDataTypeFloat32 && !uses_fp16) || out.data_type != type || weights.data_type != type ||
      (settings.has_bias && layer.bias.data_type != type) || out.size[1] != in.size[1] ||
      (out.size[1] != 1 && !uses_fp16))
    return false;
  const auto pads = pads_of(layer);
  return (has_large_stride(layer) || out.size[2] / std::max<uint64_t>(1, layer.groups) <= 4) && weights.size[0] >= 8 &&
         weights.size[1] <= 1 && pads[0] < weights.size[0] && pads[2] == 0 && layer.x_dilation < 2;
}

// Whether a transposed layer is computed as a matrix product, which only devices do. A device first computes the
// product, and then adds its elements to the overlapping windows of the output. With large strides, this is faster than
// an ordinary convolution with a dilated input.
bool transposed_conv_matrix_kernel_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  const uint64_t *window_size = layer.w_desc.size, stride_area = saturating_product({layer.x_stride, layer.y_stride});
  const auto is_image_contiguous = [](VELTNDArrayDescriptor image) {
    for (size_t k = 1; k < 3; ++k)       // the stride of a dimension with one element doesn't matter
      if (image.size[k] == 1) image.stride[k] = image.size[k - 1] * image.stride[k - 1];
    return element_count_if_packed(image) != 0;
  };
  return !get_target_hardware(settings.target).is_host && stride_area >= 16 &&
         saturating_product({window_size[0], window_size[1]}) <=
             saturating_product({stride_area, layer.i_desc.size[2]}) &&
         (!settings.has_bias || layer.bias.data_type == layer.o_desc.data_type) && is_image_contiguous(layer.i_desc) &&
         is_image_contiguous(layer.o_desc);
}

}  // namespace

bool uses_convolve_transposed_by_channels(const conv_layer_parameters& layer) {
  return has_large_stride(layer) && layer.groups <= 1 &&
         transposed_conv_vector_path_eligible(layer, {.has_bias = layer.bias.data != nullptr});
}

uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_1d) {
  const target_hardware hardware = get_target_hardware(settings.target);
  if (settings.units == graph_compiler::SupportedUnits::SME && hardware.matrix_extension == 0x20000000 &&
      layer.o_desc.data_type == VELTDataTypeFloat32)
    return is_1d ? KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0 : KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0;
  if (transposed_conv_vector_path_eligible(layer, settings)) return KERNEL_CONV_TRANS_VECTOR;
  if (!transposed_conv_matrix_kernel_eligible(layer, settings)) return 0;
  return KERNEL_CONV_TRANS_2D_NEON + static_cast<uint32_t>(std::min(hardware.vxa_generation, 3));
}

}  // namespace velt
