#include "kernels/quantization/block_quantizer.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/block_walk.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

namespace velt {
namespace {

constexpr size_t tile = 256;                         // elements at a time

// The first elements of a block in each operand, by their places.
struct start { ptrdiff_t codes, scale, zero, in; };

class block_encoder {
 public:
  explicit block_encoder(const block_quantizer& work)
      : work_(work), widen_(work.in.data_type, VELTDataTypeFloat32), narrow_(VELTDataTypeFloat32, work.in.data_type) {
    if (!has_table()) return;
    float entries[16];
    element_conversion(work.table.data_type, VELTDataTypeFloat32).run(16, work.table.data, entries);
    for (int i = 0; i < 15; ++i) borders_[i] = stored((entries[i + 1] + entries[i]) * 0.5f);
  }

  // How many whole blocks of n neighbours are encoded together.
  static constexpr size_t blocks_together(size_t n) { return n % 16 == 0 ? std::max<size_t>(1, tile / n) : 1; }

  void short_blocks(const start& at, size_t n, size_t blocks) {
    float low[tile / 16], high[tile / 16], values[tile];
    read(at.in, n * blocks, values);
    for (size_t b = 0; b < blocks; ++b) {
      bounds of;
      of.widen(n, values + b * n);
      std::tie(low[b], high[b]) = of.all();
    }
    find_scales(blocks, low, high, at);
    for (size_t b = blocks; b-- > 0;)                       // which end before their own places begin
      std::fill_n(least_ + b * n, n, least_[b]), std::fill_n(inverse_ + b * n, n, inverse_[b]);
    write(at.codes, n * blocks, values, false);
  }

  // n neighbours that are one block. Blocks that are cut round ties away from zero, as those across rows do.
  void row(const start& at, size_t n, bool is_cut) {
    float values[tile];
    bounds of;
    for (size_t i = 0, count; i < n; i += count) {
      count = std::min(tile, n - i);
      read(at.in + static_cast<ptrdiff_t>(i), count, values);
      for (size_t k = count; k % 16 != 0; ++k) values[k] = values[0];
      of.widen(count, values);
    }
    const auto [low, high] = of.all();
    find_scales(1, &low, &high, at);
    std::fill_n(least_ + 1, tile - 1, least_[0]), std::fill_n(inverse_ + 1, tile - 1, inverse_[0]);
    for (size_t i = 0, count; i < n; i += count) {
      count = std::min(tile, n - i);
      read(at.in + static_cast<ptrdiff_t>(i), count, values);
      if (is_cut && n % 2 != 0 && i + count == n && !has_table())     // its distance is rounded
        values[count - 1] = stored(values[count - 1] - std::exchange(least_[count - 1], 0.0f));
      write(at.codes + static_cast<ptrdiff_t>(i), count, values, is_cut);
    }
  }

  // A block of `rows` rows for each of n neighbouring columns, at most a tile.
  void columns(const start& at, size_t rows, size_t n) {
    float low[tile], high[tile], values[tile];
    const ptrdiff_t step = work_.in.stride[work_.axis], code_step = work_.codes.stride[work_.axis];
    begin_bounds(n, low, high);
    for (size_t r = 0; r < rows; ++r) {
      read(at.in + static_cast<ptrdiff_t>(r) * step, n, values);
      widen_bounds(n, values, low, high);
    }
    find_scales(n, low, high, at);
    for (size_t r = 0; r < rows; ++r) {
      read(at.in + static_cast<ptrdiff_t>(r) * step, n, values);
      write(at.codes + static_cast<ptrdiff_t>(r) * code_step, n, values, true);
    }
  }

 private:
  bool has_table() const { return work_.table.data; }
  size_t last() const { return work_.in.rank - 1; }

  // Those of one block, in the order in which equal numbers win.
  struct bounds {
    float low[16], high[16];
    bounds() { begin_bounds(16, low, high); }
    void widen(size_t n, const float* values) {
      for (size_t k = 0; k < n; k += 16) widen_bounds(16, values + k, low, high);
    }
    std::pair<float, float> all() {
      for (int k = 1; k < 16; ++k) low[0] = std::min(low[0], low[k]), high[0] = std::max(high[0], high[k]);
      return {low[0], high[0]};
    }
  };

  // A NaN changes no bounds.
  static void begin_bounds(size_t n, float* low, float* high) {
    std::fill_n(low, n, std::numeric_limits<float>::infinity());
    std::fill_n(high, n, -std::numeric_limits<float>::infinity());
  }
  static void widen_bounds(size_t n, const float* values, float* low, float* high) {
    for (size_t i = 0; i < n; ++i) {
      low[i] = values[i] < low[i] ? values[i] : low[i];
      high[i] = values[i] > high[i] ? values[i] : high[i];
    }
  }

  float stored(float x) const {
    uint32_t bits;
    narrow_.run(1, &x, &bits), widen_.run(1, &bits, &x);
    return x;
  }
  void read(ptrdiff_t from, size_t n, float* values) const { widen_.run(n, element(work_.in, from), values); }
  static std::byte* element(const view& of, ptrdiff_t i) {
    return static_cast<std::byte*>(of.data) + i * static_cast<ptrdiff_t>(element_bytes(of.data_type));
  }

  // Those of n blocks that begin side by side.
  void find_scales(size_t n, const float* low, const float* high, const start& at) {
    float scales[tile];
    for (size_t i = 0; i < n; ++i) {
      const float span = has_table() ? std::max(-low[i], high[i]) : (high[i] - low[i]) / 15;
      scales[i] = low[i] <= high[i] ? span : 0;                       // nothing but NaN: 0
      least_[i] = has_table() || !(low[i] <= high[i]) ? 0 : low[i];
    }
    store(n, scales, work_.scale, at.scale);
    if (!has_table()) store(n, least_, work_.zero, at.zero);
    uint32_t bits[tile];
    narrow_.run(n, scales, bits), widen_.run(n, bits, scales);
    for (size_t i = 0; i < n; ++i) inverse_[i] = 1 / scales[i];
  }
  void store(size_t n, const float* values, const view& to, ptrdiff_t at) const {
    const ptrdiff_t step = to.stride[last()];
    if (step == 1) return narrow_.run(n, values, element(to, at));
    for (size_t i = 0; i < n; ++i) narrow_.run(1, values + i, element(to, at + static_cast<ptrdiff_t>(i) * step));
  }

  void write(ptrdiff_t to, size_t n, const float* values, bool ties_away) const {
    uint8_t codes[tile];
    if (has_table()) kernels_.encode_by(codes, values, n, borders_, inverse_);
    else kernels_.encode(codes, values, n, least_, inverse_, ties_away);
    const auto first = static_cast<size_t>(to), head = first % 2, pairs = (n - head) / 2;
    if (head) write_nibble(work_.codes.data, first, codes[0]);
    auto* const bytes = static_cast<uint8_t*>(work_.codes.data) + (first + head) / 2;
    for (size_t i = 0; i < pairs; ++i)
      bytes[i] = static_cast<uint8_t>(codes[head + 2 * i] | codes[head + 2 * i + 1] << 4);
    if (head + 2 * pairs < n) write_nibble(work_.codes.data, first + n - 1, codes[n - 1]);
  }

  const code_kernels& kernels_ = for_this_processor(code_table);
  const block_quantizer& work_;
  const element_conversion widen_, narrow_;
  float borders_[15] = {};
  float least_[tile], inverse_[tile];
};

bool fits(const block_quantizer& work) {
  const view& in = work.in;
  const bool has_table = work.table.data;
  const auto is_for_blocks = [&](const view& of) {
    if (!of.data || of.data_type != in.data_type || of.rank != in.rank) return false;
    for (size_t k = 0; k < in.rank; ++k)
      if (of.size[k] != (k == work.axis ? blocks_along(in.size[k], work.block) : in.size[k])) return false;
    return true;
  };
  if (!is_floating(in.data_type) || work.axis >= in.rank || in.stride[in.rank - 1] != 1 || work.codes.rank != in.rank ||
      (work.codes.data_type != VELTDataTypeUInt4 && work.codes.data_type != VELTDataTypeInt4) ||
      work.codes.stride[in.rank - 1] != 1 || !is_for_blocks(work.scale) || (!has_table && !is_for_blocks(work.zero)) ||
      (has_table && (!is_floating(work.table.data_type) || element_count(work.table) != 16)))
    return false;
  for (size_t k = 0; k < in.rank; ++k)
    if (k + 1 == in.rank ? work.codes.size[k] < in.size[k] : work.codes.size[k] != in.size[k]) return false;
  return true;
}

}  // namespace

int quantize_blocks(const block_quantizer& work) {
  const view& in = work.in;
  if (element_count(in) == 0) return 0;
  if (!work.codes.data || !in.data || !fits(work)) return -1;
  const size_t last = in.rank - 1, length = in.size[work.axis], block = work.block == 0 ? length : work.block;
  loop_nest<4> lines;
  for (size_t k = last; k-- > 0;)
    if (k != work.axis)
      lines.add(in.size[k], {work.codes.stride[k], work.scale.stride[k], work.zero.stride[k], in.stride[k]});
  block_encoder encode(work);
  for_each_run(lines, all_rows(lines), [&](const auto& offset, size_t) {
    ptrdiff_t entry = 0;
    for (size_t i = 0, together; i < length; i += together * block, entry += static_cast<ptrdiff_t>(together)) {
      const size_t n = std::min(block, length - i);
      together = work.axis == last && n == block ? std::min(encode.blocks_together(n), (length - i) / n) : 1;
      const auto place = static_cast<ptrdiff_t>(i);
      start at{offset[0] + place * work.codes.stride[work.axis], offset[1] + entry * work.scale.stride[work.axis],
               offset[2] + entry * work.zero.stride[work.axis], offset[3] + place * in.stride[work.axis]};
      if (work.axis == last) {
        together > 1 ? encode.short_blocks(at, n, together) : encode.row(at, n, n < block);
        continue;
      }
      for (size_t column = 0, count; column < in.size[last]; column += count) {
        count = std::min(tile, in.size[last] - column);
        encode.columns(at, n, count);
        const auto step = static_cast<ptrdiff_t>(count);
        at = {at.codes + step, at.scale + step * work.scale.stride[last], at.zero + step * work.zero.stride[last],
              at.in + step};
      }
    }
  });
  // What follows the codes of a row.
  if (work.codes.size[last] == in.size[last]) return 0;
  loop_nest<1> rows;
  for (size_t k = last; k-- > 0;) rows.add(in.size[k], {work.codes.stride[k]});
  for_each_run(rows, all_rows(rows), [&](const auto& offset, size_t) {
    for (size_t i = in.size[last]; i < work.codes.size[last]; ++i)
      write_nibble(work.codes.data, static_cast<size_t>(offset[0]) + i, 0);
  });
  return 0;
}

}  // namespace velt
