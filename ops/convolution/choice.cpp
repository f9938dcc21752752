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
  filter_parameters p{};
  if (compute_type == 0 || is_fp16_or_bf16(compute_type)) p.flags = narrow_accumulation_flags;
  p.thread_count = single_thread;
  return p;
}

uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer) {
  const target_hardware hardware = get_target_hardware(target);
  const uint64_t core_count = hardware.performance_cores ? hardware.performance_cores
                                                         : std::max<uint64_t>(1, hardware.efficiency_cores),
                 input_channels = layer.i_desc.size[2], tile_columns = (layer.o_desc.size[0] + 5) / 6,
                 tile_rows = (layer.o_desc.size[1] + 5) / 6, input_channel_blocks = (input_channels + 7) / 8;
  const uint64_t tiles = saturating_product({(saturating_product({tile_columns, tile_rows}) + 2) / 3, 3}),
                 staging_floats = saturating_product(
                     {6 * tile_rows + 2 * layer.y_padding + 2, 16 * (layer.x_padding + 3 * tile_columns + 1)}),
                 output_floats = saturating_product({512, tiles});
  // Adds numbers of floats, and rounds the sum up to a multiple of 4096.
  const auto page_aligned_sum = [&](std::initializer_list<uint64_t> float_counts) {
    return saturating_product({saturating_sum({saturating_sum(float_counts), 4095}) / 4096, 4096});
  };
  const uint64_t task_floats =
      std::max(page_aligned_sum({output_floats, staging_floats}),
               page_aligned_sum({saturating_product({584, 8, input_channel_blocks}),
                                 saturating_product({288, tile_columns, tile_rows}), output_floats}));
  return saturating_product({4, saturating_sum({saturating_product({512, input_channel_blocks, tiles}),
                                                saturating_product({core_count, task_floats}),
                                                saturating_product({core_count, 72, input_channels})})});
}

bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  if (in.data_type != VELTDataTypeFloat32 || out.data_type != VELTDataTypeFloat32 ||
      (w.data_type != VELTDataTypeFloat32 && w.data_type != VELTDataTypeFloat16) || in.size[2] != 1 ||
      out.size[2] != 1 || in.stride[0] > 1 || w.stride[0] > 1 || out.stride[0] > 1)
    return false;
  struct supported_layer { uint64_t window, stride, width_multiple, min_height; };
  constexpr supported_layer supported_layers[] = {{3, 1, 8, 2}, {5, 1, 8, 4}, {3, 2, 8, 2}, {5, 2, 4, 3}};
  return std::ranges::any_of(supported_layers, [&](const supported_layer& supported) {
    return w.size[0] == supported.window && w.size[1] == supported.window && layer.x_stride == supported.stride &&
           layer.y_stride == supported.stride &&
           std::ranges::all_of(pads_of(layer), [&](uint64_t pad) { return pad == supported.window / 2; }) &&
           out.size[0] % supported.width_multiple == 0 && out.size[1] >= supported.min_height;
  });
}

namespace {

// Returns the id of a VXA or SME kernel that supports the layer, or 0.
uint32_t choose_accelerator_kernel(const conv_layer_parameters& layer, const conv_settings& settings,
                                   const filter_parameters& parameters, bool has_dynamic_sizes) {
  using graph_compiler::SupportedUnits;
  const bool has_vxa = settings.units & SupportedUnits::VXA &&
                       get_target_hardware(settings.target).vxa_generation > 0 &&
                       convolution_a1_check(settings.target, layer, parameters);
  const bool has_sme =
      settings.units & SupportedUnits::SME && conv_sme2_applicable(settings.target, layer, parameters);
  if (!has_vxa && !(has_sme && has_dynamic_sizes)) return 0;
  if (has_sme) return has_dynamic_sizes ? KERNEL_CONV_SME2_DYNAMIC : KERNEL_CONV_SME2;
  return has_dynamic_sizes ? KERNEL_CONV_VXA_DYNAMIC : KERNEL_CONV_VXA;
}

// Returns the id of a kernel for exactly this layer (see network_kernels.h), or 0. Weights that are dequantized at each
// execution can't be packed for kernels with unblocked or interleaved formats, so such kernels are skipped.
uint32_t choose_kernelpool_kernel(const conv_layer_parameters& layer, const conv_settings& settings) {
  const uint32_t id = settings.has_constant_weights ? conv_kernelpool_choose_kernel(layer, settings) : 0;
  const weight_block_layout* const layout =
      id && settings.decompresses_weights ? find_weight_layout(conv_kernelpool_repack_format(id)) : nullptr;
  return layout && (layout->width == 1 || layout->is_paired) ? 0 : id;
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
                 width = layer.o_desc.size[0], height = layer.o_desc.size[1], area = width * height;
  if (input_channels < 8 || output_channels < 24 || input_channels * output_channels < 4096 || area < 784) return false;
  if (get_target_hardware(target).features & 8 && area < 1936) return false;
  const uint64_t tiles = (width + 5) / 6 * ((height + 5) / 6);
  return tiles > 5 || (tiles >= 4 && output_channels <= 48 && input_channels >= 64);
}

conv_sum_order choose_sum_order(int32_t target, const conv_layer_parameters& group_layer, uint64_t groups,
                                engine_verdict verdict) {
  if (verdict == engine_verdict::has_dedicated_kernel) return conv_sum_order::dedicated;
  const bool is_required = verdict == engine_verdict::required,
             is_dilated = group_layer.x_dilation > 1 || group_layer.y_dilation > 1,
             is_ungrouped_and_unpacked = groups < 2 && !weights_pack_width(&group_layer.w_desc);
  if (!(is_required && (is_ungrouped_and_unpacked || is_dilated)) && should_use_winograd(target, group_layer))
    return conv_sum_order::winograd;
  if (is_required) return conv_sum_order::general;
  return groups < 2 && conv_specialized_kernel_applicable(group_layer) ? conv_sum_order::single_channel
                                                                       : conv_sum_order::any;
}

uint32_t choose_conv_kernel_id(const conv_layer_parameters& original, const conv_settings& settings) {
  if (has_dynamic_sizes(original.i_desc) || has_dynamic_sizes(original.o_desc)) {
    const uint32_t id =
        original.groups < 2 ? choose_accelerator_kernel(original, settings, settings.to_filter_parameters(), true) : 0;
    return id ? id : uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC};
  }
  if (const uint32_t id = choose_kernelpool_kernel(original, settings)) return id;
  conv_layer_parameters layer = original;
  if (settings.has_bias) layer.bias.data = &layer;    // any address: engines only test whether there is a bias
  layer = single_group_layer(layer);
  filter_parameters parameters = settings.to_filter_parameters();
  if (original.groups >= 2) parameters.flags |= VELTFlagsUseClientPtr;
  const engine_verdict verdict = check_general_engine(layer, &parameters, true, settings.target);
  const conv_sum_order sum_order = choose_sum_order(settings.target, layer, original.groups, verdict);
  if (sum_order != conv_sum_order::dedicated) {
    if (original.groups < 2 && !weights_pack_width(&layer.w_desc) &&
        conv_special_kernel_applies(layer, parameters, get_target_hardware(settings.target).vxa_generation))
      return KERNEL_CONV_VXA_SPECIAL;
    if (const uint32_t id = choose_accelerator_kernel(layer, settings, parameters, false)) return id;
  }
  switch (sum_order) {
    case conv_sum_order::winograd: return KERNEL_CONV_WINOGRAD;
    case conv_sum_order::single_channel: return KERNEL_CONV_SPECIAL;
    case conv_sum_order::any:
      if (verdict == engine_verdict::accepted) return KERNEL_CONV_VERSION_2;
      // No engine supports images without elements, except for the one for dynamic sizes.
      return static_element_count(layer.i_desc) && static_element_count(layer.o_desc)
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
// dilated input, which would mostly multiply zeros. This is so for 1D images and wide windows if the stride is large or
// there are few output channels.
bool transposed_conv_vector_path_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  const VELTDataType type = in.data_type;
  const bool uses_fp16 = type == VELTDataTypeFloat16 && !get_target_hardware(settings.target).is_host &&
                         accumulates_in_16_bits(settings.to_filter_parameters());
  if ((type != VELTDataTypeFloat32 && !uses_fp16) || out.data_type != type || w.data_type != type ||
      (settings.has_bias && layer.bias.data_type != type) || out.size[1] != in.size[1] ||
      (out.size[1] != 1 && !uses_fp16))
    return false;
  const auto pads = pads_of(layer);
  return (has_large_stride(layer) || out.size[2] / std::max<uint64_t>(1, layer.groups) <= 4) && w.size[0] >= 8 &&
         w.size[1] <= 1 && pads[0] < w.size[0] && pads[2] == 0 && layer.x_dilation < 2;
}

// Whether the target is a device, and a matrix product is faster for the transposed layer. The device adds the products
// to the overlapping windows of the output afterwards. This is fast for large strides.
bool transposed_conv_matrix_kernel_eligible(const conv_layer_parameters& layer, const conv_settings& settings) {
  const uint64_t *window = layer.w_desc.size, area = saturating_product({layer.x_stride, layer.y_stride});
  const auto is_image_contiguous = [](VELTNDArrayDescriptor image) {
    for (size_t k = 1; k < 3; ++k)       // the stride of a dimension with one element doesn't matter
      if (image.size[k] == 1) image.stride[k] = image.size[k - 1] * image.stride[k - 1];
    return ndarray_packed_count(image) != 0;
  };
  return !get_target_hardware(settings.target).is_host && area >= 16 &&
         saturating_product({window[0], window[1]}) <= saturating_product({area, layer.i_desc.size[2]}) &&
         (!settings.has_bias || layer.bias.data_type == layer.o_desc.data_type) && is_image_contiguous(layer.i_desc) &&
         is_image_contiguous(layer.o_desc);
}

}  // namespace

bool uses_convolve_transposed_by_channels(const conv_layer_parameters& layer) {
  return has_large_stride(layer) && layer.groups <= 1 &&
         transposed_conv_vector_path_eligible(layer, {.has_bias = layer.bias.data != nullptr});
}

uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_settings& settings,
                                         bool is_row) {
  const target_hardware hardware = get_target_hardware(settings.target);
  if (settings.units == graph_compiler::SupportedUnits::SME && hardware.matrix_extension == 0x20000000 &&
      layer.o_desc.data_type == VELTDataTypeFloat32)
    return is_row ? KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0 : KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0;
  if (transposed_conv_vector_path_eligible(layer, settings)) return KERNEL_CONV_TRANS_VECTOR;
  if (!transposed_conv_matrix_kernel_eligible(layer, settings)) return 0;
  return KERNEL_CONV_TRANS_2D_NEON + static_cast<uint32_t>(std::min(hardware.vxa_generation, 3));
}

}  // namespace velt
