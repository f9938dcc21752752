#include "kernels/quantization/block_quantizer.h"

#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/quantization/block_walk.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"

namespace velt {
namespace {

constexpr size_t tile = 1024;                        // elements at a time

// The first elements of a block in each operand.
struct place {
  ptrdiff_t codes, scale, zero, in;
  // So many elements and blocks further along dimension k.
  place moved(const block_quantizer& work, size_t k, size_t elements, size_t blocks) const {
    const auto n = static_cast<ptrdiff_t>(elements), b = static_cast<ptrdiff_t>(blocks);
    return {codes + n * work.codes.stride[k], scale + b * work.scale.stride[k], zero + b * work.zero.stride[k],
            in + n * work.in.stride[k]};
  }
};

class block_encoder {
 public:
  explicit block_encoder(const block_quantizer& work)
      : work_(work), type_(scaled_types::index(work.in.data_type)), widen_(work.in.data_type, VELTDataTypeFloat32),
        narrow_(VELTDataTypeFloat32, work.in.data_type) {
    if (!has_table()) return;
    float entries[16];
    element_conversion(work.table.data_type, VELTDataTypeFloat32).run(16, work.table.data, entries);
    for (int i = 0; i < 15; ++i) borders_[i] = stored((entries[i + 1] + entries[i]) * 0.5f);
  }

  // Blocks of n neighbours that follow each other. One that is cut rounds ties away from zero, as those across rows do.
  void rows(place at, size_t n, size_t blocks, bool is_cut) {
    const size_t most = std::max<size_t>(1, tile / n);
    for (size_t count; blocks != 0; blocks -= count, at = at.moved(work_, last(), count * n, count)) {
      count = std::min(most, blocks);
      float low[tile], high[tile];
      kernels_.row_bounds[type_](element_at(work_.in, at.in), n, count, low, high);
      find_scales(count, low, high, at);
      const bool rounds_last = is_cut && n % 2 != 0 && !has_table();
      const size_t elements = n * count - rounds_last;
      for (size_t i = 0; i < elements; i += tile)
        write(at.moved(work_, last(), i, 0), 1, std::min(tile, elements - i), {n, inverse_, least_}, is_cut);
      if (rounds_last) write_rounded(at.moved(work_, last(), n - 1, 0));
    }
  }

  // A block of `rows` rows for each of n neighbouring columns.
  void columns(place at, size_t rows, size_t n) {
    for (size_t count; n != 0; n -= count, at = at.moved(work_, last(), count, count)) {
      count = std::min(tile, n);
      float low[tile], high[tile];
      kernels_.column_bounds[type_](element_at(work_.in, at.in), count, rows, work_.in.stride[work_.axis], low, high);
      find_scales(count, low, high, at);
      write(at, rows, count, {1, inverse_, least_}, true);
    }
  }

 private:
  bool has_table() const { return work_.table.data; }
  size_t last() const { return work_.in.rank - 1; }

  float stored(float x) const {
    uint32_t bits;
    narrow_.run(1, &x, &bits), widen_.run(1, &bits, &x);
    return x;
  }

  // Those of n blocks that begin side by side.
  void find_scales(size_t n, const float* low, const float* high, const place& at) {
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
    if (step == 1) return narrow_.run(n, values, element_at(to, at));
    for (size_t i = 0; i < n; ++i) narrow_.run(1, values + i, element_at(to, at + static_cast<ptrdiff_t>(i) * step));
  }

  // Codes of some rows along the axis, n neighbours each, at most a tile. They are packed once all of a tile are there.
  void write(place at, size_t rows, size_t n, const block_factors& by, bool ties_away) const {
    uint8_t codes[tile];
    for (size_t count; rows != 0; rows -= count, at = at.moved(work_, work_.axis, count, 0)) {
      count = std::min(tile / n, rows);
      for (size_t r = 0; r < count; ++r) {
        const std::byte* const x = element_at(work_.in, at.moved(work_, work_.axis, r, 0).in);
        if (has_table()) kernels_.encode_by[type_](codes + r * n, x, n, by, borders_);
        else kernels_.encode[ties_away][type_](codes + r * n, x, n, by);
      }
      for (size_t r = 0; r < count; ++r) pack(at.moved(work_, work_.axis, r, 0).codes, codes + r * n, n);
    }
  }
  void pack(ptrdiff_t to, const uint8_t* codes, size_t n) const {
    const auto first = static_cast<size_t>(to), head = first % 2, pairs = (n - head) / 2;
    if (head) write_nibble(work_.codes.data, first, codes[0]);
    kernels_.pack(static_cast<uint8_t*>(work_.codes.data) + (first + head) / 2, codes + head, pairs);
    if (head + 2 * pairs < n) write_nibble(work_.codes.data, first + n - 1, codes[n - 1]);
  }
  // One code whose distance from the least value is rounded itself.
  void write_rounded(const place& at) const {
    static constexpr float none = 0;
    float distance;
    widen_.run(1, element_at(work_.in, at.in), &distance);
    distance = stored(distance - least_[0]);
    uint8_t code;
    kernels_.encode[true][scaled_types::index(VELTDataTypeFloat32)](&code, &distance, 1, {1, inverse_, &none});
    write_nibble(work_.codes.data, static_cast<size_t>(at.codes), code);
  }

  const code_kernels& kernels_ = for_this_processor(code_table);
  const block_quantizer& work_;
  const size_t type_;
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
  const size_t last = in.rank - 1, length = in.size[work.axis], block = work.block == 0 ? length : work.block,
               whole = length / block, rest = length % block;
  block_encoder encode(work);
  // Some blocks of n elements along the axis, in all lines; rows of blocks that continue each other are one.
  const auto encode_blocks = [&](size_t first, size_t count, size_t n) {
    const place begin = place{}.moved(work, work.axis, first * block, first),
                next = place{}.moved(work, work.axis, block, 1);
    loop_nest<4> blocks;
    blocks.add(count, {next.codes, next.scale, next.zero, next.in});
    for (size_t k = last; k-- > 0;)
      if (k != work.axis && in.size[k] != 1)
        blocks.add(in.size[k], {work.codes.stride[k], work.scale.stride[k], work.zero.stride[k], in.stride[k]});
    if (work.axis == last) merge(blocks);
    for_each_line(blocks, all_rows(blocks), [&](const auto& offset, size_t together) {
      place at{begin.codes + offset[0], begin.scale + offset[1], begin.zero + offset[2], begin.in + offset[3]};
      if (work.axis == last) return encode.rows(at, n, together, n < block);
      for (; together-- != 0; at = at.moved(work, work.axis, block, 1)) encode.columns(at, n, in.size[last]);
    });
  };
  if (whole != 0) encode_blocks(0, whole, block);
  if (rest != 0) encode_blocks(whole, 1, rest);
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
