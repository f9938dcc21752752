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

filter_parameters conv_choice::parameters() const {
  filter_parameters p{};
  if (compute_type == 0 || is_fp16_or_bf16(compute_type)) p.flags = narrow_sums;
  p.thread_count = single_thread;
  return p;
}

uint64_t winograd_scratch_size(int32_t target, const conv_layer_parameters& layer) {
  const target_hardware hardware = get_target_hardware(target);
  const uint64_t tasks = hardware.performance_cores ? hardware.performance_cores
                                                    : std::max<uint64_t>(1, hardware.efficiency_cores),
                 inputs = layer.i_desc.size[2], across = (layer.o_desc.size[0] + 5) / 6,
                 down = (layer.o_desc.size[1] + 5) / 6, blocks = (inputs + 7) / 8;
  const uint64_t tiles = capped_product({(capped_product({across, down}) + 2) / 3, 3}),
                 staging =
                     capped_product({6 * down + 2 * layer.y_padding + 2, 16 * (layer.x_padding + 3 * across + 1)}),
                 results = capped_product({512, tiles});
  const auto area = [&](std::initializer_list<uint64_t> parts) {              // in whole pages of floats
    return capped_product({capped_sum({capped_sum(parts), 4095}) / 4096, 4096});
  };
  const uint64_t of_a_task = std::max(
      area({results, staging}), area({capped_product({584, 8, blocks}), capped_product({288, across, down}), results}));
  return capped_product({4, capped_sum({capped_product({512, blocks, tiles}), capped_product({tasks, of_a_task}),
                                        capped_product({tasks, 72, inputs})})});
}

bool conv_specialized_kernel_applicable(const conv_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  if (in.data_type != VELTDataTypeFloat32 || out.data_type != VELTDataTypeFloat32 ||
      (w.data_type != VELTDataTypeFloat32 && w.data_type != VELTDataTypeFloat16) || in.size[2] != 1 ||
      out.size[2] != 1 || in.stride[0] > 1 || w.stride[0] > 1 || out.stride[0] > 1)
    return false;
  struct row { uint64_t window, stride, multiple, height; };
  constexpr row rows[] = {{3, 1, 8, 2}, {5, 1, 8, 4}, {3, 2, 8, 2}, {5, 2, 4, 3}};
  return std::ranges::any_of(rows, [&](const row& r) {
    return w.size[0] == r.window && w.size[1] == r.window && layer.x_stride == r.stride && layer.y_stride == r.stride &&
           std::ranges::all_of(pads_of(layer), [&](uint64_t pad) { return pad == r.window / 2; }) &&
           out.size[0] % r.multiple == 0 && out.size[1] >= r.height;
  });
}

namespace {

// The engines of the VXA and of the matrix extension, for sizes known now or when the layer runs; 0: neither.
uint32_t choose_accelerated(const conv_layer_parameters& layer, const conv_choice& choice,
                            const filter_parameters& parameters, bool is_unknown) {
  using graph_compiler::SupportedUnits;
  const bool has_unit = choice.units & SupportedUnits::VXA &&
                        get_target_hardware(choice.target).vxa_generation > 0 &&
                        convolution_a1_check(choice.target, layer, parameters);
  const bool has_extension =
      choice.units & SupportedUnits::SME && conv_sme2_applicable(choice.target, layer, parameters);
  if (!has_unit && !(has_extension && is_unknown)) return 0;
  if (has_extension) return is_unknown ? KERNEL_CONV_SME2_DYNAMIC : KERNEL_CONV_SME2;
  return is_unknown ? KERNEL_CONV_VXA_DYNAMIC : KERNEL_CONV_VXA;
}

// Weights that are restored from bytes come in blocks or as they are.
uint32_t choose_kernelpool_kernel(const conv_layer_parameters& layer, const conv_choice& choice) {
  const uint32_t id = choice.constant_weights ? conv_kernelpool_choose_kernel(layer, choice) : 0;
  const weight_order* const order =
      id && choice.restores_weights ? find_weight_order(conv_kernelpool_repack_format(id)) : nullptr;
  return order && (order->width == 1 || order->is_paired) ? 0 : id;
}

}  // namespace

// 3 x 3 layers whose 64 products per 6 x 6 outputs are worth the transforms.
static bool winograd_applicable(int32_t target, const conv_layer_parameters& layer) {
  const VELTDataType weights = layer.w_desc.data_type;
  if (layer.i_desc.data_type != VELTDataTypeFloat32 || layer.o_desc.data_type != VELTDataTypeFloat32 ||
      (weights != VELTDataTypeFloat32 && weights != VELTDataTypeFloat16) ||
      (layer.bias.data && layer.bias.data_type != VELTDataTypeFloat32))
    return false;
  if (layer.x_stride != 1 || layer.y_stride != 1 || layer.w_desc.size[0] != 3 || layer.w_desc.size[1] != 3)
    return false;
  const uint64_t inputs = layer.i_desc.size[2], outputs = layer.o_desc.size[2], width = layer.o_desc.size[0],
                 height = layer.o_desc.size[1], area = width * height;
  if (inputs < 8 || outputs < 24 || inputs * outputs < 4096 || area < 784) return false;
  if (get_target_hardware(target).features & 8 && area < 1936) return false;
  const uint64_t tiles = (width + 5) / 6 * ((height + 5) / 6);
  return tiles > 5 || (tiles >= 4 && outputs <= 48 && inputs >= 64);
}

conv_sums choose_sums(int32_t target, const conv_layer_parameters& one, uint64_t groups, engine_verdict verdict) {
  if (verdict == engine_verdict::has_kernel) return conv_sums::dedicated;
  const bool is_needed = verdict == engine_verdict::needed, is_dilated = one.x_dilation > 1 || one.y_dilation > 1,
             is_usual = groups < 2 && !weights_pack_width(&one.w_desc);
  if (!(is_needed && (is_usual || is_dilated)) && winograd_applicable(target, one)) return conv_sums::winograd;
  if (is_needed) return conv_sums::general;
  return groups < 2 && conv_specialized_kernel_applicable(one) ? conv_sums::one_channel : conv_sums::any;
}

uint32_t choose_conv_kernel_id(const conv_layer_parameters& given, const conv_choice& choice) {
  if (has_unknown_sizes(given.i_desc) || has_unknown_sizes(given.o_desc)) {
    const uint32_t id = given.groups < 2 ? choose_accelerated(given, choice, choice.parameters(), true) : 0;
    return id ? id : uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC};
  }
  if (const uint32_t id = choose_kernelpool_kernel(given, choice)) return id;
  conv_layer_parameters layer = given;
  if (choice.has_bias) layer.bias.data = &layer;      // the tests only ask whether there is one
  layer = layer_of_one_group(layer);
  filter_parameters parameters = choice.parameters();
  if (given.groups >= 2) parameters.flags |= VELTFlagsUseClientPtr;
  const engine_verdict verdict = check_general_engine(layer, &parameters, true, choice.target);
  const conv_sums sums = choose_sums(choice.target, layer, given.groups, verdict);
  if (sums != conv_sums::dedicated) {
    if (given.groups < 2 && !weights_pack_width(&layer.w_desc) &&
        conv_special_kernel_applies(layer, parameters, get_target_hardware(choice.target).vxa_generation))
      return KERNEL_CONV_VXA_SPECIAL;
    if (const uint32_t id = choose_accelerated(layer, choice, parameters, false)) return id;
  }
  switch (sums) {
    case conv_sums::winograd: return KERNEL_CONV_WINOGRAD;
    case conv_sums::one_channel: return KERNEL_CONV_SPECIAL;
    case conv_sums::any:
      if (verdict == engine_verdict::accepted) return KERNEL_CONV_VERSION_2;
      // The engines refuse empty images; runs bring them, too.
      return count_elements(layer.i_desc) && count_elements(layer.o_desc) ? 0 : uint32_t{KERNEL_CONV_VERSION_2_DYNAMIC};
    default: return KERNEL_CONV_VERSION_2;
  }
}

// --- Transposed layers -----------------------------------------------------------------------------------------------

namespace {

bool has_wide_steps(const conv_layer_parameters& layer) {
  return layer.x_stride >= (layer.i_desc.size[2] >= 128 && layer.o_desc.size[2] >= 128 ? 32 : 8);
}

// Rows with wide kernels, when steps are wide too or results few: most products of an ordinary convolution would be
// with zeros.
bool transposed_conv_vector_path_eligible(const conv_layer_parameters& layer, const conv_choice& given) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &w = layer.w_desc;
  const VELTDataType type = in.data_type;
  const bool is_half = type == VELTDataTypeFloat16 && !get_target_hardware(given.target).host &&
                       keeps_narrow_sums(given.parameters());
  if ((type != VELTDataTypeFloat32 && !is_half) || out.data_type != type || w.data_type != type ||
      (given.has_bias && layer.bias.data_type != type) || out.size[1] != in.size[1] || (out.size[1] != 1 && !is_half))
    return false;
  const auto pads = pads_of(layer);
  return (has_wide_steps(layer) || out.size[2] / std::max<uint64_t>(1, layer.groups) <= 4) && w.size[0] >= 8 &&
         w.size[1] <= 1 && pads[0] < w.size[0] && pads[2] == 0 && layer.x_dilation < 2;
}

// The VXA of devices multiplies first and puts the results together afterwards, which pays where steps are wide.
bool transposed_conv_matrix_kernel_eligible(const conv_layer_parameters& layer, const conv_choice& given) {
  const uint64_t *window = layer.w_desc.size, area = capped_product({layer.x_stride, layer.y_stride});
  const auto is_whole = [](VELTNDArrayDescriptor image) {
    for (size_t k = 1; k < 3; ++k)       // a single row or channel has no neighbour
      if (image.size[k] == 1) image.stride[k] = image.size[k - 1] * image.stride[k - 1];
    return ndarray_packed_count(image) != 0;
  };
  return !get_target_hardware(given.target).host && area >= 16 &&
         capped_product({window[0], window[1]}) <= capped_product({area, layer.i_desc.size[2]}) &&
         (!given.has_bias || layer.bias.data_type == layer.o_desc.data_type) && is_whole(layer.i_desc) &&
         is_whole(layer.o_desc);
}

}  // namespace

bool spreads_by_channels(const conv_layer_parameters& layer) {
  return has_wide_steps(layer) && layer.groups <= 1 &&
         transposed_conv_vector_path_eligible(layer, {.has_bias = layer.bias.data != nullptr});
}

uint32_t choose_conv_transpose_kernel_id(const conv_layer_parameters& layer, const conv_choice& given, bool is_row) {
  const target_hardware hardware = get_target_hardware(given.target);
  if (given.units == graph_compiler::SupportedUnits::SME && hardware.matrix_extension == 0x20000000 &&
      layer.o_desc.data_type == VELTDataTypeFloat32)
    return is_row ? KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0 : KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0;
  if (transposed_conv_vector_path_eligible(layer, given)) return KERNEL_CONV_TRANS_VECTOR;
  if (!transposed_conv_matrix_kernel_eligible(layer, given)) return 0;
  return KERNEL_CONV_TRANS_2D_NEON + static_cast<uint32_t>(std::min(hardware.vxa_generation, 3));
}

}  // namespace velt
