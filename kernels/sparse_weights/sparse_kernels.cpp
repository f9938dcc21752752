#include "kernels/sparse_weights/sparse_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/rounded.h"

#include <type_traits>

namespace velt::VELT_ISA {
namespace {

// --- Lists of taps ----------------------------------------------------------------------------------

// E is the type in which sums are kept; `Together` products are added to each other first.
template <class E, size_t Together, class Block>
void sum_block(const tap* taps, size_t count, const float* x, float* sums) {
  Block sum = Block::load(sums);
  for (const tap* t = taps; t < taps + count; t += Together) {
    Block products = Block(t->weight) * Block::load(x + t->place);
    for (size_t i = 1; i < Together; ++i) products = products + Block(t[i].weight) * Block::load(x + t[i].place);
    sum = rounded<E>(sum + products);
  }
  sum.store(sums);
}

template <class E, size_t Together>
void sum_taps(const tap* taps, size_t count, const float* x, size_t n, float* sums) {
  using four = twice<twice<lanes>>;
  using eight = twice<four>;
  size_t i = 0;
  for (; i + 64 <= n; i += 64) sum_block<E, Together, eight>(taps, count, x + i, sums + i);
  if (i + 32 <= n) sum_block<E, Together, four>(taps, count, x + i, sums + i), i += 32;
  if (i + 16 <= n) sum_block<E, Together, twice<lanes>>(taps, count, x + i, sums + i), i += 16;
  for (; i < n; i += 8) sum_block<E, Together, lanes>(taps, count, x + i, sums + i);
}

// --- Weights in lanes -------------------------------------------------------------------------------

using block = twice<lanes>;

lanes joined(__m128 lower, __m128 upper) {
#ifdef __AVX__
  return _mm256_set_m128(upper, lower);
#else
  return {lower, upper};
#endif
}

// Which inputs of a window 16 lanes take, or the first eight of them: V says how many. Some take none, and get zeros.
#ifdef __AVX512F__
struct choice {
  __m512i place;
  __mmask16 any;
  // Windows of 8 inputs are read as such: fewer of them reach over two lines of the cache.
  template <size_t Window, class V> V from(const float* x) const {
    const __m512 window = Window == 8 ? _mm512_castps256_ps512(_mm256_loadu_ps(x)) : _mm512_loadu_ps(x);
    const block picked = _mm512_maskz_permutexvar_ps(any, place, window);
    if constexpr (std::is_same_v<V, block>) return picked;
    else return picked.lower();
  }
};
template <int Shift> choice choose(__m128i codes) {
  const __m512i wide = _mm512_cvtepu8_epi32(codes);
  return {_mm512_srli_epi32(wide, Shift), _mm512_cmplt_epu32_mask(wide, _mm512_set1_epi32(32))};
}
#else
struct choice {
  __m128i first_bytes[4];                            // of the input in the window: four lanes, each of them four times
  template <size_t Window, class V> V from(const float* x) const {
    const lanes lower = joined(four<Window>(x, first_bytes[0]), four<Window>(x, first_bytes[1]));
    if constexpr (std::is_same_v<V, lanes>) return lower;
    else return {lower, joined(four<Window>(x, first_bytes[2]), four<Window>(x, first_bytes[3]))};
  }

 private:
  // A shuffle takes bytes 0 to 15 out of four inputs, and gives zeros for numbers from 128 on. Adding 112 leaves the
  // former as they are to it, and makes the latter of all others.
  template <size_t Window> static __m128 four(const float* x, __m128i first_byte) {
    __m128i picked = _mm_setzero_si128();
    for (size_t i = 0; i < Window; i += 4) {
      const __m128i among_four = _mm_xor_si128(first_byte, _mm_set1_epi8(static_cast<char>(i * sizeof(float))));
      const __m128i bytes = _mm_adds_epu8(among_four, _mm_set1_epi32(0x73727170));
      picked = _mm_or_si128(picked, _mm_shuffle_epi8(_mm_castps_si128(_mm_loadu_ps(x + i)), bytes));
    }
    return _mm_castsi128_ps(picked);
  }
};
template <int Shift> choice choose(__m128i codes) {
  for (int i = Shift; i < 2; ++i) codes = _mm_adds_epu8(codes, codes);
  codes = _mm_and_si128(codes, _mm_set1_epi8(-4));
  const __m128i lower = _mm_unpacklo_epi8(codes, codes), upper = _mm_unpackhi_epi8(codes, codes);
  return {{_mm_unpacklo_epi16(lower, lower), _mm_unpackhi_epi16(lower, lower), _mm_unpacklo_epi16(upper, upper),
           _mm_unpackhi_epi16(upper, upper)}};
}
#endif

template <int Shift, class Weight> struct byte_codes {
  using weight = Weight;
  static constexpr size_t window = 32 >> Shift, least_lanes = 16 / sizeof(typename Weight::type);
  template <class V> static choice at(const std::byte* codes, size_t lane) {
    const auto* const from = reinterpret_cast<const __m128i*>(codes + lane);
    if constexpr (std::is_same_v<V, block>) return choose<Shift>(_mm_loadu_si128(from));
    else if constexpr (least_lanes == 8) return choose<Shift>(_mm_loadl_epi64(from));
    else return choose<Shift>(_mm_loadu_si32(from));
  }
};
template <int Shift> struct nibbles {
  using weight = f16;
  static constexpr size_t window = 16 >> Shift, least_lanes = Shift == 0 ? 16 : 32;
  template <class> static choice at(const std::byte* codes, size_t lane) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes + nibble_byte(lane)));
    const __m128i both = _mm_unpacklo_epi64(bytes, _mm_srli_epi16(bytes, 4));
    return choose<Shift>(_mm_and_si128(both, _mm_set1_epi8(15)));
  }
};

// Of 16 lanes, or of as many as 16 bytes hold: nothing behind these is read.
template <class E, class V> V load_weights(const std::byte* weights, size_t lane) {
  const auto* const from = reinterpret_cast<const typename E::type*>(weights) + lane;
  if constexpr (std::is_same_v<E, f32> && std::is_same_v<V, lanes>) return joined(_mm_loadu_ps(from), _mm_setzero_ps());
  else return load_blocks<V>(contiguous<E>{from}, 0);
}

// Sums of E for as many lanes as `Blocks` V have.
template <class Codes, class E, size_t Rows, class V, size_t Blocks>
void sum_lanes(const lane_steps& s, size_t lane, const float* x, size_t x_step, float* sums, size_t sums_step) {
  V sum[Rows][Blocks];
  for (auto& row : sum)
    for (V& b : row) b = V(0.0f);
  const std::byte *codes = s.codes, *weights = s.weights;
  // Two streams at once are more than the processor reads ahead on its own.
  const size_t later = 8192 / s.weight_step;
  for (const uint32_t* start = s.starts; start < s.starts + s.count; ++start) {
    __builtin_prefetch(codes + later * s.code_step + lane);
    for (size_t b = 0; b < Blocks; ++b) {
      __builtin_prefetch(weights + later * s.weight_step + (lane + 16 * b) * sizeof(typename Codes::weight::type));
      const choice inputs = Codes::template at<V>(codes, lane + 16 * b);
      const V w = load_weights<typename Codes::weight, V>(weights, lane + 16 * b);
      for (size_t r = 0; r < Rows; ++r)
        sum[r][b] = rounded<E>(sum[r][b] + w * inputs.template from<Codes::window, V>(x + r * x_step + *start));
    }
    codes += s.code_step;
    weights += s.weight_step;
  }
  for (size_t r = 0; r < Rows; ++r)
    for (size_t b = 0; b < Blocks; ++b) sum[r][b].store(sums + r * sums_step + lane + 16 * b);
}

// As many lanes at a time as leave registers for the sums of all rows.
template <class Codes, class E, size_t Rows>
void sum_rows(const lane_steps& s, const float* x, size_t x_step, float* sums, size_t sums_step) {
  using few = std::conditional_t<Codes::least_lanes < 16, lanes, block>;
  if constexpr (Codes::least_lanes < 32)
    if (s.lanes < 32) return sum_lanes<Codes, E, Rows, few, 1>(s, 0, x, x_step, sums, sums_step);
  size_t lane = 0;
  if constexpr (Rows <= 2)
    for (; lane + 64 <= s.lanes; lane += 64) sum_lanes<Codes, E, Rows, block, 4>(s, lane, x, x_step, sums, sums_step);
  for (; lane < s.lanes; lane += 32) sum_lanes<Codes, E, Rows, block, 2>(s, lane, x, x_step, sums, sums_step);
}

template <class Codes, class E>
void sum_steps(const lane_steps& s, const float* x, size_t x_step, size_t rows, float* sums, size_t sums_step) {
  const auto sum = [&]<size_t Rows>(std::integral_constant<size_t, Rows>) {
    for (; rows >= Rows; rows -= Rows, x += Rows * x_step, sums += Rows * sums_step)
      sum_rows<Codes, E, Rows>(s, x, x_step, sums, sums_step);
  };
#ifdef __AVX512F__
  sum(std::integral_constant<size_t, 8>{});
#endif
  sum(std::integral_constant<size_t, 4>{});
  sum(std::integral_constant<size_t, 3>{});
  sum(std::integral_constant<size_t, 2>{});
  sum(std::integral_constant<size_t, 1>{});
}

// --- Weights in lanes, for many rows ----------------------------------------------------------------

// Calls f(lane, weight, input) for all that steps multiply, where `lane` counts on from step to step.
template <int Shift, class Weight, class F>
void for_each_product(byte_codes<Shift, Weight>, const lane_steps& s, F f) {
  // Steps follow each other without a gap: many codes are looked at together, since most of them may be empty.
  const auto* const weights = reinterpret_cast<const typename Weight::type*>(s.weights);
  const size_t entries = s.count * s.lanes;
  for (size_t first = 0; first < entries; first += 64) {
    std::byte last[64];
    const std::byte* codes = s.codes + first;
    if (entries - first < 64) {
      for (size_t i = 0; i < 64; ++i) last[i] = i < entries - first ? codes[i] : std::byte{32};
      codes = last;
    }
    uint64_t empty = 0;
    for (int i = 0; i < 4; ++i) {
      const __m128i some = _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes) + i);
      const __m128i none = _mm_cmpeq_epi8(_mm_max_epu8(some, _mm_set1_epi8(32)), some);
      empty |= static_cast<uint64_t>(static_cast<unsigned>(_mm_movemask_epi8(none))) << 16 * i;
    }
    for (uint64_t used = ~empty; used != 0; used &= used - 1) {
      const auto i = static_cast<size_t>(__builtin_ctzll(used));
      f(first + i, to_float(weights[first + i]), static_cast<size_t>(codes[i]) >> Shift);
    }
  }
}
template <int Shift, class F> void for_each_product(nibbles<Shift>, const lane_steps& s, F f) {
  const std::byte *codes = s.codes, *weights = s.weights;
  const auto each = [&]<size_t Lanes>(std::integral_constant<size_t, Lanes>) {
    for (size_t i = 0; i < s.count; ++i, codes += s.code_step, weights += s.weight_step)
      for (size_t lane = 0; lane < Lanes; ++lane)
        f(i * Lanes + lane, to_float(reinterpret_cast<const half*>(weights)[lane]),
          (static_cast<size_t>(codes[nibble_byte(lane)]) >> nibble_shift(lane) & 15) >> Shift);
  };
  if (s.lanes == 32) each(std::integral_constant<size_t, 32>{});
  else each(std::integral_constant<size_t, 16>{});
}

// Without F16C rounding to halves is long: GCC would call it for every eight sums.
template <class Block> [[gnu::flatten]] void add_narrow_product(float* sum, float weight, const float* x) {
  rounded<f16>(Block::load(sum) + Block(weight) * Block::load(x)).store(sum);
}

template <class Codes, class E, class Block>
void spread(const lane_steps& s, const float* x, size_t rows, float* sums) {
  const int shift = __builtin_ctzll(s.lanes);
  const size_t last_lane = s.lanes - 1;
  const uint32_t* const starts = s.starts;
  for_each_product(Codes{}, s, [=](size_t i, float weight, size_t input) {
    const float* const from = x + (starts[i >> shift] + input) * rows;
    float* const sum = sums + (i & last_lane) * rows;
    if constexpr (std::is_same_v<E, f16>) add_narrow_product<Block>(sum, weight, from);
    else (Block::load(sum) + Block(weight) * Block::load(from)).store(sum);
  });
}

template <class Codes, class E> void spread_steps(const lane_steps& s, const float* x, size_t rows, float* sums) {
  using four = twice<twice<lanes>>;
  if (rows == 64) return spread<Codes, E, twice<four>>(s, x, 64, sums);
  if (rows == 32) return spread<Codes, E, four>(s, x, 32, sums);
  if (rows == 16) return spread<Codes, E, twice<lanes>>(s, x, 16, sums);
  spread<Codes, E, lanes>(s, x, 8, sums);
}

// --- Blocks of four by four -------------------------------------------------------------------------

template <class E>
void sum_blocks(const lane_steps& s, const float* x, size_t x_step, size_t rows, float* sums, size_t sums_step) {
  for (size_t r = 0; r < rows; ++r, x += x_step, sums += sums_step) {
    lanes of_column[4] = {0.0f, 0.0f, 0.0f, 0.0f};
    const auto* weights = reinterpret_cast<const half*>(s.weights);
    for (const uint32_t* start = s.starts; start < s.starts + 2 * s.count; start += 2)
      for (size_t c = 0; c < 4; ++c, weights += 8)
        of_column[c] = rounded<E>(of_column[c] + f16::load(weights) * joined(_mm_set1_ps(x[start[0] + c]),
                                                                             _mm_set1_ps(x[start[1] + c])));
    const lanes even = rounded<E>(of_column[0] + of_column[2]), odd = rounded<E>(of_column[1] + of_column[3]);
    rounded<E>(even + odd).store(sums);
  }
}

// Inputs are picked out of a window with one instruction, or with several.
#ifdef __AVX512F__
constexpr size_t few_rows = 16;
#else
constexpr size_t few_rows = 4;
#endif

using floats = byte_codes<2, f32>;
using halves = byte_codes<1, f16>;

}  // namespace

constinit const sparse_kernels sparse_table = {
    .sum_taps = sum_taps<f32, 1>,
    .sum_taps_narrow = sum_taps<f16, 1>,
    .sum_pairs = sum_taps<f32, 2>,
    .sum_fours = sum_taps<f32, 4>,
    .few_rows = few_rows,
    .sum_steps = {sum_steps<floats, f32>, sum_steps<halves, f32>, sum_steps<nibbles<1>, f32>,
                  sum_steps<nibbles<0>, f32>},
    .sum_steps_narrow = {sum_steps<floats, f16>, sum_steps<halves, f16>, sum_steps<nibbles<1>, f16>,
                         sum_steps<nibbles<0>, f16>},
    .spread_steps = {spread_steps<floats, f32>, spread_steps<halves, f32>, spread_steps<nibbles<1>, f32>,
                     spread_steps<nibbles<0>, f32>},
    .spread_steps_narrow = {spread_steps<floats, f16>, spread_steps<halves, f16>, spread_steps<nibbles<1>, f16>,
                            spread_steps<nibbles<0>, f16>},
    .sum_blocks = sum_blocks<f32>,
    .sum_blocks_narrow = sum_blocks<f16>};

}  // namespace velt::VELT_ISA
