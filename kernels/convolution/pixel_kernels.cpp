#include "kernels/convolution/pixel_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// The factors of a chain. Only whole panels are so large that the next ones have to be brought.
template <class Rows> struct pixel_factors {
  const float *wide, *ones;

  Rows rows(const term* at) const {
    if constexpr (std::is_same_v<Rows, tile_rows>) {
      const term& ahead = at[pixels_read_ahead];
      prefetch_rows<Rows>(wide + ahead.wide);
      __builtin_prefetch(ones + ahead.one);
    }
    return Rows::load(wide + at->wide);
  }
  Rows one(const term* at, size_t n) const { return Rows(ones[at->one + static_cast<ptrdiff_t>(n)]); }
};

// Columns are numbered at compile time throughout: so no sum leaves its register, however short the chains are.
template <class Rows, size_t... N>
void add_tile(const pixel_sums& g, size_t lane, size_t first, std::index_sequence<N...>) {
  const auto tile = static_cast<ptrdiff_t>(g.columns * panel_width);
  float* const all = g.sums + first * panel_width + lane;
  const auto load = [](const float* from, size_t n) { return Rows::load(from + n * panel_width); };
  for (const auto& [wide, one, terms, count, start, place, joined] : std::span(g.chains, g.count)) {
    const float* const before = all + start * tile;
    Rows sums[] = {start == no_tile ? Rows(0.0f) : load(before, N)...};
    const pixel_factors<Rows> factors{g.wide + wide + lane, g.one + one + first};
    const term* at = g.terms + terms;
#pragma GCC unroll 2
    for (size_t p = 0; p < count; ++p, ++at) {
      const Rows rows = factors.rows(at);
      ((sums[N] = sums[N] + value_barrier(rows * factors.one(at, N))), ...);
    }
    float* to = all + place * tile;
    for (size_t i = 0; i < joined; ++i) {
      to -= tile;
      ((sums[N] = load(to, N) + sums[N]), ...);
    }
    (sums[N].store(to + N * panel_width), ...);
  }
}

template <class Rows> void add_lanes(const pixel_sums& g) {
  for (size_t lane = 0; lane < g.lanes; lane += lane_count<Rows>)
    for_each_tile(g.columns, [&](auto count, size_t first) {
      add_tile<Rows>(g, lane, first, std::make_index_sequence<count>{});
    });
}

void add(const pixel_sums& g) {
  if (g.lanes <= lane_count<lanes>) return add_lanes<lanes>(g);
  if (g.lanes <= lane_count<twice<lanes>>) return add_lanes<twice<lanes>>(g);
  add_lanes<tile_rows>(g);
}

// As many channels at a time as leave room for the sums of a whole window.
#ifdef __AVX512F__
using channels = lane_pair;
constexpr size_t most_window_rows = 5, most_window_sums = 25;
#elif defined(__AVX__)
using channels = lanes;
constexpr size_t most_window_rows = 2, most_window_sums = 10;
#else
using channels = lanes;
constexpr size_t most_window_rows = 1, most_window_sums = 5;
#endif
constexpr size_t most_window_columns = 10;              // whose addresses are at hand

template <size_t Rows, size_t Columns>
[[gnu::noinline]] void add_window_tile(const window_sums& g, size_t row, size_t column) {
  // Few sums would wait for each other, so they have twice as many channels.
  using block = std::conditional_t<2 * Rows * Columns <= most_window_sums, twice<channels>, channels>;
  const window_sums at = g;                            // what is written can't be a part of it
  if (at.count == 0) __builtin_unreachable();
  for (size_t lane = 0; lane < panel_width; lane += lane_count<block>) {
    const float *deltas = at.deltas + lane, *const elements = at.images + row * at.line + lane;
    float* const all = at.sums + row * panel_width + lane;
    const window_tap* taps = at.taps + column;
    for (size_t x = 0; x < at.outputs; ++x, taps += at.columns, deltas += panel_width) {
      const float *delta = deltas, *images[Columns];
      float* to[Columns];
      block sums[Rows * Columns];
#pragma GCC unroll 10
      for (size_t c = 0; c < Columns; ++c) {
        images[c] = elements + taps[c].image, to[c] = all + taps[c].sum;
#pragma GCC unroll 10
        for (size_t r = 0; r < Rows; ++r) sums[r * Columns + c] = block::load(to[c] + r * panel_width);
      }
      for (size_t i = 0; i < at.count; ++i, delta += at.next_delta) {
        const block factor = block::load(delta);
#pragma GCC unroll 10
        for (size_t c = 0; c < Columns; ++c) {
          const float* image = images[c];
          images[c] += at.next_image;
#pragma GCC unroll 10
          for (size_t r = 0; r < Rows; ++r, image += at.line)
            sums[r * Columns + c] = sums[r * Columns + c] + factor * block::load(image);
        }
      }
#pragma GCC unroll 10
      for (size_t c = 0; c < Columns; ++c)
#pragma GCC unroll 10
        for (size_t r = 0; r < Rows; ++r) sums[r * Columns + c].store(to[c] + r * panel_width);
    }
  }
}

void add_windows(const window_sums& g) {
  for_each_tile<most_window_rows>(g.rows, [&](auto rows, size_t row) {
    for_each_tile<std::min(most_window_columns, most_window_sums / rows)>(g.columns, [&](auto columns, size_t column) {
      add_window_tile<rows, columns>(g, row, column);
    });
  });
}

// Eight neighbouring columns, or four with zeros behind them, or one.
template <size_t Count> auto load_columns(const float* from) {
  if constexpr (Count == 1) return *from;
  else if constexpr (Count == 8) return lanes::load(from);
#ifdef __AVX__
  else return lanes(_mm256_zextps128_ps256(_mm_loadu_ps(from)));
#else
  else return lanes(_mm_loadu_ps(from), _mm_setzero_ps());
#endif
}

// Those of one output, or of two.
template <class Sums, size_t Count> Sums load_outputs(const float* first, const float* second) {
  if constexpr (std::is_same_v<Sums, twice<lanes>>) return {load_columns<Count>(first), load_columns<Count>(second)};
  else return load_columns<Count>(first);
}
template <class Sums, size_t Count> Sums load_elements(const float* from) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<Sums, twice<lanes>>) return _mm512_broadcast_f32x8(load_columns<Count>(from).v);
#endif
  return load_outputs<Sums, Count>(from, from);
}

// Pairs times outputs whose sums stay in registers.
#ifdef __AVX512F__
constexpr size_t most_output_pairs = 4, most_plane_sums = 20;
#elif defined(__AVX__)
constexpr size_t most_output_pairs = 1, most_plane_sums = 6;
#else
constexpr size_t most_output_pairs = 1, most_plane_sums = 3;
#endif
constexpr size_t most_pairs = 6;                       // whose addresses do, too

// `Sums`: of a column, of eight, or of eight for two outputs. `IsShared`: all pairs have the deltas of the first one.
template <class Sums, bool IsShared, size_t Outputs, size_t N>
[[gnu::noinline]] void add_pairs(const plane_pair* pairs, size_t output, const plane_sums& g) {
  constexpr size_t each = std::is_same_v<Sums, float> ? 1 : 8, together = std::is_same_v<Sums, twice<lanes>> ? 2 : 1;
  const plane_sums all = g;                            // what is written can't be a part of it
  constexpr size_t all_deltas = IsShared ? Outputs : N;
  const float *deltas[all_deltas][2], *images[N];
  float* to[N];
  Sums sums[N][Outputs];
#pragma GCC unroll 6
  for (size_t i = 0; i < all_deltas; ++i)
    for (size_t k = 0; k < 2; ++k)
      deltas[i][k] = pairs[IsShared ? 0 : i].deltas +
                     std::min(output + (IsShared ? i * together : 0) + k, all.outputs - 1) * all.next_output;
#pragma GCC unroll 6
  for (size_t i = 0; i < N; ++i) {
    images[i] = pairs[i].image, to[i] = pairs[i].sums + output * 8;
#pragma GCC unroll 4
    for (size_t o = 0; o < Outputs; ++o) std::memcpy(&sums[i][o], to[i] + o * together * 8, sizeof(Sums));
  }
  const auto add = [&]<size_t Count>(std::integral_constant<size_t, Count>, plane_places at, size_t times,
                                     const plane_places& next) {
    for (; times > 0; --times, at.deltas += next.deltas, at.image += next.image) {
      Sums factors[all_deltas];
#pragma GCC unroll 6
      for (size_t i = 0; i < all_deltas; ++i)
        factors[i] = load_outputs<Sums, Count>(deltas[i][0] + at.deltas, deltas[i][1] + at.deltas);
#pragma GCC unroll 6
      for (size_t i = 0; i < N; ++i) {
        const auto elements = load_elements<Sums, Count>(images[i] + at.image);
#pragma GCC unroll 4
        for (size_t o = 0; o < Outputs; ++o) sums[i][o] = sums[i][o] + factors[IsShared ? o : i] * elements;
      }
    }
  };
  constexpr std::integral_constant<size_t, each> whole_block;
  const size_t whole = all.columns / each;
  for (size_t row = 0; row < all.rows; ++row) {
    plane_places at{row * all.next_row.deltas, row * all.next_row.image};
    if (all.images == 1) {
      add(whole_block, at, whole, {each, each});
      at.deltas += whole * each, at.image += whole * each;
    } else {
      for (size_t i = 0; i < whole; ++i, at.deltas += each, at.image += each)
        add(whole_block, at, all.images, all.next_image);
    }
    if constexpr (each == 8)
      if (all.columns % 8) add(std::integral_constant<size_t, 4>{}, at, all.images, all.next_image);
  }
#pragma GCC unroll 6
  for (size_t i = 0; i < N; ++i)
#pragma GCC unroll 4
    for (size_t o = 0; o < Outputs; ++o) std::memcpy(to[i] + o * together * 8, &sums[i][o], sizeof(Sums));
}

void add_planes(const plane_sums& g) {
  // Rows that follow each other are one: a column is a row, too.
  if (g.rows > 1 && g.images == 1 && g.next_row.deltas == g.columns && g.next_row.image == g.columns &&
      (!g.in_turn || g.columns % 8 == 0)) {
    plane_sums one = g;
    one.columns *= std::exchange(one.rows, 1);
    return add_planes(one);
  }
  const auto have_same_deltas = [](const plane_pair* pairs, size_t count) {
    return std::all_of(pairs, pairs + count, [&](const plane_pair& pair) { return pair.deltas == pairs->deltas; });
  };
  if (g.in_turn && g.outputs > 1 && have_same_deltas(g.pairs, g.count))
    return for_each_tile<most_output_pairs>((g.outputs + 1) / 2, [&](auto outputs, size_t first) {
      for_each_tile<std::min(most_pairs, most_plane_sums / outputs)>(g.count, [&](auto count, size_t pair) {
        add_pairs<twice<lanes>, true, outputs, count>(g.pairs + pair, 2 * first, g);
      });
    });
  for (size_t output = 0; output < g.outputs; ++output)
    for_each_tile<most_pairs>(g.count, [&](auto count, size_t first) {
      const plane_pair* const pairs = g.pairs + first;
      if (!g.in_turn && have_same_deltas(pairs, count)) add_pairs<float, true, 1, count>(pairs, output, g);
      else if (!g.in_turn) add_pairs<float, false, 1, count>(pairs, output, g);
      else if (have_same_deltas(pairs, count)) add_pairs<lanes, true, 1, count>(pairs, output, g);
      else add_pairs<lanes, false, 1, count>(pairs, output, g);
    });
}

}  // namespace

constinit const pixel_kernels pixel_table = {add, add_windows, add_planes};

}  // namespace velt::VELT_ISA
