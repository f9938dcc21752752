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

bool is_integer(VELTDataType type) {
  constexpr VELTDataType signed_integer_class = 0x20000, unsigned_integer_class = 0x40000;
  return (type & (signed_integer_class | unsigned_integer_class)) != 0;
}

// --- The work plan ---------------------------------------------------------------------------------------------

// Splits `total_size` elements into part_count parts, whose sizes are multiples of block_size. The remainder goes to
// the last parts: each gets one more block, and the last one gets a shorter block.
void split_into_blocks(conv_version_2_params& plan, uint64_t total_size, uint64_t part_count, uint64_t block_size) {
  plan.parts = part_count;
  plan.part_size = total_size / part_count / block_size * block_size;
  const uint64_t remainder = total_size - plan.part_size * part_count;
  if (remainder == 0) return;
  plan.extra_blocks = (remainder + block_size - 1) / block_size;
  plan.last_extra = remainder - block_size * (plan.extra_blocks - 1);
}

// Returns the first of the numbers 4, 6, 8, ... that is at least `thread_count`, or for which can_split_into returns
// false. In the second case, the caller has to use the previous number.
template <class Predicate> uint64_t find_part_count(uint64_t thread_count, Predicate&& can_split_into) {
  uint64_t part_count = 4;
  while (part_count < thread_count && can_split_into(part_count)) part_count += 2;
  return part_count;
}

// The following functions split a layer for several threads, by rows, columns or output channels. If the caller didn't
// request a number of parts (`plan.parts` is 0), they choose one. They return false and change nothing if the dimension
// is too small. Serialized graphs contain the results, so the rules must stay, even where they differ from each other.
constexpr uint64_t default_part_count = 2, min_threads_for_more_parts = 3;

// Splits the output into ranges of rows. Returns false if there are too few rows.
bool try_split_rows(conv_version_2_params& plan, uint64_t height) {
  uint64_t part_count = plan.parts ? plan.parts : default_part_count;
  if (plan.parts == 0 && plan.threads >= min_threads_for_more_parts && height >= 2) {
    const auto has_enough_rows = [&](uint64_t count) { return count <= height; };
    part_count = find_part_count(plan.threads, has_enough_rows) - 2;       // the previous number
  }
  if (part_count > height) return false;
  plan.split_rows = 1;
  split_into_blocks(plan, height, part_count, 1);
  return true;
}

// Splits the output into `plan.parts` ranges of columns. If the caller didn't request a number of parts (`plan.parts`
// is 0), there are 2, or more for at least 3 threads: about as many as threads, but always an even number, and so few
// that each part has at least 8 columns. Returns false and changes nothing if parts would have fewer columns.
bool try_split_columns(conv_version_2_params& plan, uint64_t width) {
  constexpr uint64_t min_columns = 8;
  const auto is_large_enough = [&](uint64_t count) { return width / count >= min_columns; };
  uint64_t part_count = plan.parts ? plan.parts : default_part_count;
  if (plan.parts == 0 && plan.threads >= min_threads_for_more_parts && width >= 2 * min_columns) {
    part_count = find_part_count(plan.threads, is_large_enough);
    if (!is_large_enough(part_count)) part_count -= 2;                     // the previous number
  }
  if (!is_large_enough(part_count)) return false;
  plan.split_columns = 1;
  split_into_blocks(plan, width, part_count, min_columns);
  return true;
}

// Splits the output channels into ranges of at least `plan.channel_block`. Returns false if there are too few channels.
bool try_split_channels(conv_version_2_params& plan, uint64_t output_channels) {
  const uint64_t min_channels = plan.channel_block;
  uint64_t part_count = plan.parts ? plan.parts : default_part_count;
  if (plan.parts == 0 && plan.threads >= min_threads_for_more_parts && output_channels / 2 > min_channels) {
    part_count = find_part_count(plan.threads, [&](uint64_t count) { return output_channels / count > min_channels; });
    if (output_channels / part_count < min_channels) part_count -= 2;
  }
  if (output_channels / part_count < min_channels) return false;
  plan.split_channels = 1;
  split_into_blocks(plan, output_channels, part_count, min_channels);
  return true;
}

// Whether a layer has so few operations that it isn't split. Additions and multiplications both count.
bool is_small_layer(const conv_layer_parameters& layer) {
  constexpr uint64_t max_operations = 999999;
  const uint64_t width = layer.o_desc.size[0], height = layer.o_desc.size[1], output_channels = layer.o_desc.size[2],
                 window_width = layer.w_desc.size[0], window_height = layer.w_desc.size[1],
                 input_channels = layer.w_desc.size[2], groups = std::max<uint64_t>(1, layer.groups);
  if (output_channels == 1 && input_channels == 1) return true;
  return 2 * groups * output_channels * height * width * input_channels * window_width * window_height <=
         max_operations;
}

// Plans how devices split a layer into parts for their threads: by rows of the output, or else by columns, or else by
// output channels. Layers with small images, many channels and a window above 1 x 1 are only split by channels.
// `plan.parts` is the number of parts that the caller requested, or 0. Also sets the sizes of the blocks that a thread
// computes at once. Devices execute this plan as it is stored in the graph, and the limits fit their kernels.
void partition_work(conv_version_2_params& plan, const conv_layer_parameters& layer) {
  const uint64_t width = layer.o_desc.size[0], height = layer.o_desc.size[1], output_channels = layer.o_desc.size[2];
  plan.channel_block = output_channels < 512 ? 16 : 32;
  plan.column_block = 8;
  plan.row_block = 1;
  if (plan.parts == 0 && is_small_layer(layer)) plan.parts = 1;
  if (plan.parts == 1) return;

  const bool has_1x1_window = layer.w_desc.size[0] <= 1 && layer.w_desc.size[1] <= 1;
  const bool has_small_images_and_many_channels = height * width <= 400 && output_channels >= 192;
  const bool must_split_channels = !has_1x1_window && has_small_images_and_many_channels;
  if (!must_split_channels && (try_split_rows(plan, height) || try_split_columns(plan, width))) return;
  if (!try_split_channels(plan, output_channels)) plan.parts = 1;
}

// --- Memory ------------------------------------------------------------------------------------------------------

// Returns the size of a buffer in bytes, rounded up to a multiple of 128, or UINT64_MAX on overflow. The first factor
// is the size of an element, and the others are the dimensions.
uint64_t aligned_buffer_size(std::initializer_list<uint64_t> factors) {
  constexpr uint64_t alignment = 128;
  const uint64_t bytes = saturating_sum({saturating_product(factors), alignment - 1});
  return bytes == UINT64_MAX ? bytes : bytes / alignment * alignment;
}

constexpr uint64_t fp16_size = 2, fp32_size = 4;

// Returns the size in bytes of the copy that devices make of the weights: in panels of 32 output channels, unless the
// weights already are in panels, and as fp32 if kernels don't support their type. Returns 0 if there is no copy.
uint64_t copied_weight_bytes(const VELTNDArrayDescriptor& weights, uint64_t groups, bool is_fp16) {
  const uint64_t* const size = weights.size;               // columns, rows, input channels, output channels
  const uint64_t weights_per_output = saturating_product({size[0], size[1], size[2]}), output_channels = size[3];
  const uint64_t given_panel_width = weights_pack_width(&weights);           // 0: not packed
  const bool needs_panels = given_panel_width == 0 && output_channels != 1;
  const bool needs_fp32 = !is_fp16 && weights.data_type != VELTDataTypeFloat32;
  if (!needs_panels && !needs_fp32) return 0;
  const uint64_t panel_width = needs_panels ? 32 : std::max<uint64_t>(1, given_panel_width),
                 panel_count = (output_channels + panel_width - 1) / panel_width;
  return aligned_buffer_size({is_fp16 ? fp16_size : fp32_size, groups, weights_per_output, panel_width, panel_count});
}

// Returns the scratch size in bytes of the general convolution algorithm, or UINT64_MAX on overflow. Devices copy the
// input with its padding. They also have fp32 copies of the output and the bias if kernels don't support their types.
// While a graph is compiled, the layer's bias has no data yet, so `has_bias` tells whether there is one.
uint64_t general_scratch_size(const conv_layer_parameters& layer, const filter_parameters* parameters,
                              int32_t target, bool has_bias) {
  const auto is_float = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32; };
  const bool is_fp16 = has_fp16_engine(target, layer, parameters);
  const uint64_t element_size = is_fp16 ? fp16_size : fp32_size, groups = std::max<uint64_t>(1, layer.groups);

  const auto [left, right, top, bottom] = pads_of(layer);
  const uint64_t *const input_size = layer.i_desc.size, *const output_size = layer.o_desc.size;
  const uint64_t padded_input = aligned_buffer_size(
      {element_size, groups, input_size[2], left + input_size[0] + right, top + input_size[1] + bottom});

  const bool converts_output = !is_fp16 && !is_float(layer.o_desc);
  const uint64_t fp32_output =
      converts_output ? aligned_buffer_size({fp32_size, groups, output_size[2], output_size[0], output_size[1]}) : 0;

  // The fp16 engine only reads an fp16 bias if the activation is ReLU or none.
  const bool reads_fp16_bias = is_fp16 && layer.bias.data_type == VELTDataTypeFloat16 &&
                               layer.activation.function <= VELTActivationFunctionReLU;
  const bool converts_bias = (layer.bias.data || has_bias) && !is_float(layer.bias) && !reads_fp16_bias;
  const uint64_t fp32_bias = converts_bias ? aligned_buffer_size({fp32_size, groups, output_size[2]}) : 0;
  return saturating_sum({padded_input, fp32_output, copied_weight_bytes(layer.w_desc, groups, is_fp16), fp32_bias});
}

}  // namespace

bool has_fp16_engine(int32_t target, const conv_layer_parameters& layer, const filter_parameters* parameters) {
  const bool has_fp16_tensors = layer.i_desc.data_type == VELTDataTypeFloat16 &&
                                layer.w_desc.data_type == VELTDataTypeFloat16 &&
                                layer.o_desc.data_type == VELTDataTypeFloat16;
  return has_fp16_tensors && parameters && accumulates_in_16_bits(*parameters) && get_target_hardware(target).is_device;
}

// Returns the number of threads that the work of a layer is planned for.
static uint64_t planned_thread_count(int32_t target) {
  switch (target) {
    case 1: return 4;
    case 2: return 6;
    default: return 24;
  }
}

// Returns the serialized parameters of a layer that the general engine computes, an algorithm for nearly all layers.
// They contain the layer in three forms: `given` is the original, `own_layer` is a single group of it, and
// `working_layer` is the form that devices compute, in which an image is a single long row if the window is 1 x 1. The
// host only reads `given` and `kernel_number`. Everything else is a plan for devices.
conv_version_2_params plan_general_engine(const conv_layer_parameters& original, const filter_parameters& parameters,
                                          bool has_bias, int32_t target) {
  conv_version_2_params params{};
  params.given.layer = pack_conv_layer_parameters(original);
  conv_layer_parameters layer = make_single_group_layer(original);
  filter_parameters adjusted_parameters = parameters;
  // In serialized parameters, layers with groups always have this flag.
  if (original.groups > 1) adjusted_parameters.flags |= VELTFlagsUseClientPtr;
  params.flags = adjusted_parameters.flags;
  params.thread_count = static_cast<uint32_t>(parameters.thread_count);
  params.scratch_bytes = general_scratch_size(layer, &adjusted_parameters, target, has_bias);
  fill_default_strides(layer);
  params.own_layer = pack_conv_layer_parameters(layer);
  params.sums_type = VELTDataTypeFloat32;
  if (layer.activation.function != 0) std::ranges::fill(params.activation_alpha, layer.activation.alpha);

  params.depthwise_groups = layer.groups >= 2 && layer.o_desc.size[2] == 1;      // one output channel for each group
  // Without a limit for the number of threads, this is 0, and partition_work chooses a number.
  params.parts = parameters.thread_count;
  flatten_pointwise(layer);
  params.working_layer = pack_conv_layer_parameters(layer);
  params.kernel_number = choose_dedicated_kernel(target, layer, parameters.thread_count);
  if (params.kernel_number) {
    params.scratch_bytes = dedicated_kernel_scratch_size(params.kernel_number);
    return params;
  }
  params.threads = planned_thread_count(target);   // for which partition_work plans, unless `parts` is set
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
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc, &weights = layer.w_desc, &bias = layer.bias;
  if (!is_supported_conv_type(in.data_type)) return "unsupported input data type\n";
  if (!is_supported_conv_type(out.data_type)) return "unsupported output data type\n";
  if (!is_supported_conv_type(weights.data_type)) return "unsupported weight data type\n";
  if (bias.data && !is_supported_conv_type(bias.data_type)) return "unsupported bias data type\n";

  const bool has_strided_bias = bias.data && bias.stride[0] != 1;
  if (in.stride[0] != 1 || out.stride[0] != 1 || weights.stride[0] != 1 || has_strided_bias)
    return "int/out/weight/bias descriptor element stride (stride[0]) must be 1";
  if (weights.data_type == VELTDataTypeBFloat16 && weights.layout != VELTDataLayoutConvolutionWeightsOIHW)
    return "BFloat16 weights are only allowed for OIHW layout";
  const bool limits_memory = parameters && (parameters->flags & low_memory) != 0;
  if (limits_memory && general_scratch_size(layer, parameters, target, bias.data) > max_low_memory_scratch)
    return "2D conv doesn't fit in memory limit";

  const auto [left, right, top, bottom] = pads_of(layer);
  const bool has_no_columns = in.size[0] == 0 && left + right == 0, has_no_rows = in.size[1] == 0 && top + bottom == 0;
  if (out.size[0] == 0 || weights.size[0] == 0 || out.size[1] == 0 || weights.size[1] == 0)
    return "empty kernel or output spatial dimensions not allowed";
  if (has_no_columns || has_no_rows) return "empty input spatial dimensions without padding is not allowed";
  if (in.size[2] == 0 && out.size[2] != 0) return "cannot compute nonzero output channels for zero input channels";

  if (layer.activation.function == VELTActivationFunctionIntegerLinearSaturate ||
      layer.activation.function == VELTActivationFunctionIntegerLinearSaturatePerChannel)
    return "unsupported activation\n";
  const bool has_8_bit_output = out.data_type == VELTDataTypeInt8 || out.data_type == VELTDataTypeUInt8;
  if (has_8_bit_output && (out.data_scale != 1 || out.data_bias != 0)) return "output bias or scale is not supported\n";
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
  const bool has_common_weights =
      is_fp16_or_fp32(weights) || is_one_of(weights, {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32});
  if (is_fp16_or_fp32(in) && is_fp16_or_fp32(out) && has_common_weights) return false;
  const auto is_supported = [&](VELTDataType t) { return is_fp16_or_fp32(t) || is_integer(t); };
  const bool has_supported_output = is_floating(out) || out == VELTDataTypeInt32;
  return has_supported_output && (is_supported(weights) || is_supported(in));
}

}  // namespace

// Returns whether the general engine computes a layer (see `general_engine_use`). On the host, this only depends on the
// layer's parameters. Devices also need this engine for 8-bit weights, unless its scratch memory would be too large.
general_engine_use decide_general_engine_use(conv_layer_parameters layer, const filter_parameters* parameters,
                                             int32_t target) {
  fill_default_strides(layer);
  if (const char* const error_text = find_layer_error(layer, parameters, target))
    return report_failure_if_verbose<general_engine_use::invalid>("VELT CONVOLUTIONS VERSION2: %s", error_text);
  const uint64_t thread_count = parameters ? parameters->thread_count : 0;
  if (choose_dedicated_kernel(target, layer, thread_count)) return general_engine_use::has_dedicated_kernel;
  if (needs_general_engine(layer) || has_fp16_engine(target, layer, parameters) || has_uncommon_types(layer))
    return general_engine_use::required;
  const bool has_8_bit_weights = is_one_of(layer.w_desc.data_type, {VELTDataTypeInt8, VELTDataTypeUInt8});
  const bool is_required_by_devices =
      has_8_bit_weights && general_scratch_size(layer, parameters, target, layer.bias.data) <= max_low_memory_scratch;
  if (is_required_by_devices && get_target_hardware(target).is_device) return general_engine_use::required;
  return general_engine_use::optional;
}

}  // namespace velt
