// The kernels between floats and 8-bit numbers.
#include "graph/runtime/shape_routines.h"
#include "ops/quantization/decode.h"
#include "ops/quantization/records.h"

namespace velt {
namespace {

// The dimension along which factors differ.
std::optional<uint64_t> axis_of(const kbit_quantize_params& record) {
  return record.block_size == one_block ? std::nullopt : std::optional<uint64_t>(record.axis);
}
std::optional<uint64_t> axis_of(const dequantize_nd_params& record) {
  for (uint64_t k = 0; k < 8; ++k)
    if (record.block_sizes[k] == 1) return k;
  return {};
}

template <class Record> int run(const OpCall& call) {
  const view out = make_tensor_view(call.context, call.output()), in = make_tensor_view(call.context, call.input()),
             scale = make_tensor_view(call.context, call.input(1)),
             zero = call.input_count() > 2 ? make_tensor_view(call.context, call.input(2)) : view{};
  if (element_count(out) == 0) return 0;
  if (!out.data || !in.data || !scale.data || (call.input_count() > 2 && !zero.data)) return -1;
  const auto axis = axis_of(op_params<Record>(call));
  const uint32_t kernel = call.op.kernel_id;
  const bool encodes = kernel == KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8 ||
                       kernel == KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8;
  return (encodes ? encode_scaled : decode_scaled)(out, in, scale, zero, axis) ? 0 : -1;
}

template <class Record> constexpr kernel_row row(uint32_t id, const char* name) {
  return kernel<Record>(id, name, 1, 2, run<Record>, deduce_same_shape);
}

}  // namespace

static bool verify(const kbit_quantize_params& record, const Operands& operands) {
  return (record.block_size == one_block || (record.block_size == 1 && record.axis < operands.input().rank)) &&
         operands.output().rank == operands.input().rank;
}
static bool verify(const dequantize_nd_params&, const Operands& operands) {
  return operands.output().rank == operands.input().rank;
}

namespace {

constexpr kernel_row rows[] = {
    row<kbit_quantize_params>(KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8, "KERNEL_KBIT_QUANTIZE_SYMMETRIC_UINT8_INT8"),
    row<kbit_quantize_params>(KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8, "KERNEL_KBIT_QUANTIZE_ASYMMETRIC_UINT8_INT8"),
    row<kbit_quantize_params>(KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8,
                              "KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8"),
    row<kbit_quantize_params>(KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8,
                              "KERNEL_KBIT_DEQUANTIZE_ASYMMETRIC_UINT8_INT8"),
    row<dequantize_nd_params>(KERNEL_DEQUANTIZE_GENERIC, "KERNEL_DEQUANTIZE_GENERIC"),
};

}  // namespace

extern const std::span<const kernel_row> quantization_kernels;
const std::span<const kernel_row> quantization_kernels = rows;

}  // namespace velt
