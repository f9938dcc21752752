#include "kernels/fully_connected/operand.h"

#include "foundation/element_access.h"
#include "kernels/quantization/quantization_kernels.h"

#include <algorithm>

namespace velt {
namespace {

// Converts n elements to fp32, beginning with element `first_index`. `stride` is the distance between them, in
// elements. Palette indices and integers of less than 8 bits have a `source.table`, which has the fp32 value of each
// possible element: 16 values for 4-bit elements, for example. For other types, the table is null.
void convert_strided_values_to_fp32(const operand& source, ptrdiff_t first_index, ptrdiff_t stride, size_t n,
                                    float* out) {
  if (source.table) {
    if (stride == 1) return source.table->convert_elements(source.data, static_cast<size_t>(first_index), n, out);
    for (size_t i = 0; i < n; ++i) {
      const ptrdiff_t index = first_index + static_cast<ptrdiff_t>(i) * stride;
      out[i] = source.table->read_element(source.data, static_cast<size_t>(index));
    }
    return;
  }
  const size_t run_length = stride == 1 ? n : 1;
  for (size_t i = 0; i < n; i += run_length) {
    const ptrdiff_t byte_offset =
        (first_index + static_cast<ptrdiff_t>(i) * stride) * static_cast<ptrdiff_t>(source.element_size);
    constexpr quantization unscaled_output = {};
    convert_values(run_length, source.data_type, source.data + byte_offset, source.quantized, VELTDataTypeFloat32,
                   out + i, unscaled_output);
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
  if (is_indexed(tensor.data_type)) read_palette(tensor, is_unscaled);
  else if (is_subbyte_integer(tensor.data_type)) list_integers(tensor, is_unscaled);
}

// Reads a palette of 2^bits entries into `values`. By default, integers in the palette are dequantized with the
// tensor's scale and bias. If `is_unscaled` is set, they are read as they are. If the palette is missing or has an
// unsupported type, `bits` stays 0, which means that the tensor can't be read.
void value_table::read_palette(const view& tensor, bool is_unscaled) {
  const bool is_type_supported = dispatch_by_type(tensor.table_data_type, [](auto) {});
  if (!tensor.table_data || !is_type_supported) return;
  bits = element_bits(tensor.data_type);
  VELTNDArrayDescriptor palette{};
  palette.data = tensor.table_data;
  palette.data_type = tensor.table_data_type;
  palette.data_scale = tensor.data_scale;
  palette.data_bias = tensor.data_bias;
  for (unsigned index = 0; index < 1u << bits; ++index) {
    // Callers only ask for unscaled values if the palette has integers.
    if (is_unscaled) values[index] = static_cast<float>(ndarray_get_int(palette, index));
    else values[index] = ndarray_get_float(palette, index);
  }
}

void value_table::list_integers(const view& tensor, bool is_unscaled) {
  bits = element_bits(tensor.data_type);
  const bool is_signed = find_element_info(tensor.data_type)->kind == element_class::signed_integer;
  const unsigned code_count = 1u << bits;
  for (unsigned code = 0; code < code_count; ++code) {
    int integer = static_cast<int>(code);
    const bool is_negative = is_signed && code >= code_count / 2;      // two's complement
    if (is_negative) integer -= static_cast<int>(code_count);
    const auto value = static_cast<float>(integer);
    values[code] = is_unscaled ? value : value * tensor.data_scale + tensor.data_bias;
  }
}

// Converts n contiguous elements to fp32, from element `first` on: out[i] = values[element first + i]. Elements of less
// than 8 bits are packed.
void value_table::convert_elements(const char* data, size_t first, size_t n, float* out) const {
  const code_kernels& kernels = select_kernels_for_cpu(code_kernel_table);
  // The values of 4-bit elements are looked up without unpacking the elements first.
  if (bits == 4) {
    static constexpr float zero = 0, one = 1;
    nibble_values table;
    std::copy_n(values, 16, table.values);
    const auto dequantize = kernels.dequantize_nibbles[dequantized_types::index_of(VELTDataTypeFloat32)];
    // A single scale block for all elements. The kernel is fastest for blocks with a multiple of 32 elements.
    const block_scales single_block = {.block_length = round_up(n, 32), .scales = &one, .zero_points = &zero};
    return dequantize(out, data, first, n, single_block, table);
  }
  constexpr size_t max_chunk_size = 1024;
  uint8_t unpacked[max_chunk_size];
  for (size_t i = 0; i < n; i += max_chunk_size) {
    const size_t chunk_size = std::min(max_chunk_size, n - i);
    const uint8_t* codes = reinterpret_cast<const uint8_t*>(data) + first + i;
    if (bits < 8) {
      kernels.unpack_to_bytes(bits, data, first + i, chunk_size, unpacked);
      codes = unpacked;
    }
    constexpr size_t four_byte_entries = 2;          // log2 of the entry size
    kernels.look_up_entries[four_byte_entries](out + i, codes, chunk_size, values, size_t{1} << bits);
  }
}

bool is_readable(const view& tensor) {
  if (value_table::is_used_for(tensor.data_type)) return value_table(tensor, false).bits != 0;
  return element_bytes(tensor.data_type) != 0 && find_element_info(tensor.data_type);
}

// Converts a tile of an operand to fp32, and stores it without gaps in `buffer`. Returns a matrix whose element (0, 0)
// is the first element of the tile. It is row- or column-major like the operand, since long contiguous runs are
// converted fastest.
matrix convert_tile_to_fp32(const operand& source, const matrix_tile& tile, float* buffer) {
  // A run is a column if the operand is column-major, and otherwise a row.
  const bool is_column_major = source.stride[0] == 1;
  const size_t run_count = is_column_major ? tile.width() : tile.height();
  const size_t run_length = is_column_major ? tile.height() : tile.width();
  const ptrdiff_t run_stride = is_column_major ? source.stride[1] : source.stride[0];
  const ptrdiff_t element_stride = is_column_major ? source.stride[0] : source.stride[1];
  const ptrdiff_t first_index = static_cast<ptrdiff_t>(tile.rows.begin) * source.stride[0] +
                                static_cast<ptrdiff_t>(tile.columns.begin) * source.stride[1];
  const auto packed_run_stride = static_cast<ptrdiff_t>(run_length);
  const bool is_packed = element_stride == 1 && run_stride == packed_run_stride;
  if (is_packed) {
    convert_strided_values_to_fp32(source, first_index, element_stride, run_count * run_length, buffer);
  } else {
    for (size_t i = 0; i < run_count; ++i) {
      const ptrdiff_t first_of_run = first_index + static_cast<ptrdiff_t>(i) * run_stride;
      convert_strided_values_to_fp32(source, first_of_run, element_stride, run_length, buffer + i * run_length);
    }
  }
  if (is_column_major) return matrix(buffer, VELTDataTypeFloat32, 1, packed_run_stride);
  return matrix(buffer, VELTDataTypeFloat32, packed_run_stride, 1);
}

}  // namespace velt
