#include "kernels/sparse_weights/sparse_kernels.h"

#include "kernels/simd/rounded.h"

#include <cstring>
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

// Which inputs of a window 16 lanes take.
#ifdef __AVX512F__
struct choice {
  __m512i place;
  __mmask16 any;
  // Windows of 8 inputs are read as such: fewer of them reach over two lines of the cache.
  template <size_t Window> block from(const float* x) const {
    const __m512 window = Window == 8 ? _mm512_castps256_ps512(_mm256_loadu_ps(x)) : _mm512_loadu_ps(x);
    return _mm512_maskz_permutexvar_ps(any, place, window);
  }
  template <size_t Window> lanes first_from(const float* x) const { return from<Window>(x).lower(); }
};
template <int Shift> choice choose(__m128i codes) {
  const __m512i wide = _mm512_cvtepu8_epi32(codes);
  return {_mm512_srli_epi32(wide, Shift), _mm512_cmplt_epu32_mask(wide, _mm512_set1_epi32(32))};
}
#else
struct choice {
  uint8_t place[16];                                 // 16: none
  template <size_t> block from(const float* x) const {
    const window of(x);
    return {eight(of, 0), eight(of, 8)};
  }
  template <size_t> lanes first_from(const float* x) const { return eight(window(x), 0); }

 private:
  struct window {                                    // and a zero for those that take none: a branch would often be
    float input[17];                                 // foretold wrongly
    window(const float* x) { block::load(x).store(input), input[16] = 0.0f; }
  };
  [[gnu::always_inline]] lanes eight(const window& of, size_t first) const {
    const uint8_t* const p = place + first;
    const float* const x = of.input;
    const __m128 lower = _mm_setr_ps(x[p[0]], x[p[1]], x[p[2]], x[p[3]]);
    const __m128 upper = _mm_setr_ps(x[p[4]], x[p[5]], x[p[6]], x[p[7]]);
#ifdef __AVX__
    return _mm256_set_m128(upper, lower);
#else
    return {lower, upper};
#endif
  }
};
template <int Shift> choice choose(__m128i codes) {
  const __m128i none = _mm_set1_epi8(32), places = _mm_srli_epi16(_mm_min_epu8(codes, none), Shift);
  choice result;
  // Bits that the shift brings over from the next byte are above the place.
  const __m128i empty = _mm_and_si128(_mm_cmpeq_epi8(_mm_max_epu8(codes, none), codes), _mm_set1_epi8(16));
  const __m128i inside = _mm_and_si128(places, _mm_set1_epi8(32 / (1 << Shift) - 1));
  _mm_storeu_si128(reinterpret_cast<__m128i*>(result.place), _mm_or_si128(inside, empty));
  return result;
}
#endif

template <int Shift, class Weight> struct byte_codes {
  using weight = Weight;
  static constexpr size_t window = 32 >> Shift;
  static choice at(const std::byte* codes, size_t lane) {
    return choose<Shift>(_mm_loadu_si128(reinterpret_cast<const __m128i*>(codes + lane)));
  }
  static choice at_few(const std::byte* codes) {     // four or eight, as in the widths of the weights
    if constexpr (std::is_same_v<Weight, f16>)
      return choose<Shift>(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes)));
    int four;
    std::memcpy(&four, codes, sizeof four);
    return choose<Shift>(_mm_cvtsi32_si128(four));
  }
};
template <int Shift> struct nibbles {
  using weight = f16;
  static constexpr size_t window = 16 >> Shift;
  static choice at(const std::byte* codes, size_t lane) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes + nibble_byte(lane)));
    const __m128i both = _mm_unpacklo_epi64(bytes, _mm_srli_epi16(bytes, 4));
    return choose<Shift>(_mm_and_si128(both, _mm_set1_epi8(15)));
  }
};

template <class E> block load_weights(const std::byte* weights, size_t lane) {
  const auto* const from = reinterpret_cast<const typename E::type*>(weights) + lane;
  if constexpr (std::is_same_v<E, f32>) return block::load(from);
#ifdef __AVX512F__
  else return f16::load_pair(from);
#else
  else return {E::load(from), E::load(from + 8)};
#endif
}

// Sums of E for 16 * Blocks lanes.
template <class Codes, class E, size_t Rows, size_t Blocks>
void sum_lanes(const lane_steps& s, size_t lane, const float* x, size_t x_step, float* sums, size_t sums_step) {
  block sum[Rows][Blocks];
  for (auto& row : sum)
    for (block& b : row) b = block(0.0f);
  const std::byte *codes = s.codes, *weights = s.weights;
  // Two streams at once are more than the processor reads ahead on its own.
  const size_t later = 8192 / s.weight_step;
  for (const uint32_t* start = s.starts; start < s.starts + s.count; ++start) {
    __builtin_prefetch(codes + later * s.code_step + lane);
    for (size_t b = 0; b < Blocks; ++b) {
      __builtin_prefetch(weights + later * s.weight_step + (lane + 16 * b) * sizeof(typename Codes::weight::type));
      const choice inputs = Codes::at(codes, lane + 16 * b);
      const block w = load_weights<typename Codes::weight>(weights, lane + 16 * b);
      for (size_t r = 0; r < Rows; ++r)
        sum[r][b] = rounded<E>(sum[r][b] + w * inputs.template from<Codes::window>(x + r * x_step + *start));
    }
    codes += s.code_step;
    weights += s.weight_step;
  }
  for (size_t r = 0; r < Rows; ++r)
    for (size_t b = 0; b < Blocks; ++b) sum[r][b].store(sums + r * sums_step + lane + 16 * b);
}

lanes load_few_weights(f16, const std::byte* weights) { return f16::load(reinterpret_cast<const half*>(weights)); }
lanes load_few_weights(f32, const std::byte* weights) {
  const __m128 four = _mm_loadu_ps(reinterpret_cast<const float*>(weights));
#ifdef __AVX__
  return _mm256_set_m128(_mm_setzero_ps(), four);
#else
  return {four, _mm_setzero_ps()};
#endif
}

// The same for steps of few lanes, whose weights are 16 bytes. Nothing behind these is read.
template <class Codes, class E, size_t Rows>
void sum_few_lanes(const lane_steps& s, const float* x, size_t x_step, float* sums, size_t sums_step) {
  lanes sum[Rows];
  for (lanes& l : sum) l = lanes(0.0f);
  const std::byte *codes = s.codes, *weights = s.weights;
  for (const uint32_t* start = s.starts; start < s.starts + s.count; ++start) {
    const choice inputs = Codes::at_few(codes);
    const lanes w = load_few_weights(typename Codes::weight{}, weights);
    for (size_t r = 0; r < Rows; ++r)
      sum[r] = rounded<E>(sum[r] + w * inputs.template first_from<Codes::window>(x + r * x_step + *start));
    codes += s.code_step;
    weights += s.weight_step;
  }
  for (size_t r = 0; r < Rows; ++r) sum[r].store(sums + r * sums_step);
}

// As many lanes at a time as leave registers for the sums of all rows.
template <class Codes, class E, size_t Rows>
void sum_rows(const lane_steps& s, const float* x, size_t x_step, float* sums, size_t sums_step) {
  if constexpr (requires { Codes::at_few(s.codes); })
    if (s.lanes < 32) return sum_few_lanes<Codes, E, Rows>(s, x, x_step, sums, sums_step);
  size_t lane = 0;
  if constexpr (Rows <= 2)
    for (; lane + 64 <= s.lanes; lane += 64) sum_lanes<Codes, E, Rows, 4>(s, lane, x, x_step, sums, sums_step);
  for (; lane < s.lanes; lane += 32) sum_lanes<Codes, E, Rows, 2>(s, lane, x, x_step, sums, sums_step);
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
  for (size_t i = 0; i < s.count; ++i, codes += s.code_step, weights += s.weight_step)
    for (size_t lane = 0; lane < 32; ++lane)
      f(i * 32 + lane, to_float(reinterpret_cast<const half*>(weights)[lane]),
        (static_cast<size_t>(codes[nibble_byte(lane)]) >> nibble_shift(lane) & 15) >> Shift);
}

template <class Codes, class E, class Block>
void spread(const lane_steps& s, const float* x, size_t rows, float* sums) {
  const int shift = __builtin_ctzll(s.lanes);
  const size_t last_lane = s.lanes - 1;
  const uint32_t* const starts = s.starts;
  for_each_product(Codes{}, s, [=](size_t i, float weight, size_t input) {
    const float* const from = x + (starts[i >> shift] + input) * rows;
    float* const sum = sums + (i & last_lane) * rows;
    rounded<E>(Block::load(sum) + Block(weight) * Block::load(from)).store(sum);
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

lanes in_halves(float lower, float upper) {
#ifdef __AVX__
  return _mm256_set_m128(_mm_set1_ps(upper), _mm_set1_ps(lower));
#else
  return {_mm_set1_ps(lower), _mm_set1_ps(upper)};
#endif
}

template <class E>
void sum_blocks(const lane_steps& s, const float* x, size_t x_step, size_t rows, float* sums, size_t sums_step) {
  for (size_t r = 0; r < rows; ++r, x += x_step, sums += sums_step) {
    lanes of_column[4] = {0.0f, 0.0f, 0.0f, 0.0f};
    const auto* weights = reinterpret_cast<const half*>(s.weights);
    for (const uint32_t* start = s.starts; start < s.starts + 2 * s.count; start += 2)
      for (size_t c = 0; c < 4; ++c, weights += 8)
        of_column[c] = rounded<E>(of_column[c] + f16::load(weights) * in_halves(x[start[0] + c], x[start[1] + c]));
    const lanes even = rounded<E>(of_column[0] + of_column[2]), odd = rounded<E>(of_column[1] + of_column[3]);
    rounded<E>(even + odd).store(sums);
  }
}

// Lanes are picked out of a window with one instruction, or one after the other.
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
