#include "ops/convolution/general_engine.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "foundation/target.h"
#include "ops/convolution/dedicated_kernels.h"

#include <algorithm>

namespace velt {
namespace {

constexpr uint64_t max_low_memory_scratch = 0x40000000;

bool is_integer(VELTDataType type) { return type & 0x60000; }

// --- The work plan ---------------------------------------------------------------------------------------------

// Splits `total_size` elements into part_count parts, whose sizes are multiples of block_size. The remainder goes to
// the last parts: each gets one more block, and the last one gets a shorter block.
void split_into_blocks(conv_version_2_params& plan, uint64_t total_size, uint64_t part_count, uint64_t block_size) {
  plan.part_size = total_size / part_count / block_size * block_size;
  const uint64_t remainder = total_size - plan.part_size * part_count;
  plan.extra_blocks = (remainder + block_size - 1) / block_size;
  plan.last_extra = remainder ? remainder - block_size * (plan.extra_blocks - 1) : 0;
}

// Returns the number of parts that work is split into: the first of 4, 6, 8, ... that is at least `thread_count`, or
// for which can_split_into returns false.
template <class Predicate> uint64_t find_part_count(uint64_t thread_count, Predicate&& can_split_into) {
  uint64_t part_count = 4;
  while (part_count < thread_count && can_split_into(part_count)) part_count += 2;
  return part_count;
}

void partition_work(conv_version_2_params& plan, const conv_layer_parameters& layer) {
  const uint64_t width = layer.o_desc.size[0], height = layer.o_desc.size[1], output_channels = layer.o_desc.size[2],
                 *window = layer.w_desc.size, input_channels = window[2], requested_parts = plan.parts,
                 thread_count = plan.threads;
  plan.channel_block = output_channels < 512 ? 16 : 32;
  plan.column_block = 8;
  plan.row_block = 1;
  if (requested_parts == 0) {
    const uint64_t groups = std::max<uint64_t>(1, layer.groups);
    const uint64_t operation_count =
        2 * groups * output_channels * height * width * input_channels * window[0] * window[1];
    if ((output_channels == 1 && input_channels == 1) || operation_count <= 999999) plan.parts = 1;
  }
  if (plan.parts == 1) return;

  const bool splits_channels = (window[0] > 1 || window[1] >= 2) && height * width <= 400 && output_channels >= 192;
  if (!splits_channels) {
    uint64_t parts = requested_parts ? requested_parts : 2;
    if (!requested_parts && thread_count >= 3 && height >= 2)
      parts = find_part_count(thread_count, [&](uint64_t count) { return count <= height; }) - 2;
    if (parts <= height) {
      plan.split_rows = 1;
      plan.part_size = height / parts;
      plan.extra_blocks = height % parts;
      plan.last_extra = plan.extra_blocks != 0;
      plan.parts = parts;
      return;
    }
    const auto is_large_enough = [&](uint64_t count) { return width / count >= 8; };
    parts = requested_parts ? requested_parts : 2;
    if (!requested_parts && thread_count >= 3 && width >= 16) {
      parts = find_part_count(thread_count, is_large_enough);
      if (!is_large_enough(parts)) parts -= 2;
    }
    if (is_large_enough(parts)) {
      plan.split_columns = 1;
      split_into_blocks(plan, width, parts, 8);
      plan.parts = parts;
      return;
    }
  }
  const uint64_t min_channels = plan.channel_block;
  uint64_t parts = requested_parts ? requested_parts : 2;
  if (!requested_parts && thread_count >= 3 && output_channels / 2 > min_channels) {
    parts = find_part_count(thread_count, [&](uint64_t count) { return output_channels / count > min_channels; });
    if (output_channels / parts < min_channels) parts -= 2;
  }
  if (output_channels / parts < min_channels) {
    plan.parts = 1;
    return;
  }
  plan.split_channels = 1;
  split_into_blocks(plan, output_channels, parts, min_channels);
  plan.parts = parts;
}

// --- Memory ------------------------------------------------------------------------------------------------------

// Returns the scratch size in bytes of the general convolution algorithm.
uint64_t general_scratch_size(const conv_layer_parameters& layer, const filter_parameters* parameters,
                              int32_t target, bool has_bias) {
  const bool is_fp16 = has_fp16_engine(target, layer, parameters);
  const uint64_t element_size = is_fp16 ? 2 : 4, groups = std::max<uint64_t>(1, layer.groups);
  const auto pads = pads_of(layer);
  const uint64_t *input_size = layer.i_desc.size, *output_size = layer.o_desc.size, *weight_size = layer.w_desc.size;
  const auto is_float = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  uint64_t total_bytes = 0;
  const auto add_buffer = [&](std::initializer_list<uint64_t> dimensions) {
    const uint64_t rounded_bytes = saturating_sum({saturating_product(dimensions), 127});
    total_bytes = saturating_sum({total_bytes, ~rounded_bytes ? rounded_bytes / 128 * 128 : rounded_bytes});
  };
  add_buffer(
      {element_size, groups, input_size[2], pads[0] + input_size[0] + pads[1], pads[2] + input_size[1] + pads[3]});
  if (!is_fp16 && !is_float(layer.o_desc)) add_buffer({4, groups, output_size[2], output_size[0], output_size[1]});
  const uint64_t panel_channels = weights_pack_width(&layer.w_desc);
  if ((weight_size[3] != 1 && panel_channels == 0) || (!is_fp16 && !is_float(layer.w_desc))) {
    const uint64_t block_channels = panel_channels ? panel_channels : weight_size[3] != 1 ? 32 : 1;
    add_buffer({element_size, groups, weight_size[0], weight_size[1], weight_size[2], block_channels,
                (weight_size[3] + block_channels - 1) / block_channels});
  }
  if ((layer.bias.data || has_bias) && !is_float(layer.bias) &&
      (!is_fp16 || layer.activation.function > VELTActivationFunctionReLU ||
       layer.bias.data_type != VELTDataTypeFloat16))
    add_buffer({4, groups, output_size[2]});
  return total_bytes;
}

}  // namespace

bool has_fp16_engine(int32_t target, const conv_layer_parameters& layer, const filter_parameters* parameters) {
  return parameters && get_target_hardware(target).is_device && (parameters->flags >> 20 & 3) == 3 &&
         layer.i_desc.data_type == VELTDataTypeFloat16 && layer.w_desc.data_type == VELTDataTypeFloat16 &&
         layer.o_desc.data_type == VELTDataTypeFloat16;
}

conv_version_2_params plan_general_engine(const conv_layer_parameters& original, const filter_parameters& parameters,
                                          bool has_bias, int32_t target) {
  conv_version_2_params params{};
  params.given.layer = pack_conv_layer_parameters(original);
  conv_layer_parameters layer = make_single_group_layer(original);
  params.flags = parameters.flags | (original.groups > 1 ? uint32_t{VELTFlagsUseClientPtr} : 0);
  params.thread_count = static_cast<uint32_t>(parameters.thread_count);
  filter_parameters adjusted_parameters = parameters;
  adjusted_parameters.flags = params.flags;
  params.scratch_bytes = general_scratch_size(layer, &adjusted_parameters, target, has_bias);
  fill_default_strides(layer);
  params.own_layer = pack_conv_layer_parameters(layer);
  params.sums_type = VELTDataTypeFloat32;
  if (layer.activation.function != 0) std::ranges::fill(params.activation_alpha, layer.activation.alpha);

  params.depthwise_groups = layer.groups >= 2 && layer.o_desc.size[2] == 1;
  params.parts = parameters.thread_count;
  flatten_pointwise(layer);
  params.working_layer = pack_conv_layer_parameters(layer);
  params.kernel_number = choose_dedicated_kernel(target, layer, parameters.thread_count);
  if (params.kernel_number) {
    params.scratch_bytes = dedicated_kernel_scratch_size(params.kernel_number);
    return params;
  }
  params.threads = target == 1 ? 4 : target == 2 ? 6 : 24;
  partition_work(params, layer);
  return params;
}

// --- Whether a layer goes to this engine ---------------------------------------------------------------------------

bool is_supported_conv_type(VELTDataType type) {
  return is_floating(type) || type == VELTDataTypeInt8 || type == VELTDataTypeUInt8 || type == VELTDataTypeInt16 ||
         type == VELTDataTypeUInt16 || type == VELTDataTypeInt32 || type == VELTDataTypeUInt32;
}

namespace {

// Returns the text of the first error in a layer's parameters, or null if they are valid. The caller has to fill in
// default strides first.
const char* find_layer_error(const conv_layer_parameters& layer, const filter_parameters* parameters, int32_t target) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc;
  const auto pads = pads_of(layer);
  if (!is_supported_conv_type(in.data_type)) return "unsupported input data type\n";
  if (!is_supported_conv_type(out.data_type)) return "unsupported output data type\n";
  if (!is_supported_conv_type(weights.data_type)) return "unsupported weight data type\n";
  if (layer.bias.data && !is_supported_conv_type(layer.bias.data_type)) return "unsupported bias data type\n";
  if (in.stride[0] != 1 || out.stride[0] != 1 || weights.stride[0] != 1 ||
      (layer.bias.data && layer.bias.stride[0] != 1))
    return "int/out/weight/bias descriptor element stride (stride[0]) must be 1";
  if (weights.data_type == VELTDataTypeBFloat16 && weights.layout != VELTDataLayoutConvolutionWeightsOIHW)
    return "BFloat16 weights are only allowed for OIHW layout";
  if (parameters && parameters->flags & low_memory &&
      general_scratch_size(layer, parameters, target, layer.bias.data) > max_low_memory_scratch)
    return "2D conv doesn't fit in memory limit";
  if (out.size[0] == 0 || weights.size[0] == 0 || out.size[1] == 0 || weights.size[1] == 0)
    return "empty kernel or output spatial dimensions not allowed";
  if ((in.size[0] == 0 && pads[0] + pads[1] == 0) || (in.size[1] == 0 && pads[2] + pads[3] == 0))
    return "empty input spatial dimensions without padding is not allowed";
  if (in.size[2] == 0 && out.size[2] != 0) return "cannot compute nonzero output channels for zero input channels";
  if (layer.activation.function == VELTActivationFunctionIntegerLinearSaturate ||
      layer.activation.function == VELTActivationFunctionIntegerLinearSaturatePerChannel)
    return "unsupported activation\n";
  if ((out.data_type == VELTDataTypeInt8 || out.data_type == VELTDataTypeUInt8) &&
      (out.data_scale != 1 || out.data_bias != 0))
    return "output bias or scale is not supported\n";
  return nullptr;
}

bool needs_general_engine(const conv_layer_parameters& layer) {
  const bool has_common_strides = layer.x_stride == layer.y_stride && (layer.x_stride == 1 || layer.x_stride == 2);
  return !has_common_strides || weights_pack_width(&layer.w_desc) || layer.groups >= 2 || layer.x_dilation >= 2 ||
         layer.y_dilation >= 2;
}

// Whether only the general convolution algorithm supports the layer's combination of types.
bool has_uncommon_types(const conv_layer_parameters& layer) {
  const VELTDataType in = layer.i_desc.data_type, out = layer.o_desc.data_type, weights = layer.w_desc.data_type;
  const auto is_fp16_or_fp32 = [](VELTDataType t) { return t == VELTDataTypeFloat16 || t == VELTDataTypeFloat32; };
  const bool has_common_weight_type = is_fp16_or_fp32(weights) || weights == VELTDataTypeInt8 ||
                                      weights == VELTDataTypeInt16 || weights == VELTDataTypeInt32;
  if (is_fp16_or_fp32(in) && is_fp16_or_fp32(out) && has_common_weight_type) return false;
  const auto is_supported = [&](VELTDataType t) { return is_fp16_or_fp32(t) || is_integer(t); };
  return (is_floating(out) || out == VELTDataTypeInt32) && (is_supported(weights) || is_supported(in));
}

}  // namespace

general_engine_use decide_general_engine_use(conv_layer_parameters layer, const filter_parameters* parameters,
                                             bool allows_optional_use, int32_t target) {
  fill_default_strides(layer);
  if (const char* error_text = find_layer_error(layer, parameters, target))
    return report_failure_if_verbose<general_engine_use::unused>("VELT CONVOLUTIONS VERSION2: %s", error_text);
  bool is_required =
      needs_general_engine(layer) || has_fp16_engine(target, layer, parameters) || has_uncommon_types(layer);
  if (!is_required && get_target_hardware(target).is_device &&
      general_scratch_size(layer, parameters, target, layer.bias.data) <= max_low_memory_scratch)
    is_required = layer.w_desc.data_type == VELTDataTypeInt8 || layer.w_desc.data_type == VELTDataTypeUInt8;
  if (choose_dedicated_kernel(target, layer, parameters ? parameters->thread_count : 0))
    return general_engine_use::has_dedicated_kernel;
  return is_required        ? general_engine_use::required
         : allows_optional_use ? general_engine_use::optional
                               : general_engine_use::unused;
}

}  // namespace velt
