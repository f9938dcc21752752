#include "ops/matmul/devices/int4_weights.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

constexpr uint64_t group_size = int4_matrix::group_size;

// --- Order of groups -----------------------------------------------------------------------------------------------

constexpr uint64_t groups_per_chunk(VELTDataType type) { return type == VELTDataTypeFloat32 ? 16 : 32; }

// Returns the position of a group of weights in its chunk of the table. In chunks of 32 groups, the positions are
// interleaved.
constexpr uint64_t index_in_chunk(uint64_t group_index, uint64_t groups_in_chunk) {
  return groups_in_chunk == 16 ? group_index : 8 * (group_index % 4) + 2 * (group_index / 4 % 4) + group_index / 16;
}

// The table of offsets and scales is stored in chunks of `groups_in_chunk` groups.
struct table_layout {
  uint64_t groups_in_chunk = 16, values_per_group = 1;

  // Returns the index of the first value of a group.
  constexpr uint64_t find_group(uint64_t group_index) const {
    const uint64_t chunk = group_index / groups_in_chunk;
    return chunk * groups_in_chunk * values_per_group + index_in_chunk(group_index % groups_in_chunk, groups_in_chunk);
  }
};

// A group of 128 weights: its row and first column, the offset of its codes in bytes, and the index of its first value
// in the table.
struct weight_group { uint64_t row = 0, column = 0, codes_offset = 0, table_index = 0; };

// Calls process_group(group) for each group of a matrix, in the order in which codes are stored: column block by column
// block, and row by row within a block. A group has 128 adjacent weights of a row. Its 4-bit codes take 64 bytes, and
// the table has its scale and, if there are any, its offset. For example, a matrix with 2048 columns and blocks of 1024
// has first the 8 groups of row 0 in the left block, then those of row 1 in the left block. Devices rely on this order.
// The size of the table depends on it, too (see `int4_matrix::table_groups`).
template <class F>
void for_each_group(const int4_matrix& matrix, const table_layout& table, F&& process_group) {
  uint64_t codes_offset = 0, group_index = 0;
  for (uint64_t block_begin = 0; block_begin < matrix.n; block_begin += matrix.block_columns) {
    const uint64_t block_end = std::min(block_begin + matrix.block_columns, matrix.n);
    // In tables of fp32 values, chunks of 16 groups continue across column blocks. Other tables have chunks of 32
    // groups, and each column block begins with a new chunk.
    const bool has_chunks_per_block = table.groups_in_chunk == 32;
    if (has_chunks_per_block) group_index = align_up(group_index, table.groups_in_chunk);
    for (uint64_t row = 0; row < matrix.k; ++row)
      for (uint64_t column = block_begin; column < block_end; column += group_size) {
        process_group(weight_group{.row = row,
                                   .column = column,
                                   .codes_offset = codes_offset,
                                   .table_index = table.find_group(group_index)});
        codes_offset += group_size / 2;
        ++group_index;
      }
  }
}

// --- Quantization --------------------------------------------------------------------------------------------------

struct value_range {
  float low = std::numeric_limits<float>::infinity(), high = -low;
  void extend_by_group(const float* values) {          // ignores NaN
    for (size_t i = 0; i < group_size; ++i) {
      low = values[i] < low ? values[i] : low;
      high = values[i] > high ? values[i] : high;
    }
  }
};

template <class T> float round_to_type(float x) { return to_float(from_float<T>(x)); }

constexpr float max_code = 15;

// Returns the nearest code: 0 for NaN.
inline uint8_t round_to_code(float scaled_weight) {
  const float code = std::min(std::max(0.0f, scaled_weight), max_code);
  return static_cast<uint8_t>(static_cast<int32_t>(std::nearbyint(code)));
}

// Quantizes a group of weights to 4 bits: weight = offset + code * scale.
template <class T> struct int4_group_quantizer {
  float offset = 0, scale = 0;

  explicit int4_group_quantizer(const value_range& weight_range) {
    if (weight_range.low > weight_range.high) return;  // all values are NaN
    offset = weight_range.low;
    scale = round_to_type<T>((weight_range.high - weight_range.low) / max_code);
  }
  void store_parameters(T* offset_out, T* scale_out) const {
    *offset_out = from_float<T>(offset);
    *scale_out = from_float<T>(scale);
  }
  // Stores the 4-bit codes of a group. A scale near 0 loses precision when it is rounded, so codes are clamped.
  void quantize_group(const float* values, std::byte* codes) const {
    float scaled[group_size];
    scale_weights(values, scaled);
    uint8_t unpacked_codes[group_size];                // separate loops, since the compiler vectorizes them
    for (size_t i = 0; i < group_size; ++i) unpacked_codes[i] = round_to_code(scaled[i]);
    for (size_t i = 0; i < group_size / 2; ++i)
      codes[i] = static_cast<std::byte>(unpacked_codes[2 * i] | unpacked_codes[2 * i + 1] << 4);
  }

 private:
  // Computes (weight - offset) / scale. For fp16 weights, the results are rounded to fp16, and so is the inverse scale
  // unless it would overflow.
  void scale_weights(const float* values, float* scaled) const {
    constexpr bool is_fp16 = std::is_same_v<T, half>;
    constexpr float max_fp16 = 65504;
    float inverse_scale = scale == 0 ? 0 : 1 / scale;
    if (is_fp16 && inverse_scale < max_fp16) inverse_scale = round_to_type<half>(inverse_scale);
    for (size_t i = 0; i < group_size; ++i) scaled[i] = (values[i] - offset) * inverse_scale;
    if constexpr (is_fp16) {
      half rounded[group_size];
      convert_elements(group_size, VELTDataTypeFloat32, scaled, VELTDataTypeFloat16, rounded);
      convert_elements(group_size, VELTDataTypeFloat16, rounded, VELTDataTypeFloat32, scaled);
    }
  }
};

// Weights of a matrix or a tile. `stride` is the distance between rows, in elements.
template <class T> struct weight_rows {
  const T* data;
  size_t stride;
  void read_group(uint64_t row, uint64_t column, float* values) const {
    convert_elements(group_size, data_type_of<T>, data + row * stride + column, VELTDataTypeFloat32, values);
  }
};

// Quantizes each group of 128 weights separately. A chunk of the table has the offsets of its groups, and then their
// scales.
template <class T>
void quantize_matrix(const int4_matrix& matrix, const weight_rows<T>& weights, std::byte* codes,
                     T* offsets_and_scales) {
  constexpr table_layout table{.groups_in_chunk = groups_per_chunk(data_type_of<T>), .values_per_group = 2};
  for_each_group(matrix, table, [&](const weight_group& group) {
    float values[group_size];
    weights.read_group(group.row, group.column, values);
    value_range range;
    range.extend_by_group(values);
    const int4_group_quantizer<T> quantizer(range);
    T* const offset = offsets_and_scales + group.table_index;
    T* const scale = offset + table.groups_in_chunk;
    quantizer.store_parameters(offset, scale);
    quantizer.quantize_group(values, codes + group.codes_offset);
  });
}

// Quantizes a tile of the second layout, where all rows of a tile share the offset and the scale of 128 columns.
// `table` receives an offset and a scale for every 128 columns. `codes` receives the rows of the tile. `columns` is a
// multiple of 128.
void quantize_tile(const weight_rows<bf16>& tile, uint64_t rows, uint64_t columns, bf16* table, std::byte* codes) {
  const uint64_t row_bytes = columns / 2;
  float values[group_size];
  for (uint64_t column = 0; column < columns; column += group_size) {
    value_range range;
    for (uint64_t row = 0; row < rows; ++row) {
      tile.read_group(row, column, values);
      range.extend_by_group(values);
    }
    const int4_group_quantizer<bf16> quantizer(range);
    bf16* const table_entry = table + 2 * (column / group_size);
    quantizer.store_parameters(table_entry, table_entry + 1);
    for (uint64_t row = 0; row < rows; ++row) {
      tile.read_group(row, column, values);
      quantizer.quantize_group(values, codes + row * row_bytes + column / 2);
    }
  }
}

// The size of the tiles in the second layout.
constexpr uint64_t max_tile_columns = 512, max_tile_rows = 256;

}  // namespace

uint64_t int4_matrix::table_groups() const {
  const uint64_t full_blocks = n / block_columns;
  const uint64_t remaining_groups_per_row = round_up(n % block_columns, group_size) / group_size;
  const uint64_t padded_groups_per_block = align_up(block_columns / group_size * k, uint64_t{32});
  return full_blocks * padded_groups_per_block + k * remaining_groups_per_row;
}

// Quantizes weights to 4 bits. The table of offsets and scales has the same type as the weights.
void quantize_to_int4(VELTDataType type, int4_matrix matrix, const void* weights, size_t row_stride, std::byte* codes,
                      std::byte* table) {
  const auto quantize_as = [&]<class T>(T) {
    const weight_rows<T> rows{.data = static_cast<const T*>(weights), .stride = row_stride};
    quantize_matrix(matrix, rows, codes, reinterpret_cast<T*>(table));
  };
  switch (type) {
    case VELTDataTypeFloat32:
      matrix.block_columns = 1024;                     // the only size that the kernel for fp32 weights supports
      return quantize_as(float{});
    case VELTDataTypeFloat16: return quantize_as(half{});
    case VELTDataTypeBFloat16: return quantize_as(bf16{});
    default: return;
  }
}

uint64_t int4_tile_table_bytes(uint64_t n, uint64_t k) {
  constexpr uint64_t groups_per_tile = max_tile_columns / group_size;
  constexpr uint64_t bytes_per_tile = groups_per_tile * 2 * sizeof(bf16);      // an offset and a scale for each group
  const uint64_t tile_count = ceil_div(n, max_tile_columns) * ceil_div(k, max_tile_rows);
  return align_up(tile_count * bytes_per_tile, uint64_t{256});
}

// Quantizes bf16 weights to 4 bits in tiles, which are stored from top to bottom, and then from left to right. A tile
// has two entries in the table for each group of 128 columns, the offset and the scale, which all of its rows share.
// The codes of a tile begin at a multiple of 256 bytes. `n` must be a multiple of 256, and `k` of 8, so each tile has
// complete groups.
void quantize_to_int4_tiles(const void* data, size_t row_stride, uint64_t n, uint64_t k, std::byte* tables) {
  const auto* const weights = static_cast<const bf16*>(data);
  auto* table = reinterpret_cast<bf16*>(tables);
  std::byte* codes = tables + int4_tile_table_bytes(n, k);
  for (uint64_t left = 0; left < n; left += max_tile_columns)
    for (uint64_t top = 0; top < k; top += max_tile_rows) {
      const uint64_t columns = std::min(max_tile_columns, n - left), rows = std::min(max_tile_rows, k - top);
      const weight_rows<bf16> tile{.data = weights + top * row_stride + left, .stride = row_stride};
      quantize_tile(tile, rows, columns, table, codes);
      table += 2 * (columns / group_size);
      codes += align_up(rows * columns / 2, uint64_t{256});
    }
}

// --- Packing of quantized weights ----------------------------------------------------------------------------------

// Packs the codes of a group. The model stores a row of K codes for each column.
static void pack_transposed_group(const std::byte* model_codes, uint64_t model_row_bytes, uint64_t row,
                                  uint64_t first_column, std::byte* codes) {
  const unsigned shift = row % 2 * 4;                  // two rows share a byte
  const auto read_code = [&](uint64_t column) {
    return model_codes[column * model_row_bytes + row / 2] >> shift & std::byte{15};
  };
  for (uint64_t i = 0; i < group_size / 2; ++i) {
    const uint64_t column = first_column + 2 * i;
    codes[i] = read_code(column) | read_code(column + 1) << 4;
  }
}

void pack_int4_codes(const int4_matrix& matrix, bool transposed, const std::byte* model_codes, std::byte* codes) {
  const uint64_t model_row_bytes = ceil_div(transposed ? matrix.k : matrix.n, 2);
  constexpr table_layout unused_table;
  for_each_group(matrix, unused_table, [&](const weight_group& group) {
    std::byte* const group_codes = codes + group.codes_offset;
    if (transposed) pack_transposed_group(model_codes, model_row_bytes, group.row, group.column, group_codes);
    else std::memcpy(group_codes, model_codes + group.row * model_row_bytes + group.column / 2, group_size / 2);
  });
}

// Copies the scales and the optional zero points of a model to the table, in the order of the packed groups. A chunk of
// the table has the offsets of all its groups, and then their scales. Kernels compute weights as offset + code * scale.
// If the model defines them as (code - zero point) * scale, `are_offsets_scaled` is set, and the offset is
// -(zero point * scale). Otherwise, the zero point is the offset.
template <class T>
static void pack_table_as(const int4_matrix& matrix, const int4_scales& model_scales, std::byte* table_data) {
  const auto* const scales = static_cast<const T*>(model_scales.scales);
  const auto* const zero_points = static_cast<const T*>(model_scales.zero_points);
  auto* const values = reinterpret_cast<T*>(table_data);
  const table_layout table{.groups_in_chunk = groups_per_chunk(model_scales.type),
                           .values_per_group = zero_points ? 2u : 1u};
  const uint64_t groups_per_row = matrix.n / group_size;
  for_each_group(matrix, table, [&](const weight_group& group) {
    const uint64_t group_in_row = group.column / group_size;
    const uint64_t model_index =
        model_scales.transposed ? group_in_row * matrix.k + group.row : group.row * groups_per_row + group_in_row;
    const T scale = scales[model_index];
    if (!zero_points) {
      values[group.table_index] = scale;
      return;
    }
    T offset = zero_points[model_index];
    constexpr bool has_quantized_scales = std::is_same_v<T, uint8_t>;  // 8 bits can't hold their products
    if constexpr (!has_quantized_scales)
      if (model_scales.are_offsets_scaled) offset = from_float<T>(-(to_float(offset) * to_float(scale)));
    values[group.table_index] = offset;
    values[group.table_index + table.groups_in_chunk] = scale;
  });
}

void pack_int4_table(const int4_matrix& matrix, const int4_scales& model_scales, std::byte* table) {
  switch (model_scales.type) {
    case VELTDataTypeFloat32: return pack_table_as<float>(matrix, model_scales, table);
    case VELTDataTypeFloat16: return pack_table_as<half>(matrix, model_scales, table);
    case VELTDataTypeBFloat16: return pack_table_as<bf16>(matrix, model_scales, table);
    default: return pack_table_as<uint8_t>(matrix, model_scales, table);
  }
}

}  // namespace velt
