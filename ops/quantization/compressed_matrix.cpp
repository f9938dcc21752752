#include "ops/quantization/compressed_matrix.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/expand.h"
#include "ops/quantization/choose_kernel.h"
#include "ops/quantization/read_dequantizer.h"

#include <bit>
#include <numeric>

namespace velt {
namespace {

constexpr size_t palette_entries = 16;           // of a palette that fits in a register
constexpr size_t pad_columns(size_t column_count) { return round_up(column_count, palette_entries); }

}  // namespace

// --- Operands --------------------------------------------------------------------------------------------------------

compressed_matrix::compressed_matrix(const OpCall& decompression)
    : decompressed_(make_tensor_view(decompression.context, decompression.output())) {
  const bool has_supported_type = is_one_of(decompressed_.data_type, {VELTDataTypeFloat32, VELTDataTypeFloat16});
  if (decompressed_.rank != 2 || !has_supported_type) return;
  if (!decompressed_.data || element_count(decompressed_) == 0) return;
  if (is_depalettizing_kernel(decompression.op.kernel_id)) read_palettized_weights(decompression);
  else read_scaled_weights(decompression);
  // Tiles must be parts of the blocks in which the elements of a vector are contiguous.
  if (k_block_size % row_multiple_ != 0) is_supported_ = false;
  if (!is_supported_) return;
  dequantizes_in_registers_ = can_dequantize_in_registers();
  // The kernels reject types and sizes that don't match. If they accept the first element, they accept all tiles.
  constexpr range first_element = {0, 1};
  float element;                                 // or an fp16 value
  is_supported_ = decompress(first_element, first_element, &element);
}

void compressed_matrix::read_scaled_weights(const OpCall& decompression) {
  dequantizer_ = read_dequantizer(decompression);
  codes_.entries = dequantizer_.codes;
  if (!codes_.entries.data || !has_code_for_each_element(codes_.entries, decompressed_)) return;
  restrict_tiles(codes_);
  is_supported_ = read_scales(dequantizer_.scale, scales_) &&
                  (!dequantizer_.zero_point.data || read_scales(dequantizer_.zero_point, zero_points_));
}

// Reads scales or zero points, which may have any shape, as a matrix. Returns false if their number is wrong.
bool compressed_matrix::read_scales(const view& scales, block_entries& result) {
  const block_sizes& block_shape = dequantizer_.block_shape;
  const auto strides = strides_over_blocks(scales, decompressed_, block_shape);
  if (!scales.data || !strides) return false;
  const bool has_single_scale = element_count(scales) == 1;
  const auto block_length = [&](size_t axis) {
    const size_t length = decompressed_.size[axis];
    const bool is_single_block = has_single_scale || block_shape[axis] == 0;
    return is_single_block ? length : std::min<size_t>(block_shape[axis], length);
  };
  result.block_rows = block_length(0);
  result.block_columns = block_length(1);
  result.entries =
      matrix_view(scales.data, scales.data_type, count_blocks(decompressed_.size[0], result.block_rows),
                  count_blocks(decompressed_.size[1], result.block_columns), (*strides)[0], (*strides)[1]);
  restrict_tiles(result);
  return true;
}

void compressed_matrix::read_palettized_weights(const OpCall& decompression) {
  codes_.entries = make_tensor_view(decompression.context, decompression.input(0));
  palettes_.entries = make_tensor_view(decompression.context, decompression.input(1));
  if (!codes_.entries.data || !palettes_.entries.data) return;
  if (palettes_.entries.rank == 1) {
    const auto palettized = view_as_palettized(decompressed_, codes_.entries, palettes_.entries);
    if (!palettized) return;
    codes_.entries = palettized->indices;
    palettes_.entries = palettized->table;
  }
  const view& table = palettes_.entries;
  constexpr size_t table_rank = 4;               // two dimensions for the blocks, and two for the palette of a block
  if (table.rank != table_rank || !have_same_sizes(codes_.entries, decompressed_)) return;
  const auto has_equal_blocks = [&](size_t axis) {
    return table.size[axis] != 0 && decompressed_.size[axis] % table.size[axis] == 0;
  };
  if (!has_equal_blocks(0) || !has_equal_blocks(1)) return;
  palettes_.block_rows = decompressed_.size[0] / table.size[0];
  palettes_.block_columns = decompressed_.size[1] / table.size[1];
  restrict_tiles(codes_);
  restrict_tiles(palettes_);
  is_supported_ = true;
}

// Ensures that tiles begin with a new block, and with a whole byte if entries have fewer than 8 bits.
void compressed_matrix::restrict_tiles(const block_entries& blocks) {
  const view& entries = blocks.entries;
  const auto find_multiple = [&](size_t axis, size_t block_length) -> size_t {
    if (entries.size[axis] == 1) return 1;       // a single block, in which tiles can begin anywhere
    const size_t bits_per_block = static_cast<size_t>(entries.stride[axis]) * element_bits(entries.data_type);
    return block_length * 8 / std::gcd<size_t>(bits_per_block, 8);
  };
  row_multiple_ = std::lcm(row_multiple_, find_multiple(0, blocks.block_rows));
  column_multiple_ = std::lcm(column_multiple_, find_multiple(1, blocks.block_columns));
}

// Returns the entries for a tile.
view compressed_matrix::block_entries::slice(range rows, range columns) const {
  view part = entries;
  if (!part.data) return part;
  const size_t offset = rows.begin / block_rows * static_cast<size_t>(part.stride[0]) +
                        columns.begin / block_columns * static_cast<size_t>(part.stride[1]);
  part.data = static_cast<std::byte*>(part.data) + offset * element_bits(part.data_type) / 8;
  part.size[0] = count_blocks(rows.size(), block_rows);
  part.size[1] = count_blocks(columns.size(), block_columns);
  return part;
}

// --- Products --------------------------------------------------------------------------------------------------------

// Whether the weights are integers of 4 or 8 bits, and several rows share a vector of scales. Also supports indices of
// 4 bits into a single palette, if there is a kernel for them.
bool compressed_matrix::can_dequantize_in_registers() const {
  const view& codes = codes_.entries;
  const bool has_integers = is_8_bit_integer(codes.data_type) || is_4_bit_integer(codes.data_type);
  const bool has_whole_bytes_in_rows = static_cast<size_t>(codes.stride[0]) * element_bits(codes.data_type) % 8 == 0;
  if (!has_integers || codes.stride[1] != 1 || !has_whole_bytes_in_rows) return false;
  if (const view& palettes = palettes_.entries; palettes.data) {
    const bool has_single_palette = element_count(palettes) == palette_entries;
    return has_single_palette && select_kernels_for_cpu(compressed_outer_product_table).palette_indices;
  }
  if (dequantizer_.table.data || dequantizer_.adds_zero_point) return false;
  constexpr size_t min_rows_with_same_scales = 8;
  return std::ranges::all_of(std::initializer_list{&scales_, &zero_points_}, [&](const block_entries* blocks) {
    const view& entries = blocks->entries;
    if (!entries.data) return true;              // no zero points
    const bool has_vector = entries.size[1] == 1 || (blocks->block_columns == 1 && entries.stride[1] == 1);
    const bool has_long_blocks = blocks->block_rows >= min_rows_with_same_scales;
    const bool has_same_scales_in_tile =
        entries.size[0] == 1 || (has_long_blocks && blocks->block_rows == row_multiple_);
    return has_vector && has_same_scales_in_tile && element_bits(entries.data_type) >= 8;
  });
}

size_t compressed_matrix::max_fast_products() const {
  return dequantizes_in_registers_ ? select_kernels_for_cpu(compressed_outer_product_table).max_fast_products : 1;
}

// Returns how many rows are read at a time: a part of a block of `k_block_size` rows, in which the elements of a vector
// are contiguous.
size_t compressed_matrix::count_tile_rows(size_t column_count) const {
  if (dequantizes_in_registers_) return row_multiple_ == 1 ? k_block_size : row_multiple_;
  constexpr size_t tile_bytes = 1 << 17, min_rows = 8;           // decompressed tiles stay in L2
  const size_t rows = std::clamp(std::bit_floor(tile_bytes / (column_count * sizeof(float))), min_rows, k_block_size);
  return std::max(rows, row_multiple_);          // both are powers of two
}

// Returns a tile of weights that the kernels dequantize. Converts scales, zero points or the palette to fp32, in
// `buffer`.
compressed_outer_products compressed_matrix::read_codes(range rows, range columns, float* buffer) const {
  const view codes = codes_.slice(rows, columns);
  compressed_outer_products tile = {
      .codes = codes.data,
      .codes_stride = static_cast<size_t>(codes.stride[0]) * element_bits(codes.data_type) / 8,
      .row_count = rows.size(),
      .column_count = columns.size()};
  if (palettes_.entries.data) {
    const element_conversion to_fp32(palettes_.entries.data_type, VELTDataTypeFloat32);
    to_fp32.convert(palette_entries, palettes_.entries.data, buffer);
    tile.palette = buffer;
    return tile;
  }
  const auto read_row = [&](const block_entries& blocks, float* values) {
    const view entries = blocks.slice(rows, columns);
    const element_conversion to_fp32(entries.data_type, VELTDataTypeFloat32);
    to_fp32.convert(entries.size[1], entries.data, values);
    const bool has_single_value = entries.size[1] == 1;
    if (has_single_value) std::fill_n(values, columns.size(), *values);
    return values;
  };
  tile.scales = read_row(scales_, buffer);
  if (zero_points_.entries.data) tile.zero_points = read_row(zero_points_, buffer + pad_columns(columns.size()));
  return tile;
}

// Writes a tile of weights to `out`, row by row. Returns false if types or sizes aren't supported.
bool compressed_matrix::decompress(range rows, range columns, void* out) const {
  const view tile = matrix_view(out, decompressed_.data_type, rows.size(), columns.size(),
                                static_cast<ptrdiff_t>(columns.size()), 1);
  const view codes = codes_.slice(rows, columns);
  if (palettes_.entries.data) return depalettize(tile, codes, palettes_.slice(rows, columns)) == 0;
  dequantizer tile_dequantizer = dequantizer_;
  tile_dequantizer.out = tile;
  tile_dequantizer.codes = codes;
  tile_dequantizer.scale = scales_.slice(rows, columns);
  tile_dequantizer.zero_point = zero_points_.slice(rows, columns);
  return dequantize(tile_dequantizer) == 0;
}

compressed_outer_products compressed_matrix::decompress_tile(range rows, range columns, void* buffer) const {
  decompress(rows, columns, buffer);             // can't fail, since the constructor has tried it
  return {.codes = buffer,
          .codes_stride = columns.size() * element_bytes(decompressed_.data_type),
          .row_count = rows.size(),
          .column_count = columns.size()};
}

// Returns the kernel for the tiles that `accumulate_product` reads.
compressed_outer_product_kernels::kernel compressed_matrix::select_kernel() const {
  const compressed_outer_product_kernels& kernels = select_kernels_for_cpu(compressed_outer_product_table);
  const bool has_fp16_weights = decompressed_.data_type == VELTDataTypeFloat16;
  if (!dequantizes_in_registers_) return has_fp16_weights ? kernels.fp16_weights : kernels.fp32_weights;
  if (palettes_.entries.data) return kernels.palette_indices;
  const auto select_weight_type = [&](const compressed_outer_product_kernels::scaled_kernels& scaled) {
    return has_fp16_weights ? scaled.fp16 : scaled.fp32;
  };
  switch (codes_.entries.data_type) {
    case VELTDataTypeInt8: return select_weight_type(kernels.int8_codes);
    case VELTDataTypeUInt8: return select_weight_type(kernels.uint8_codes);
    case VELTDataTypeInt4: return select_weight_type(kernels.int4_codes);
    default: return select_weight_type(kernels.uint4_codes);
  }
}

void compressed_matrix::accumulate_product(range columns, const packed_columns& vectors, size_t vector_count,
                                           float* sums, size_t sums_stride) const {
  if (vector_count == 0) return;
  const size_t row_count = decompressed_.size[0], column_count = columns.size();
  const auto accumulate = select_kernel();
  // Where the decompressed columns would fit. Other threads use the memory of other columns.
  void* const tile_buffer = element_ptr(decompressed_, static_cast<ptrdiff_t>(columns.begin * row_count));
  const float_buffer scale_buffer = allocate_floats(2 * pad_columns(column_count));
  for_each_subrange({0, row_count}, count_tile_rows(column_count), [&](range rows) {
    compressed_outer_products tile = dequantizes_in_registers_
                                         ? read_codes(rows, columns, scale_buffer.get())
                                         : decompress_tile(rows, columns, tile_buffer);
    tile.x = vectors.element_ptr(rows.begin, 0);
    tile.x_stride = k_block_size;
    tile.vector_count = vector_count;
    tile.sums = sums;
    tile.sums_stride = sums_stride;
    accumulate(tile);
  });
}

}  // namespace velt
