#include "kernels/convolution/depthwise_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/interleave.h"

#include <algorithm>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

// As many neighbours as a register holds, and which of them to load: the others are 0 and not touched. Without masks
// everything is loaded, since there are zeros around the input.
#ifdef __AVX512F__
using neighbours = lane_pair;
constexpr bool has_masks = true;
using lane_mask = __mmask16;

uint64_t first_bits(int64_t n) { return n <= 0 ? 0 : n >= 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1; }
lane_mask mask_between(int64_t first, int64_t end) {
  return static_cast<lane_mask>(first_bits(end) & ~first_bits(first));
}
neighbours load(const float* from, lane_mask mask) { return _mm512_maskz_loadu_ps(mask, from); }

struct result_writer {                                   // of the first neighbours
  lane_mask wanted;
  explicit result_writer(int64_t count) : wanted(mask_between(0, count)) {}
  void store(float* to, neighbours x) const { _mm512_mask_storeu_ps(to, wanted, x.v); }
};

// The compiler otherwise finishes one row of results before it begins the next, and the processor waits.
inline void keep_order(neighbours& x) { asm volatile("" : "+v"(x.v)); }
#else
using neighbours = lanes;

#ifdef __AVX__
constexpr bool has_masks = true;
using lane_mask = __m256i;

lane_mask mask_between(int64_t first, int64_t end) {
  const auto clamped = [](int64_t x) { return lanes(static_cast<float>(std::clamp<int64_t>(x, 0, 8))); };
  const lanes places = _mm256_set_ps(7, 6, 5, 4, 3, 2, 1, 0);
  return _mm256_castps_si256(((places >= clamped(first)) & (places < clamped(end))).v);
}
neighbours load(const float* from, lane_mask mask) { return _mm256_maskload_ps(from, mask); }
inline void keep_order(neighbours& x) { asm volatile("" : "+x"(x.v)); }
#else
constexpr bool has_masks = false;
struct lane_mask {};

lane_mask mask_between(int64_t, int64_t) { return {}; }
neighbours load(const float* from, lane_mask) { return neighbours::load(from); }
inline void keep_order(neighbours& x) { asm volatile("" : "+x"(x.lo), "+x"(x.hi)); }
#endif

struct result_writer {                                   // of the first neighbours
  int64_t count;
  void store(float* to, neighbours x) const {
    if (count >= 8) return x.store(to);
    float all[8];
    x.store(all);
    const float* from = all;
#pragma GCC unroll 3
    for (int64_t part = 4; part > 0; part /= 2) {
      if (!(count & part)) continue;
      std::memcpy(to, from, static_cast<size_t>(part) * sizeof(float));
      to += part, from += part;
    }
  }
};
#endif

inline neighbours finished(const channel_sums& g, neighbours sum, neighbours last) {
  sum = sum + last;
  return g.is_rectified ? min(max(sum, neighbours(0.0f)), neighbours(g.most)) : sum;
}

// --- Lines of any length: each is read once and serves all rows of results that see it ------------------------------

// The elements that neighbouring windows of K see, S apart: those from `first` to `end`, counted from that of the first
// window, are inside. x[k] becomes element k of every window.
#ifdef __AVX512F__

// Lanes N and up of a, then the first of b.
template <int N> lane_pair slide(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), N));
}

template <int K, int S> struct window_reader {
  static constexpr int n = lane_count<lane_pair>;
  lane_mask inside[S], inside_behind;

  window_reader(int64_t first, int64_t end) {
    const uint64_t all = first_bits(end) & ~first_bits(first);
    for (int i = 0; i < S; ++i) inside[i] = static_cast<lane_mask>(all >> i * n);
    inside_behind = all >> S * n & (K == 7 ? 255 : 15);
  }
  lane_pair load_behind(const float* from) const {       // so few that they rarely lie in two lines of the cache
    const auto mask = static_cast<__mmask8>(inside_behind);
    if constexpr (K == 7) return _mm512_zextps256_ps512(_mm256_maskz_loadu_ps(mask, from));
    else return _mm512_zextps128_ps512(_mm_maskz_loadu_ps(mask, from));
  }
  void read(const float* from, lane_pair (&x)[K]) const {
    const lane_pair behind = load_behind(from + S * n);
    if constexpr (S == 1) {
      x[0] = load(from, inside[0]);
      x[1] = slide<1>(x[0], behind), x[2] = slide<2>(x[0], behind);
      if constexpr (K >= 5) x[3] = slide<3>(x[0], behind), x[4] = slide<4>(x[0], behind);
      if constexpr (K == 7) x[5] = slide<5>(x[0], behind), x[6] = slide<6>(x[0], behind);
    } else {
      lane_pair even, odd;
      deinterleave(behind, behind, even, odd);
      deinterleave(load(from, inside[0]), load(from + n, inside[1]), x[0], x[1]);
      x[2] = slide<1>(x[0], even);
      if constexpr (K >= 5) x[3] = slide<1>(x[1], odd), x[4] = slide<2>(x[0], even);
      if constexpr (K == 7) x[5] = slide<2>(x[1], odd), x[6] = slide<3>(x[0], even);
    }
  }
};

#else

template <int K, int S> struct window_reader {
  static constexpr int count = S == 1 ? K : (K + 1) / 2 * 2;
  bool is_whole;
  lane_mask inside[count];

  window_reader(int64_t first, int64_t end) : is_whole(first <= 0 && end >= start_of(count - 1) + 8) {
    for (int i = 0; i < count; ++i) inside[i] = mask_between(first - start_of(i), end - start_of(i));
  }
  static constexpr int start_of(int i) { return S == 1 ? i : i / 2 * 2 + i % 2 * 8; }

  void read(const float* from, lanes (&x)[K]) const {
    lanes all[count];
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i)
      all[i] = is_whole ? lanes::load(from + start_of(i)) : load(from + start_of(i), inside[i]);
    if constexpr (S == 2) {
#pragma GCC unroll 8
      for (int i = 0; i < count; i += 2) deinterleave(all[i], all[i + 1], all[i], all[i + 1]);
    }
#pragma GCC unroll 8
    for (int k = 0; k < K; ++k) x[k] = all[k];
  }
};

#endif

// The same for windows whose elements lie apart.
template <int K> struct open_window_reader {
  ptrdiff_t apart;
  lane_mask inside[K];

  open_window_reader(int64_t first, int64_t end, int64_t dilation) : apart(dilation) {
    for (int k = 0; k < K; ++k) inside[k] = mask_between(first - k * dilation, end - k * dilation);
  }
  void read(const float* from, neighbours (&x)[K]) const {
#pragma GCC unroll 8
    for (int k = 0; k < K; ++k) x[k] = load(from + k * apart, inside[k]);
  }
};

// A column of results as wide as a register, from `first` on. A function of its own, with its own copy of the windows:
// else these are read from memory again after every row of results.
template <int K, int S, class Windows>
[[gnu::noinline]] void add_column(const channel_sums& g, size_t channel, int64_t first, Windows windows,
                                  result_writer results) {
  constexpr int open = (K + S - 1) / S;                  // rows of results that are summed at the same time
  const int64_t begin = first * S - g.columns.before, in_line = g.in_line, lines = g.rows.in, end = g.rows.out;
  const float* const in = g.in + static_cast<ptrdiff_t>(channel) * g.in_channel;
  float* out = g.out + static_cast<ptrdiff_t>(channel) * g.out_channel + first;
  const neighbours start(g.start(channel)), last(g.last(channel));
  neighbours weights[K * K], sums[open];
#pragma GCC unroll 32
  for (int i = 0; i < K * K; ++i) weights[i] = neighbours(g.weights[channel * K * K + static_cast<size_t>(i)]);
#pragma GCC unroll 8
  for (neighbours& sum : sums) sum = start;
  // This reads a line here and there, which the processor doesn't foresee. Most often the next channel lies right
  // behind this one: it is fetched in the meantime, a part with every line.
  const float* next = in + lines * in_line + first * end * S * S;
  int64_t line = -g.rows.before;
  const float *from = in + line * in_line + begin, *const outside = g.outside + begin;
  for (int64_t row = 0; row < end + open - 1; ++row) {
#pragma GCC unroll 4
    for (size_t i = 0; i < S * S * lane_count<neighbours>; i += 16) __builtin_prefetch(next + i, 0, 2);
    next += S * S * lane_count<neighbours>;
#pragma GCC unroll 2
    for (int j = 0; j < S; ++j, ++line) {
      neighbours x[K];
      windows.read(static_cast<uint64_t>(line) < static_cast<uint64_t>(lines) ? from : outside, x);
      from += in_line;
#pragma GCC unroll 8
      for (int k = 0; k < K; ++k)
#pragma GCC unroll 8
        for (int i = open - 1; i >= 0; --i)
          if (const int tap = j + S * i; tap < K) {
            neighbours product = x[k] * weights[tap * K + k];
            keep_order(product);
            sums[i] = sums[i] + product;
            keep_order(sums[i]);
          }
    }
    if (row >= open - 1) {
      results.store(out, finished(g, sums[open - 1], last));
      out += g.out_line;
    }
#pragma GCC unroll 8
    for (int i = open - 1; i > 0; --i) sums[i] = sums[i - 1];
    sums[0] = start;
  }
}

#ifdef __AVX512F__

// --- Whole planes in a register --------------------------------------------------------------------------------------

// Where lines follow each other and results lie as the input does, an element of the window is the same plane a little
// further on, without what lies outside.
bool is_small_plane(const channel_sums& g) {
  const window_axis &rows = g.rows, &columns = g.columns;
  return rows.in == rows.out && columns.in == columns.out && g.in_line == columns.in && g.out_line == columns.in &&
         rows.in * columns.in <= 16;
}

template <int K> void add_planes(const channel_sums& g) {
  const window_axis &rows = g.rows, &columns = g.columns;
  ptrdiff_t shifts[K * K];
  lane_mask inside[K * K];
  for (int tap = 0; tap < K * K; ++tap) {
    const int64_t down = tap / K - rows.before, across = tap % K * columns.dilation - columns.before;
    shifts[tap] = down * columns.in + across;
    const uint64_t line = first_bits(columns.in - across) & ~first_bits(-across) & first_bits(columns.in);
    uint64_t plane = 0;
    for (int64_t y = std::max<int64_t>(0, -down); y < std::min(rows.in, rows.in - down); ++y)
      plane |= line << y * columns.in;
    inside[tap] = static_cast<lane_mask>(plane);
  }
  const result_writer results(rows.in * columns.in);
  const float* in = g.in;
  float* out = g.out;
  for (size_t channel = 0; channel < g.channels; ++channel, in += g.in_channel, out += g.out_channel) {
    const float* const weights = g.weights + channel * K * K;
    lane_pair sum(g.start(channel));
#pragma GCC unroll 32
    for (int tap = 0; tap < K * K; ++tap) {
      lane_pair product = load(in + shifts[tap], inside[tap]) * lane_pair(weights[tap]);
      keep_order(product);
      sum = sum + product;
      keep_order(sum);
    }
    results.store(out, finished(g, sum, lane_pair(g.last(channel))));
  }
}

// --- Two rows of up to 8 results in a register, as they lie, from lines that fit into one ----------------------------

// Where the windows take their elements from: those of the second row from another line.
template <int K> struct window_places {
  __m512i places[K];
  lane_mask inside[K];

  explicit window_places(const window_axis& columns) {
    for (int k = 0; k < K; ++k) {
      alignas(64) int32_t place[16] = {};
      uint32_t mask = 0;
      for (int64_t lane = 0; lane < 2 * columns.out; ++lane) {
        const int64_t x = lane % columns.out * columns.step + k * columns.dilation - columns.before;
        if (x < 0 || x >= columns.in) continue;
        place[lane] = static_cast<int32_t>(x + lane / columns.out * 16);
        mask |= 1u << lane;
      }
      places[k] = _mm512_load_si512(place);
      inside[k] = static_cast<lane_mask>(mask);
    }
  }
};

// `are_joined`: rows of results follow each other.
template <int K, int S, bool are_joined> void add_short_lines(const channel_sums& g) {
  constexpr int pairs = 4, down = 2 * S, seen = (pairs - 1) * down + S + K;
  const window_places<K> windows(g.columns);
  const lane_mask line_mask = mask_between(0, g.columns.in);
  const int64_t width = g.columns.out, in_line = g.in_line, out_line = are_joined ? width : g.out_line;
  const lane_mask first_row = mask_between(0, width), second_row = mask_between(width, 2 * width),
                  both_rows = mask_between(0, 2 * width);
  for (int64_t top = 0; top < g.rows.out; top += 2 * pairs) {
    // The last rows are computed again with some before them, where there are enough.
    if (top > 0) top = std::min(top, g.rows.out - 2 * pairs);
    const int64_t line = top * S - g.rows.before, rows = g.rows.out - top;
    const int64_t first = std::max<int64_t>(0, -line), end = g.rows.in - line;           // of what lies inside
    const float* in = g.in + line * in_line;
    float* out = g.out + top * out_line;
    for (size_t channel = 0; channel < g.channels; ++channel, in += g.in_channel, out += g.out_channel) {
      // Whole registers are read where that doesn't lead beyond the last channel.
      const int64_t whole = static_cast<ptrdiff_t>(g.channels - 1 - channel) * g.in_channel >= 16 ? end : first;
      const auto read = [&](int i) {
        __m512 x;
        if (i >= first && i < whole) [[likely]] x = _mm512_loadu_ps(in + i * in_line);
        else if (i >= first && i < end) x = _mm512_maskz_loadu_ps(line_mask, in + i * in_line);
        else x = _mm512_setzero_ps();                    // a mask without lanes would take long
        asm volatile("" : "+v"(x));
        return x;
      };
      lane_pair start(0.0f), last(-0.0f);
      if (g.bias) (g.begins_with_bias ? start : last) = lane_pair(g.bias[channel]);
      __m512 weights[K * K], sums[pairs], x[S + 1];
#pragma GCC unroll 32
      for (int i = 0; i < K * K; ++i) weights[i] = _mm512_set1_ps(g.weights[channel * K * K + static_cast<size_t>(i)]);
#pragma GCC unroll 8
      for (int pair = 0; pair < pairs; ++pair) sums[pair] = start.v;
#pragma GCC unroll 8
      for (int i = 0; i < S; ++i) x[i] = read(i);
#pragma GCC unroll 32
      for (int i = 0; i + S < seen; ++i) {
        x[S] = read(i + S);
#pragma GCC unroll 8
        for (int k = 0; k < K; ++k) {
          if (i % down >= K) break;                      // only second rows see it
          const __m512 element = _mm512_maskz_permutex2var_ps(windows.inside[k], x[0], windows.places[k], x[S]);
#pragma GCC unroll 8
          for (int pair = 0; pair < pairs; ++pair)
            if (const int tap = i - pair * down; tap >= 0 && tap < K) {
              lane_pair product = element * weights[tap * K + k];
              keep_order(product);
              lane_pair sum = sums[pair] + product.v;
              keep_order(sum);
              sums[pair] = sum.v;
            }
        }
#pragma GCC unroll 8
        for (int k = 0; k < S; ++k) x[k] = x[k + 1];
      }
#pragma GCC unroll 8
      for (int pair = 0; pair < pairs; ++pair) {
        if (2 * pair >= rows) break;
        float* const to = out + 2 * pair * out_line;
        const __m512 results = finished(g, sums[pair], last).v;
        const bool is_single = 2 * pair + 1 == rows;
        _mm512_mask_storeu_ps(to, is_single || !are_joined ? first_row : both_rows, results);
        if (!is_single && !are_joined) _mm512_mask_storeu_ps(to + out_line - width, second_row, results);
      }
    }
  }
}

#endif

template <int K, int S> void add_channels(const channel_sums& g) {
#ifdef __AVX512F__
  if (S == 1 && is_small_plane(g)) return add_planes<K>(g);
  if (g.columns.in <= 16 && g.columns.out <= 8)
    return g.out_line == g.columns.out ? add_short_lines<K, S, true>(g) : add_short_lines<K, S, false>(g);
#endif
  // Small planes share what is known of a column.
  const auto together = static_cast<size_t>(std::max<int64_t>(1, 4096 / (g.rows.out * g.columns.out)));
  for (size_t channel = 0; channel < g.channels; channel += together)
    for (int64_t first = 0; first < g.columns.out; first += lane_count<neighbours>) {
      const int64_t begin = first * S - g.columns.before, end = g.columns.in - begin;
      const result_writer results{g.columns.out - first};
      const auto add = [&](const auto& windows) {
        for (size_t c = channel; c < std::min(g.channels, channel + together); ++c)
          add_column<K, S>(g, c, first, windows, results);
      };
      if (S == 1 && g.columns.dilation > 1) add(open_window_reader<K>(-begin, end, g.columns.dilation));
      else add(window_reader<K, S>(-begin, end));
    }
}

}  // namespace

constinit const depthwise_kernels depthwise_table = {
    {{add_channels<3, 1>, add_channels<3, 2>},
     {add_channels<5, 1>, add_channels<5, 2>},
     {add_channels<7, 1>, add_channels<7, 2>}},
    has_masks};

}  // namespace velt::VELT_ISA
