#include "kernels/sampling/sampling_kernels.h"

#include "kernels/simd/each_block.h"
#include "kernels/simd/parted.h"

namespace velt::VELT_ISA {
namespace {

// --- Rows ----------------------------------------------------------------------------------------------------------

// row[places[i]] and its right neighbour for eight places, each pair read at once.
inline void load_neighbours(const float* row, const int32_t* places, lanes& left, lanes& right) {
  const auto pair = [&](int i) {
    const __m128 low = _mm_castpd_ps(_mm_load_sd(reinterpret_cast<const double*>(row + places[i])));
    return _mm_loadh_pi(low, reinterpret_cast<const __m64*>(row + places[i + 1]));
  };
  const __m128 a = pair(0), b = pair(2), c = pair(4), d = pair(6);
#ifdef __AVX__
  const lanes low = _mm256_insertf128_ps(_mm256_castps128_ps256(a), b, 1);
  const lanes high = _mm256_insertf128_ps(_mm256_castps128_ps256(c), d, 1);
#else
  const lanes low(a, b), high(c, d);
#endif
  part(low, high, left, right);
}

void stretch(const float* row, const tap_block* taps, size_t n, float* out) {
  const lanes one(1.0f);
  for (size_t i = 0; i < n; i += 16, ++taps) {
    const auto& [places, weights] = *taps;
#ifdef __AVX512F__
    // The neighbours of sixteen places that lie close come out of two registers.
    if (places[15] - places[0] < 31) {
      const float* const near = row + places[0];
      __builtin_prefetch(near + 256);                // the rows that follow
      const __m512 low = _mm512_loadu_ps(near), high = _mm512_loadu_ps(near + 16);
      const __m512i at = _mm512_sub_epi32(_mm512_load_si512(places), _mm512_set1_epi32(places[0]));
      const lane_pair left = _mm512_permutex2var_ps(low, at, high), weight = lane_pair::load(weights);
      const lane_pair right = _mm512_permutex2var_ps(low, _mm512_add_epi32(at, _mm512_set1_epi32(1)), high);
      ((lane_pair(1.0f) - weight) * left + weight * right).store(out + i);
      continue;
    }
#endif
    for (size_t k = 0; k < 16; k += 8) {
      lanes left, right;
      load_neighbours(row, places + k, left, right);
      const lanes weight = lanes::load(weights + k);
      ((one - weight) * left + weight * right).store(out + i + k);
    }
  }
}

template <class E> void join(const float* upper, const float* lower, float weight, size_t n, void* out) {
  auto* const to = static_cast<typename E::type*>(out);
  if (weight == 0) return each_block<E>(to, n, [](lanes x) { return x; }, run<f32>{upper});
  const auto blend = [=]<class V>(V x, V y) { return V(1.0f - weight) * x + V(weight) * y; };
  const size_t whole = n - n % 16;
  for (size_t i = 0; i < whole; i += 16)
    store_blocks<E>(to + i, blend(twice<lanes>::load(upper + i), twice<lanes>::load(lower + i)));
  each_block<E>(to + whole, n - whole, blend, run<f32>{upper + whole}, run<f32>{lower + whole});
}

// --- Pixels --------------------------------------------------------------------------------------------------------

// The neighbours of eight pixels.
struct neighbours { lanes a, b, c, d, x, y; };
template <class E> neighbours load_pixels(const sample_row& row, size_t first, size_t n) {
  using T = typename E::type;
  const T padding = from_float<T>(row.padding);
  T taps[4][8] = {};
  float x[8] = {}, y[8] = {};
  for (size_t i = 0; i < n; ++i) {
    const sample_pixel& pixel = row.pixels[first + i];
    const int64_t places[] = {pixel.upper_left, pixel.upper_right, pixel.lower_left, pixel.lower_right};
    for (int k = 0; k < 4; ++k) taps[k][i] = places[k] < 0 ? padding : static_cast<const T*>(row.plane)[places[k]];
    x[i] = pixel.x, y[i] = pixel.y;
  }
  return {E::load(taps[0]), E::load(taps[1]), E::load(taps[2]), E::load(taps[3]), lanes::load(x), lanes::load(y)};
}

template <class E, pixel_blend form> lanes blend_pixels(const neighbours& p) {
  const lanes one(1.0f);
  if constexpr (form == pixel_blend::sums) {
    const lanes upper = (one - p.x) * p.a + p.x * p.b, lower = (one - p.x) * p.c + p.x * p.d;
    return (one - p.y) * upper + p.y * lower;
  } else if constexpr (form == pixel_blend::steps) {
    const lanes upper = p.a + p.x * (p.b - p.a), lower = p.c + p.x * (p.d - p.c);
    return upper + p.y * (lower - upper);
  } else {
    const auto round = [](lanes x) { return std::is_same_v<E, b16> ? E::round(x) : x; };
    const lanes right = E::round(p.x), left = E::round(one - right), down = E::round(p.y), up = E::round(one - down);
    const auto product = [&](lanes x, lanes vertical, lanes horizontal) {
      return round(round(x * vertical) * horizontal);
    };
    lanes sum = round(product(p.a, up, left) + product(p.b, up, right));
    sum = round(sum + product(p.c, down, left));
    return sum + product(p.d, down, right);
  }
}

template <class E, pixel_blend form> void blend(const sample_row& row) {
  auto* out = static_cast<typename E::type*>(row.out);
  for (size_t i = 0; i < row.count; i += 8) {
    const size_t n = std::min<size_t>(8, row.count - i);
    const lanes x = blend_pixels<E, form>(load_pixels<E>(row, i, n));
    if (n == 8 && row.out_distance == 1) {
      E::store(out + i, x);
      continue;
    }
    partial<typename E::type> results;
    E::store(results.raw, x);
    for (size_t k = 0; k < n; ++k) out[static_cast<ptrdiff_t>(i + k) * row.out_distance] = results.raw[k];
  }
}

template <class E> void copy(const sample_row& row) {
  using T = typename E::type;
  const T padding = from_float<T>(row.padding);
  for (size_t i = 0; i < row.count; ++i) {
    const int64_t place = row.pixels[i].upper_left;
    static_cast<T*>(row.out)[static_cast<ptrdiff_t>(i) * row.out_distance] =
        place < 0 ? padding : static_cast<const T*>(row.plane)[place];
  }
}

template <class E>
constexpr sampling_kernels kernels = {
    {blend<E, pixel_blend::sums>, blend<E, pixel_blend::steps>, blend<E, pixel_blend::products>}, copy<E>, join<E>};

}  // namespace

extern const sampling_table sampling_kernels_of;
const sampling_table sampling_kernels_of = {{kernels<f32>, kernels<f16>, kernels<b16>}, stretch};

}  // namespace velt::VELT_ISA
