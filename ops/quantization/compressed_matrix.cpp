#include "ops/quantization/compressed_matrix.h"

#include "foundation/call_memory.h"
#include "foundation/work_split.h"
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
  is_palettized_ = is_depalettizing_kernel(decompression.op.kernel_id);
  if (!is_palettized_) {
    is_supported_ = read_operands(read_dequantizer(decompression));
  } else if (const auto weights = view_as_quantized(read_palettized_weights(decompression))) {
    is_supported_ = read_operands(*weights);
  }
}

// Returns false if an operand isn't supported. The same holds for the next three functions.
bool compressed_matrix::read_operands(const dequantizer& weights) {
  if (!read_codes(weights) || !choose_tile_rows(weights)) return false;
  return read_column_values(weights, weights.scale, scales_) &&
         read_column_values(weights, weights.zero_point, zero_points_);
}

// Reads the codes and their values.
bool compressed_matrix::read_codes(const dequantizer& weights) {
  codes_ = weights.codes;
  const bool has_nibbles = is_4_bit_integer(codes_.data_type);
  if (!has_nibbles && !is_8_bit_integer(codes_.data_type)) return false;
  if (weights.adds_zero_point) return false;
  const bool has_whole_bytes_in_rows = static_cast<size_t>(codes_.stride[0]) * element_bits(codes_.data_type) % 8 == 0;
  if (codes_.stride[1] != 1 || !has_whole_bytes_in_rows) return false;
  // The operation rejects types and sizes that don't match. If it accepts the first row, it accepts all. The row is
  // written to the memory for decompressed weights, which nothing reads unless all of them are decompressed.
  const row_destination first_row = {.first_row = 0, .out = decompressed_.data};
  if (dequantize_rows(weights, 1, {&first_row, 1}) != 0) return false;
  if (has_nibbles) code_values_ = make_nibble_values(weights);
  return true;
}

// A tile consists of rows that share their scales and zero points.
bool compressed_matrix::choose_tile_rows(const dequantizer& weights) {
  if (!weights.has_several_blocks_of_rows()) return true;
  rows_per_tile_ = weights.block_shape[0];
  constexpr size_t min_rows = 8;                     // converting the scales for fewer rows would take too long
  return rows_per_tile_ >= min_rows && k_block_size % rows_per_tile_ == 0;
}

// Reads scales or zero points. Each column must have its own, unless there is only one.
bool compressed_matrix::read_column_values(const dequantizer& weights, const view& values,
                                           column_values& result) const {
  result.values = values;
  if (!values.data || element_count(values) == 1) return true;
  const auto strides = strides_over_blocks(values, decompressed_, weights.block_shape);
  if (!strides) return false;
  const ptrdiff_t row_stride = (*strides)[0], column_stride = (*strides)[1];
  if (weights.has_several_blocks_of_rows()) result.tile_stride = static_cast<size_t>(row_stride);
  return weights.block_shape[1] == 1 && column_stride == 1;
}

// --- Products --------------------------------------------------------------------------------------------------------

size_t compressed_matrix::max_fast_products() const {
  // In fp16, more products take longer than with decompressed weights.
  if (decompressed_.data_type == VELTDataTypeFloat16) return 1;
  return select_kernels_for_cpu(compressed_outer_product_table).max_fast_products;
}

// Stores the scales or zero points of a tile as fp32, one for each column. Returns `out`, or null if there are none.
const float* compressed_matrix::load_column_values(const column_values& source, size_t first_row, range columns,
                                                   float* out) const {
  const view& values = source.values;
  if (!values.data) return nullptr;
  const bool has_single_value = element_count(values) == 1;
  if (has_single_value) {
    convert_scales_to_fp32(values, 0, 1, out);
    std::fill_n(out, columns.size(), *out);
    return out;
  }
  const size_t first_value = first_row / rows_per_tile_ * source.tile_stride + columns.begin;
  convert_scales_to_fp32(values, first_value, columns.size(), out);
  return out;
}

compressed_outer_product_kernels::kernel compressed_matrix::select_kernel() const {
  const compressed_outer_product_kernels& kernels = select_kernels_for_cpu(compressed_outer_product_table);
  if (is_palettized_) return kernels.palette_indices;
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
  // The elements of a packed vector are only contiguous in blocks of `k_block_size`, which consist of whole tiles.
  for_each_subrange({0, decompressed_.size[0]}, rows_per_tile_, [&](range rows) {
    accumulate({.codes = first_codes + rows.begin * codes_stride,
                .codes_stride = codes_stride,
                .row_count = rows.size(),
                .column_count = columns.size(),
                .scales = load_column_values(scales_, rows.begin, columns, buffer.get()),
                .zero_points = load_column_values(zero_points_, rows.begin, columns, buffer.get() + padded_count),
                .code_values = code_values_.values,
                .x = vectors.element_ptr(rows.begin, 0),
                .x_stride = k_block_size,
                .vector_count = vector_count,
                .sums = sums,
                .sums_stride = sums_stride});
  });
}

}  // namespace velt
