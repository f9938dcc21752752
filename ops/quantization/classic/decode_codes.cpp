// Dequantizes vectors of packed integers or palette indices to fp16. For values of few bits, looks up results in a
// table that has an entry for each possible value.
#include "foundation/default_fp_environment.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/expand.h"

#include <velt/quantization.h>

#include <algorithm>

namespace velt {
namespace {

constexpr VELTDataType signed_integers = 0x20000, unsigned_integers = 0x40000,
                       palette_indices = 0x80000;  // bits of a type code that tell the kind of quantized values

constexpr bool is_signed(VELTDataType type) { return (type & signed_integers) != 0; }

bool is_supported_quantized_type(VELTDataType type) {
  const VELTDataType kind = type & 0xffff000, bits = type & 0xfff;
  return (kind == signed_integers || kind == unsigned_integers || kind == palette_indices) &&
         (bits == 1 || bits == 2 || bits == 4 || bits == 8);
}

// The fp16 result for each quantized value of a type.
struct fp16_value_table {
  half values[256];

  fp16_value_table(VELTDataType type, const half* lut, float scale, float bias) {
    const unsigned bits = element_bits(type), value_count = 1u << bits;
    for (unsigned quantized_value = 0; quantized_value < value_count; ++quantized_value) {
      const int integer = is_signed(type) && quantized_value >> (bits - 1) ? int(quantized_value) - int(value_count)
                                                                           : int(quantized_value);
      const float value = is_indexed(type) ? to_float(lut[quantized_value])
                          : type == VELTDataTypeInt1 ? (quantized_value ? -1.0f : 1.0f) : static_cast<float>(integer);
      values[quantized_value] = to_half(value * scale + bias);
    }
  }
};

view make_row_view(VELTDataType type, size_t n, const void* data) {
  view row;
  row.data_type = type, row.data = const_cast<void*>(data);
  row.rank = row.stride[0] = 1, row.size[0] = n;
  return row;
}

// Dequantizes 8-bit integers without a table: for most vectors, creating the table would take longer.
void dequantize_bytes(size_t n, VELTDataType type, const std::byte* in, half* out, float scale, float bias) {
  const element_conversion to_fp32(type, VELTDataTypeFloat32), to_fp16(VELTDataTypeFloat32, VELTDataTypeFloat16);
  float values[512];
  for (size_t i = 0, chunk_length; i < n; i += chunk_length) {
    chunk_length = std::min(n - i, std::size(values));
    to_fp32.convert(chunk_length, in + i, values);
    for (size_t k = 0; k < chunk_length; ++k) values[k] = values[k] * scale + bias;
    to_fp16.convert(chunk_length, values, out + i);
  }
}

}  // namespace
}  // namespace velt

using namespace velt;

int VELTDequantize(uint64_t count, VELTDataType input_type, VELTDataType output_type, const void* lut,
                   const void* input, void* output, float scale, float bias) {
  const default_fp_environment fp_environment;
  if (count == 0) return 0;
  if (!input || !output) return report_failure_with_errno("VELT Dequantize: input and output can't be null");
  if (input == output) return report_failure_with_errno("VELT Dequantize: in place conversion not supported");
  if (output_type != VELTDataTypeFloat16)
    return report_failure_with_errno("VELT Dequantize: only __fp16 output is supported");
  if (input_type & palette_indices && !lut)          // palette indices of any number of bits need a table
    return report_failure_with_errno("VELT Dequantize: lut is null and needed for Indexed input type");
  const auto bytes = packed_bytes(input_type, count);
  if (!is_supported_quantized_type(input_type) || !bytes)
    return report_failure_with_errno("VELT Dequantize: input type not supported");
  if (element_bits(input_type) == 8 && !is_indexed(input_type)) {
    dequantize_bytes(count, input_type, static_cast<const std::byte*>(input), static_cast<half*>(output), scale, bias);
    return 0;
  }
  const fp16_value_table table(input_type, static_cast<const half*>(lut), scale, bias);
  return depalettize(make_row_view(VELTDataTypeFloat16, count, output), make_row_view(VELTDataTypeUInt8, *bytes, input),
                     make_row_view(VELTDataTypeFloat16, size_t{1} << element_bits(input_type), table.values));
}
