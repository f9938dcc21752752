// The kernels that quantize, and that decode what was quantized.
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

view optional_view(const OpCall& call, size_t input) {
  return input < call.input_count() ? make_tensor_view(call.context, call.input(input)) : view{};
}
// Whether an operand that is there has no data.
bool lacks_data(const OpCall& call, size_t inputs) {
  for (size_t i = 0; i < std::min(inputs, call.input_count()); ++i)
    if (!make_tensor_view(call.context, call.input(i)).data) return true;
  return false;
}

block_sizes blocks_of(const kbit_quantize_params& record) {
  block_sizes blocks;
  blocks.fill(record.block_size == 1 ? 0 : 1);
  if (record.axis < blocks.size()) blocks[record.axis] = record.block_size == no_blocks ? 0 : record.block_size;
  return blocks;
}
block_sizes blocks_of(const dequantize_nd_params& record) {
  block_sizes blocks;
  std::ranges::copy(record.block_sizes, blocks.begin());
  return blocks;
}

// --- To floats -------------------------------------------------------------------------------------------------------

struct decoding {
  const char* complaint = nullptr;       // about another type of the output
  bool has_nibbles = true;               // bytes of a model hold two codes
  enum { subtract, add, look_up } rule = subtract;
};

constexpr decoding decoding_of(uint32_t kernel) {
  switch (kernel) {
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT:
      return {"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported", true, decoding::add};
    case KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT: case KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT:
      return {"execute_kbit_dequantize_symmetric_int4_op encountered unsupported"};
    case KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT: return {nullptr, true, decoding::look_up};
    case KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT:
      return {"execute_kbit_dequantize_nd_asymmetric_scale_outside_4bit_op encountered unsupported"};
    case KERNEL_DEQUANTIZE_GENERIC: return {"execute_dequantize_generic_op encountered unsupported output", false};
    default: return {nullptr, false};                  // of whole bytes
  }
}

template <class Record> dequantizer read_work(const OpCall& call) {
  const decoding how = decoding_of(call.op.kernel_id);
  const view codes = optional_view(call, 0);
  dequantizer work{.out = make_tensor_view(call.context, call.output()),
                   .codes = how.has_nibbles ? as_nibbles(codes) : codes, .scale = optional_view(call, 1),
                   .zero = optional_view(call, 2), .table = {}, .blocks = blocks_of(op_params<Record>(call)),
                   .adds_zero = how.rule == decoding::add};
  if (how.rule == decoding::look_up) work.table = optional_view(call, call.input_count() - 1), work.zero = {};
  // With these rules codes have no sign, whatever their type says.
  if (how.rule != decoding::subtract && work.codes.data_type == VELTDataTypeInt4)
    work.codes.data_type = VELTDataTypeUInt4;
  return work;
}

template <class Record> int dequantize_op(const OpCall& call) {
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data || lacks_data(call, 4)) return -1;
  if (const char* const complaint = decoding_of(call.op.kernel_id).complaint; complaint && !is_floating(out.data_type))
    return call.fail(error, "%s type 0x%x", complaint, out.data_type);
  return dequantize(read_work<Record>(call), keeps_to_one_thread<Record>(call));
}

// As many floats as there are codes.
int deduce_shape_of_codes(const ShapeCall& call) {
  QEF::shape sizes = input_sizes(call);
  const bool is_packed = element_bits(get_tensor_shape(call.context, call.input()).data_type) == 8;
  if (is_packed && sizes.rank > 0 && sizes[sizes.rank - size_t{1}] > 0) sizes[sizes.rank - size_t{1}] *= 2;
  OutputSizes result = call.sizes();
  for (size_t k = 0; k < std::min<size_t>(result.rank(), sizes.rank); ++k) result.set(k, sizes[k]);
  return 0;
}

template <class Record> constexpr KernelRow decodes(KernelName name, uint8_t inputs) {
  return fused(run_fused_dequantization,
                kernel<Record>(name, 1, inputs, dequantize_op<Record>,
                               decoding_of(name.id).has_nibbles ? deduce_shape_of_codes : deduce_same_shape));
}

// --- To codes --------------------------------------------------------------------------------------------------------

int quantize_op(const OpCall& call) {
  if (lacks_data(call, 3)) return -1;
  return quantize({.codes = make_tensor_view(call.context, call.output()), .in = optional_view(call, 0),
                   .scale = optional_view(call, 1), .zero = optional_view(call, 2),
                   .blocks = blocks_of(op_params<kbit_quantize_params>(call))},
                  keeps_to_one_thread<kbit_quantize_params>(call));
}

template <bool has_table> int quantize_blocks_op(const OpCall& call) {
  const auto& record = op_params<kbit_quantize_params>(call);
  const view in = optional_view(call, 0);
  if (!is_floating(in.data_type)) return call.fail(unsupported, "VELT Quantize: Unsupported data type");
  if (has_table && lacks_data(call, 2)) return -1;
  return quantize_blocks({.codes = as_nibbles(make_tensor_view(call.context, call.output())),
                          .scale = make_tensor_view(call.context, call.output(1)),
                          .zero = has_table ? view{} : make_tensor_view(call.context, call.output(2)), .in = in,
                          .table = has_table ? optional_view(call, 1) : view{}, .axis = record.axis,
                          .block = record.block_size == no_blocks ? 0 : record.block_size});
}

int deduce_block_shapes(const ShapeCall& call) {
  const auto& record = op_params<kbit_quantize_params>(call);
  const uint32_t group = record.block_size == no_blocks ? 0 : record.block_size;
  QEF::shape results[3];
  const auto complaint = QEF::shape_rules::kbit_quantize(input_sizes(call), 4, group, record.axis, results);
  for (size_t i = 0; i < call.op.output_count && i < 3; ++i)
    if (write_sizes(call, complaint, results[i], i) != 0) return -1;
  return 0;
}

template <bool has_table> constexpr KernelRow finds_scales(KernelName name) {
  return kernel<kbit_quantize_params>(name, has_table ? 2 : 3, has_table ? 2 : 1, quantize_blocks_op<has_table>,
                                      deduce_block_shapes);
}

// --- Weights ---------------------------------------------------------------------------------------------------------

// Their operands: codes, zero points, scales.
dequantizer affine_work(const OpCall& call, uint64_t axis) {
  return {.out = make_tensor_view(call.context, call.output()), .codes = optional_view(call, 0),
          .scale = optional_view(call, 2), .zero = optional_view(call, 1), .table = {},
          .blocks = per_channel_blocks(axis)};
}

template <class Record> int affine_dequantize_op(const OpCall& call) {
  if (lacks_data(call, 3)) return -1;
  return dequantize(affine_work(call, static_cast<uint64_t>(op_params<Record>(call).axis)),
                    keeps_to_one_thread<Record>(call));
}

// Output channels that lie side by side where convolutions read repacked weights.
constexpr size_t channels_side_by_side(uint32_t format, size_t channels) {
  switch (format) {
    case 1: case 2: case 257: case 258: return channels == 1 ? 1 : 32;
    case 7: case 11: case 263: case 267: return channels == 1 ? 1 : 64;
    case 8: return 32;
    case 9: case 12: return 64;
    case 10: return channels == 1 ? 1 : 16;
    default: return 1;
  }
}

// Groups of channels, and in each of them the weights of one place after another. The last group may be cut; its places
// for missing channels stay as they are.
int affine_dequantize_conv_op(const OpCall& call) {
  if (lacks_data(call, 3)) return -1;
  const dequantizer work = affine_work(call, 0);
  const size_t given = work.codes.rank > 0 ? work.codes.size[0] : 0, factors = element_count(work.scale);
  const bool has_one = work.scale.rank == 0;
  const size_t side = channels_side_by_side(op_params<affine_dequantize_repack_params>(call).repack_format, given);
  const size_t channels = has_one ? given : std::min(given, factors), count = element_count(work.codes);
  if (channels == 0 || count == 0) return 0;
  const size_t places = count / given, whole = channels / side, rest = channels % side;
  const size_t needed = whole * places * side + (rest ? (places - 1) * side + rest : 0);
  for (const view* operand : {&work.out, &work.codes, &work.scale, &work.zero})
    if (!operand->data || !is_packed(*operand)) return -1;
  if (count < needed || element_count(work.out) < needed ||
      (work.zero.rank != 0 && element_count(work.zero) < channels))
    return -1;
  // Sizes are groups, places and channels; each channel has its own factors.
  const auto run = [&](size_t first_group, size_t groups, size_t width) {
    dequantizer part = work;
    part.blocks = {1, 0, 1};
    for (view* v : {&part.out, &part.codes}) {
      v->rank = 3;
      v->size[0] = groups, v->size[1] = places, v->size[2] = width;
      v->stride[0] = static_cast<ptrdiff_t>(places * side), v->stride[1] = static_cast<ptrdiff_t>(side);
      v->stride[2] = 1;
      v->data = element_ptr(*v, first_group * places * side);
    }
    for (view* v : {&part.scale, &part.zero}) {
      if (v->rank == 0) continue;
      v->rank = 1, v->size[0] = groups * width, v->stride[0] = 1;
      v->data = element_ptr(*v, first_group * side);
    }
    return dequantize(part);
  };
  if (whole && run(0, whole, side) != 0) return -1;
  return rest ? run(whole, 1, rest) : 0;
}

int depalettize_op(const OpCall& call) {
  return depalettize(make_tensor_view(call.context, call.output()), optional_view(call, 0), optional_view(call, 1));
}

int deduce_dense_shape(const ShapeCall& call) {
  const QEF::shape table = input_sizes(call, 1);
  if (table.rank < 2) return 0;                  // one table for all: the size is stated
  const bool has_vectors = table[table.rank - size_t{1}] > 1;
  const int64_t axis = op_params<block_depalettize_params>(call).vector_axis;
  QEF::shape result;
  const auto complaint = QEF::shape_rules::constexpr_lut_to_dense(
      input_sizes(call), table, has_vectors ? std::optional(axis) : std::nullopt, result);
  return write_sizes(call, complaint, result);
}

}  // namespace

dequantizer read_dequantizer(const OpCall& call) {
  if (call.op.kernel_id == KERNEL_AFFINE_DEQUANTIZE)
    return affine_work(call, static_cast<uint64_t>(op_params<affine_dequantize_params>(call).axis));
  return call.op.kernel_id < KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT ? read_work<kbit_quantize_params>(call)
                                                                 : read_work<dequantize_nd_params>(call);
}

// The kernels compare sizes and types when they run.
static bool verify(const kbit_quantize_params& record, const Operands& operands) {
  return record.axis < operands.input().rank || (record.block_size == no_blocks && operands.input().rank == 0);
}
static bool verify(const dequantize_nd_params&, const Operands&) { return true; }
static bool verify(const affine_dequantize_params&, const Operands&) { return true; }
static bool verify(const affine_dequantize_repack_params&, const Operands&) { return true; }
static bool verify(const block_depalettize_params&, const Operands&) { return true; }

namespace {

constexpr KernelRow depalettizes(KernelName name) {
  return fused(run_fused_dequantization,
                kernel<block_depalettize_params>(name, 1, 2, depalettize_op, deduce_dense_shape));
}
template <class Record> constexpr KernelRow restores(KernelName name, int (*execute)(const OpCall&)) {
  return kernel<Record>(name, 1, 3, execute);
}

using kbit = kbit_quantize_params;
using nd = dequantize_nd_params;
using affine = affine_dequantize_params;
using repacked = affine_dequantize_repack_params;

constexpr KernelRow rows[] = {
    fused(run_fused_dequantization,
           restores<affine>(named<KERNEL_AFFINE_DEQUANTIZE>, affine_dequantize_op<affine>)),
    restores<repacked>(named<KERNEL_AFFINE_DEQUANTIZE_MATMUL_REPACK>, affine_dequantize_op<repacked>),
    restores<repacked>(named<KERNEL_AFFINE_DEQUANTIZE_CONV_REPACK>, affine_dequantize_conv_op),
    finds_scales<false>(named<KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT>),
    finds_scales<true>(named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT>),
    {named<KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_PZ_4BIT>},
    {named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_FULL_4BIT>},
    {named<KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_RESTRICT_4BIT>},
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT>, 3),
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT>, 2),
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT>, 3),
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, 3),
    kernel<kbit>(named<KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8>, 1, 2, quantize_op, deduce_same_shape),
    kernel<kbit>(named<KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8>, 1, 3, quantize_op, deduce_same_shape),
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8>, 2),
    decodes<kbit>(named<KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8>, 3),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT3_GENERIC>),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT4_GENERIC>),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT1_GENERIC>),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT2_GENERIC>),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT6_GENERIC>),
    depalettizes(named<KERNEL_BLOCK_DEPALETTIZE_UINT8_GENERIC>),
    decodes<nd>(named<KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT>, 2),
    decodes<nd>(named<KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT>, 3),
    decodes<nd>(named<KERNEL_DEQUANTIZE_GENERIC>, 2),
};

}  // namespace

extern const std::span<const KernelRow> quantization_kernels = rows;

}  // namespace velt
