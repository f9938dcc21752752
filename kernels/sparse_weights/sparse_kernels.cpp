#include "kernels/sparse_weights/sparse_kernels.h"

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

// Which inputs of a window 16 lanes take.
#ifdef __AVX512F__
struct choice {
  __m512i place;
  __mmask16 any;
  block from(const float* x) const { return _mm512_maskz_permutexvar_ps(any, place, _mm512_loadu_ps(x)); }
};
template <int Shift> choice choose(__m128i codes) {
  const __m512i wide = _mm512_cvtepu8_epi32(codes);
  return {_mm512_srli_epi32(wide, Shift), _mm512_cmplt_epu32_mask(wide, _mm512_set1_epi32(32))};
}
#else
struct choice {
  uint8_t place[16];                                 // 16: none
  block from(const float* x) const {
    float picked[16];
    for (size_t i = 0; i < 16; ++i) picked[i] = place[i] < 16 ? x[place[i]] : 0.0f;
    return block::load(picked);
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
  static choice at(const std::byte* codes, size_t lane) {
    return choose<Shift>(_mm_loadu_si128(reinterpret_cast<const __m128i*>(codes + lane)));
  }
};
template <int Shift> struct nibbles {
  using weight = f16;
  static choice at(const std::byte* codes, size_t lane) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes + nibble_byte(lane)));
    const __m128i both = _mm_unpacklo_epi64(bytes, _mm_srli_epi16(bytes, 4));
    return choose<Shift>(_mm_and_si128(both, _mm_set1_epi8(15)));
  }
};

template <class E> block load_weights(const std::byte* weights, size_t lane) {
  const auto* const from = reinterpret_cast<const typename E::type*>(weights) + lane;
#ifdef __AVX512F__
  if constexpr (std::is_same_v<E, f16>) return f16::load_pair(from);
#endif
  return {E::load(from), E::load(from + 8)};
}

// Sums of E for 16 * Blocks lanes.
template <class Codes, class E, size_t Rows, size_t Blocks>
void sum_lanes(const lane_steps& s, size_t lane, const float* x, size_t x_step, float* sums, size_t sums_step) {
  block sum[Rows][Blocks];
  for (auto& row : sum)
    for (block& b : row) b = block(0.0f);
  const std::byte *codes = s.codes, *weights = s.weights;
  for (const uint32_t* start = s.starts; start < s.starts + s.count; ++start) {
    for (size_t b = 0; b < Blocks; ++b) {
      const choice inputs = Codes::at(codes, lane + 16 * b);
      const block w = load_weights<typename Codes::weight>(weights, lane + 16 * b);
      for (size_t r = 0; r < Rows; ++r)
        sum[r][b] = rounded<E>(sum[r][b] + w * inputs.from(x + r * x_step + *start));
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

template <class E> constexpr sparse_kernels::step_sum* by_format[lane_steps::formats] = {
    sum_steps<byte_codes<2, f32>, E>, sum_steps<byte_codes<1, f16>, E>, sum_steps<nibbles<1>, E>,
    sum_steps<nibbles<0>, E>};

// Lanes are picked out of a window with one instruction, or one after the other: then it soon pays to write taps.
#ifdef __AVX512F__
constexpr size_t few_rows = ~size_t{0}, few_rows_narrow = few_rows;
#else
constexpr size_t few_rows = 4, few_rows_narrow = 47;
#endif

}  // namespace

constinit const sparse_kernels sparse_table = {
    .sum_taps = sum_taps<f32, 1>,
    .sum_taps_narrow = sum_taps<f16, 1>,
    .sum_pairs = sum_taps<f32, 2>,
    .sum_fours = sum_taps<f32, 4>,
    .few_rows = few_rows,
    .few_rows_narrow = few_rows_narrow,
    .sum_steps = {by_format<f32>[0], by_format<f32>[1], by_format<f32>[2], by_format<f32>[3]},
    .sum_steps_narrow = {by_format<f16>[0], by_format<f16>[1], by_format<f16>[2], by_format<f16>[3]},
    .sum_blocks = sum_blocks<f32>,
    .sum_blocks_narrow = sum_blocks<f16>};

}  // namespace velt::VELT_ISA
