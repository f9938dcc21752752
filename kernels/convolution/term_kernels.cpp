#include "kernels/convolution/term_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

namespace velt::VELT_ISA {
namespace {

template <class Rows, size_t Columns> struct listed_factors {
  const float* wide;
  const float* columns[Columns];
  const term* at;

  Rows rows() const {
    // Panels wait in the second cache. A caller's may begin in the middle of a line: then there is one more.
    const float* const ahead = wide + at[terms_read_ahead].wide;
    prefetch_rows<Rows>(ahead);
    __builtin_prefetch(ahead + lane_count<Rows> - 1);
    return Rows::load(wide + at->wide);
  }
  float one(size_t n) const { return columns[n][at->one]; }
  void next() { ++at; }
};

// Sums lie where `to` says, and begin with what `from` says. Without a branch before the loop, they go straight into
// their registers.
template <class Rows, size_t Columns>
[[gnu::noinline]] void add_tile(const term_sums& g, size_t lane, size_t first, const float* const* from,
                                float* const* to) {
  listed_factors<Rows, Columns> factors;
  factors.wide = g.wide + lane;
  factors.at = g.terms;
  Rows sums[Columns];
#pragma GCC unroll 16
  for (size_t n = 0; n < Columns; ++n) {
    factors.columns[n] = g.one[first + n];
    sums[n] = Rows::load(from[n] + lane);
  }
  multiply_accumulate(sums, g.count, factors);
#pragma GCC unroll 16
  for (size_t n = 0; n < Columns; ++n) sums[n].store(to[n] + lane);
}

template <class Rows> void add_lanes(const term_sums& g) {
  alignas(64) static constexpr float zeros[panel_width] = {};
  const float* nothing[tile_columns];
  std::fill_n(nothing, tile_columns, zeros);
  for_each_tile(g.columns, [&](auto count, size_t first) {
    float* to[tile_columns];
    for (size_t n = 0; n < count; ++n) to[n] = g.apart ? g.apart[first + n] : g.sums + (first + n) * g.column;
    for (size_t lane = 0; lane < g.lanes; lane += lane_count<Rows>)
      add_tile<Rows, count>(g, lane, first, g.keep ? to : nothing, to);
  });
}

// The last panel is often half empty.
void add_some_terms(const term_sums& g) {
  if (g.lanes <= panel_width / 2) add_lanes<half_rows>(g);
  else add_lanes<tile_rows>(g);
}

// All columns meet some of the weights before the next ones come: a large panel doesn't stay in the second cache.
void add_terms(const term_sums& g) {
  constexpr size_t most_terms = 2048;
  if (g.count <= most_terms) return add_some_terms(g);
  const size_t parts = (g.count + most_terms - 1) / most_terms;
  term_sums part = g;
  for (size_t i = 0, first = 0; i < parts; ++i, first += part.count, part.keep = true) {
    part.terms = g.terms + first;
    part.count = (g.count - first) / (parts - i);
    add_some_terms(part);
  }
}

void finish_sums(const panel_results& g) {
  const tile_rows zero(0.0f), most(g.most);
  for (size_t lane = 0; lane < panel_width; lane += lane_count<tile_rows>) {
    const tile_rows bias = tile_rows::load(g.bias + lane);
    float* sums = g.sums + lane;
    for (size_t i = 0; i < g.columns; ++i, sums += panel_width) {
      const tile_rows sum = tile_rows::load(sums) + bias;
      (g.is_rectified ? min(max(sum, zero), most) : sum).store(sums);
    }
  }
}

// As many neighbours side by side as the registers hold beside a factor.
#ifdef __AVX512F__
constexpr size_t most_blocks = 8;
#elif defined(__AVX__)
constexpr size_t most_blocks = 4;
#else
constexpr size_t most_blocks = 2;
#endif

using line_block = twice<lanes>;
static_assert(lane_count<line_block> == line_unit);

template <size_t Blocks> void add_blocks(const line_sums& g, size_t first) {
  using block = line_block;
  block sums[Blocks];
  for (size_t i = 0; i < Blocks; ++i) sums[i] = block(g.start);
  if (g.count == 0) __builtin_unreachable();
  for (size_t t = 0; t < g.count; ++t) {
    const float* const from = g.line + first + g.terms[t].wide;
    const block weight(g.weights[g.terms[t].one]);
    for (size_t i = 0; i < Blocks; ++i) sums[i] = sums[i] + value_barrier(block::load(from + i * line_unit) * weight);
  }
  for (size_t i = 0; i < Blocks; ++i) sums[i].store(g.sums + first + i * line_unit);
}

template <size_t... N> void add_rest(const line_sums& g, size_t first, size_t blocks, std::index_sequence<N...>) {
  ((blocks == N + 1 && (add_blocks<N + 1>(g, first), true)) || ...);
}

void add_lines(const line_sums& g) {
  size_t first = 0;
  for (; g.length - first >= most_blocks * line_unit; first += most_blocks * line_unit)
    add_blocks<most_blocks>(g, first);
  add_rest(g, first, (g.length - first + line_unit - 1) / line_unit, std::make_index_sequence<most_blocks>{});
}

// A tile holds neighbours at a few places of the rows, which may be in different ones: so rows of any length fill it.
#ifdef __AVX512F__
using row_part = lane_pair;
constexpr size_t row_parts = 3, row_channels = 8;
#elif defined(__AVX__)
using row_part = lanes;
constexpr size_t row_parts = 2, row_channels = 6;
#else
using row_part = lanes;
constexpr size_t row_parts = 1, row_channels = 6;
#endif

struct row_places {
  const float* lines[row_parts];
  float* to[row_parts];
};

template <size_t Channels>
inline void add_row_tile(const row_results& g, const row_places& places, size_t first) {
  row_part sums[Channels][row_parts];
  const float* const weights = g.weights + first;
  const auto for_each_product = [&](const term& at, auto&& take) {
    row_part rows[row_parts];
    for (size_t p = 0; p < row_parts; ++p) rows[p] = row_part::load(places.lines[p] + at.wide);
#pragma GCC unroll 8
    for (size_t n = 0; n < Channels; ++n) {
      const row_part one(weights[at.one + static_cast<ptrdiff_t>(n)]);
      for (size_t p = 0; p < row_parts; ++p) take(sums[n][p], rows[p] * one);
    }
  };
  // A sum that begins with its first product instead of 0 is the same, unless it is -0: then a bias of 0 mends it.
  for_each_product(g.terms[0], [](row_part& sum, row_part product) { sum = product; });
#pragma GCC unroll 2
  for (size_t t = 1; t < g.count; ++t)
    for_each_product(g.terms[t], [](row_part& sum, row_part product) { sum = sum + product; });
  const auto store = [&](auto finish) {
    ptrdiff_t plane = static_cast<ptrdiff_t>(first) * g.plane;
#pragma GCC unroll 8
    for (size_t n = 0; n < Channels; ++n, plane += g.plane) {
      const row_part bias(g.bias[first + n] + 0.0f);
      for (size_t p = 0; p < row_parts; ++p) finish(sums[n][p] + bias).store(places.to[p] + plane);
    }
  };
  const row_part zero(0.0f), most(g.most);
  if (!g.is_rectified) store([](row_part x) { return x; });
  else if (g.most == std::numeric_limits<float>::infinity()) store([&](row_part x) { return max(x, zero); });
  else store([&](row_part x) { return min(max(x, zero), most); });
}

// A few channels at many places, and then the next ones: so the processor foresees where results go.
void add_rows(const row_results& g) {
  constexpr size_t width = lane_count<row_part>, most = 64;
  row_places places[most];
  for (size_t x = 0, y = 0, count; y < g.rows;) {
    for (count = 0; count < most && y < g.rows; ++count)
      for (size_t part = 0; part < row_parts; ++part) {
        if (y == g.rows) {                                 // the last tile has less to do
          places[count].lines[part] = places[count].lines[0], places[count].to[part] = places[count].to[0];
          continue;
        }
        const size_t at = std::min(x, g.length - width);   // the last part of a row overlaps the one before
        places[count].lines[part] = g.lines + y * g.line + at;
        places[count].to[part] = g.to + static_cast<ptrdiff_t>(y) * g.row + static_cast<ptrdiff_t>(at);
        x += width;
        if (x >= g.length) x = 0, ++y;
      }
    for_each_tile<row_channels>(g.channels, [&](auto channels, size_t first) {
      for (size_t i = 0; i < count; ++i) add_row_tile<channels>(g, places[i], first);
    });
  }
}

template <size_t N> void copy(const float* from, float* to) { std::memcpy(to, from, N * sizeof(float)); }

// Short rows are most of the work where images are small: the last part overlaps the one before.
void copy_row(const float* from, size_t n, float* to) {
  if (n >= 16) {
    for (size_t i = 0; i + 16 < n; i += 16) copy<16>(from + i, to + i);
    return copy<16>(from + n - 16, to + n - 16);
  }
  const auto both_ends = [&]<size_t N>(std::integral_constant<size_t, N>) {
    copy<N>(from, to);
    copy<N>(from + n - N, to + n - N);
  };
  if (n >= 8) both_ends(std::integral_constant<size_t, 8>());
  else if (n >= 4) both_ends(std::integral_constant<size_t, 4>());
  else for (size_t i = 0; i < n; ++i) to[i] = from[i];
}

// The first of every `Step` neighbours, or the last.
template <size_t Step, bool IsLast> line_block load_apart(const float* from) {
  if constexpr (Step == 1) return line_block::load(from);
  else {
    line_block first, last;
    deinterleave(load_apart<Step / 2, IsLast>(from), load_apart<Step / 2, IsLast>(from + Step * line_unit / 2), first,
                 last);
    return IsLast ? last : first;
  }
}

// Nothing is read in front of the first element, nor behind the last one.
template <size_t Step> void copy_apart(const float* from, size_t n, float* to) {
  if (n <= line_unit) {
    for (size_t i = 0; i < n; ++i) to[i] = from[i * Step];
    return;
  }
  for (size_t i = 0; i + line_unit < n; i += line_unit) load_apart<Step, false>(from + i * Step).store(to + i);
  const size_t rest = n - line_unit;
  load_apart<Step, true>(from + rest * Step - (Step - 1)).store(to + rest);
}

#ifdef __AVX512F__
using pair_block = lane_pair;
#else
using pair_block = lanes;
#endif

// The sums of a part. Weights of `Count` terms stay in registers; 0: any number of terms.
template <size_t Count> struct part_sums {
  const paired_rows::part& part;
  const float* all;
  pair_block weights[std::max<size_t>(1, Count)];
  int32_t places[std::max<size_t>(1, Count)];

  part_sums(const paired_rows::part& p, const float* from) : part(p), all(from) {
#pragma GCC unroll 9
    for (size_t t = 0; t < Count; ++t) weights[t] = pair_block(from[p.terms[t].one]), places[t] = p.terms[t].wide;
  }
  pair_block add(const float* line, pair_block sum) const {
    if constexpr (Count == 0)
      for (const term* t = part.terms; t < part.terms + part.count; ++t)
        sum = sum + pair_block::load(line + t->wide) * pair_block(all[t->one]);
#pragma GCC unroll 9
    for (size_t t = 0; t < Count; ++t) sum = sum + pair_block::load(line + places[t]) * weights[t];
    return sum;
  }
};

// The first n of two blocks.
#ifdef __AVX512F__
inline void store_first(pair_block a, pair_block b, size_t n, float* to) {
  const uint32_t wanted = (uint32_t{1} << n) - 1;
  _mm512_mask_storeu_ps(to, static_cast<__mmask16>(wanted), a.v);
  if (n > 16) _mm512_mask_storeu_ps(to + 16, static_cast<__mmask16>(wanted >> 16), b.v);
}
#else
inline void store_first(pair_block a, pair_block b, size_t n, float* to) {
  float all[2 * lane_count<pair_block>];
  a.store(all), b.store(all + lane_count<pair_block>);
  copy_row(all, n, to);
}
#endif

template <size_t A, size_t B> void add_pairs_of(const paired_rows& g) {
  constexpr size_t half = lane_count<pair_block>, width = 2 * half;
  const part_sums<A> a(g.parts[0], g.weights);
  const part_sums<B> b(g.parts[1], g.weights);
  const pair_block start(g.start), last(g.last), zero(0.0f), most(g.most);
  const bool is_rectified = g.is_rectified;
  const size_t line = g.line, length = g.length, rows = g.rows;
  const ptrdiff_t row = g.row;
  const float *lines_a = g.parts[0].lines, *lines_b = g.parts[1].lines;
  float* line_of_results = g.to;
  pair_block first, second;
  const auto add = [&](const float* from_a, const float* from_b) {
    pair_block even = a.add(from_a, start) + last, odd = b.add(from_b, start) + last;
    if (is_rectified) even = min(max(even, zero), most), odd = min(max(odd, zero), most);
    interleave(even, odd, first, second);
  };
  size_t y = 0;
  // Two short lines are a block of their own.
  for (; 2 * line == half && length <= half && y + 2 <= rows; y += 2, lines_a += half, lines_b += half) {
    add(lines_a, lines_b);
    store_first(first, first, length, line_of_results);
    store_first(second, second, length, line_of_results + row);
    line_of_results += 2 * row;
  }
  for (; y < rows; ++y, lines_a += line, lines_b += line, line_of_results += row) {
    const float *from_a = lines_a, *from_b = lines_b;
    float* to = line_of_results;
    size_t rest = length;
    for (; rest >= width; rest -= width, to += width, from_a += half, from_b += half) {
      add(from_a, from_b);
      first.store(to), second.store(to + half);
    }
    if (rest == 0) continue;
    add(from_a, from_b);
    store_first(first, second, rest, to);
  }
}

// Windows of 2 to 5 elements are parted into as many terms.
void add_pairs(const paired_rows& g) {
  const auto is_done = [&]<size_t A, size_t B>(std::index_sequence<A, B>) {
    const bool fits = g.parts[0].count == A && g.parts[1].count == B;
    if (fits) add_pairs_of<A, B>(g);
    return fits;
  };
  const auto are_done = [&]<class... Counts>(Counts... counts) { return (is_done(counts) || ...); };
  using std::index_sequence;
  if (!are_done(index_sequence<1, 1>(), index_sequence<1, 2>(), index_sequence<2, 1>(), index_sequence<2, 4>(),
                index_sequence<4, 2>(), index_sequence<4, 4>(), index_sequence<4, 6>(), index_sequence<6, 4>(),
                index_sequence<6, 9>(), index_sequence<9, 6>()))
    add_pairs_of<0, 0>(g);
}

// Neighbours in turn to each part.
template <size_t Parts> void part_block(const float* from, line_block* parts) {
  if constexpr (Parts == 1) *parts = line_block::load(from);
  else {
    constexpr size_t half = Parts / 2;
    line_block first[half], last[half];
    part_block<half>(from, first);
    part_block<half>(from + half * line_unit, last);
    for (size_t p = 0; p < half; ++p) deinterleave(first[p], last[p], parts[p], parts[half + p]);
  }
}

template <size_t Parts> void part_row(const float* from, size_t n, float* to, size_t apart) {
  if (n < line_unit) {
    for (size_t i = 0; i < n; ++i, from += Parts)
#pragma GCC unroll 4   // else the time depends on where this short loop lies in memory
      for (size_t p = 0; p < Parts; ++p) to[p * apart + i] = from[p];
    return;
  }
  for (size_t done = 0; done < n; done += line_unit) {
    const size_t i = std::min(done, n - line_unit);
    line_block parts[Parts];
    part_block<Parts>(from + i * Parts, parts);
    for (size_t p = 0; p < Parts; ++p) parts[p].store(to + p * apart + i);
  }
}

void copy_rows(const row_copies& g) {
  const float* from = g.from;
  float* to = g.to;
  for (size_t r = 0; r < g.rows; ++r, from += g.row, to += g.to_row) {
    if (g.apart && g.column == 2) part_row<2>(from, g.length, to, g.apart);
    else if (g.apart) part_row<4>(from, g.length, to, g.apart);
    else if (g.column == 1) copy_row(from, g.length, to);
    else if (g.column == 2) copy_apart<2>(from, g.length, to);
    else if (g.column == 4) copy_apart<4>(from, g.length, to);
    else for (size_t i = 0; i < g.length; ++i) to[i] = from[static_cast<ptrdiff_t>(i) * g.column];
  }
}

// Eight taps of eight channels at a time; the last ones one by one, unless they are many.
void turn_kernels(const kernel_rows& g) {
  if (g.channels < panel_width) std::fill_n(g.to, g.inputs * g.taps * panel_width, 0.0f);
  const float* from = g.from;
  float* last = g.to + (g.taps - 1) * panel_width;         // where the first tap goes
  for (size_t i = 0; i < g.inputs; ++i, from += g.step, last += g.taps * panel_width) {
    // Those of the next inputs lie too far away for the processor to foresee them.
    for (size_t k = 0; k < g.channels * g.taps; k += 16) __builtin_prefetch(from + 2 * g.step + k);
    const auto place = [&](size_t tap, size_t channel) { return last - tap * panel_width + channel; };
    if (g.taps == 1) {
      std::copy_n(from, g.channels, last);
      continue;
    }
    size_t done = 0;
    for (size_t tap; done + 3 <= g.taps && g.taps >= 8 && g.channels % 8 == 0; done = tap + 8) {
      tap = std::min(done, g.taps - 8);
      for (size_t channel = 0; channel < g.channels; channel += 8) {
        lanes rows[8];
#pragma GCC unroll 8
        for (size_t r = 0; r < 8; ++r) rows[r] = lanes::load(from + (channel + r) * g.taps + tap);
        transpose(rows);
#pragma GCC unroll 8
        for (size_t t = 0; t < 8; ++t) rows[t].store(place(tap + t, channel));
      }
    }
    for (; done < g.taps; ++done)
      for (size_t channel = 0; channel < g.channels; ++channel)
        *place(done, channel) = from[channel * g.taps + done];
  }
}

}  // namespace

constinit const convolution_kernels convolution_table = {add_terms, finish_sums, add_lines,   add_rows,
                                                         add_pairs, copy_rows,   turn_kernels};

}  // namespace velt::VELT_ISA
