#include "kernels/quantization/scaling.h"

#include "kernels/conversion/conversion.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/quantization_kernels.h"
#include "platform/parallel.h"

#include <atomic>
#include <cstring>

namespace velt {
namespace {

constexpr size_t chunk = 1024;                       // elements at a time, of which the stack holds many
constexpr size_t least_block = 16;                   // shorter ones are treated element by element

bool is_signed(VELTDataType type) { return (type & 0xffff000) == 0x20000; }
bool is_nibble(VELTDataType type) { return type == VELTDataTypeInt4 || type == VELTDataTypeUInt4; }
bool is_byte(VELTDataType type) { return type == VELTDataTypeInt8 || type == VELTDataTypeUInt8; }
bool is_number(VELTDataType type) { return is_floating(type) || is_byte(type) || is_nibble(type); }

// The scales or the zero points of one row, as floats.
class factors {
 public:
  factors(const view& of, ptrdiff_t stride, bool inverts = false)
      : of_(of), stride_(stride), inverts_(inverts), widen_(of.data_type, VELTDataTypeFloat32) {}

  // Those of `n` blocks from `first` on, each `repeat` times but the first, which has fewer. From element `period` on
  // they begin again, up to `length`. What was read for the row before often serves this one, so some chunks are kept.
  const float* read(ptrdiff_t first, size_t n, size_t head, size_t repeat, size_t period, size_t length) {
    if (!of_.data) return none;
    if (of_.data_type == VELTDataTypeFloat32 && repeat == 1 && stride_ == 1 && !inverts_ && period >= length)
      return reinterpret_cast<const float*>(element_at(of_, first));
    piece& kept = pieces_[static_cast<size_t>(first) / chunk % std::size(pieces_)];
    if (kept.first == first && kept.count == n && kept.head == head) return kept.values;
    kept.first = first, kept.count = n, kept.head = head;
    float once[chunk], *const entries = repeat == 1 ? kept.values : once;
    if (stride_ == 1 && widen_) widen_.run(n, element_at(of_, first), entries);
    else for (size_t i = 0; i < n; ++i, first += stride_) entries[i] = number(first);
    for (size_t i = 0; inverts_ && i < n; ++i) entries[i] = 1 / entries[i];
    float* to = kept.values;
    const float* const last = to + chunk;
    for (size_t i = 0; i < n && repeat != 1; to += head, head = repeat, ++i)       // the next covers what is too much
      for (size_t k = 0; k < head && to + k < last; k += 4) std::fill_n(to + k, 4, entries[i]);
    for (size_t i = period; i < length; ++i) kept.values[i] = kept.values[i - period];
    return kept.values;
  }

 private:
  float number(ptrdiff_t i) const {
    float value = 0;
    if (widen_) {
      widen_.run(1, element_at(of_, i), &value);
    } else {
      const int code = static_cast<int>(read_code(of_.data, 4, static_cast<size_t>(i)));
      value = static_cast<float>(is_signed(of_.data_type) ? (code ^ 8) - 8 : code);
    }
    return value;
  }

  alignas(64) static constexpr float none[chunk] = {};
  const view& of_;
  const ptrdiff_t stride_;
  const bool inverts_;
  const element_conversion widen_;
  struct piece {
    alignas(64) float values[chunk + 4];
    ptrdiff_t first = 0;
    size_t count = 0, head = 0;
  } pieces_[4];
};

number_table numbers_behind(const dequantizer& work) {
  number_table table{{}, work.adds};
  for (int code = 0; code < 16; ++code)
    table.numbers[code] = static_cast<float>(is_signed(work.codes.data_type) ? (code ^ 8) - 8 : code);
  if (work.table.data)
    element_conversion(work.table.data_type, VELTDataTypeFloat32).run(16, work.table.data, table.numbers);
  return table;
}

// Some places of the first dimension, as many wherever they begin.
struct walk : block_walk<2> {
  static constexpr std::array<ptrdiff_t, 2> neighbours{1, 1};
  dimension outermost;
  std::array<ptrdiff_t, 2> steps = neighbours;       // between the elements of a run
  size_t period = 0;                                 // after which factors begin again; 0: never
  size_t most = chunk;                               // elements of a run
  bool has_long_blocks = false;                      // whose factors are not repeated for each element

  void begin_at(size_t row) {
    const auto along = [&](size_t i, ptrdiff_t stride) { return static_cast<ptrdiff_t>(i) * stride; };
    first.element[1] = along(row, outermost.element[1]);
    for (size_t i = 0; i < 2; ++i) first.entry[i] = along(row / outermost.block, outermost.entry[i]);
  }

  // Short rows that follow each other and share their factors, such as the colours of pixels, become one.
  void join_short_rows() {
    if (rank < 2) return;
    const dimension& row = dimensions[rank - 1];
    dimension& outer = dimensions[rank - 2];
    const auto length = static_cast<ptrdiff_t>(row.size);
    if (row.size > chunk / 4 || row.element != neighbours || outer.blocks() != 1 ||
        outer.element != std::array{length, length})
      return;
    constexpr size_t whole_lines = 64;               // so many rows end with a cache line, whatever their elements are
    period = row.size, most = chunk / period;
    if (most > whole_lines) most -= most % whole_lines;
    most *= period;
    outer = {row.size * outer.size, row.block, row.element, row.entry};
    --rank;
  }
};

std::optional<walk> plan(const scaled_operands& of, size_t rows) {
  const auto& [out, in, scale, zero, blocks, divides, repeats] = of;
  const auto scales = strides_over_blocks(scale, out, blocks),
             zeros = zero.data ? strides_over_blocks(zero, out, blocks) : scales;
  if (!scales || !zeros) return {};
  walk result;
  const bool has_one = element_count(scale) == 1 && (!zero.data || element_count(zero) == 1);
  if (out.rank == 0) result.add({});
  for (size_t k = 0; k < out.rank; ++k) {
    const size_t block = has_one || blocks[k] == 0 ? out.size[k] : blocks[k],
                 size = k == 0 ? rows : out.size[k];
    walk::dimension along{size, block, {out.stride[k], in.stride[k]}, {(*scales)[k], (*zeros)[k]}};
    if (k == 0) result.outermost = along;
    along.block = std::min(block, size);
    result.add(along);
  }
  const walk::dimension& last = result.dimensions[result.rank - 1];
  if (last.size != 1 && last.element != walk::neighbours) {
    if (is_nibble(in.data_type)) result.dimensions[result.rank++] = {};        // one by one
    else result.steps = last.element;
  }
  result.join_short_rows();
  const size_t block = result.dimensions[result.rank - 1].block;
  result.has_long_blocks = !repeats && result.period == 0 && result.steps == walk::neighbours && block >= least_block;
  if (result.has_long_blocks) result.most *= block;
  return result;
}

// Calls run(out, in, n, factors) for runs of elements that begin at these ones.
template <class F> void visit_runs(const walk& rows, factors& scales, factors& zeros, F&& run) {
  rows.for_each_row([&](const auto& element, const auto& entry, const walk::dimension& row) {
    for (size_t i = 0, n; i < row.size; i += n) {
      n = std::min(rows.most, row.size - i);
      const size_t place = rows.period ? 0 : i, period = rows.period ? rows.period : n, within = place % row.block,
                   blocks = blocks_along(within + period, row.block), repeat = rows.has_long_blocks ? 1 : row.block,
                   head = rows.has_long_blocks ? 1 : std::min(row.block - within, chunk);
      const auto at = static_cast<ptrdiff_t>(i);
      const auto read = [&](factors& from, size_t k) {
        const ptrdiff_t first = entry[k] + static_cast<ptrdiff_t>(place / row.block) * row.entry[k];
        return from.read(first, blocks, head, repeat, period, n);
      };
      run(element[0] + at * rows.steps[0], element[1] + at * rows.steps[1], n,
          block_factors{rows.has_long_blocks ? row.block : 1, read(scales, 0), read(zeros, 1)});
    }
  });
}

// The same for each part, which has so many rows. Calls run(to, from, first, n, factors) for neighbours: those that lie
// apart are gathered. `first` counts elements of less than a byte, where `from` is that of all; else it is 0.
template <class F>
int scale_rows(const scaled_operands& of, size_t rows, std::span<const placed_rows> parts, F&& run) {
  auto some = plan(of, rows);
  if (!some) return -1;
  const walk::dimension& last = some->dimensions[some->rank - 1];
  factors scales(of.scale, last.entry[0], of.divides), zeros(of.zero, last.entry[1]);
  const size_t out_bytes = element_bytes(of.out.data_type), in_bytes = element_bytes(of.in.data_type);
  for (const placed_rows& part : parts) {
    some->begin_at(part.first);
    visit_runs(*some, scales, zeros, [&](ptrdiff_t out, ptrdiff_t in, size_t n, const block_factors& by) {
      void* const to = element_at(part.to, of.out.data_type, out);
      const void* const from = element_at(of.in, in);
      if (in_bytes == 0) return run(to, from, static_cast<size_t>(in), n, by);
      if (some->steps == walk::neighbours) return run(to, from, 0, n, by);
      uint32_t gathered[chunk], results[chunk];
      const auto step = [&](size_t side) { return static_cast<size_t>(some->steps[side]); };
      transpose_2d(in_bytes, 1, n, from, step(1), gathered, n);
      run(results, gathered, 0, n, by);
      transpose_2d(out_bytes, n, 1, results, n, to, step(0));
    });
  }
  return 0;
}

bool has_fitting_types(const dequantizer& work) {
  const bool has_nibbles = is_nibble(work.codes.data_type);
  return is_floating(work.out.data_type) && is_number(work.codes.data_type) && is_floating(work.scale.data_type) &&
         (!work.zero.data || is_number(work.zero.data_type)) && (has_nibbles || !work.adds) &&
         (!work.table.data ||
          (has_nibbles && is_floating(work.table.data_type) && element_count(work.table) == 16));
}

// Rows of 4-bit codes begin with whole bytes, where models store them so.
bool covers(const view& codes, const view& out) {
  if (codes.rank != out.rank) return false;
  for (size_t k = 0; k < out.rank; ++k)
    if (k + 1 == out.rank && is_nibble(codes.data_type) ? codes.size[k] < out.size[k] : codes.size[k] != out.size[k])
      return false;
  return true;
}

}  // namespace

std::optional<std::array<ptrdiff_t, max_rank>> strides_over_blocks(const view& entries, const view& of,
                                                                   const block_sizes& blocks) {
  std::array<ptrdiff_t, max_rank> strides{};
  const auto count = checked_element_count(entries);
  if (!count || *count == 0 || of.rank > max_rank) return {};
  if (*count == 1) return strides;
  size_t expected = 1;
  bool has_own_strides = entries.rank == of.rank;
  for (size_t k = of.rank; k-- > 0;) {
    const size_t along = blocks_along(of.size[k], blocks[k]);
    strides[k] = static_cast<ptrdiff_t>(expected);
    if (along != 0 && expected > *count / along) return {};
    expected *= along;
    has_own_strides = has_own_strides && entries.size[k] == along;
  }
  if (expected != *count || !(has_own_strides || is_packed(entries))) return {};
  if (has_own_strides) std::copy_n(entries.stride, of.rank, strides.begin());
  return strides;
}

view as_nibbles(view bytes) {
  if (!is_byte(bytes.data_type) || bytes.rank == 0) return bytes;
  bytes.data_type = VELTDataTypeUInt4;
  bytes.size[bytes.rank - 1] *= 2;
  for (size_t k = 0; k + 1 < bytes.rank; ++k) bytes.stride[k] *= 2;
  return bytes;
}

int dequantize_rows(const dequantizer& work, size_t rows, std::span<const placed_rows> parts) {
  if (!work.codes.data || !work.scale.data || !has_fitting_types(work) || !covers(work.codes, work.out)) return -1;
  const code_kernels& kernels = for_this_processor(code_table);
  const number_table table = numbers_behind(work);
  const size_t result = scaled_types::index(work.out.data_type), type = scalable_types::index(work.codes.data_type);
  const auto decode = [&](void* to, const void* codes, size_t first, size_t n, const block_factors& by) {
    if (type < scalable_types::size) kernels.scale[result][type](to, codes, n, by);
    else kernels.scale_numbers[result](to, codes, first, n, by, table);
  };
  return scale_rows({work.out, work.codes, work.scale, work.zero, work.blocks}, rows, parts, decode);
}

// Calls scale(count, rows) for all rows, in parts that begin with a block. 0, or -1 when one of them failed.
template <class F> static int scale_in_parts(const view& out, const block_sizes& blocks, size_t threads, F&& scale) {
  constexpr size_t enough = size_t{1} << 16;
  const auto scale_some = [&](range rows) {
    const ptrdiff_t first = out.rank == 0 ? 0 : static_cast<ptrdiff_t>(rows.begin) * out.stride[0];
    const placed_rows part{rows.begin, element_at(out, first)};
    return scale(rows.end - rows.begin, std::span(&part, 1));
  };
  const size_t rows = out.rank == 0 ? 1 : out.size[0], block = std::clamp<size_t>(blocks[0], 1, rows),
               count = blocks_along(rows, block),
               parts = threads == 1 ? 1 : std::min(element_count(out) / enough, count);
  if (parts < 2) return scale_some({0, rows});
  std::atomic<int> result = 0;
  parallel_apply(parts, threads, [&](size_t i, size_t) {
    const range share = even_share(count, i, parts);
    if (scale_some({share.begin * block, std::min(rows, share.end * block)}) != 0) result = -1;
  });
  return result;
}

int dequantize(const dequantizer& work, size_t threads) {
  if (element_count(work.out) == 0) return 0;
  if (!work.out.data) return -1;
  return scale_in_parts(work.out, work.blocks, threads,
                        [&](auto... rows) { return dequantize_rows(work, rows...); });
}

int quantize(const quantizer& work, size_t threads) {
  if (element_count(work.codes) == 0) return 0;
  const size_t from = scaled_types::index(work.in.data_type);
  if (!work.codes.data || !work.in.data || !work.scale.data || from == scaled_types::size ||
      !is_byte(work.codes.data_type) || !is_floating(work.scale.data_type) ||
      (work.zero.data && !is_number(work.zero.data_type)) || !same_sizes(work.codes, work.in))
    return -1;
  const auto kernel = for_this_processor(code_table).quantize[work.codes.data_type == VELTDataTypeUInt8][from];
  return for_each_scaled_run({work.codes, work.in, work.scale, work.zero, work.blocks, true}, kernel, threads);
}

int for_each_scaled_run(const scaled_operands& of, const scaled_run& run, size_t threads) {
  const auto run_bytes = [&](void* out, const void* in, size_t, auto... rest) { run(out, in, rest...); };
  return scale_in_parts(of.out, of.blocks, threads,
                        [&](auto... rows) { return scale_rows(of, rows..., run_bytes); });
}

}  // namespace velt
