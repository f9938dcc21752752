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

constexpr uint64_t ceil_div(uint64_t n, uint64_t size) { return (n + size - 1) / size; }

// --- Order of groups -----------------------------------------------------------------------------------------------

constexpr uint64_t groups_per_chunk(VELTDataType type) { return type == VELTDataTypeFloat32 ? 16 : 32; }

// Returns the position of a group of weights in its chunk of the table. In chunks of 32 groups, the positions are
// interleaved.
constexpr uint64_t index_in_chunk(uint64_t group_index, uint64_t groups_in_chunk) {
  return groups_in_chunk == 16 ? group_index : 8 * (group_index % 4) + 2 * (group_index / 4 % 4) + group_index / 16;
}

// Calls process_group(row, column, codes_offset, table_index) for each group of 128 weights: its row and first column,
// the offset of its codes in bytes, and the index of its first value in the table. The table has
// `table_values_per_group` values for each group.
template <class F>
void for_each_group(const int4_matrix& matrix, uint64_t groups_in_chunk, uint64_t table_values_per_group,
                    F&& process_group) {
  uint64_t codes_offset = 0, group_index = 0;
  for (uint64_t block_begin = 0; block_begin < matrix.n; block_begin += matrix.block_columns) {
    if (groups_in_chunk == 32) group_index = align_up(group_index, groups_in_chunk);
    for (uint64_t row = 0; row < matrix.k; ++row)
      for (uint64_t column = block_begin; column < std::min(block_begin + matrix.block_columns, matrix.n);
           column += group_size) {
        process_group(row, column, codes_offset,
                      group_index / groups_in_chunk * groups_in_chunk * table_values_per_group +
                          index_in_chunk(group_index % groups_in_chunk, groups_in_chunk));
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

// Quantizes a group of weights to 4 bits: weight = offset + code * scale.
template <class T> struct int4_group_quantizer {
  float offset = 0, scale = 0;

  explicit int4_group_quantizer(const value_range& weight_range) {
    if (weight_range.low > weight_range.high) return;  // all values are NaN
    offset = weight_range.low;
    scale = round_to_type<T>((weight_range.high - weight_range.low) / 15);
  }
  void store_parameters(T* offset_out, T* scale_out) const {
    *offset_out = from_float<T>(offset);
    *scale_out = from_float<T>(scale);
  }
  // Stores the 4-bit codes of a group. For fp16 weights, the scaled values are rounded to fp16, and so is the inverse
  // scale unless it would overflow. A scale near 0 loses precision when it is rounded, so codes are clamped to 15.
  void quantize_group(const float* values, std::byte* codes) const {
    float scaled[group_size];
    const float inverse_scale = scale == 0 ? 0 : 1 / scale;
    if constexpr (std::is_same_v<T, half>) {
      half fp16_values[group_size];
      const float fp16_inverse_scale = inverse_scale < 65504 ? round_to_type<half>(inverse_scale) : inverse_scale;
      for (size_t i = 0; i < group_size; ++i) scaled[i] = (values[i] - offset) * fp16_inverse_scale;
      convert_elements(group_size, VELTDataTypeFloat32, scaled, VELTDataTypeFloat16, fp16_values);
      convert_elements(group_size, VELTDataTypeFloat16, fp16_values, VELTDataTypeFloat32, scaled);
    } else {
      for (size_t i = 0; i < group_size; ++i) scaled[i] = (values[i] - offset) * inverse_scale;
    }
    uint8_t quantized[group_size];
    for (size_t i = 0; i < group_size; ++i) {
      const float nonnegative = scaled[i] > 0 ? scaled[i] : 0;
      quantized[i] = static_cast<uint8_t>(static_cast<int32_t>(std::nearbyint(nonnegative < 15 ? nonnegative : 15)));
    }
    for (size_t i = 0; i < group_size / 2; ++i)
      codes[i] = static_cast<std::byte>(quantized[2 * i] | quantized[2 * i + 1] << 4);
  }
};

template <class T> struct weight_rows {
  const T* data;
  size_t stride;
  void read_group(uint64_t row, uint64_t column, float* values) const {
    convert_elements(group_size, data_type_of<T>, data + row * stride + column, VELTDataTypeFloat32, values);
  }
};

template <class T>
void quantize_matrix(const int4_matrix& matrix, const weight_rows<T>& weights, std::byte* codes,
                     T* offsets_and_scales) {
  constexpr uint64_t chunk_groups = groups_per_chunk(data_type_of<T>);
  for_each_group(matrix, chunk_groups, 2,
                 [&](uint64_t row, uint64_t column, uint64_t codes_offset, uint64_t table_index) {
                   float values[group_size];
                   weights.read_group(row, column, values);
                   value_range range;
                   range.extend_by_group(values);
                   const int4_group_quantizer<T> quantizer(range);
                   quantizer.store_parameters(offsets_and_scales + table_index,
                                              offsets_and_scales + table_index + chunk_groups);
                   quantizer.quantize_group(values, codes + codes_offset);
                 });
}

}  // namespace

uint64_t int4_matrix::table_groups() const {
  return k * ceil_div(n % block_columns, group_size) +
         align_up(block_columns / group_size * k, uint64_t{32}) * (n / block_columns);
}

void quantize_to_int4(VELTDataType type, int4_matrix matrix, const void* weights, size_t row_stride, std::byte* codes,
                      std::byte* table) {
  const auto quantize_as = [&]<class T>(T) {
    quantize_matrix(matrix, weight_rows<T>{static_cast<const T*>(weights), row_stride}, codes,
                    reinterpret_cast<T*>(table));
  };
  if (type == VELTDataTypeFloat32) matrix.block_columns = 1024, quantize_as(float{});
  else if (type == VELTDataTypeFloat16) quantize_as(half{});
  else if (type == VELTDataTypeBFloat16) quantize_as(bf16{});
}

uint64_t int4_tile_table_bytes(uint64_t n, uint64_t k) {
  return align_up(16 * ceil_div(n, 512) * ceil_div(k, 256), uint64_t{256});
}

void quantize_to_int4_tiles(const void* data, size_t row_stride, uint64_t n, uint64_t k, std::byte* tables) {
  const weight_rows<bf16> weights{static_cast<const bf16*>(data), row_stride};
  auto* table_entry = reinterpret_cast<bf16*>(tables);
  std::byte* codes = tables + int4_tile_table_bytes(n, k);
  float values[group_size];
  for (uint64_t left = 0; left < n; left += 512)
    for (uint64_t top = 0; top < k; top += 256) {
      const uint64_t right = std::min(left + 512, n), bottom = std::min(top + 256, k), row_bytes = (right - left) / 2;
      for (uint64_t column = left; column < right; column += group_size, table_entry += 2) {
        value_range range;
        for (uint64_t row = top; row < bottom; ++row)
          weights.read_group(row, column, values), range.extend_by_group(values);
        const int4_group_quantizer<bf16> quantizer(range);
        quantizer.store_parameters(table_entry, table_entry + 1);
        for (uint64_t row = top; row < bottom; ++row) {
          weights.read_group(row, column, values);
          quantizer.quantize_group(values, codes + (row - top) * row_bytes + (column - left) / 2);
        }
      }
      codes += align_up((bottom - top) * row_bytes, uint64_t{256});
    }
}

// --- Packing of quantized weights ----------------------------------------------------------------------------------

void pack_int4_codes(const int4_matrix& matrix, bool transposed, const std::byte* model_codes, std::byte* codes) {
  const uint64_t row_bytes = ceil_div(transposed ? matrix.k : matrix.n, 2);
  for_each_group(matrix, 16, 1, [&](uint64_t row, uint64_t column, uint64_t codes_offset, uint64_t) {
    if (!transposed) {
      std::memcpy(codes + codes_offset, model_codes + row * row_bytes + column / 2, group_size / 2);
      return;
    }
    const unsigned code_shift = row % 2 * 4;
    const auto read_code = [&](uint64_t source_column) {
      return model_codes[source_column * row_bytes + row / 2] >> code_shift & std::byte{15};
    };
    for (uint64_t i = 0; i < group_size / 2; ++i)
      codes[codes_offset + i] = read_code(column + 2 * i) | read_code(column + 2 * i + 1) << 4;
  });
}

void pack_int4_table(const int4_matrix& matrix, const int4_scales& model_scales, std::byte* table) {
  const uint64_t chunk_groups = groups_per_chunk(model_scales.type),
                 table_values_per_group = model_scales.zero_points ? 2 : 1;
  const auto pack_as = [&]<class T>(T) {
    const auto *scales = static_cast<const T*>(model_scales.scales),
               *zero_points = static_cast<const T*>(model_scales.zero_points);
    auto* out = reinterpret_cast<T*>(table);
    for_each_group(
        matrix, chunk_groups, table_values_per_group,
        [&](uint64_t row, uint64_t column, uint64_t, uint64_t table_index) {
          const uint64_t model_index = model_scales.transposed ? column / group_size * matrix.k + row
                                                               : row * (matrix.n / group_size) + column / group_size;
          out[table_index + (table_values_per_group - 1) * chunk_groups] = scales[model_index];
          if (!zero_points) return;
          out[table_index] = zero_points[model_index];
          if constexpr (!std::is_same_v<T, uint8_t>)
            if (model_scales.are_offsets_scaled)
              out[table_index] = from_float<T>(-(to_float(zero_points[model_index]) * to_float(scales[model_index])));
        });
  };
  switch (model_scales.type) {
    case VELTDataTypeFloat32: return pack_as(float{});
    case VELTDataTypeFloat16: return pack_as(half{});
    case VELTDataTypeBFloat16: return pack_as(bf16{});
    default: return pack_as(uint8_t{});
  }
}

}  // namespace velt
