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

constexpr uint64_t group = int4_matrix::group;

constexpr uint64_t ceil_div(uint64_t n, uint64_t size) { return (n + size - 1) / size; }

// --- Order of groups -----------------------------------------------------------------------------------------------

constexpr uint64_t chunk_of(VELTDataType type) { return type == VELTDataTypeFloat32 ? 16 : 32; }

// Where an entry of a chunk stands.
constexpr uint64_t place_in_chunk(uint64_t t, uint64_t chunk) {
  return chunk == 16 ? t : 8 * (t % 4) + 2 * (t / 4 % 4) + t / 16;
}

// Calls f(row, column, codes, entry): the group's first column, the bytes of codes before it, and its first place in
// the table, which has `kinds` entries for each group.
template <class F> void for_each_group(const int4_matrix& m, uint64_t chunk, uint64_t kinds, F&& f) {
  uint64_t codes = 0, position = 0;
  for (uint64_t begin = 0; begin < m.n; begin += m.block) {
    if (chunk == 32) position = align_up(position, chunk);
    for (uint64_t row = 0; row < m.k; ++row)
      for (uint64_t column = begin; column < std::min(begin + m.block, m.n); column += group) {
        f(row, column, codes, position / chunk * chunk * kinds + place_in_chunk(position % chunk, chunk));
        codes += group / 2;
        ++position;
      }
  }
}

// --- Quantization --------------------------------------------------------------------------------------------------

struct bounds {
  float low = std::numeric_limits<float>::infinity(), high = -low;
  void add(const float* values) {                      // a NaN changes nothing
    for (size_t i = 0; i < group; ++i) {
      low = values[i] < low ? values[i] : low;
      high = values[i] > high ? values[i] : high;
    }
  }
};

template <class T> float rounded_to(float x) { return to_float(from_float<T>(x)); }

// The offset and the scale of a group, as they are stored.
template <class T> struct int4_scale {
  float offset = 0, scale = 0;

  explicit int4_scale(const bounds& of) {
    if (of.low > of.high) return;                      // nothing but NaN
    offset = of.low;
    scale = rounded_to<T>((of.high - of.low) / 15);
  }
  void store(T* offset_at, T* scale_at) const {
    *offset_at = from_float<T>(offset);
    *scale_at = from_float<T>(scale);
  }
  // fp16 weights are quantized in fp16, unless they lie so close together that the inverse has no place there. A scale
  // near 0 may have lost digits, so that a code could exceed its 4 bits.
  void quantize(const float* values, std::byte* codes) const {
    float steps[group];
    const float inverse = scale == 0 ? 0 : 1 / scale;
    if constexpr (std::is_same_v<T, half>) {
      half products[group];
      const float factor = inverse < 65504 ? rounded_to<half>(inverse) : inverse;
      for (size_t i = 0; i < group; ++i) steps[i] = (values[i] - offset) * factor;
      convert_elements(group, VELTDataTypeFloat32, steps, VELTDataTypeFloat16, products);
      convert_elements(group, VELTDataTypeFloat16, products, VELTDataTypeFloat32, steps);
    } else {
      for (size_t i = 0; i < group; ++i) steps[i] = (values[i] - offset) * inverse;
    }
    uint8_t code[group];
    for (size_t i = 0; i < group; ++i) {
      const float step = steps[i] > 0 ? steps[i] : 0;
      code[i] = static_cast<uint8_t>(static_cast<int32_t>(std::nearbyint(step < 15 ? step : 15)));
    }
    for (size_t i = 0; i < group / 2; ++i) codes[i] = static_cast<std::byte>(code[2 * i] | code[2 * i + 1] << 4);
  }
};

template <class T> struct weight_rows {
  const T* data;
  size_t stride;
  void read(uint64_t row, uint64_t column, float* values) const {
    convert_elements(group, data_type_of<T>, data + row * stride + column, VELTDataTypeFloat32, values);
  }
};

template <class T>
void quantize(const int4_matrix& m, const weight_rows<T>& weights, std::byte* codes, T* table) {
  constexpr uint64_t chunk = chunk_of(data_type_of<T>);
  for_each_group(m, chunk, 2, [&](uint64_t row, uint64_t column, uint64_t at, uint64_t entry) {
    float values[group];
    weights.read(row, column, values);
    bounds all;
    all.add(values);
    const int4_scale<T> scale(all);
    scale.store(table + entry, table + entry + chunk);
    scale.quantize(values, codes + at);
  });
}

}  // namespace

uint64_t int4_matrix::table_groups() const {
  return k * ceil_div(n % block, group) + align_up(block / group * k, uint64_t{32}) * (n / block);
}

void quantize_to_int4(VELTDataType type, int4_matrix m, const void* weights, size_t row_stride, std::byte* codes,
                      std::byte* table) {
  const auto run = [&]<class T>(T) {
    quantize(m, weight_rows<T>{static_cast<const T*>(weights), row_stride}, codes, reinterpret_cast<T*>(table));
  };
  if (type == VELTDataTypeFloat32) m.block = 1024, run(float{});
  else if (type == VELTDataTypeFloat16) run(half{});
  else if (type == VELTDataTypeBFloat16) run(bf16{});
}

uint64_t int4_tile_table_bytes(uint64_t n, uint64_t k) {
  return align_up(16 * ceil_div(n, 512) * ceil_div(k, 256), uint64_t{256});
}

void quantize_to_int4_tiles(const void* data, size_t row_stride, uint64_t n, uint64_t k, std::byte* tables) {
  const weight_rows<bf16> weights{static_cast<const bf16*>(data), row_stride};
  auto* entry = reinterpret_cast<bf16*>(tables);
  std::byte* codes = tables + int4_tile_table_bytes(n, k);
  float values[group];
  for (uint64_t left = 0; left < n; left += 512)
    for (uint64_t top = 0; top < k; top += 256) {
      const uint64_t right = std::min(left + 512, n), bottom = std::min(top + 256, k), row_bytes = (right - left) / 2;
      for (uint64_t column = left; column < right; column += group, entry += 2) {
        bounds all;
        for (uint64_t row = top; row < bottom; ++row) weights.read(row, column, values), all.add(values);
        const int4_scale<bf16> scale(all);
        scale.store(entry, entry + 1);
        for (uint64_t row = top; row < bottom; ++row) {
          weights.read(row, column, values);
          scale.quantize(values, codes + (row - top) * row_bytes + (column - left) / 2);
        }
      }
      codes += align_up((bottom - top) * row_bytes, uint64_t{256});
    }
}

// --- Codes and scales of the model ---------------------------------------------------------------------------------

void pack_int4_codes(const int4_matrix& m, bool transposed, const std::byte* stored, std::byte* codes) {
  const uint64_t line = ceil_div(transposed ? m.k : m.n, 2);
  for_each_group(m, 16, 1, [&](uint64_t row, uint64_t column, uint64_t at, uint64_t) {
    if (!transposed) {
      std::memcpy(codes + at, stored + row * line + column / 2, group / 2);
      return;
    }
    const unsigned shift = row % 2 * 4;
    const auto code = [&](uint64_t c) { return stored[c * line + row / 2] >> shift & std::byte{15}; };
    for (uint64_t i = 0; i < group / 2; ++i) codes[at + i] = code(column + 2 * i) | code(column + 2 * i + 1) << 4;
  });
}

void pack_int4_table(const int4_matrix& m, const int4_scales& stored, std::byte* table) {
  const uint64_t chunk = chunk_of(stored.type), kinds = stored.zero_points ? 2 : 1;
  const auto run = [&]<class T>(T) {
    const auto *scales = static_cast<const T*>(stored.scales), *zero_points = static_cast<const T*>(stored.zero_points);
    auto* to = reinterpret_cast<T*>(table);
    for_each_group(m, chunk, kinds, [&](uint64_t row, uint64_t column, uint64_t, uint64_t entry) {
      const uint64_t at = stored.transposed ? column / group * m.k + row : row * (m.n / group) + column / group;
      to[entry + (kinds - 1) * chunk] = scales[at];
      if (!zero_points) return;
      to[entry] = zero_points[at];
      if constexpr (!std::is_same_v<T, uint8_t>)
        if (stored.offsets_are_products) to[entry] = from_float<T>(-(to_float(zero_points[at]) * to_float(scales[at])));
    });
  };
  switch (stored.type) {
    case VELTDataTypeFloat32: return run(float{});
    case VELTDataTypeFloat16: return run(half{});
    case VELTDataTypeBFloat16: return run(bf16{});
    default: return run(uint8_t{});
  }
}

}  // namespace velt
