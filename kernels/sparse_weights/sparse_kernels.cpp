#include "kernels/sparse_weights/sparse_kernels.h"

#include "kernels/simd/elementwise.h"
#include "kernels/simd/rounded.h"

#include <type_traits>

namespace velt::VELT_ISA {
namespace {

using lanes_16 = twice<lanes>;
using lanes_32 = twice<lanes_16>;
using lanes_64 = twice<lanes_32>;

// --- Lists of taps ----------------------------------------------------------------------------------

// Adds the products of all taps to one vector of sums. `TapsPerRounding` products are added to each other first. Sums
// are rounded to type E after adding them. Flattened, because GCC would call a function for rounding without F16C.
template <class E, size_t TapsPerRounding, class Vector>
[[gnu::flatten]] void sum_taps_of_block(const tap* taps, size_t tap_count, const float* x, float* sums) {
  Vector sum = Vector::load(sums);
  for (const tap* first_tap = taps; first_tap < taps + tap_count; first_tap += TapsPerRounding) {
    Vector products = Vector(first_tap->weight) * Vector::load(x + first_tap->offset);
    for (size_t i = 1; i < TapsPerRounding; ++i)
      products = products + Vector(first_tap[i].weight) * Vector::load(x + first_tap[i].offset);
    sum = rounded<E>(sum + products);
  }
  sum.store(sums);
}

// Adds weight * x[offset + i] to sums[i] for each tap and for i < n, such as n adjacent pixels. A tap consists of a
// weight and the offset of the input that it is multiplied by. Before they are added to a sum, `TapsPerRounding`
// successive products are added to each other. Sums are rounded to type E after each addition.
//
// Processes 64 sums at a time, and the remaining ones in smaller blocks. The smallest vector, `lanes`, has 8 elements,
// so up to 7 elements after the n sums are accessed, too.
template <class E, size_t TapsPerRounding>
void sum_taps(const tap* taps, size_t tap_count, const float* x, size_t n, float* sums) {
  size_t i = 0;
  for (; i + 64 <= n; i += 64) sum_taps_of_block<E, TapsPerRounding, lanes_64>(taps, tap_count, x + i, sums + i);
  if (i + 32 <= n) {
    sum_taps_of_block<E, TapsPerRounding, lanes_32>(taps, tap_count, x + i, sums + i);
    i += 32;
  }
  if (i + 16 <= n) {
    sum_taps_of_block<E, TapsPerRounding, lanes_16>(taps, tap_count, x + i, sums + i);
    i += 16;
  }
  for (; i < n; i += 8) sum_taps_of_block<E, TapsPerRounding, lanes>(taps, tap_count, x + i, sums + i);
}

// --- Interleaved weights ----------------------------------------------------------------------------

lanes combine_halves(__m128 lower, __m128 upper) {
#ifdef __AVX__
  return _mm256_set_m128(upper, lower);
#else
  return {lower, upper};
#endif
}

// An `input_selection` selects one input of a window for each lane: select<Window, V>(x) returns the selected inputs of
// the window of `Window` inputs that begins at x. V has 16 or 8 lanes. Lanes without an input get 0.
//
// select_inputs<Shift>(codes) makes a selection from 16 codes of 8 bits. A code of 32 or more selects no input. Other
// codes select input code >> Shift.
#ifdef __AVX512F__
struct input_selection {
  __m512i index;
  __mmask16 mask;
  // For a window of 8 inputs, only 32 bytes are loaded, since 64 bytes would cross cache lines more often.
  template <size_t Window, class V> V select(const float* x) const {
    const __m512 window = Window == 8 ? _mm512_castps256_ps512(_mm256_loadu_ps(x)) : _mm512_loadu_ps(x);
    const lanes_16 selected = _mm512_maskz_permutexvar_ps(mask, index, window);
    if constexpr (std::is_same_v<V, lanes_16>) return selected;
    else return selected.lower();
  }
};
template <int Shift> input_selection select_inputs(__m128i codes) {
  const __m512i indices = _mm512_cvtepu8_epi32(codes);
  return {_mm512_srli_epi32(indices, Shift), _mm512_cmplt_epu32_mask(indices, _mm512_set1_epi32(32))};
}
#else
struct input_selection {
  __m128i byte_offsets[4];                           // offset in the window for each of 16 lanes, four lanes per
                                                     // vector; each offset is repeated in all four bytes of its lane
  template <size_t Window, class V> V select(const float* x) const {
    const lanes lower =
        combine_halves(select_four<Window>(x, byte_offsets[0]), select_four<Window>(x, byte_offsets[1]));
    if constexpr (std::is_same_v<V, lanes>) return lower;
    else
      return {lower, combine_halves(select_four<Window>(x, byte_offsets[2]), select_four<Window>(x, byte_offsets[3]))};
  }

 private:
  // Selects from four inputs at a time with a byte shuffle. A shuffle returns 0 for indices from 128 on. Adding 112
  // with saturation keeps the lower four bits of indices 0 to 15, and turns all other indices into 128 or more.
  template <size_t Window> static __m128 select_four(const float* x, __m128i byte_offset) {
    __m128i selected = _mm_setzero_si128();
    for (size_t i = 0; i < Window; i += 4) {
      const __m128i relative_offset = _mm_xor_si128(byte_offset, _mm_set1_epi8(static_cast<char>(i * sizeof(float))));
      const __m128i bytes = _mm_adds_epu8(relative_offset, _mm_set1_epi32(0x73727170));
      selected = _mm_or_si128(selected, _mm_shuffle_epi8(_mm_castps_si128(_mm_loadu_ps(x + i)), bytes));
    }
    return _mm_castsi128_ps(selected);
  }
};
template <int Shift> input_selection select_inputs(__m128i codes) {
  for (int i = Shift; i < 2; ++i) codes = _mm_adds_epu8(codes, codes);
  codes = _mm_and_si128(codes, _mm_set1_epi8(-4));
  const __m128i lower = _mm_unpacklo_epi8(codes, codes), upper = _mm_unpackhi_epi8(codes, codes);
  return {{_mm_unpacklo_epi16(lower, lower), _mm_unpackhi_epi16(lower, lower), _mm_unpacklo_epi16(upper, upper),
           _mm_unpackhi_epi16(upper, upper)}};
}
#endif

// The formats of codes and weights. `load_selection` loads the codes of the lanes in V, from `lane` on.

// Weights with 8-bit codes.
template <int Shift, class Weight> struct byte_selectors {
  using weight = Weight;
  static constexpr size_t window = 32 >> Shift, min_lanes = 16 / sizeof(typename Weight::type);
  template <class V> static input_selection load_selection(const std::byte* codes, size_t lane) {
    const auto* const data = reinterpret_cast<const __m128i*>(codes + lane);
    if constexpr (std::is_same_v<V, lanes_16>) return select_inputs<Shift>(_mm_loadu_si128(data));
    else if constexpr (min_lanes == 8) return select_inputs<Shift>(_mm_loadl_epi64(data));
    else return select_inputs<Shift>(_mm_loadu_si32(data));
  }
};
// fp16 weights with 4-bit codes.
template <int Shift> struct nibble_selectors {
  using weight = f16;
  static constexpr size_t window = 16 >> Shift, min_lanes = Shift == 0 ? 16 : 32;
  template <class> static input_selection load_selection(const std::byte* codes, size_t lane) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes + nibble_byte(lane)));
    const __m128i nibbles = _mm_unpacklo_epi64(bytes, _mm_srli_epi16(bytes, 4));
    return select_inputs<Shift>(_mm_and_si128(nibbles, _mm_set1_epi8(15)));
  }
};

// Loads the weights of the lanes in V, which have type E in memory. If V has eight lanes, only 16 bytes are loaded, so
// that no memory after the weights is accessed: eight fp16 weights, or four fp32 weights.
template <class E, class V> V load_weights(const std::byte* weights, size_t lane) {
  const auto* const data = reinterpret_cast<const typename E::type*>(weights) + lane;
  if constexpr (std::is_same_v<E, f32> && std::is_same_v<V, lanes>)
    return combine_halves(_mm_loadu_ps(data), _mm_setzero_ps());
  else return load_blocks<V>(contiguous_reader<E>{data}, 0);
}

// Multiplies `Rows` input rows by the sparse weights of 16 * VectorCount lanes, from `first_lane` on, and stores the
// sums. A lane is an output of the layer. V is a vector of 16 lanes. It may have only eight lanes if VectorCount is 1.
//
// The weights are stored in steps. In each step, all lanes share a window of adjacent inputs, which begins at
// `*window_start`. Every lane has a weight, and a code that selects the input of the window that is multiplied by it,
// or none. Sums are rounded to type E after each step.
template <class Codes, class E, size_t Rows, class V, size_t VectorCount>
void multiply_lane_range(const interleaved_weights& weight_matrix, size_t first_lane, const float* x,
                         size_t x_row_stride, float* sums, size_t sums_row_stride) {
  using weight = typename Codes::weight;
  V sums_of_row[Rows][VectorCount];
  for (auto& row : sums_of_row)
    for (V& sum : row) sum = V(0.0f);
  const std::byte *codes = weight_matrix.codes, *weights = weight_matrix.weights;
  // Codes and weights are prefetched, because the hardware prefetcher doesn't keep up with two streams.
  constexpr size_t prefetch_distance = 8192;         // in bytes of weights
  const size_t prefetch_steps = prefetch_distance / weight_matrix.weight_stride;
  for (const uint32_t* window_start = weight_matrix.window_starts;
       window_start < weight_matrix.window_starts + weight_matrix.step_count; ++window_start) {
    __builtin_prefetch(codes + prefetch_steps * weight_matrix.code_stride + first_lane);
    for (size_t vector = 0; vector < VectorCount; ++vector) {
      const size_t lane = first_lane + 16 * vector;
      __builtin_prefetch(weights + prefetch_steps * weight_matrix.weight_stride + lane * sizeof(typename weight::type));
      const input_selection selection = Codes::template load_selection<V>(codes, lane);
      const V lane_weights = load_weights<weight, V>(weights, lane);
      for (size_t r = 0; r < Rows; ++r) {
        const float* const window = x + r * x_row_stride + *window_start;
        const V inputs = selection.template select<Codes::window, V>(window);
        sums_of_row[r][vector] = rounded<E>(sums_of_row[r][vector] + lane_weights * inputs);
      }
    }
    codes += weight_matrix.code_stride;
    weights += weight_matrix.weight_stride;
  }
  for (size_t r = 0; r < Rows; ++r)
    for (size_t vector = 0; vector < VectorCount; ++vector)
      sums_of_row[r][vector].store(sums + r * sums_row_stride + first_lane + 16 * vector);
}

// Multiplies `Rows` input rows by sparse weights, and stores a sum for each lane, which is an output of the layer.
// Processes as many lanes at a time as fit into the registers. `Codes` is the format of the weights, and of the codes
// that select the input for each of them. Sums are rounded to type E.
//
// The number of lanes is a multiple of 32, or Codes::min_lanes: 4 for fp32 weights, 8 for fp16 weights with 8-bit
// codes, and 16 for some with 4-bit codes.
template <class Codes, class E, size_t Rows>
void multiply_rows(const interleaved_weights& weight_matrix, const float* x, size_t x_row_stride, float* sums,
                   size_t sums_row_stride) {
  if constexpr (Codes::min_lanes < 32) {
    if (weight_matrix.lane_count < 32) {             // Codes::min_lanes
      using smallest_vector = std::conditional_t<Codes::min_lanes < 16, lanes, lanes_16>;
      return multiply_lane_range<Codes, E, Rows, smallest_vector, 1>(weight_matrix, 0, x, x_row_stride, sums,
                                                                     sums_row_stride);
    }
  }
  size_t lane = 0;
  if constexpr (Rows <= 2) {
    for (; lane + 64 <= weight_matrix.lane_count; lane += 64)
      multiply_lane_range<Codes, E, Rows, lanes_16, 4>(weight_matrix, lane, x, x_row_stride, sums, sums_row_stride);
  }
  for (; lane < weight_matrix.lane_count; lane += 32)
    multiply_lane_range<Codes, E, Rows, lanes_16, 2>(weight_matrix, lane, x, x_row_stride, sums, sums_row_stride);
}

// Multiplies a few input rows by sparse weights. The result of row r and output l is sums[r * sums_row_stride + l].
// Each weight has a code that selects its input. Codes are only decoded once for all rows that are processed together,
// so these are as many as fit into the registers. Sums are rounded to type E.
template <class Codes, class E>
void multiply_few_rows(const interleaved_weights& weight_matrix, const float* x, size_t x_row_stride, size_t rows,
                       float* sums, size_t sums_row_stride) {
  const auto multiply_row_groups = [&]<size_t Rows>(std::integral_constant<size_t, Rows>) {
    while (rows >= Rows) {
      multiply_rows<Codes, E, Rows>(weight_matrix, x, x_row_stride, sums, sums_row_stride);
      rows -= Rows;
      x += Rows * x_row_stride;
      sums += Rows * sums_row_stride;
    }
  };
#ifdef __AVX512F__
  multiply_row_groups(std::integral_constant<size_t, 8>{});
#endif
  multiply_row_groups(std::integral_constant<size_t, 4>{});
  multiply_row_groups(std::integral_constant<size_t, 3>{});
  multiply_row_groups(std::integral_constant<size_t, 2>{});
  multiply_row_groups(std::integral_constant<size_t, 1>{});
}

// --- Interleaved weights, for many rows -------------------------------------------------------------

constexpr size_t codes_per_mask = 64;

// Returns a mask of 64 codes, in which a bit is set if the code selects an input. Codes from 32 on select none.
inline uint64_t find_used_codes(const std::byte* codes) {
  uint64_t unused_mask = 0;
  for (int i = 0; i < 4; ++i) {
    const __m128i sixteen_codes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes) + i);
    const __m128i is_unused = _mm_cmpeq_epi8(_mm_max_epu8(sixteen_codes, _mm_set1_epi8(32)), sixteen_codes);
    unused_mask |= static_cast<uint64_t>(static_cast<unsigned>(_mm_movemask_epi8(is_unused))) << 16 * i;
  }
  return ~unused_mask;
}

// Calls process_product(i, weight, input) for each weight that is multiplied by an input. The weights are stored in
// steps. In each step, all lanes, which are outputs of the layer, share a window of adjacent inputs. Each lane has a
// weight, and an 8-bit code that selects an input of the window, or none. i is step * lane_count + lane, and `input` is
// an index in the window of the step. The first parameter only selects the format of the codes.
//
// The code of a lane is the index of its input, multiplied by 2^Shift: with a shift of 2, code 12 selects input 3.
// Codes from 32 on select no input. Most lanes may have such a code, so 64 codes are tested at a time. The codes of all
// steps are contiguous.
template <int Shift, class Weight, class F>
void for_each_product(byte_selectors<Shift, Weight>, const interleaved_weights& weight_matrix, F process_product) {
  const auto* const weights = reinterpret_cast<const typename Weight::type*>(weight_matrix.weights);
  const size_t code_count = weight_matrix.step_count * weight_matrix.lane_count;
  for (size_t first_code = 0; first_code < code_count; first_code += codes_per_mask) {
    const std::byte* codes = weight_matrix.codes + first_code;
    const size_t remaining_codes = code_count - first_code;
    std::byte padded_codes[codes_per_mask];
    if (remaining_codes < codes_per_mask) {
      constexpr std::byte unused_code{32};
      for (size_t i = 0; i < codes_per_mask; ++i) padded_codes[i] = i < remaining_codes ? codes[i] : unused_code;
      codes = padded_codes;
    }
    // Each iteration removes the lowest bit of the mask, which stands for a code that selects an input.
    for (uint64_t used_mask = find_used_codes(codes); used_mask != 0; used_mask &= used_mask - 1) {
      const auto i = static_cast<size_t>(__builtin_ctzll(used_mask));
      const size_t input = static_cast<size_t>(codes[i]) >> Shift;
      process_product(first_code + i, to_float(weights[first_code + i]), input);
    }
  }
}
// Calls process_product(i, weight, input) for each weight, like the function above, but for 4-bit codes. In each step,
// all lanes, which are outputs of the layer, share a window of adjacent inputs, and the code of a lane selects one of
// them. i is step * lane_count + lane, and `input` is an index in the window. A code is this index, multiplied by
// 2^Shift: with a shift of 1, code 6 selects input 3. All lanes use an input.
//
// There are 16 or 32 lanes. The compiler unrolls the loop over the lanes, because their number is a constant.
template <int Shift, class F>
void for_each_product(nibble_selectors<Shift>, const interleaved_weights& weight_matrix, F process_product) {
  const std::byte *codes = weight_matrix.codes, *weights = weight_matrix.weights;
  const auto for_each_lane = [&]<size_t Lanes>(std::integral_constant<size_t, Lanes>) {
    for (size_t step = 0; step < weight_matrix.step_count; ++step) {
      for (size_t lane = 0; lane < Lanes; ++lane) {
        // `nibble_byte` and `nibble_shift` return the byte and the bit at which the code of a lane begins.
        const size_t code = static_cast<size_t>(codes[nibble_byte(lane)]) >> nibble_shift(lane) & 15;
        const float weight = to_float(reinterpret_cast<const half*>(weights)[lane]);
        process_product(step * Lanes + lane, weight, code >> Shift);
      }
      codes += weight_matrix.code_stride;
      weights += weight_matrix.weight_stride;
    }
  };
  if (weight_matrix.lane_count == 32) for_each_lane(std::integral_constant<size_t, 32>{});
  else for_each_lane(std::integral_constant<size_t, 16>{});
}

// Flattened: without F16C, rounding to fp16 takes many instructions, and GCC would call a function for every eight
// sums.
template <class Vector> [[gnu::flatten]] void accumulate_fp16(float* sum, float weight, const float* x) {
  rounded<f16>(Vector::load(sum) + Vector(weight) * Vector::load(x)).store(sum);
}

// Adds all products to the sums, for as many rows as `Vector` has lanes.
template <class Codes, class E, class Vector>
void accumulate_rows(const interleaved_weights& weight_matrix, const float* x, size_t rows, float* sums) {
  const int lane_count_log2 = __builtin_ctzll(weight_matrix.lane_count);
  const size_t lane_mask = weight_matrix.lane_count - 1;
  const uint32_t* const window_starts = weight_matrix.window_starts;
  for_each_product(Codes{}, weight_matrix, [=](size_t i, float weight, size_t input) {
    const size_t step = i >> lane_count_log2, lane = i & lane_mask;
    const float* const inputs = x + (window_starts[step] + input) * rows;
    float* const sum = sums + lane * rows;
    if constexpr (std::is_same_v<E, f16>) accumulate_fp16<Vector>(sum, weight, inputs);
    else (Vector::load(sum) + Vector(weight) * Vector::load(inputs)).store(sum);
  });
}

template <class Codes, class E>
void multiply_many_rows(const interleaved_weights& weight_matrix, const float* x, size_t rows, float* sums) {
  if (rows == 64) return accumulate_rows<Codes, E, lanes_64>(weight_matrix, x, 64, sums);
  if (rows == 32) return accumulate_rows<Codes, E, lanes_32>(weight_matrix, x, 32, sums);
  if (rows == 16) return accumulate_rows<Codes, E, lanes_16>(weight_matrix, x, 16, sums);
  accumulate_rows<Codes, E, lanes>(weight_matrix, x, 8, sums);
}

// --- Blocks of 4 x 4 weights ------------------------------------------------------------------------

// Multiplies input rows by sparse weights for eight outputs, and stores the sums. The weights are stored in steps. Each
// step has two blocks of 4 outputs x 4 inputs: the lower block is for outputs 0 to 3, and the upper one for outputs 4
// to 7. `window_starts` has the first inputs of both blocks. Their weights are stored in four columns of eight. Each
// column is added to a separate sum, and the four sums of an output are added at the end. Sums are rounded to type E.
template <class E>
void multiply_4x4_blocks(const interleaved_weights& weight_matrix, const float* x, size_t x_row_stride, size_t rows,
                         float* sums, size_t sums_row_stride) {
  const uint32_t* const window_starts_end = weight_matrix.window_starts + 2 * weight_matrix.step_count;
  for (size_t row = 0; row < rows; ++row) {
    lanes column_sums[4] = {0.0f, 0.0f, 0.0f, 0.0f};
    const auto* weights = reinterpret_cast<const half*>(weight_matrix.weights);
    for (const uint32_t* window_start = weight_matrix.window_starts; window_start < window_starts_end;
         window_start += 2) {
      const float *const lower_inputs = x + window_start[0], *const upper_inputs = x + window_start[1];
      for (size_t column = 0; column < 4; ++column) {
        const lanes inputs = combine_halves(_mm_set1_ps(lower_inputs[column]), _mm_set1_ps(upper_inputs[column]));
        column_sums[column] = rounded<E>(column_sums[column] + f16::load(weights) * inputs);
        weights += 8;
      }
    }
    const lanes even_sums = rounded<E>(column_sums[0] + column_sums[2]),
                odd_sums = rounded<E>(column_sums[1] + column_sums[3]);
    rounded<E>(even_sums + odd_sums).store(sums);
    x += x_row_stride;
    sums += sums_row_stride;
  }
}

// AVX-512 selects the inputs of a window with one instruction. Other instruction sets need several, so the kernel for
// many rows is faster from 5 rows on.
#ifdef __AVX512F__
constexpr size_t max_few_rows = 16;
#else
constexpr size_t max_few_rows = 4;
#endif

using fp32_selectors = byte_selectors<2, f32>;
using fp16_selectors = byte_selectors<1, f16>;

}  // namespace

constinit const sparse_kernels sparse_table = {
    .sum_taps = sum_taps<f32, 1>,
    .sum_taps_fp16 = sum_taps<f16, 1>,
    .sum_tap_pairs = sum_taps<f32, 2>,
    .sum_tap_quads = sum_taps<f32, 4>,
    .max_few_rows = max_few_rows,
    .multiply_few_rows = {multiply_few_rows<fp32_selectors, f32>, multiply_few_rows<fp16_selectors, f32>,
                          multiply_few_rows<nibble_selectors<1>, f32>, multiply_few_rows<nibble_selectors<0>, f32>},
    .multiply_few_rows_fp16 = {multiply_few_rows<fp32_selectors, f16>, multiply_few_rows<fp16_selectors, f16>,
                               multiply_few_rows<nibble_selectors<1>, f16>,
                               multiply_few_rows<nibble_selectors<0>, f16>},
    .multiply_many_rows = {multiply_many_rows<fp32_selectors, f32>, multiply_many_rows<fp16_selectors, f32>,
                           multiply_many_rows<nibble_selectors<1>, f32>, multiply_many_rows<nibble_selectors<0>, f32>},
    .multiply_many_rows_fp16 = {multiply_many_rows<fp32_selectors, f16>, multiply_many_rows<fp16_selectors, f16>,
                                multiply_many_rows<nibble_selectors<1>, f16>,
                                multiply_many_rows<nibble_selectors<0>, f16>},
    .multiply_4x4_blocks = multiply_4x4_blocks<f32>,
    .multiply_4x4_blocks_fp16 = multiply_4x4_blocks<f16>};

}  // namespace velt::VELT_ISA
