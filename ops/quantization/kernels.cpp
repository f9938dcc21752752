// The kernels that quantize, and that decode what was quantized.
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/quantization/block_quantizer.h"
#include "kernels/quantization/scaling.h"
#include "ops/quantization/records.h"
#include "platform/qef/shape_rules.h"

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

template <class Record, const decoding& how> int dequantize_op(const OpCall& call) {
  const view out = make_tensor_view(call.context, call.output());
  if (element_count(out) == 0) return 0;
  if (!out.data || lacks_data(call, 4)) return -1;
  if (how.complaint && !is_floating(out.data_type))
    return call.fail(8, text<200>("%s type 0x%x", how.complaint, out.data_type).c_str());
  const view codes = optional_view(call, 0);
  dequantizer work{.out = out, .codes = how.has_nibbles ? as_nibbles(codes) : codes, .scale = optional_view(call, 1),
                   .zero = optional_view(call, 2), .table = {}, .blocks = blocks_of(op_params<Record>(call)),
                   .adds = how.rule == decoding::add};
  if (how.rule == decoding::look_up) work.table = optional_view(call, call.input_count() - 1), work.zero = {};
  // With these rules codes have no sign, whatever their type says.
  if (how.rule != decoding::subtract && work.codes.data_type == VELTDataTypeInt4)
    work.codes.data_type = VELTDataTypeUInt4;
  return dequantize(work);
}

constexpr decoding bytes{nullptr, false},
    generic{"execute_dequantize_generic_op encountered unsupported output", false},
    asymmetric{"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported", true, decoding::add},
    scale_outside{"execute_kbit_dequantize_asymmetric_int4_op encountered unsupported"},
    symmetric{"execute_kbit_dequantize_symmetric_int4_op encountered unsupported"},
    looked_up{nullptr, true, decoding::look_up},
    nd_scale_outside{"execute_kbit_dequantize_nd_asymmetric_scale_outside_4bit_op encountered unsupported"};

// As many floats as there are codes.
int deduce_shape_of_codes(const ShapeCall& call) {
  QEF::shape sizes = input_sizes(call);
  const bool is_packed = element_bits(get_tensor_shape(call.context, call.input()).data_type) == 8;
  if (is_packed && sizes.rank > 0 && sizes[sizes.rank - size_t{1}] > 0) sizes[sizes.rank - size_t{1}] *= 2;
  OutputSizes result = call.sizes();
  for (size_t k = 0; k < std::min<size_t>(result.rank(), sizes.rank); ++k) result.set(k, sizes[k]);
  return 0;
}

template <class Record, const decoding& how>
constexpr kernel_row decodes(uint32_t id, const char* name, uint8_t inputs) {
  return kernel<Record>(id, name, 1, inputs, dequantize_op<Record, how>,
                        how.has_nibbles ? deduce_shape_of_codes : deduce_same_shape);
}

// --- To codes --------------------------------------------------------------------------------------------------------

int quantize_op(const OpCall& call) {
  if (lacks_data(call, 3)) return -1;
  return quantize({.codes = make_tensor_view(call.context, call.output()), .in = optional_view(call, 0),
                   .scale = optional_view(call, 1), .zero = optional_view(call, 2),
                   .blocks = blocks_of(op_params<kbit_quantize_params>(call))});
}

template <bool has_table> int quantize_blocks_op(const OpCall& call) {
  const auto& record = op_params<kbit_quantize_params>(call);
  const view in = optional_view(call, 0);
  if (!is_floating(in.data_type)) return call.fail(2, "VELT Quantize: Unsupported data type");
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

template <bool has_table> constexpr kernel_row finds_scales(uint32_t id, const char* name) {
  return kernel<kbit_quantize_params>(id, name, has_table ? 2 : 3, has_table ? 2 : 1, quantize_blocks_op<has_table>,
                                      deduce_block_shapes);
}

}  // namespace

// The kernels compare sizes and types when they run.
static bool verify(const kbit_quantize_params& record, const Operands& operands) {
  return record.axis < operands.input().rank || (record.block_size == no_blocks && operands.input().rank == 0);
}
static bool verify(const dequantize_nd_params&, const Operands&) { return true; }

namespace {

using kbit = kbit_quantize_params;
using nd = dequantize_nd_params;

constexpr kernel_row rows[] = {
    finds_scales<false>(KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT, "KERNEL_KBIT_QUANTIZE_1D_ASYMMETRIC_4BIT"),
    finds_scales<true>(KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT, "KERNEL_KBIT_QUANTIZE_1D_SYMMETRIC_LUT_4BIT"),
    decodes<kbit, asymmetric>(KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT, "KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT",
                              3),
    decodes<kbit, symmetric>(KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT, "KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_4BIT", 2),
    decodes<kbit, looked_up>(KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT,
                             "KERNEL_KBIT_DEQUANTIZE_1D_SYMMETRIC_LUT_4BIT", 3),
    decodes<kbit, scale_outside>(KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT,
                                 "KERNEL_KBIT_DEQUANTIZE_1D_ASYMMETRIC_SCALE_OUTSIDE_4BIT", 3),
    kernel<kbit>(KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8, "KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8", 1, 2,
                 quantize_op, deduce_same_shape),
    kernel<kbit>(KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8, "KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8", 1, 3,
                 quantize_op, deduce_same_shape),
    decodes<kbit, bytes>(KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8, "KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8",
                         2),
    decodes<kbit, bytes>(KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8, "KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8",
                         3),
    decodes<nd, symmetric>(KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT, "KERNEL_DEQUANTIZE_ND_SYMMETRIC_4BIT", 2),
    decodes<nd, nd_scale_outside>(KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT,
                                  "KERNEL_DEQUANTIZE_ND_ASYMMETRIC_SCALE_OUTSIDE_4BIT", 3),
    decodes<nd, generic>(KERNEL_DEQUANTIZE_GENERIC, "KERNEL_DEQUANTIZE_GENERIC", 2),
};

}  // namespace

extern const std::span<const kernel_row> quantization_kernels;
const std::span<const kernel_row> quantization_kernels = rows;

}  // namespace velt
