#include "ops/quantization/compressed_matrix.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/expand.h"
#include "ops/quantization/choose_kernel.h"
#include "ops/quantization/read_dequantizer.h"

#include <algorithm>

namespace velt {

// --- Operands --------------------------------------------------------------------------------------------------------

compressed_matrix::compressed_matrix(const OpCall& decompression)
    : decompressed_(make_tensor_view(decompression.context, decompression.output())) {
  const bool has_supported_type = is_one_of(decompressed_.data_type, {VELTDataTypeFloat32, VELTDataTypeFloat16});
  if (decompressed_.rank != 2 || !has_supported_type) return;
  if (!decompressed_.data || element_count(decompressed_) == 0) return;
  const bool has_read_weights = is_depalettizing_kernel(decompression.op.kernel_id)
                                    ? read_palettized_weights(decompression)
                                    : read_scaled_weights(decompression);
  const bool has_whole_bytes_in_rows = static_cast<size_t>(codes_.stride[0]) * element_bits(codes_.data_type) % 8 == 0;
  is_supported_ = has_read_weights && codes_.stride[1] == 1 && has_whole_bytes_in_rows;
}

// Reads integers with scales. Returns false if they aren't supported.
bool compressed_matrix::read_scaled_weights(const OpCall& decompression) {
  const dequantizer weights = read_dequantizer(decompression);
  codes_ = weights.codes;
  const bool has_nibbles = is_4_bit_integer(codes_.data_type);
  if (!has_nibbles && !is_8_bit_integer(codes_.data_type)) return false;
  if (weights.table.data || weights.adds_zero_point) return false;
  if (has_nibbles) {
    float code_values[16];
    for (int code = 0; code < 16; ++code) {
      const bool is_negative = codes_.data_type == VELTDataTypeInt4 && code >= 8;
      code_values[code] = static_cast<float>(is_negative ? code - 16 : code);
    }
    nibbles_ = nibble_table(code_values);
  }
  scales_.values = weights.scale;
  zero_points_.values = weights.zero_point;
  if (!read_column_values(weights, scales_) || !read_column_values(weights, zero_points_)) return false;
  // The operation rejects types and sizes that don't match. If it accepts the first row, it accepts all.
  const row_destination first_row = {.first_row = 0, .out = decompressed_.data};
  return dequantize_rows(weights, 1, {&first_row, 1}) == 0;
}

// Finds out which weights share a scale or zero point of `result`. Returns false if their layout isn't supported.
bool compressed_matrix::read_column_values(const dequantizer& weights, column_values& result) {
  const view& values = result.values;
  if (!values.data) return true;
  const bool has_nibbles = element_bits(values.data_type) < 8;
  if (has_nibbles && values.data_type != codes_.data_type) return false;
  const bool has_single_value = element_count(values) == 1;
  if (has_single_value) return true;
  const auto strides = strides_over_blocks(values, decompressed_, weights.block_shape);
  if (!strides) return false;
  const size_t block_rows = weights.block_shape[0], block_columns = weights.block_shape[1];
  const bool has_value_for_each_column = block_columns == 1 && (*strides)[1] == 1;
  if (!has_value_for_each_column) return false;
  const bool is_shared_by_all_rows = block_rows == 0 || block_rows >= decompressed_.size[0];
  if (is_shared_by_all_rows) return true;
  // Converting the scales for fewer rows would take too long. The elements of a vector are only contiguous in blocks of
  // `k_block_size`, which must consist of whole tiles.
  constexpr size_t min_block_rows = 8;
  if (block_rows < min_block_rows || k_block_size % block_rows != 0) return false;
  rows_per_tile_ = block_rows;
  result.tile_stride = static_cast<size_t>((*strides)[0]);
  return !has_nibbles || result.tile_stride % 2 == 0;  // tiles begin with a whole byte
}

// Reads indices into a palette. Returns false if they aren't supported.
bool compressed_matrix::read_palettized_weights(const OpCall& decompression) {
  codes_ = make_tensor_view(decompression.context, decompression.input(0));
  view palette = make_tensor_view(decompression.context, decompression.input(1));
  if (!codes_.data || !palette.data) return false;
  const bool has_index_stream = palette.rank == 1;
  if (has_index_stream) {
    const auto palettized = view_as_palettized(decompressed_, codes_, palette);
    if (!palettized) return false;
    codes_ = palettized->indices;
    palette = palettized->table;
  }
  float code_values[16];
  const bool has_single_palette = element_count(palette) == std::size(code_values);
  if (!is_4_bit_integer(codes_.data_type) || !has_single_palette) return false;
  if (!have_same_sizes(codes_, decompressed_)) return false;
  // The operation rejects types and sizes that don't match. If it accepts the first row, it accepts all.
  view first_row = decompressed_, first_codes = codes_;
  first_row.size[0] = first_codes.size[0] = 1;
  if (depalettize(first_row, first_codes, palette) != 0) return false;
  convert_elements(std::size(code_values), palette.data_type, palette.data, VELTDataTypeFloat32, code_values);
  nibbles_ = nibble_table(code_values);
  return true;
}

// --- Products --------------------------------------------------------------------------------------------------------

size_t compressed_matrix::max_fast_products() const {
  // In fp16, more products take longer than with decompressed weights.
  if (decompressed_.data_type == VELTDataTypeFloat16) return 1;
  return select_kernels_for_cpu(compressed_outer_product_table).max_fast_products;
}

// Converts scales or zero points to fp32. Those of 4 bits have the same type as the weights, and begin with a whole
// byte. Their number is rounded up to an even one.
void compressed_matrix::convert_to_fp32(const view& values, size_t first, size_t count, float* out) const {
  if (element_bits(values.data_type) >= 8) {
    convert_elements(count, values.data_type, element_ptr(values, static_cast<ptrdiff_t>(first)),
                     VELTDataTypeFloat32, out);
    return;
  }
  const auto* const code_pairs = static_cast<const uint8_t*>(values.data) + first / 2;
  for (size_t i = 0; i < count; i += 2) {
    const uint8_t pair = code_pairs[i / 2];
    out[i] = nibbles_.values[pair & 15];
    out[i + 1] = nibbles_.values[pair >> 4];
  }
}

// Stores the scales or zero points of a tile as fp32, one for each column. Returns `out`, or null if there are none.
const float* compressed_matrix::load_column_values(const column_values& source, size_t first_row, range columns,
                                                   float* out) const {
  const view& values = source.values;
  if (!values.data) return nullptr;
  const bool has_single_value = element_count(values) == 1;
  if (has_single_value) {
    convert_to_fp32(values, 0, 1, out);
    std::fill_n(out, columns.size(), *out);
    return out;
  }
  const size_t first_value = first_row / rows_per_tile_ * source.tile_stride + columns.begin;
  convert_to_fp32(values, first_value, columns.size(), out);
  return out;
}

compressed_outer_product_kernels::kernel compressed_matrix::select_kernel() const {
  const compressed_outer_product_kernels& kernels = select_kernels_for_cpu(compressed_outer_product_table);
  const bool is_palettized = !scales_.values.data;
  if (is_palettized) return kernels.palette_indices;
  const auto& kernels_for_type = decompressed_.data_type == VELTDataTypeFloat16 ? kernels.fp16 : kernels.fp32;
  switch (codes_.data_type) {
    case VELTDataTypeInt8: return kernels_for_type.int8_codes;
    case VELTDataTypeUInt8: return kernels_for_type.uint8_codes;
    default: return kernels_for_type.nibbles;
  }
}

void compressed_matrix::accumulate_product(range columns, const packed_columns& vectors, size_t vector_count,
                                           float* sums, size_t sums_stride) const {
  if (vector_count == 0) return;
  const auto accumulate = select_kernel();
  const size_t bits = element_bits(codes_.data_type), codes_stride = static_cast<size_t>(codes_.stride[0]) * bits / 8;
  const auto* const first_codes = static_cast<const std::byte*>(codes_.data) + columns.begin * bits / 8;
  const size_t padded_count = round_up(columns.size(), 8);
  const float_buffer buffer = allocate_floats(2 * padded_count);  // for scales and zero points
  std::fill_n(buffer.get(), 2 * padded_count, 0.0f);  // the kernels also read the padding
  for_each_subrange({0, decompressed_.size[0]}, rows_per_tile_, [&](range rows) {
    accumulate({.codes = first_codes + rows.begin * codes_stride,
                .codes_stride = codes_stride,
                .row_count = rows.size(),
                .column_count = columns.size(),
                .scales = load_column_values(scales_, rows.begin, columns, buffer.get()),
                .zero_points = load_column_values(zero_points_, rows.begin, columns, buffer.get() + padded_count),
                .nibbles = &nibbles_,
                .x = vectors.element_ptr(rows.begin, 0),
                .x_stride = k_block_size,
                .vector_count = vector_count,
                .sums = sums,
                .sums_stride = sums_stride});
  });
}

}  // namespace velt
