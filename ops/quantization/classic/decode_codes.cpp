// Dequantizes vectors of packed integers or palette indices to fp16. For values of few bits, looks up results in a
// table that has an entry for each possible value.
#include "foundation/default_fp_environment.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "foundation/report_exception.h"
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

// Returns the integer that the bits of a quantized value stand for. The single bit of int1 stands for +1 and -1.
int to_integer(VELTDataType type, unsigned quantized_value) {
  const int value = static_cast<int>(quantized_value);
  if (type == VELTDataTypeInt1) return value == 0 ? 1 : -1;
  const unsigned bits = element_bits(type);
  const bool is_negative = is_signed(type) && quantized_value >> (bits - 1) != 0;
  return is_negative ? value - (1 << bits) : value;
}

// The fp16 result for each quantized value of a type. Values have up to 8 bits.
struct fp16_value_table {
  half values[256];

  fp16_value_table(VELTDataType type, const half* lut, float scale, float bias) {
    const unsigned value_count = 1u << element_bits(type);
    for (unsigned i = 0; i < value_count; ++i) {
      const float value = is_indexed(type) ? to_float(lut[i]) : static_cast<float>(to_integer(type, i));
      values[i] = to_half(value * scale + bias);
    }
  }
};

view make_row_view(VELTDataType type, size_t n, const void* data) {
  view row;
  row.rank = 1;
  row.size[0] = n;
  row.stride[0] = 1;
  row.data = const_cast<void*>(data);
  row.data_type = type;
  return row;
}

// Dequantizes 8-bit integers without a table: for most vectors, creating the table would take longer.
void dequantize_bytes(size_t n, VELTDataType type, const std::byte* in, half* out, float scale, float bias) {
  constexpr size_t chunk_size = 512;
  const element_conversion to_fp32(type, VELTDataTypeFloat32), to_fp16(VELTDataTypeFloat32, VELTDataTypeFloat16);
  float values[chunk_size];
  for (size_t begin = 0; begin < n; begin += chunk_size) {
    const size_t count = std::min(chunk_size, n - begin);
    to_fp32.convert(count, in + begin, values);
    for (size_t i = 0; i < count; ++i) values[i] = values[i] * scale + bias;
    to_fp16.convert(count, values, out + begin);
  }
}

}  // namespace
}  // namespace velt

using namespace velt;

// Dequantizes `count` packed values of 1, 2, 4 or 8 bits to fp16: value * scale + bias. 8-bit integers are computed
// without a table. For all other types, `table` has the result for each possible value. Looking up these results is the
// same as replacing palette indices by palette entries, so `depalettize` does it.
int VELTDequantize(uint64_t count, VELTDataType input_type, VELTDataType output_type, const void* lut,
                   const void* input, void* output, float scale, float bias) try {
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
} catch (const std::exception& exception) { return report_exception(exception); }
