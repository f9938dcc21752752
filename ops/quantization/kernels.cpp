// Functions that execute operations that quantize, dequantize or decompress tensors, and the table that lists them.
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/block_quantizer.h"
#include "kernels/quantization/expand.h"
#include "kernels/quantization/scaling.h"
#include "ops/convolution/weight_formats.h"
#include "ops/fused.h"
#include "ops/one_thread.h"
#include "ops/quantization/read_dequantizer.h"
#include "ops/quantization/records.h"
#include "qef/shape_rules_layers.h"

namespace velt {
namespace {

view optional_input_view(const OpCall& call, size_t input_index) {
  return input_index < call.input_count() ? make_tensor_view(call.context, call.input(input_index)) : view{};
}
// Whether any of the first `max_input_count` operands has no data. Optional operands may be missing.
bool has_input_without_data(const OpCall& call, size_t max_input_count) {
  for (size_t i = 0; i < std::min(max_input_count, call.input_count()); ++i)
    if (!make_tensor_view(call.context, call.input(i)).data) return true;
  return false;
}

// Returns the maximum number of threads for `quantize` and `dequantize`, where 0 means all cores.
template <class Params> size_t find_max_threads(const OpCall& call) { return is_single_threaded<Params>(call) ? 1 : 0; }

// Returns the number of elements in a block, or 0 if the block covers the whole dimension.
uint32_t read_block_size(const kbit_quantize_params& params) {
  return params.block_size == no_blocks ? 0 : params.block_size;
}

block_sizes read_block_sizes(const kbit_quantize_params& params) {
  const bool has_scale_per_axis_index = params.block_size == 1;
  block_sizes blocks;
  blocks.fill(has_scale_per_axis_index ? 0 : 1);
  if (params.axis < blocks.size()) blocks[params.axis] = read_block_size(params);
  return blocks;
}
block_sizes read_block_sizes(const dequantize_nd_params& params) {
  block_sizes blocks;
  std::ranges::copy(params.block_sizes, blocks.begin());
  return blocks;
}

constexpr char scale_type_error[] = "the scale must be a float, such as 1.0";

// --- Dequantization --------------------------------------------------------------------------------------------------

struct dequantization_rule {
  const char* type_error_prefix = nullptr;  // beginning of the error message for unsupported output types
  bool has_nibbles = true;               // each byte contains two 4-bit values
  enum { subtract, add, look_up } zero_point_use = subtract;
};

// Returns how a dequantizing kernel differs from the others. By default, each byte contains two 4-bit values, and zero
// points are subtracted before the values are scaled. `type_error_prefix` is the beginning of the error message for
// unsupported output types.
constexpr dequantization_rule find_dequantization_rule(uint32_t kernel) {
  switch (kernel) {
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT:
      return {.type_error_prefix = "execute_kbit_dequantize_asymmetric_int4_op encountered unsupported",
              .zero_point_use = dequantization_rule::add};
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {.type_error_prefix = "execute_kbit_dequantize_asymmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT: case KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT:
      return {.type_error_prefix = "execute_kbit_dequantize_symmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT: return {.zero_point_use = dequantization_rule::look_up};
    case KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {.type_error_prefix =
                  "execute_kbit_dequantize_nd_asymmetric_scale_outside_4bit_op encountered unsupported"};
    case KERNEL_DEQUANTIZE_GENERIC:
      return {.type_error_prefix = "execute_dequantize_generic_op encountered unsupported output",
              .has_nibbles = false};
    default: return {.has_nibbles = false};            // kernels for 8-bit values
  }
}

// Returns the arguments of `dequantize`. The inputs are quantized values, scales and optional zero points. A lookup
// table is always the last input.
template <class Params> dequantizer make_dequantizer(const OpCall& call) {
  const dequantization_rule rule = find_dequantization_rule(call.op.kernel_id);
  dequantizer args{.out = make_tensor_view(call.context, call.output()),
                   .codes = optional_input_view(call, 0),
                   .scale = optional_input_view(call, 1),
                   .zero_point = {},
                   .table = {},
                   .block_shape = read_block_sizes(op_params<Params>(call)),
                   .adds_zero_point = rule.zero_point_use == dequantization_rule::add};
  if (rule.has_nibbles) args.codes = view_as_nibbles(args.codes);
  const bool has_table = rule.zero_point_use == dequantization_rule::look_up;
  if (has_table) args.table = optional_input_view(call, call.input_count() - 1);
  else args.zero_point = optional_input_view(call, 2);
  // Quantized values that index a table, or to which the zero point is added, are unsigned, even if the operand has a
  // signed type.
  const bool has_unsigned_codes = rule.zero_point_use != dequantization_rule::subtract;
  if (has_unsigned_codes && args.codes.data_type == VELTDataTypeInt4) args.codes.data_type = VELTDataTypeUInt4;
  return args;
}

template <class Params> int execute_dequantize(const OpCall& call) {
  constexpr size_t max_input_count = 4;
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data || has_input_without_data(call, max_input_count)) return -1;
  const char* const type_error_prefix = find_dequantization_rule(call.op.kernel_id).type_error_prefix;
  if (type_error_prefix && !is_floating(out.data_type))
    return call.fail(error, "%s type 0x%x", type_error_prefix, out.data_type);
  const dequantizer args = make_dequantizer<Params>(call);
  if (!is_floating(args.scale.data_type)) return call.fail(error, scale_type_error);
  return dequantize(args, find_max_threads<Params>(call));
}

// Deduces the output shape of a kernel for 4-bit values. If the input consists of bytes, each contains two values, so
// the last dimension of the output is twice as long.
int deduce_unpacked_shape(const ShapeCall& call) {
  QEF::shape unpacked_sizes = input_sizes(call);
  const bool has_packed_nibbles = element_bits(get_tensor_shape(call.context, call.input()).data_type) == 8;
  if (has_packed_nibbles && unpacked_sizes.rank > 0) {
    auto& row_length = unpacked_sizes[unpacked_sizes.rank - size_t{1}];
    const bool is_dynamic = row_length < 0;
    if (!is_dynamic) row_length *= 2;
  }
  SizeWriter output_sizes = call.output_sizes();
  for (size_t k = 0; k < std::min<size_t>(output_sizes.rank(), unpacked_sizes.rank); ++k)
    output_sizes.set_if_dynamic(k, unpacked_sizes[k]);
  return 0;
}

template <class Params> constexpr KernelInfo dequantize_kernel(KernelName name, OperandLimits operand_limits) {
  const bool has_nibbles = find_dequantization_rule(name.id).has_nibbles;
  return fused(run_fused_dequantization, kernel<Params>(name, operand_limits, execute_dequantize<Params>,
                                                        has_nibbles ? deduce_unpacked_shape : deduce_same_shape));
}

// --- Quantization ----------------------------------------------------------------------------------------------------

int execute_quantize(const OpCall& call) {
  if (has_input_without_data(call, 3)) return -1;
  const quantizer args = {.codes = make_tensor_view(call.context, call.output()),
                          .in = optional_input_view(call, 0),
                          .scale = optional_input_view(call, 1),
                          .zero_point = optional_input_view(call, 2),
                          .block_shape = read_block_sizes(op_params<kbit_quantize_params>(call))};
  const bool is_empty = element_count(args.codes) == 0;
  if (!is_empty && !is_floating(args.scale.data_type)) return call.fail(error, scale_type_error);
  return quantize(args, find_max_threads<kbit_quantize_params>(call));
}

// Quantizes floats to 4-bit codes, and computes the scale of each block from its values.
//
// The outputs are codes, scales and, without a table, zero points. The inputs are the values and the optional table.
template <bool has_table> int execute_quantize_blocks(const OpCall& call) {
  const auto& params = op_params<kbit_quantize_params>(call);
  const view in = optional_input_view(call, 0);
  if (!is_floating(in.data_type)) return call.fail(unsupported, "VELT Quantize: Unsupported data type");
  constexpr size_t inputs_with_table = 2;
  if (has_table && has_input_without_data(call, inputs_with_table)) return -1;
  block_quantizer args = {.codes = view_as_nibbles(make_tensor_view(call.context, call.output())),
                          .scale = make_tensor_view(call.context, call.output(1)),
                          .zero_point = {},
                          .in = in,
                          .table = {},
                          .axis = params.axis,
                          .block_size = read_block_size(params)};
  if (has_table) args.table = optional_input_view(call, 1);
  else args.zero_point = make_tensor_view(call.context, call.output(2));
  return quantize_blocks(args);
}

int deduce_block_shapes(const ShapeCall& call) {
  const auto& params = op_params<kbit_quantize_params>(call);
  constexpr int64_t bits = 4;
  QEF::shape output_shapes[3];                   // of codes, scales and zero points
  const auto error_text =
      QEF::shape_rules::kbit_quantize(input_sizes(call), bits, read_block_size(params), params.axis, output_shapes);
  for (size_t i = 0; i < call.op.output_count && i < std::size(output_shapes); ++i)
    if (write_output_shape(call, error_text, output_shapes[i], i) != 0) return -1;
  return 0;
}

template <bool has_table> constexpr KernelInfo quantize_blocks_kernel(KernelName name) {
  constexpr OperandLimits operand_limits = {.min_outputs = has_table ? 2 : 3, .min_inputs = has_table ? 2 : 1};
  return kernel<kbit_quantize_params>(name, operand_limits, execute_quantize_blocks<has_table>, deduce_block_shapes);
}

// --- Affine dequantization and palettes ------------------------------------------------------------------------------

// The inputs of an affine dequantization are quantized values, zero points and scales, in this order. All other
// dequantizations have the scales before the zero points.
constexpr size_t affine_input_count = 3;

// Returns the arguments of `dequantize` for an affine dequantization. There is a scale for each index along `axis`.
dequantizer make_affine_dequantizer(const OpCall& call, uint64_t axis) {
  return {.out = make_tensor_view(call.context, call.output()),
          .codes = optional_input_view(call, 0),
          .scale = optional_input_view(call, 2),
          .zero_point = optional_input_view(call, 1),
          .table = {},
          .block_shape = per_channel_blocks(axis)};
}

template <class Params> int execute_affine_dequantize(const OpCall& call) {
  if (has_input_without_data(call, affine_input_count)) return -1;
  const auto axis = static_cast<uint64_t>(op_params<Params>(call).axis);
  return dequantize(make_affine_dequantizer(call, axis), find_max_threads<Params>(call));
}

// Returns how many output channels are interleaved in weights that were repacked for a convolution, or 1 if they aren't
// interleaved. The numbers must match `channels_per_block`, with which the compiler packs the weights.
constexpr size_t channels_per_group(weight_format format, size_t channel_count) {
  using enum weight_format;
  if (format == fp16_paired32) return 32;
  if (format == fp16_paired64 || format == uint4_block64) return 64;
  if (channel_count == 1) return 1;                  // the following formats don't pad a single channel
  if (format == fp16_block16) return 16;
  const auto has_blocks_of = [=](weight_format block_format) {
    return format == block_format || format == with_separate_groups(block_format);
  };
  if (has_blocks_of(fp16_block32) || has_blocks_of(fp32_block32)) return 32;
  if (has_blocks_of(fp16_block64) || has_blocks_of(fp32_block64)) return 64;
  return 1;
}

// Describes weights that were repacked for a convolution. Output channels are stored in groups, in which they are
// interleaved: weight i of all channels in a group is contiguous. The last group may have fewer channels, and is then
// padded.
struct channel_groups {
  size_t group_size;                             // number of channels in a group, with padding
  size_t weights_per_channel;
  size_t full_group_count;
  size_t remaining_channels;                     // number of channels in the last group, or 0 if all groups are full

  size_t channel_count() const { return full_group_count * group_size + remaining_channels; }
  // Returns the number of elements from the first to the last weight, both included.
  size_t spanned_elements() const {
    const size_t elements_in_full_groups = full_group_count * weights_per_channel * group_size;
    if (remaining_channels == 0) return elements_in_full_groups;
    return elements_in_full_groups + (weights_per_channel - 1) * group_size + remaining_channels;
  }
};

// Dequantizes consecutive groups with `channels_in_group` channels each, as a tensor of shape [group_count,
// weights_per_channel, channels_in_group]. Each channel has its own scale and zero point. Only the last group may have
// fewer than groups.group_size channels, and is then dequantized alone. Weights that were repacked for a convolution
// consist of such groups of output channels: weight i of all channels in a group is contiguous.
int dequantize_groups(dequantizer args, const channel_groups& groups, size_t first_group, size_t group_count,
                      size_t channels_in_group) {
  const size_t elements_per_group = groups.weights_per_channel * groups.group_size;
  args.block_shape = {1, 0, 1};                  // 0 means the whole dimension: a channel's weights share a scale
  for (view* weights : {&args.out, &args.codes}) {
    weights->rank = 3;
    weights->size[0] = group_count;
    weights->size[1] = groups.weights_per_channel;
    weights->size[2] = channels_in_group;
    weights->stride[0] = static_cast<ptrdiff_t>(elements_per_group);
    weights->stride[1] = static_cast<ptrdiff_t>(groups.group_size);
    weights->stride[2] = 1;
    weights->data = element_ptr(*weights, first_group * elements_per_group);
  }
  for (view* scales : {&args.scale, &args.zero_point}) {
    const bool has_single_scale = scales->rank == 0;
    if (has_single_scale) continue;
    scales->rank = 1;
    scales->size[0] = group_count * channels_in_group;
    scales->stride[0] = 1;
    scales->data = element_ptr(*scales, first_group * groups.group_size);
  }
  return dequantize(args);
}

// Whether all operands are packed and have enough elements for the channels.
bool has_data_for_groups(const dequantizer& args, const channel_groups& groups) {
  for (const view* operand : {&args.out, &args.codes, &args.scale, &args.zero_point})
    if (!operand->data || !is_packed(*operand)) return false;
  const size_t required_count = groups.spanned_elements();
  if (element_count(args.codes) < required_count || element_count(args.out) < required_count) return false;
  const bool has_single_zero_point = args.zero_point.rank == 0;
  return has_single_zero_point || element_count(args.zero_point) >= groups.channel_count();
}

// Dequantizes weights that were repacked for a convolution. Their output channels are stored in groups, in which weight
// i of all channels is contiguous. The last group may be padded, and its padding isn't written. So full groups are
// dequantized together, and the channels of the last group separately.
int execute_affine_dequantize_conv(const OpCall& call) {
  if (has_input_without_data(call, affine_input_count)) return -1;
  constexpr uint64_t channel_axis = 0;
  const dequantizer args = make_affine_dequantizer(call, channel_axis);
  const size_t stored_channels = args.codes.rank > 0 ? args.codes.size[0] : 0;   // some may be padding
  const bool has_single_scale = args.scale.rank == 0;
  const size_t channel_count =
      has_single_scale ? stored_channels : std::min(stored_channels, element_count(args.scale));
  const size_t weight_count = element_count(args.codes);
  if (channel_count == 0 || weight_count == 0) return 0;

  const auto format = weight_format(op_params<affine_dequantize_repack_params>(call).repack_format);
  const size_t group_size = channels_per_group(format, stored_channels);
  const channel_groups groups = {.group_size = group_size,
                                 .weights_per_channel = weight_count / stored_channels,
                                 .full_group_count = channel_count / group_size,
                                 .remaining_channels = channel_count % group_size};
  if (!has_data_for_groups(args, groups)) return -1;
  if (groups.full_group_count != 0 && dequantize_groups(args, groups, 0, groups.full_group_count, group_size) != 0)
    return -1;
  if (groups.remaining_channels == 0) return 0;
  return dequantize_groups(args, groups, groups.full_group_count, 1, groups.remaining_channels);
}

int execute_depalettize(const OpCall& call) {
  return depalettize(make_tensor_view(call.context, call.output()), optional_input_view(call, 0),
                     optional_input_view(call, 1));
}

int deduce_depalettized_shape(const ShapeCall& call) {
  const QEF::shape table_sizes = input_sizes(call, 1);
  if (table_sizes.rank < 2) return 0;            // with a single lookup table, the output shape is static
  const bool has_vector_entries = table_sizes[table_sizes.rank - size_t{1}] > 1;
  std::optional<int64_t> vector_axis;
  if (has_vector_entries) vector_axis = op_params<block_depalettize_params>(call).vector_axis;
  QEF::shape depalettized_shape;
  const auto error_text =
      QEF::shape_rules::constexpr_lut_to_dense(input_sizes(call), table_sizes, vector_axis, depalettized_shape);
  return write_output_shape(call, error_text, depalettized_shape);
}

}  // namespace

dequantizer read_dequantizer(const OpCall& call) {
  if (call.op.kernel_id == KERNEL_AFFINE_DEQUANTIZE)
    return make_affine_dequantizer(call, static_cast<uint64_t>(op_params<affine_dequantize_params>(call).axis));
  const bool has_blocks_along_one_axis = call.op.kernel_id < KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT;
  if (has_blocks_along_one_axis) return make_dequantizer<kbit_quantize_params>(call);
  return make_dequantizer<dequantize_nd_params>(call);
}

palettized_weights read_palettized_weights(const OpCall& call) {
  const view out = make_tensor_view(call.context, call.output());
  const view indices = make_tensor_view(call.context, call.input(0));
  const view table = make_tensor_view(call.context, call.input(1));
  const bool may_have_index_stream = table.rank == 1;
  if (may_have_index_stream)
    if (const auto tensor = view_as_palettized(out, indices, table))
      return {.out = out, .indices = tensor->indices, .table = tensor->table};
  return {.out = out, .indices = indices, .table = table};
}

std::optional<dequantizer> view_as_quantized(const palettized_weights& weights) {
  const auto& [out, indices, table] = weights;
  if (element_bits(indices.data_type) != 4 || !have_same_sizes(indices, out) || table.rank != out.rank + 2) return {};
  const size_t entry_count = table.size[out.rank];
  const bool has_single_palette = entry_count == 16 && element_count(table) == entry_count;
  if (!has_single_palette || !is_floating(table.data_type) || table.data_type != out.data_type) return {};
  if (!indices.data || !table.data || !is_packed(table)) return {};
  static constexpr float one = 1;
  static constexpr view unit_scale = matrix_view(&one, VELTDataTypeFloat32, 1, 1, 1, 1);
  dequantizer quantized = {.out = out, .codes = indices, .scale = unit_scale, .zero_point = {}, .table = table};
  quantized.codes.data_type = VELTDataTypeUInt4;
  return quantized;
}

// The executors check sizes and types, so only the axis is verified here.
static bool is_valid_operation(const kbit_quantize_params& params, const Operands& operands) {
  return params.axis < operands.input().rank || (params.block_size == no_blocks && operands.input().rank == 0);
}
static bool is_valid_operation(const dequantize_nd_params&, const Operands&) { return true; }
static bool is_valid_operation(const affine_dequantize_params&, const Operands&) { return true; }
static bool is_valid_operation(const affine_dequantize_repack_params&, const Operands&) { return true; }
static bool is_valid_operation(const block_depalettize_params&, const Operands&) { return true; }

namespace {

constexpr KernelInfo depalettize_kernel(KernelName name) {
  return fused(run_fused_dequantization, kernel<block_depalettize_params>(name, {.min_inputs = 2}, execute_depalettize,
                                                                          deduce_depalettized_shape));
}
template <class Record> constexpr KernelInfo affine_dequantize_kernel(KernelName name, int (*execute)(const OpCall&)) {
  return kernel<Record>(name, {.min_inputs = 3}, execute);
}

using kbit_params = kbit_quantize_params;
using nd_params = dequantize_nd_params;
using affine_params = affine_dequantize_params;
using repack_params = affine_dequantize_repack_params;

constexpr KernelInfo quantization_kernel_table[] = {
    fused(run_fused_dequantization, affine_dequantize_kernel<affine_params>(named<KERNEL_AFFINE_DEQUANTIZE>,
                                                                            execute_affine_dequantize<affine_params>)),
    affine_dequantize_kernel<repack_params>(named<KERNEL_AFFINE_DEQUANTIZE_MATMUL_REPACK>,
                                            execute_affine_dequantize<repack_params>),
    affine_dequantize_kernel<repack_params>(named<KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK>,
                                            execute_affine_dequantize_conv),
    quantize_blocks_kernel<false>(named<KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT>),
    quantize_blocks_kernel<true>(named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT>),
    {named<KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_PZ_4BIT>},
    {named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_FULL_4BIT>},
    {named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_RESTRICT_4BIT>},
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT>, {.min_inputs = 3}),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT>, {.min_inputs = 2}),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT>, {.min_inputs = 3}),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, {.min_inputs = 3}),
    kernel<kbit_params>(named<KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8>, {.min_inputs = 2}, execute_quantize,
                        deduce_same_shape),
    kernel<kbit_params>(named<KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8>, {.min_inputs = 3}, execute_quantize,
                        deduce_same_shape),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8>, {.min_inputs = 2}),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8>, {.min_inputs = 3}),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT4_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT1_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT2_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT6_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC>),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT>, {.min_inputs = 2}),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, {.min_inputs = 3}),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_GENERIC>, {.min_inputs = 2}),
};

}  // namespace

extern const std::span<const KernelInfo> quantization_kernels = quantization_kernel_table;

}  // namespace velt
