#include "kernels/fully_connected/operand.h"

#include "foundation/element_access.h"
#include "kernels/quantization/quantization_kernels.h"

#include <algorithm>

namespace velt {
namespace {

// n elements, `step` apart, from element `first` on.
void read_line(const operand& from, ptrdiff_t first, ptrdiff_t step, size_t n, float* out) {
  if (from.codes) {
    if (step == 1) return from.codes->read(from.data, static_cast<size_t>(first), n, out);
    for (size_t i = 0; i < n; ++i)
      out[i] = from.codes->at(from.data, static_cast<size_t>(first + static_cast<ptrdiff_t>(i) * step));
    return;
  }
  const size_t run = step == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run) {
    const ptrdiff_t byte = (first + static_cast<ptrdiff_t>(i) * step) * static_cast<ptrdiff_t>(from.element_size);
    convert_values(run, from.data_type, from.data + byte, from.quantized, VELTDataTypeFloat32, out + i, {});
  }
}

}  // namespace

bool element_codes::is_small_integer(VELTDataType type) {
  const element_info* element = find_element(type);
  const bool is_integer =
      element && (element->kind == element_class::signed_integer || element->kind == element_class::unsigned_integer);
  return is_integer && element->bits() < 8 && 8 % element->bits() == 0;
}

element_codes::element_codes(const view& of, bool as_stored) {
  const bool has_table = is_indexed(of.data_type);
  if (has_table ? !of.table_data || !with_type(of.table_data_type, [](auto) {}) : !is_small_integer(of.data_type))
    return;
  bits = element_bits(of.data_type);
  VELTNDArrayDescriptor table{};
  table.data = of.table_data;
  table.data_type = of.table_data_type;
  table.data_scale = of.data_scale;
  table.data_bias = of.data_bias;
  const bool is_signed = !has_table && find_element(of.data_type)->kind == element_class::signed_integer;
  for (unsigned code = 0; code < 1u << bits; ++code) {
    if (!has_table) {
      const int number =
          is_signed && code >> (bits - 1) ? static_cast<int>(code) - (1 << bits) : static_cast<int>(code);
      values[code] = as_stored ? static_cast<float>(number) : static_cast<float>(number) * of.data_scale + of.data_bias;
      continue;
    }
    values[code] = as_stored ? static_cast<float>(ndarray_get_int(table, code)) : ndarray_get_float(table, code);
  }
}

void element_codes::read(const char* data, size_t first, size_t n, float* out) const {
  const code_kernels& kernels = for_this_processor(code_kernel_table);
  if (bits == 4) {                                   // which are looked up where they lie
    static constexpr float zero = 0, one = 1;
    nibble_values table;
    std::copy_n(values, 16, table.numbers);
    return kernels.dequantize_nibbles[scaled_types::index(VELTDataTypeFloat32)](out, data, first, n,
                                                                                {round_up(n, 32), &one, &zero}, table);
  }
  uint8_t numbers[1024];
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(std::size(numbers), n - i);
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(data) + first + i;
    if (bits < 8) kernels.unpack(bits, data, first + i, count, numbers), bytes = numbers;
    kernels.look_up[2](out + i, bytes, count, values, size_t{1} << bits);
  }
}

bool is_readable(const view& tensor) {
  if (element_codes::are_used_by(tensor.data_type)) return element_codes(tensor, false).bits != 0;
  return element_bytes(tensor.data_type) != 0 && find_element(tensor.data_type);
}

matrix read_values(const operand& from, const matrix_tile& part, float* memory) {
  const bool rows_are_neighbours = from.stride[0] == 1;
  const size_t lines = rows_are_neighbours ? part.width() : part.height();
  const size_t length = rows_are_neighbours ? part.height() : part.width();
  const ptrdiff_t line = from.stride[rows_are_neighbours], step = from.stride[!rows_are_neighbours];
  const ptrdiff_t first = static_cast<ptrdiff_t>(part.rows.begin) * from.stride[0] +
                          static_cast<ptrdiff_t>(part.columns.begin) * from.stride[1];
  if (step == 1 && line == static_cast<ptrdiff_t>(length)) read_line(from, first, step, lines * length, memory);
  else
    for (size_t i = 0; i < lines; ++i)
      read_line(from, first + static_cast<ptrdiff_t>(i) * line, step, length, memory + i * length);
  matrix result;
  result.data = reinterpret_cast<char*>(memory);
  result.stride[rows_are_neighbours] = static_cast<ptrdiff_t>(length);
  result.stride[!rows_are_neighbours] = 1;
  result.type_index = gemm_type_index(VELTDataTypeFloat32);
  result.element_size = sizeof(float);
  return result;
}

}  // namespace velt
