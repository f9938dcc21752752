#include "kernels/fully_connected/operand.h"

#include "foundation/element_access.h"
#include "kernels/quantization/quantization_kernels.h"

#include <algorithm>

namespace velt {
namespace {

// Converts n elements to fp32, beginning with element `first_index`. `stride` is the distance between them, in
// elements.
void convert_strided_values_to_fp32(const operand& source, ptrdiff_t first_index, ptrdiff_t stride, size_t n,
                                    float* out) {
  if (source.table) {
    if (stride == 1) return source.table->convert_elements(source.data, static_cast<size_t>(first_index), n, out);
    for (size_t i = 0; i < n; ++i)
      out[i] = source.table->read_element(source.data,
                                          static_cast<size_t>(first_index + static_cast<ptrdiff_t>(i) * stride));
    return;
  }
  const size_t run_length = stride == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run_length) {
    const ptrdiff_t byte_offset =
        (first_index + static_cast<ptrdiff_t>(i) * stride) * static_cast<ptrdiff_t>(source.element_size);
    convert_values(run_length, source.data_type, source.data + byte_offset, source.quantized, VELTDataTypeFloat32,
                   out + i, {});
  }
}

}  // namespace

bool value_table::is_subbyte_integer(VELTDataType type) {
  const element_info* element = find_element_info(type);
  const bool is_integer =
      element && (element->kind == element_class::signed_integer || element->kind == element_class::unsigned_integer);
  return is_integer && element->bits() < 8 && 8 % element->bits() == 0;
}

value_table::value_table(const view& tensor, bool is_unscaled) {
  const bool has_table = is_indexed(tensor.data_type);
  if (has_table ? !tensor.table_data || !dispatch_by_type(tensor.table_data_type, [](auto) {})
                : !is_subbyte_integer(tensor.data_type))
    return;
  bits = element_bits(tensor.data_type);
  VELTNDArrayDescriptor palette{};
  palette.data = tensor.table_data;
  palette.data_type = tensor.table_data_type;
  palette.data_scale = tensor.data_scale;
  palette.data_bias = tensor.data_bias;
  const bool is_signed = !has_table && find_element_info(tensor.data_type)->kind == element_class::signed_integer;
  for (unsigned code = 0; code < 1u << bits; ++code) {
    if (!has_table) {
      const int integer =
          is_signed && code >> (bits - 1) ? static_cast<int>(code) - (1 << bits) : static_cast<int>(code);
      values[code] = is_unscaled ? static_cast<float>(integer)
                                 : static_cast<float>(integer) * tensor.data_scale + tensor.data_bias;
      continue;
    }
    values[code] = is_unscaled ? static_cast<float>(ndarray_get_int(palette, code)) : ndarray_get_float(palette, code);
  }
}

void value_table::convert_elements(const char* data, size_t first, size_t n, float* out) const {
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  // The values of 4-bit elements are looked up without unpacking the elements first.
  if (bits == 4) {
    static constexpr float zero = 0, one = 1;
    nibble_values table;
    std::copy_n(values, 16, table.values);
    return kernels.dequantize_nibbles[dequantized_types::index_of(VELTDataTypeFloat32)](
        out, data, first, n, {round_up(n, 32), &one, &zero}, table);
  }
  uint8_t unpacked[1024];
  for (size_t i = 0, chunk_size; i < n; i += chunk_size) {
    chunk_size = std::min(std::size(unpacked), n - i);
    const uint8_t* codes = reinterpret_cast<const uint8_t*>(data) + first + i;
    if (bits < 8) kernels.unpack_to_bytes(bits, data, first + i, chunk_size, unpacked), codes = unpacked;
    kernels.look_up_entries[2](out + i, codes, chunk_size, values, size_t{1} << bits);
  }
}

bool is_readable(const view& tensor) {
  if (value_table::is_used_for(tensor.data_type)) return value_table(tensor, false).bits != 0;
  return element_bytes(tensor.data_type) != 0 && find_element_info(tensor.data_type);
}

matrix convert_tile_to_fp32(const operand& source, const matrix_tile& tile, float* buffer) {
  const bool is_column_major = source.stride[0] == 1;
  const size_t run_count = is_column_major ? tile.width() : tile.height();
  const size_t run_length = is_column_major ? tile.height() : tile.width();
  const ptrdiff_t run_stride = source.stride[is_column_major], element_stride = source.stride[!is_column_major];
  const ptrdiff_t first_index = static_cast<ptrdiff_t>(tile.rows.begin) * source.stride[0] +
                                static_cast<ptrdiff_t>(tile.columns.begin) * source.stride[1];
  if (element_stride == 1 && run_stride == static_cast<ptrdiff_t>(run_length))
    convert_strided_values_to_fp32(source, first_index, element_stride, run_count * run_length, buffer);
  else
    for (size_t i = 0; i < run_count; ++i)
      convert_strided_values_to_fp32(source, first_index + static_cast<ptrdiff_t>(i) * run_stride, element_stride,
                                     run_length, buffer + i * run_length);
  matrix result;
  result.data = reinterpret_cast<char*>(buffer);
  result.stride[is_column_major] = static_cast<ptrdiff_t>(run_length);
  result.stride[!is_column_major] = 1;
  result.type_index = gemm_type_index(VELTDataTypeFloat32);
  result.element_size = sizeof(float);
  return result;
}

}  // namespace velt
