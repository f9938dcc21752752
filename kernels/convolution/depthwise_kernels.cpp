#include "kernels/convolution/depthwise_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/parted.h"

namespace velt::VELT_ISA {
namespace {

#ifdef __AVX512F__

lane_pair load(const float* from, uint64_t mask) {         // what a mask leaves out is 0 and not touched
  return _mm512_maskz_loadu_ps(static_cast<__mmask16>(mask), from);
}
constexpr uint64_t first_bits(int64_t n) { return n <= 0 ? 0 : n >= 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1; }

// The compiler otherwise finishes one row of results before it begins the next, and the processor waits.
inline void keep_order(lane_pair& x) { asm volatile("" : "+v"(x.v)); }

inline lane_pair finished(const channel_sums& g, lane_pair sum, lane_pair last) {
  sum = sum + last;
  return g.is_rectified ? min(max(sum, lane_pair(0.0f)), lane_pair(g.most)) : sum;
}

// --- Lines of any length: each is read once and serves all rows of results that see it ------------------------------

// Lanes N and up of a, then the first of b.
template <int N> lane_pair slide(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), N));
}

// x[k] is element k of 16 neighbouring windows, S elements apart.
template <int K, int S> void load_windows(const float* from, uint64_t inside, lane_pair (&x)[K]) {
  constexpr int n = lanes_of<lane_pair>;
  const lane_pair behind =
      _mm512_zextps128_ps512(_mm_maskz_loadu_ps(static_cast<__mmask8>(inside >> S * n & 15), from + S * n));
  if constexpr (S == 1) {
    x[0] = load(from, inside);
    x[1] = slide<1>(x[0], behind), x[2] = slide<2>(x[0], behind);
    if constexpr (K == 5) x[3] = slide<3>(x[0], behind), x[4] = slide<4>(x[0], behind);
  } else {
    lane_pair even, odd;
    part(behind, behind, even, odd);
    part(load(from, inside), load(from + n, inside >> n), x[0], x[1]);
    x[2] = slide<1>(x[0], even);
    if constexpr (K == 5) x[3] = slide<1>(x[1], odd), x[4] = slide<2>(x[0], even);
  }
}

// 16 columns of results, from `first` on.
template <int K, int S> void add_columns(const channel_sums& g, size_t channel, int64_t first) {
  constexpr int open = (K + S - 1) / S;                  // rows of results that are summed at the same time
  const int64_t begin = first * S - g.columns.before, in_line = g.in_line, lines = g.rows.in, end = g.rows.out;
  const uint64_t inside = first_bits(g.columns.in - begin) & ~first_bits(-begin);
  const auto wanted = static_cast<__mmask16>(first_bits(g.columns.out - first));
  const float* const in = g.in + static_cast<ptrdiff_t>(channel) * g.in_channel;
  float* const out = g.out + static_cast<ptrdiff_t>(channel) * g.out_channel + first;
  const lane_pair start(g.start(channel)), last(g.last(channel));
  lane_pair weights[K * K], sums[open];
#pragma GCC unroll 32
  for (int i = 0; i < K * K; ++i) weights[i] = lane_pair(g.weights[channel * K * K + static_cast<size_t>(i)]);
#pragma GCC unroll 8
  for (lane_pair& sum : sums) sum = start;
  // This reads a line here and there, which the processor doesn't foresee. Most often the next channel lies right
  // behind this one: it is fetched in the meantime, a part with every line.
  const float* next = in + lines * in_line + first * end * S * S;
  int64_t line = -g.rows.before;
  for (int64_t row = 0; row < end + open - 1; ++row) {
#pragma GCC unroll 4
    for (int i = 0; i < S * S; ++i, next += lanes_of<lane_pair>) __builtin_prefetch(next, 0, 2);
#pragma GCC unroll 2
    for (int j = 0; j < S; ++j, ++line) {
      lane_pair x[K];
      load_windows<K, S>((line >= 0 && line < lines ? in + line * in_line : g.outside) + begin, inside, x);
#pragma GCC unroll 8
      for (int k = 0; k < K; ++k)
#pragma GCC unroll 8
        for (int i = open - 1; i >= 0; --i)
          if (const int tap = j + S * i; tap < K) {
            lane_pair product = x[k] * weights[tap * K + k];
            keep_order(product);
            sums[i] = sums[i] + product;
            keep_order(sums[i]);
          }
    }
    if (const int64_t done = row - open + 1; done >= 0)
      _mm512_mask_storeu_ps(out + done * g.out_line, wanted, finished(g, sums[open - 1], last).v);
#pragma GCC unroll 8
    for (int i = open - 1; i > 0; --i) sums[i] = sums[i - 1];
    sums[0] = start;
  }
}

// --- Two rows of up to 8 results side by side, from lines that fit into a register -----------------------------------

// Where the windows take their elements from: those of the second row from another line.
template <int K> struct window_places {
  __m512i places[K];
  __mmask16 inside[K];

  explicit window_places(const window_axis& columns) {
    for (int k = 0; k < K; ++k) {
      alignas(64) int32_t place[16] = {};
      inside[k] = 0;
      for (int lane = 0; lane < 16; ++lane) {
        const int64_t column = lane % 8, x = column * columns.step + k - columns.before;
        if (column >= columns.out || x < 0 || x >= columns.in) continue;
        place[lane] = static_cast<int32_t>(x) + (lane < 8 ? 0 : 16);
        inside[k] = static_cast<__mmask16>(inside[k] | 1u << lane);
      }
      places[k] = _mm512_load_si512(place);
    }
  }
};

template <int K, int S> void add_short_lines(const channel_sums& g) {
  constexpr int pairs = 4, down = 2 * S, seen = (pairs - 1) * down + K;
  const window_places<K> windows(g.columns);
  const uint64_t line_mask = first_bits(g.columns.in);
  const auto wanted = static_cast<__mmask8>(first_bits(g.columns.out));
  const int64_t lines = g.rows.in, end = g.rows.out, in_line = g.in_line, out_line = g.out_line;
  const float *in = g.in, *const outside = g.outside;
  float* out = g.out;
  for (size_t channel = 0; channel < g.channels; ++channel, in += g.in_channel, out += g.out_channel) {
    const lane_pair start(g.start(channel)), last(g.last(channel));
    lane_pair weights[K * K];
#pragma GCC unroll 32
    for (int i = 0; i < K * K; ++i) weights[i] = lane_pair(g.weights[channel * K * K + static_cast<size_t>(i)]);
    for (int64_t top = 0; top < end; top += 2 * pairs) {
      // The last rows are computed again with some before them, where there are enough.
      if (top > 0) top = std::min(top, end - 2 * pairs);
      lane_pair sums[pairs], x[seen + S];
#pragma GCC unroll 8
      for (lane_pair& sum : sums) sum = start;
      const int64_t first = top * S - g.rows.before;
#pragma GCC unroll 32
      for (int i = 0; i < seen + S; ++i) {
        const bool is_inside = first + i >= 0 && first + i < lines;
        x[i] = load(is_inside ? in + (first + i) * in_line : outside, line_mask);
      }
#pragma GCC unroll 32
      for (int i = 0; i < seen; ++i) {
        if (i % down >= K) continue;                     // only second rows see it
#pragma GCC unroll 8
        for (int k = 0; k < K; ++k) {
          const lane_pair element = _mm512_maskz_permutex2var_ps(windows.inside[k], x[i].v, windows.places[k],
                                                                 x[i + S].v);
#pragma GCC unroll 8
          for (int pair = 0; pair < pairs; ++pair)
            if (const int tap = i - pair * down; tap >= 0 && tap < K) {
              lane_pair product = element * weights[tap * K + k];
              keep_order(product);
              sums[pair] = sums[pair] + product;
              keep_order(sums[pair]);
            }
        }
      }
#pragma GCC unroll 8
      for (lane_pair& sum : sums) sum = finished(g, sum, last);
#pragma GCC unroll 8
      for (int pair = 0; pair < pairs; ++pair) {
        const int64_t y = top + 2 * pair;
        if (y >= end) break;
        float* const to = out + y * out_line;
        _mm256_mask_storeu_ps(to, wanted, sums[pair].lower().v);
        if (y + 1 < end) _mm256_mask_storeu_ps(to + out_line, wanted, sums[pair].upper().v);
      }
    }
  }
}

template <int K, int S> void add_channels(const channel_sums& g) {
  if (g.columns.in <= 16 && g.columns.out <= 8) return add_short_lines<K, S>(g);
  for (size_t channel = 0; channel < g.channels; ++channel)
    for (int64_t first = 0; first < g.columns.out; first += lanes_of<lane_pair>) add_columns<K, S>(g, channel, first);
}

#endif

}  // namespace

#ifdef __AVX512F__
constinit const depthwise_kernels depthwise_table = {
    {{add_channels<3, 1>, add_channels<3, 2>}, {add_channels<5, 1>, add_channels<5, 2>}}};
#else
constinit const depthwise_kernels depthwise_table = {};
#endif

}  // namespace velt::VELT_ISA
