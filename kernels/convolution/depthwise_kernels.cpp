#include "kernels/convolution/depthwise_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/parted.h"

namespace velt::VELT_ISA {
namespace {

#ifdef __AVX512F__

// Lanes N and up of a, then the first of b.
template <int N> lane_pair slide(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), N));
}
template <int N> lanes slide(lanes a, lanes b) {
  return _mm256_castsi256_ps(_mm256_alignr_epi32(_mm256_castps_si256(b.v), _mm256_castps_si256(a.v), N));
}

// What a mask leaves out is 0 and not touched.
template <class V> V load(const float* from, uint64_t mask) {
  if constexpr (std::is_same_v<V, lanes>) return _mm256_maskz_loadu_ps(static_cast<__mmask8>(mask), from);
  else return _mm512_maskz_loadu_ps(static_cast<__mmask16>(mask), from);
}
template <class V> V load_four(const float* from, uint64_t mask) {
  const __m128 four = _mm_maskz_loadu_ps(static_cast<__mmask8>(mask & 15), from);
  if constexpr (std::is_same_v<V, lanes>) return _mm256_zextps128_ps256(four);
  else return _mm512_zextps128_ps512(four);
}
void store(float* to, uint64_t mask, lane_pair x) { _mm512_mask_storeu_ps(to, static_cast<__mmask16>(mask), x.v); }
void store(float* to, uint64_t mask, lanes x) { _mm256_mask_storeu_ps(to, static_cast<__mmask8>(mask), x.v); }

constexpr uint64_t first_bits(int64_t n) { return n <= 0 ? 0 : n >= 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1; }

// The compiler otherwise finishes one row of results before it begins the next, and the processor waits.
template <class V> void keep_order(V& x) { asm volatile("" : "+v"(x.v)); }

// x[k] is element k of as many neighbouring windows as V has lanes, S elements apart.
template <int K, int S, class V> void load_windows(const float* from, uint64_t inside, V (&x)[K]) {
  constexpr int n = lanes_of<V>;
  const V behind = load_four<V>(from + S * n, inside >> S * n);
  if constexpr (S == 1) {
    x[0] = load<V>(from, inside);
    x[1] = slide<1>(x[0], behind), x[2] = slide<2>(x[0], behind);
    if constexpr (K == 5) x[3] = slide<3>(x[0], behind), x[4] = slide<4>(x[0], behind);
  } else {
    V even, odd;
    part(behind, behind, even, odd);
    part(load<V>(from, inside), load<V>(from + n, inside >> n), x[0], x[1]);
    x[2] = slide<1>(x[0], even);
    if constexpr (K == 5) x[3] = slide<1>(x[1], odd), x[4] = slide<2>(x[0], even);
  }
}

// As many columns of results as V has lanes, from `first` on. Each line of the input is read once and serves all rows
// of results that see it.
template <int K, int S, class V> void add_columns(const channel_sums& g, int64_t first) {
  constexpr int open = (K + S - 1) / S;                  // rows of results that are summed at the same time
  const int64_t begin = first * S - g.columns.before, in_line = g.in_line, lines = g.rows.in,
                top = static_cast<int64_t>(g.wanted.begin), end = static_cast<int64_t>(g.wanted.end);
  const uint64_t inside = first_bits(g.columns.in - begin) & ~first_bits(-begin),
                 wanted = first_bits(g.columns.out - first);
  const V start(g.start), last(g.last), most(g.most);
  const bool is_rectified = g.is_rectified;
  V weights[K * K], sums[open];
#pragma GCC unroll 32
  for (int i = 0; i < K * K; ++i) weights[i] = V(g.weights[i]);
#pragma GCC unroll 8
  for (V& sum : sums) sum = start;
  // This reads a line here and there, which the processor doesn't foresee. Most often the next plane lies right behind
  // this one: it is fetched in the meantime, a part with every line.
  const float* next = g.in + lines * in_line + first * (end - top) * S * S;
  int64_t line = top * S - g.rows.before;
  for (int64_t row = top; row < end + open - 1; ++row) {
#pragma GCC unroll 4
    for (int i = 0; i < S * S; ++i, next += lanes_of<V>) __builtin_prefetch(next, 0, 2);
#pragma GCC unroll 2
    for (int j = 0; j < S; ++j, ++line) {
      V x[K];
      load_windows<K, S>((line >= 0 && line < lines ? g.in + line * in_line : g.outside) + begin, inside, x);
#pragma GCC unroll 8
      for (int k = 0; k < K; ++k)
#pragma GCC unroll 8
        for (int i = open - 1; i >= 0; --i)
          if (const int tap = j + S * i; tap < K) {
            V product = x[k] * weights[tap * K + k];
            keep_order(product);
            sums[i] = sums[i] + product;
            keep_order(sums[i]);
          }
    }
    if (const int64_t done = row - open + 1; done >= top) {
      V result = sums[open - 1] + last;
      if (is_rectified) result = min(max(result, V(0.0f)), most);
      store(g.out + done * g.out_line + first, wanted, result);
    }
#pragma GCC unroll 8
    for (int i = open - 1; i > 0; --i) sums[i] = sums[i - 1];
    sums[0] = start;
  }
}

template <int K, int S, class V> void add(const channel_sums& g) {
  for (int64_t first = 0; first < g.columns.out; first += lanes_of<V>) add_columns<K, S, V>(g, first);
}

template <int K, int S> void add_channel(const channel_sums& g) {
  if (g.columns.out <= int64_t{lanes_of<lanes>}) add<K, S, lanes>(g);
  else add<K, S, lane_pair>(g);
}

#endif

}  // namespace

#ifdef __AVX512F__
constinit const depthwise_kernels depthwise_table = {
    {{add_channel<3, 1>, add_channel<3, 2>}, {add_channel<5, 1>, add_channel<5, 2>}}};
#else
constinit const depthwise_kernels depthwise_table = {};
#endif

}  // namespace velt::VELT_ISA
