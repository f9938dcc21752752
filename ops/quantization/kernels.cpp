// Functions that execute operations that quantize, dequantize or decompress tensors, and the table that lists them.
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/block_quantizer.h"
#include "kernels/quantization/expand.h"
#include "kernels/quantization/scaling.h"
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

block_sizes read_block_sizes(const kbit_quantize_params& params) {
  block_sizes blocks;
  blocks.fill(params.block_size == 1 ? 0 : 1);
  if (params.axis < blocks.size()) blocks[params.axis] = params.block_size == no_blocks ? 0 : params.block_size;
  return blocks;
}
block_sizes read_block_sizes(const dequantize_nd_params& params) {
  block_sizes blocks;
  std::ranges::copy(params.block_sizes, blocks.begin());
  return blocks;
}

// --- Dequantization --------------------------------------------------------------------------------------------------

struct dequantization_rule {
  const char* type_error_prefix = nullptr;  // beginning of the error message for unsupported output types
  bool has_nibbles = true;               // each byte contains two 4-bit values
  enum { subtract, add, look_up } zero_point_use = subtract;
};

constexpr dequantization_rule find_dequantization_rule(uint32_t kernel) {
  switch (kernel) {
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT:
      return {"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported", true, dequantization_rule::add};
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT: case KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT:
      return {"execute_kbit_dequantize_symmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT: return {nullptr, true, dequantization_rule::look_up};
    case KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {"execute_kbit_dequantize_nd_asymmetric_scale_outside_4bit_op encountered unsupported"};
    case KERNEL_DEQUANTIZE_GENERIC: return {"execute_dequantize_generic_op encountered unsupported output", false};
    default: return {nullptr, false};                  // kernels for 8-bit values
  }
}

template <class Params> dequantizer make_dequantizer(const OpCall& call) {
  const dequantization_rule rule = find_dequantization_rule(call.op.kernel_id);
  const view codes = optional_input_view(call, 0);
  dequantizer args{.out = make_tensor_view(call.context, call.output()),
                   .codes = rule.has_nibbles ? view_as_nibbles(codes) : codes,
                   .scale = optional_input_view(call, 1),
                   .zero_point = optional_input_view(call, 2),
                   .table = {},
                   .block_shape = read_block_sizes(op_params<Params>(call)),
                   .adds_zero_point = rule.zero_point_use == dequantization_rule::add};
  if (rule.zero_point_use == dequantization_rule::look_up)
    args.table = optional_input_view(call, call.input_count() - 1), args.zero_point = {};
  // Quantized values that index a table, or to which the zero point is added, are unsigned, even if the operand has a
  // signed type.
  if (rule.zero_point_use != dequantization_rule::subtract && args.codes.data_type == VELTDataTypeInt4)
    args.codes.data_type = VELTDataTypeUInt4;
  return args;
}

template <class Params> int execute_dequantize(const OpCall& call) {
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data || has_input_without_data(call, 4)) return -1;
  if (const char* const type_error_prefix = find_dequantization_rule(call.op.kernel_id).type_error_prefix;
      type_error_prefix && !is_floating(out.data_type))
    return call.fail(error, "%s type 0x%x", type_error_prefix, out.data_type);
  return dequantize(make_dequantizer<Params>(call), is_single_threaded<Params>(call));
}

// Deduces the output shape from packed values: if a byte contains two values, the last dimension is twice as long.
int deduce_unpacked_shape(const ShapeCall& call) {
  QEF::shape unpacked_sizes = input_sizes(call);
  const bool has_packed_nibbles = element_bits(get_tensor_shape(call.context, call.input()).data_type) == 8;
  if (has_packed_nibbles && unpacked_sizes.rank > 0 && unpacked_sizes[unpacked_sizes.rank - size_t{1}] > 0)
    unpacked_sizes[unpacked_sizes.rank - size_t{1}] *= 2;
  SizeWriter output_sizes = call.output_sizes();
  for (size_t k = 0; k < std::min<size_t>(output_sizes.rank(), unpacked_sizes.rank); ++k)
    output_sizes.set_if_dynamic(k, unpacked_sizes[k]);
  return 0;
}

template <class Params> constexpr KernelInfo dequantize_kernel(KernelName name, uint8_t inputs) {
  return fused(
      run_fused_dequantization,
      kernel<Params>(name, 1, inputs, execute_dequantize<Params>,
                     find_dequantization_rule(name.id).has_nibbles ? deduce_unpacked_shape : deduce_same_shape));
}

// --- Quantization ----------------------------------------------------------------------------------------------------

int execute_quantize(const OpCall& call) {
  if (has_input_without_data(call, 3)) return -1;
  return quantize({.codes = make_tensor_view(call.context, call.output()), .in = optional_input_view(call, 0),
                   .scale = optional_input_view(call, 1), .zero_point = optional_input_view(call, 2),
                   .block_shape = read_block_sizes(op_params<kbit_quantize_params>(call))},
                  is_single_threaded<kbit_quantize_params>(call));
}

template <bool has_table> int execute_quantize_blocks(const OpCall& call) {
  const auto& params = op_params<kbit_quantize_params>(call);
  const view in = optional_input_view(call, 0);
  if (!is_floating(in.data_type)) return call.fail(unsupported, "VELT Quantize: Unsupported data type");
  if (has_table && has_input_without_data(call, 2)) return -1;
  return quantize_blocks({.codes = view_as_nibbles(make_tensor_view(call.context, call.output())),
                          .scale = make_tensor_view(call.context, call.output(1)),
                          .zero_point = has_table ? view{} : make_tensor_view(call.context, call.output(2)), .in = in,
                          .table = has_table ? optional_input_view(call, 1) : view{}, .axis = params.axis,
                          .block_size = params.block_size == no_blocks ? 0 : params.block_size});
}

int deduce_block_shapes(const ShapeCall& call) {
  const auto& params = op_params<kbit_quantize_params>(call);
  const uint32_t block_size = params.block_size == no_blocks ? 0 : params.block_size;
  QEF::shape output_shapes[3];
  const auto error_text = QEF::shape_rules::kbit_quantize(input_sizes(call), 4, block_size, params.axis, output_shapes);
  for (size_t i = 0; i < call.op.output_count && i < 3; ++i)
    if (write_output_shape(call, error_text, output_shapes[i], i) != 0) return -1;
  return 0;
}

template <bool has_table> constexpr KernelInfo quantize_blocks_kernel(KernelName name) {
  return kernel<kbit_quantize_params>(name, has_table ? 2 : 3, has_table ? 2 : 1, execute_quantize_blocks<has_table>,
                                      deduce_block_shapes);
}

// --- Affine dequantization and palettes ------------------------------------------------------------------------------

// Returns the arguments of `dequantize` for an affine dequantization. The inputs of this operation are quantized
// values, zero points and scales.
dequantizer make_affine_dequantizer(const OpCall& call, uint64_t axis) {
  return {.out = make_tensor_view(call.context, call.output()), .codes = optional_input_view(call, 0),
          .scale = optional_input_view(call, 2), .zero_point = optional_input_view(call, 1), .table = {},
          .block_shape = per_channel_blocks(axis)};
}

template <class Params> int execute_affine_dequantize(const OpCall& call) {
  if (has_input_without_data(call, 3)) return -1;
  return dequantize(make_affine_dequantizer(call, static_cast<uint64_t>(op_params<Params>(call).axis)),
                    is_single_threaded<Params>(call));
}

// Returns how many output channels are interleaved in weights that were repacked for a convolution.
constexpr size_t channels_per_group(uint32_t format, size_t channel_count) {
  switch (format) {
    case 1: case 2: case 257: case 258: return channel_count == 1 ? 1 : 32;
    case 7: case 11: case 263: case 267: return channel_count == 1 ? 1 : 64;
    case 8: return 32;
    case 9: case 12: return 64;
    case 10: return channel_count == 1 ? 1 : 16;
    default: return 1;
  }
}

// Dequantizes weights that were repacked for a convolution. Output channels are stored in groups of `group_size`, in
// which the channels are interleaved: weight i of all channels in a group is contiguous. The last group may have fewer
// channels, and its padding isn't written.
int execute_affine_dequantize_conv(const OpCall& call) {
  if (has_input_without_data(call, 3)) return -1;
  const dequantizer args = make_affine_dequantizer(call, 0);
  const size_t channel_count = args.codes.rank > 0 ? args.codes.size[0] : 0,
               scale_count = element_count(args.scale);
  const bool has_single_scale = args.scale.rank == 0;
  const size_t group_size =
      channels_per_group(op_params<affine_dequantize_repack_params>(call).repack_format, channel_count);
  const size_t dequantized_channel_count = has_single_scale ? channel_count : std::min(channel_count, scale_count),
               weight_count = element_count(args.codes);
  if (dequantized_channel_count == 0 || weight_count == 0) return 0;
  const size_t weights_per_channel = weight_count / channel_count,
               full_group_count = dequantized_channel_count / group_size,
               remaining_channels = dequantized_channel_count % group_size;
  const size_t required_count = full_group_count * weights_per_channel * group_size +
                                (remaining_channels ? (weights_per_channel - 1) * group_size + remaining_channels : 0);
  for (const view* operand :
       {&args.out, &args.codes, &args.scale, &args.zero_point})
    if (!operand->data || !is_packed(*operand)) return -1;
  if (weight_count < required_count || element_count(args.out) < required_count ||
      (args.zero_point.rank != 0 && element_count(args.zero_point) < dequantized_channel_count))
    return -1;
  // Dequantizes consecutive groups with `channels_in_group` channels each, as a tensor of shape [group_count,
  // weights_per_channel, channels_in_group]. Each channel has its own scale and zero point.
  const auto dequantize_groups = [&](size_t first_group, size_t group_count, size_t channels_in_group) {
    dequantizer group_args = args;
    group_args.block_shape = {1, 0, 1};
    for (view* weights : {&group_args.out, &group_args.codes}) {
      weights->rank = 3;
      weights->size[0] = group_count, weights->size[1] = weights_per_channel, weights->size[2] = channels_in_group;
      weights->stride[0] = static_cast<ptrdiff_t>(weights_per_channel * group_size),
      weights->stride[1] = static_cast<ptrdiff_t>(group_size);
      weights->stride[2] = 1;
      weights->data = element_ptr(*weights, first_group * weights_per_channel * group_size);
    }
    for (view* scales : {&group_args.scale, &group_args.zero_point}) {
      if (scales->rank == 0) continue;
      scales->rank = 1, scales->size[0] = group_count * channels_in_group, scales->stride[0] = 1;
      scales->data = element_ptr(*scales, first_group * group_size);
    }
    return dequantize(group_args);
  };
  if (full_group_count && dequantize_groups(0, full_group_count, group_size) != 0) return -1;
  return remaining_channels ? dequantize_groups(full_group_count, 1, remaining_channels) : 0;
}

int execute_depalettize(const OpCall& call) {
  return depalettize(make_tensor_view(call.context, call.output()), optional_input_view(call, 0),
                     optional_input_view(call, 1));
}

int deduce_depalettized_shape(const ShapeCall& call) {
  const QEF::shape table_sizes = input_sizes(call, 1);
  if (table_sizes.rank < 2) return 0;            // with a single lookup table, the output shape is static
  const bool has_vector_entries = table_sizes[table_sizes.rank - size_t{1}] > 1;
  const int64_t axis = op_params<block_depalettize_params>(call).vector_axis;
  QEF::shape depalettized_shape;
  const auto error_text = QEF::shape_rules::constexpr_lut_to_dense(
      input_sizes(call), table_sizes, has_vector_entries ? std::optional(axis) : std::nullopt, depalettized_shape);
  return write_output_shape(call, error_text, depalettized_shape);
}

}  // namespace

dequantizer read_dequantizer(const OpCall& call) {
  if (call.op.kernel_id == KERNEL_AFFINE_DEQUANTIZE)
    return make_affine_dequantizer(call, static_cast<uint64_t>(op_params<affine_dequantize_params>(call).axis));
  return call.op.kernel_id < KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT ? make_dequantizer<kbit_quantize_params>(call)
                                                                 : make_dequantizer<dequantize_nd_params>(call);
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
  return fused(run_fused_dequantization,
                kernel<block_depalettize_params>(name, 1, 2, execute_depalettize, deduce_depalettized_shape));
}
template <class Record> constexpr KernelInfo affine_dequantize_kernel(KernelName name, int (*execute)(const OpCall&)) {
  return kernel<Record>(name, 1, 3, execute);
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
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT>, 3),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT>, 2),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT>, 3),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, 3),
    kernel<kbit_params>(named<KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8>, 1, 2, execute_quantize, deduce_same_shape),
    kernel<kbit_params>(named<KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8>, 1, 3, execute_quantize, deduce_same_shape),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8>, 2),
    dequantize_kernel<kbit_params>(named<KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8>, 3),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT4_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT1_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT2_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT6_GENERIC>),
    depalettize_kernel(named<KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC>),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT>, 2),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, 3),
    dequantize_kernel<nd_params>(named<KERNEL_DEQUANTIZE_GENERIC>, 2),
};

}  // namespace

extern const std::span<const KernelInfo> quantization_kernels = quantization_kernel_table;

}  // namespace velt
