#include "kernels/fully_connected/fully_connected_kernels.h"

#include "kernels/quantization/weight_dequantizer.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/register_tile.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <type_traits>

namespace velt::VELT_ISA {
namespace {

template <class V> V sum_pairwise(const V (&partial_sums)[8]) {
  return ((partial_sums[0] + partial_sums[1]) + (partial_sums[2] + partial_sums[3])) +
         ((partial_sums[4] + partial_sums[5]) + (partial_sums[6] + partial_sums[7]));
}

template <class T> float to_fp32_value(T x) {
  if constexpr (std::is_integral_v<T>) return static_cast<float>(x);
  else return to_float(x);
}

// Products are added to a sum in groups of eight. Whether the remaining input_count % 8 products are added last,
// instead of first.
template <class Element> constexpr bool adds_remainder_last = std::is_same_v<typename Element::type, int16_t>;

// --- Contiguous neurons -----------------------------------------------------------------------------

// Four neurons are computed at a time, one from each quarter of the layer. Memory is then read in four long streams,
// which is as fast as a sequential read. Four adjacent neurons would lead to many short streams.
size_t neurons_per_stream(const unpacked_layer& args) { return (args.neurons + 3) / 4; }

template <class T> struct neuron_streams {
  size_t neurons[4];                                 // four neurons; the last neuron of the layer may be repeated
  const T* w[4];

  neuron_streams(const unpacked_layer& args, size_t first_neuron) {
    for (size_t n = 0; n < 4; ++n) {
      neurons[n] = std::min(first_neuron + n * neurons_per_stream(args), args.neurons - 1);
      w[n] = static_cast<const T*>(args.w) + static_cast<ptrdiff_t>(neurons[n]) * args.w_stride;
    }
  }
  // Prefetches the weights that stream n reads next, because the hardware prefetcher stops at the end of each page.
  void prefetch(size_t n, size_t k) const {
    constexpr size_t prefetch_distance = 2048 / sizeof(T);
    __builtin_prefetch(w[n] + k + prefetch_distance);
  }
};

// A register has the partial sums of one row of input, or those of two rows with AVX-512. Each of the four neurons can
// have up to `max_row_registers` registers for its partial sums, since inputs and weights need registers, too.
//
// With more than `max_quantized_layer_rows` rows, dequantizing the weights to a buffer is faster than in registers.
#ifdef __AVX512F__
using row_lanes = lane_pair;
constexpr size_t max_row_registers = 4;
constexpr size_t max_quantized_layer_rows = 4;
lane_pair broadcast_to_rows(lanes weights) { return _mm512_broadcast_f32x8(weights.v); }
lanes extract_row(const lane_pair& x, size_t r) { return r == 0 ? x.lower() : x.upper(); }
lane_pair load_rows(const float* const* x, size_t k) { return {lanes::load(x[0] + k), lanes::load(x[1] + k)}; }
#else
using row_lanes = lanes;
constexpr size_t max_row_registers = 3;
constexpr size_t max_quantized_layer_rows = 2;
lanes broadcast_to_rows(lanes weights) { return weights; }
lanes extract_row(const lanes& x, size_t) { return x; }
lanes load_rows(const float* const* x, size_t k) { return lanes::load(x[0] + k); }
#endif
constexpr size_t rows_per_register = lane_count<row_lanes> / 8;
constexpr float first_lane[8] = {1};

// Returns the sums of four neurons from their partial sums. Each register has the eight partial sums of one neuron.
lanes reduce_partial_sums(const lanes (&partial_sums)[4]) {
  const lanes halves =
      add_adjacent(add_adjacent(partial_sums[0], partial_sums[1]), add_adjacent(partial_sums[2], partial_sums[3]));
  return lower_halves(halves, halves) + upper_halves(halves, halves);
}

// Computes four neurons for all rows of input: one from each quarter of the layer, which `neuron_streams` chooses.
// `Registers` is the number of registers that hold the rows of input, with one row each, or two with AVX-512. If they
// have space for more rows than there are, the last row is repeated.
//
// There are at least eight inputs, except for int16 layers, whose last input_count % 8 products are added one by one at
// the end. So loading eight elements never reads beyond a row.
template <class Element, size_t Registers, bool Prefetch>
void compute_four_neurons(const unpacked_layer& args, size_t first_neuron) {
  const neuron_streams<typename Element::type> streams(args, first_neuron);
  const auto& w = streams.w;                         // w[n] points to the weights of neuron streams.neurons[n]
  constexpr size_t row_count = Registers * rows_per_register;
  const float* x[row_count];
  for (size_t r = 0; r < row_count; ++r) {
    const size_t row = std::min(r, args.input_rows - 1);
    x[r] = static_cast<const float*>(args.x) + static_cast<ptrdiff_t>(row) * args.x_stride;
  }

  row_lanes partial_sums[Registers][4];              // of each neuron, for the rows in a register
  // With this assignment, the sums stay in registers. A loop over the array would store them in memory.
  for (auto& [a, b, c, d] : partial_sums) a = b = c = d = row_lanes(0.0f);
  // Adds eight products to each sum: those of the inputs from k on.
  const auto accumulate = [&](size_t k, auto apply_mask) {
    row_lanes rows[Registers];
    for (size_t i = 0; i < Registers; ++i) rows[i] = load_rows(x + i * rows_per_register, k);
    for (size_t n = 0; n < 4; ++n) {
      if constexpr (Prefetch) streams.prefetch(n, k);
      const row_lanes weights = broadcast_to_rows(Element::load(w[n] + k));
      for (size_t i = 0; i < Registers; ++i) partial_sums[i][n] = partial_sums[i][n] + apply_mask(weights * rows[i]);
    }
  };
  const size_t remainder = args.input_count % 8;
  const size_t leading_input_count = adds_remainder_last<Element> ? 0 : remainder;
  const size_t groups_end = adds_remainder_last<Element> ? args.input_count - remainder : args.input_count;
  // The leading products are added one by one to the first partial sum.
  const row_lanes first_lane_mask = broadcast_to_rows(lanes(0.0f) < lanes::load(first_lane));
  for (size_t k = 0; k < leading_input_count; ++k)
    accumulate(k, [=](row_lanes products) { return products & first_lane_mask; });
  for (size_t k = leading_input_count; k < groups_end; k += 8)
    accumulate(k, [](row_lanes products) { return products; });

  for (size_t r = 0; r < args.input_rows; ++r) {
    const auto& [a, b, c, d] = partial_sums[r / rows_per_register];
    const size_t row_in_register = r % rows_per_register;
    float sums[8];
    reduce_partial_sums({extract_row(a, row_in_register), extract_row(b, row_in_register),
                         extract_row(c, row_in_register), extract_row(d, row_in_register)}).store(sums);
    for (size_t n = 0; n < 4; ++n) {
      float sum = sums[n];
      for (size_t k = groups_end; k < args.input_count; ++k) sum += to_fp32_value(w[n][k]) * x[r][k];
      args.out[r * args.out_stride + streams.neurons[n]] = sum;
    }
  }
}

#ifdef __AVX512F__
lane_pair add_adjacent(lane_pair a, lane_pair b) {
  return _mm512_add_ps(_mm512_shuffle_ps(a.v, b.v, 0x88), _mm512_shuffle_ps(a.v, b.v, 0xdd));
}

// Adds the first `count` lanes of each half of a register one by one, for four registers at a time. Stores the sum in
// the first lane of the half, and 0 in all others. The lanes after the first `count` must be 0.
void sum_leading_lanes(lane_pair (&partial_sums)[4], size_t count) {
  const __m512 low = _mm512_unpacklo_ps(partial_sums[0].v, partial_sums[1].v),
               high = _mm512_unpackhi_ps(partial_sums[0].v, partial_sums[1].v),
               other_low = _mm512_unpacklo_ps(partial_sums[2].v, partial_sums[3].v),
               other_high = _mm512_unpackhi_ps(partial_sums[2].v, partial_sums[3].v);
  // Transposes each quarter of the four registers a, b, c and d: the first quarter of columns[0] has the lanes a[0],
  // b[0], c[0] and d[0], that of columns[1] has a[1], b[1], c[1] and d[1], and so on.
  const lane_pair columns[] = {_mm512_shuffle_ps(low, other_low, 0x44), _mm512_shuffle_ps(low, other_low, 0xee),
                               _mm512_shuffle_ps(high, other_high, 0x44), _mm512_shuffle_ps(high, other_high, 0xee)};
  lane_pair sums = columns[0] + columns[1] + columns[2] + columns[3];
  if (count > 4) {
    // Lanes 4 to 7 are in the second quarter of each half. Copies the sums from the first quarter there (0xa0), adds
    // these lanes, and copies the sums back (0xf5).
    sums = _mm512_shuffle_f32x4(sums.v, sums.v, 0xa0);
    for (const lane_pair& column : columns) sums = sums + column;
    sums = _mm512_shuffle_f32x4(sums.v, sums.v, 0xf5);
  }
  constexpr __mmask16 first_lanes = 0x0101;          // the first lane of each half
  partial_sums[0] = _mm512_maskz_permute_ps(first_lanes, sums.v, 0x00);
  partial_sums[1] = _mm512_maskz_permute_ps(first_lanes, sums.v, 0x55);
  partial_sums[2] = _mm512_maskz_permute_ps(first_lanes, sums.v, 0xaa);
  partial_sums[3] = _mm512_maskz_permute_ps(first_lanes, sums.v, 0xff);
}

// Returns the sums of eight neurons. Each element of `partial_sums` has the partial sums of two neurons.
lanes reduce_partial_sums(const lane_pair (&partial_sums)[4]) {
  const lane_pair halves =
      add_adjacent(add_adjacent(partial_sums[0], partial_sums[1]), add_adjacent(partial_sums[2], partial_sums[3]));
  return (even_quarters(halves, halves) + odd_quarters(halves, halves)).lower();
}

// Returns the sums of eight neurons for a row of at least eight inputs. The weights of neuron n begin at w +
// w_offsets[n]. A register has eight products of neuron n in its lower half, and eight of neuron n + 4 in its upper
// half. So four registers (a, b, c and d) hold the eight partial sums of each neuron.
//
// The first input_count % 8 products don't fill such a half. `leading_mask` sets the other lanes to 0, and
// `sum_leading_lanes` adds these products one by one to the first partial sum.
template <class Element>
lanes compute_eight_neurons(const typename Element::type* w, const ptrdiff_t (&w_offsets)[8], const float* x,
                            size_t input_count, lane_pair leading_mask) {
  const auto multiply = [&](size_t n, size_t i) {
    return lane_pair(Element::load(w + i + w_offsets[n]), Element::load(w + i + w_offsets[n + 4])) *
           broadcast_to_rows(lanes::load(x + i));
  };
  lane_pair partial_sums[4];
  auto& [a, b, c, d] = partial_sums;
  a = b = c = d = lane_pair(0.0f);
  const size_t leading_input_count = input_count % 8;
  if (leading_input_count > 0) {
    a = a + (multiply(0, 0) & leading_mask);
    b = b + (multiply(1, 0) & leading_mask);
    c = c + (multiply(2, 0) & leading_mask);
    d = d + (multiply(3, 0) & leading_mask);
    if (leading_input_count > 1) sum_leading_lanes(partial_sums, leading_input_count);
  }
  for (size_t i = leading_input_count; i < input_count; i += 8) {
    a = a + multiply(0, i);
    b = b + multiply(1, i);
    c = c + multiply(2, i);
    d = d + multiply(3, i);
  }
  return reduce_partial_sums(partial_sums);
}

// Computes all neurons for a single row of input, without prefetching. The layer is split into eight streams of
// successive neurons, and one neuron of each stream is computed at a time. Each stream then continues at the address
// where its last neuron ended. If the number of neurons isn't a multiple of 8, the last streams overlap.
template <class Element> void compute_single_row(const unpacked_layer& args) {
  static constexpr float lane_indices[8] = {0, 1, 2, 3, 4, 5, 6, 7};
  // Selects the first input_count % 8 products, which don't fill a group of eight.
  const lane_pair leading_mask =
      broadcast_to_rows(lanes::load(lane_indices) < lanes(static_cast<float>(args.input_count % 8)));
  const size_t stream_length = (args.neurons + 7) / 8;
  float* outputs[8];
  ptrdiff_t w_offsets[8];
  for (size_t i = 0; i < 8; ++i) {
    const size_t neuron = std::min(i * stream_length, args.neurons - stream_length);
    outputs[i] = args.out + neuron;
    w_offsets[i] = static_cast<ptrdiff_t>(neuron) * args.w_stride;
  }
  const auto* w = static_cast<const typename Element::type*>(args.w);
  for (size_t n = 0; n < stream_length; ++n, w += args.w_stride) {
    float sums[8];
    compute_eight_neurons<Element>(w, w_offsets, static_cast<const float*>(args.x), args.input_count, leading_mask)
        .store(sums);
    for (size_t i = 0; i < 8; ++i) outputs[i][n] = sums[i];
  }
}
#endif

// Computes all neurons for all rows of input, four neurons at a time. Neuron n of the first quarter of the layer is
// computed together with neuron n of each other quarter. If `Prefetch` is false, the weights are probably in a cache.
template <class Element, bool Prefetch> void compute_all_neurons(const unpacked_layer& args) {
#ifdef __AVX512F__
  // `compute_single_row` is faster for weights in a cache, but neither prefetches nor adds products after the groups of
  // eight.
  const bool has_trailing_products = adds_remainder_last<Element> && args.input_count % 8 != 0;
  if (!Prefetch && args.input_rows == 1 && !has_trailing_products) return compute_single_row<Element>(args);
#endif
  const size_t register_count = (args.input_rows + rows_per_register - 1) / rows_per_register;
  for (size_t n = 0; n < neurons_per_stream(args); ++n) {
    switch (register_count) {
      case 1: compute_four_neurons<Element, 1, Prefetch>(args, n); break;
      case 2: compute_four_neurons<Element, 2, Prefetch>(args, n); break;
      case 3: compute_four_neurons<Element, 3, Prefetch>(args, n); break;
      case 4:
        if constexpr (max_row_registers == 4) compute_four_neurons<Element, 4, Prefetch>(args, n);
        break;
    }
  }
}

template <class Element> void compute_dot_products(const unpacked_layer& args) {
  if (args.is_cached) compute_all_neurons<Element, false>(args);
  else compute_all_neurons<Element, true>(args);
}

// Loads the unscaled values of eight quantized weights of the first neuron, from weight k on. If registers have room
// for two neurons, those of the fifth neuron follow.
template <class T> struct quantized_weight_reader {
  explicit quantized_weight_reader(const weight_scales&) {}
  row_lanes load(const T* const* codes, size_t k) const {
#ifdef __AVX512F__
    return codes_to_floats<T>(load_codes_of_two_rows(codes[0] + k, codes[4] + k));
#else
    return integers_as_floats<T>::load(*codes + k);
#endif
  }
};
template <> struct quantized_weight_reader<code_pair> {
  code_value_table values;
  explicit quantized_weight_reader(const weight_scales& scales) : values(scales.code_values) {}
  row_lanes load(const code_pair* const* codes, size_t k) const {
#ifdef __AVX512F__
    constexpr __mmask16 upper_lanes = 0xff00;
    const __m512i first_neuron = _mm512_set1_epi32(load_eight_codes(codes[0] + k / 2));
    const __m512i both_neurons =
        _mm512_mask_set1_epi32(first_neuron, upper_lanes, load_eight_codes(codes[4] + k / 2));
    return values.look_up(both_neurons, _mm512_set_epi32(28, 24, 20, 16, 12, 8, 4, 0, 28, 24, 20, 16, 12, 8, 4, 0));
#else
    return values.look_up_eight(codes[0] + k / 2);
#endif
  }
};

// Loads the scale or the zero point of the neurons whose weights `quantized_weight_reader` returns, and repeats it for
// all weights of its neuron.
row_lanes load_scales(const float* const* scales, size_t n) {
#ifdef __AVX512F__
  return {lanes(scales[0][n]), lanes(scales[4][n])};
#else
  return lanes(scales[0][n]);
#endif
}

// The neurons of a layer with quantized weights are computed as several streams, each from another part of the layer.
// Memory is then read in long contiguous runs. As many neurons are computed at a time as four registers hold. Streams
// at the end may overlap, since all have the same length.
template <class T> struct quantized_neuron_streams {
  static constexpr size_t count = 4 * rows_per_register;
  size_t length;                                     // neurons in each stream
  const T* weights[count];                           // of the current neuron in each stream
  const float *scales[count], *zero_points[count];   // of the first neuron
  float* outputs[count];

  quantized_neuron_streams(const unpacked_layer& args, const weight_scales& layer_scales)
      : length((args.neurons + count - 1) / count) {
    for (size_t i = 0; i < count; ++i) {
      const size_t first_neuron = std::min(i * length, args.neurons - length);
      const weight_scales stream_scales = layer_scales.starting_at_row(first_neuron, args.input_count);
      weights[i] = static_cast<const T*>(args.w) + static_cast<ptrdiff_t>(first_neuron) * args.w_stride;
      scales[i] = stream_scales.scales;
      zero_points[i] = stream_scales.zero_points;
      outputs[i] = args.out + first_neuron;
    }
  }

  // Stores the sum of a neuron of each stream. `offset` is the distance from the stream's first output.
  void store_sums(lanes neuron_sums, size_t offset) const {
    float sums[8];
    neuron_sums.store(sums);
    for (size_t i = 0; i < count; ++i) outputs[i][offset] = sums[i];
  }
};

// Computes the dot products of quantized weights and a few rows of floating-point inputs. Dequantizes the weights in
// registers. Adds the products in the same order as `compute_four_neurons` does for fp32 weights.
//
// Each scale block contains some successive weights of a neuron, which share a scale and a zero point. A block is a
// whole neuron, or has a multiple of 8 weights. In the second case, input_count is a multiple of 8, too, so there are
// no leading products. It always is for 4-bit weights: a group of 8 begins with a whole byte.
//
// Each iteration of the outer loop computes one neuron of each stream. Elements `partial_sums[row][i]` and
// `dequantizers[i]` belong to stream i and, if registers have room for two neurons, also to stream i + 4.
template <class T, bool has_zero, bool is_half, size_t row_count>
void multiply_quantized_weights(const unpacked_layer& args, const weight_scales& layer_scales) {
  using dequantizer = weight_dequantizer<row_lanes, has_zero, is_half>;
  quantized_neuron_streams<T> streams(args, layer_scales);
  const quantized_weight_reader<T> reader(layer_scales);
  const auto make_dequantizer = [&](size_t i, size_t scale_block) -> dequantizer {
    const row_lanes scales = load_scales(streams.scales + i, scale_block);
    const row_lanes zero_points = has_zero ? load_scales(streams.zero_points + i, scale_block) : row_lanes(0.0f);
    return {scales, zero_points, rounding_factor(layer_scales.type)};      // rounds weights to the type of the scales
  };
  const float* x[row_count];
  for (size_t row = 0; row < row_count; ++row)
    x[row] = static_cast<const float*>(args.x) + static_cast<ptrdiff_t>(row) * args.x_stride;
  const row_lanes first_lane_mask = broadcast_to_rows(lanes(0.0f) < lanes::load(first_lane));
  const size_t leading_input_count = args.input_count % 8;
  size_t scale_block = 0;                            // in each stream, counted from its first neuron
  for (size_t n = 0; n < streams.length; ++n) {
    row_lanes partial_sums[row_count][4];
    for (auto& row_sums : partial_sums) std::fill_n(row_sums, 4, row_lanes(0.0f));
    for (size_t k = 0; k < args.input_count; ++scale_block) {
      const dequantizer dequantizers[] = {make_dequantizer(0, scale_block), make_dequantizer(1, scale_block),
                                          make_dequantizer(2, scale_block), make_dequantizer(3, scale_block)};
      // Adds the products of the eight inputs from k on, after `apply_mask` has changed them.
      const auto add_products = [&](auto apply_mask) {
        row_lanes inputs[row_count];
        for (size_t row = 0; row < row_count; ++row) inputs[row] = broadcast_to_rows(lanes::load(x[row] + k));
        for (size_t i = 0; i < 4; ++i) {
          const row_lanes weights = dequantizers[i](reader.load(streams.weights + i, k));
          for (size_t row = 0; row < row_count; ++row)
            partial_sums[row][i] = partial_sums[row][i] + apply_mask(weights * inputs[row]);
        }
      };
      const size_t block_end = k + layer_scales.block_length;
      // The leading products are added one by one to the first partial sum.
      for (; k < leading_input_count; ++k) add_products([=](row_lanes products) { return products & first_lane_mask; });
      for (; k < block_end; k += 8) add_products([](row_lanes products) { return products; });
    }
    for (size_t row = 0; row < row_count; ++row)
      streams.store_sums(reduce_partial_sums(partial_sums[row]), row * args.out_stride + n);
    for (const T*& weights : streams.weights) weights += args.w_stride;
  }
}

// Calls the function above with the number of input rows, which is at most `row_count`, as a template argument.
template <class T, bool has_zero, bool is_half, size_t row_count = max_quantized_layer_rows>
void multiply_input_rows(const unpacked_layer& args, const weight_scales& scales) {
  if constexpr (row_count > 1)
    if (args.input_rows < row_count) return multiply_input_rows<T, has_zero, is_half, row_count - 1>(args, scales);
  multiply_quantized_weights<T, has_zero, is_half, row_count>(args, scales);
}
template <class T> void dequantizing_dot_products(const unpacked_layer& args, const weight_scales& scales) {
  dispatch_weight_kind(
      scales, [&]<bool has_zero, bool is_half>() { multiply_input_rows<T, has_zero, is_half>(args, scales); });
}

// A register of an int8 layer. It has inputs or weights, which are converted to int16, or int32 sums. The functions
// below are:
//   load_int8(p)               loads a full register
//   load_int8(p, n)            loads the first n values, and sets all others to 0
//   add_products(sum, a, b)    adds the products of a and b to a sum: two adjacent ones to each int32 lane
//   add_lanes(sums)            returns the totals of four sums
#ifdef __AVX512F__
using integer_lanes = __m512i;
constexpr size_t max_int8_tile_rows = 4;             // the sums of more rows wouldn't fit into the registers

integer_lanes load_int8(const int8_t* p) {
  return _mm512_cvtepi8_epi16(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)));
}
integer_lanes load_int8(const int8_t* p, size_t n) {
  return _mm512_cvtepi8_epi16(_mm256_maskz_loadu_epi8(static_cast<__mmask32>((uint64_t{1} << n) - 1), p));
}
integer_lanes add_products(integer_lanes sum, integer_lanes a, integer_lanes b) {
  return _mm512_add_epi32(sum, _mm512_madd_epi16(a, b));
}
__m128i add_lanes(const integer_lanes (&sums)[4]) {
  const auto add_pairs = [](__m512i a, __m512i b) {
    return _mm512_add_epi32(_mm512_unpacklo_epi32(a, b), _mm512_unpackhi_epi32(a, b));
  };
  const __m512i a = add_pairs(sums[0], sums[1]), b = add_pairs(sums[2], sums[3]);
  const __m512i quarters = _mm512_add_epi32(_mm512_unpacklo_epi64(a, b), _mm512_unpackhi_epi64(a, b));
  const __m256i halves = _mm256_add_epi32(_mm512_castsi512_si256(quarters), _mm512_extracti64x4_epi64(quarters, 1));
  return _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
}
#else
using integer_lanes = __m128i;
constexpr size_t max_int8_tile_rows = 2;

integer_lanes load_int8(const int8_t* p) { return _mm_cvtepi8_epi16(_mm_loadu_si64(p)); }
integer_lanes load_int8(const int8_t* p, size_t n) {
  return load_int8(n == 8 ? p : partial_block<int8_t>(p, n).raw);
}
integer_lanes add_products(integer_lanes sum, integer_lanes a, integer_lanes b) {
  return _mm_add_epi32(sum, _mm_madd_epi16(a, b));
}
__m128i add_lanes(const integer_lanes (&sums)[4]) {
  return _mm_hadd_epi32(_mm_hadd_epi32(sums[0], sums[1]), _mm_hadd_epi32(sums[2], sums[3]));
}
#endif

// Computes four neurons for `Rows` rows of int8 inputs, from `first_row` on. The int32 sums are exact for up to 131071
// inputs. Longer sums can overflow, and then wrap around, as those of the algorithm `packed_panels` do.
template <size_t Rows, bool Prefetch>
void compute_int8_tile(const unpacked_layer& args, const neuron_streams<int8_t>& streams, size_t first_row) {
  const int8_t* x[Rows];
  for (size_t r = 0; r < Rows; ++r)
    x[r] = static_cast<const int8_t*>(args.x) + static_cast<ptrdiff_t>(first_row + r) * args.x_stride;
  integer_lanes sums[Rows][4];                       // of each neuron
  for (auto& [a, b, c, d] : sums) a = b = c = d = integer_lanes{};
  const auto accumulate = [&](size_t k, auto load) {
    integer_lanes weights[4];
    for (size_t n = 0; n < 4; ++n) {
      if constexpr (Prefetch) streams.prefetch(n, k);
      weights[n] = load(streams.w[n] + k);
    }
    for (size_t r = 0; r < Rows; ++r) {
      const integer_lanes inputs = load(x[r] + k);
      for (size_t n = 0; n < 4; ++n) sums[r][n] = add_products(sums[r][n], weights[n], inputs);
    }
  };
  // The first block has fewer values if the number of inputs isn't a multiple of the block size.
  constexpr size_t block_size = sizeof(integer_lanes) / sizeof(int16_t);
  const size_t first_size = std::min(args.input_count, (args.input_count - 1) % block_size + 1);
  accumulate(0, [=](const int8_t* p) { return load_int8(p, first_size); });
  for (size_t k = first_size; k < args.input_count; k += block_size)
    accumulate(k, [](const int8_t* p) { return load_int8(p); });
  for (size_t r = 0; r < Rows; ++r) {
    float totals[4];
    _mm_storeu_ps(totals, _mm_cvtepi32_ps(add_lanes(sums[r])));
    for (size_t n = 0; n < 4; ++n) args.out[(first_row + r) * args.out_stride + streams.neurons[n]] = totals[n];
  }
}

void int8_dot_products(const unpacked_layer& args) {
  for_each_tile<max_int8_tile_rows>(args.input_rows, [&](auto row_count, size_t first_row) {
    const bool are_weights_cached = args.is_cached || first_row > 0;
    for (size_t first_neuron = 0; first_neuron < neurons_per_stream(args); ++first_neuron) {
      const neuron_streams<int8_t> streams(args, first_neuron);
      if (are_weights_cached) compute_int8_tile<row_count, false>(args, streams, first_row);
      else compute_int8_tile<row_count, true>(args, streams, first_row);
    }
  });
}

// Adds n products to a sum, of which only the first `PartialSumSets` sets are used. n is a multiple of 8.
template <class Element, size_t PartialSumSets>
void accumulate_groups(interleaved_sum& sum, const typename Element::type* w, const float* x, size_t n) {
  lanes partial_sums[PartialSumSets];                // a copy of `sum` that stays in registers
  for (size_t set = 0; set < PartialSumSets; ++set) partial_sums[set] = lanes::load(sum.partial_sums[set]);
  const auto accumulate = [&](size_t set, size_t k) {
    partial_sums[set] = partial_sums[set] + Element::load(w + k) * lanes::load(x + k);
  };
  size_t k = 0;
  for (; n - k >= 8 * PartialSumSets; k += 8 * PartialSumSets)
    for (size_t set = 0; set < PartialSumSets; ++set) accumulate(set, k + 8 * set);
  for (; k < n; k += 8) accumulate(0, k);
  for (size_t set = 0; set < PartialSumSets; ++set) partial_sums[set].store(sum.partial_sums[set]);
}

template <class Element>
void multiply_accumulate(interleaved_sum& sum, size_t partial_sum_sets, const void* weights, const float* x, size_t n) {
  const auto* w = static_cast<const typename Element::type*>(weights);
  if (n < 8) {
    for (size_t k = 0; k < n; ++k) sum.partial_sums[0][0] += to_fp32_value(w[k]) * x[k];
    return;
  }
  if (partial_sum_sets == 2) accumulate_groups<Element, 2>(sum, w, x, n);
  else accumulate_groups<Element, 4>(sum, w, x, n);
}

// --- Neurons in lanes -------------------------------------------------------------------------------

// Returns the sums of as many neurons as V has lanes. load_weights(k) returns their weights for input k, and
// load_input(k) returns this input. Always inlined, because a call takes as long as a few inputs.
template <class V, class Load, class Input>
[[gnu::always_inline]] inline V sum_neuron_lanes(const unpacked_layer& args, Load load_weights, Input load_input) {
  const size_t leading_input_count = args.input_count % 8;
  V partial_sums[8];
  auto& [p0, p1, p2, p3, p4, p5, p6, p7] = partial_sums;
  p0 = p1 = p2 = p3 = p4 = p5 = p6 = p7 = V(0.0f);
  const auto accumulate = [&](V& sum, size_t k) { sum = sum + load_weights(k) * load_input(k); };
  for (size_t k = 0; k < leading_input_count; ++k) accumulate(p0, k);
  for (size_t k = leading_input_count; k < args.input_count; k += 8)
    for (size_t part = 0; part < 8; ++part) accumulate(partial_sums[part], k + part);
  return sum_pairwise(partial_sums);
}

#ifdef __AVX512F__
constexpr bool has_wide_neuron_lanes = true;
#else
// The eight partial sums of 16 neurons wouldn't fit into the registers.
constexpr bool has_wide_neuron_lanes = false;
#endif
#ifdef __F16C__
constexpr size_t min_outer_product_inputs = has_wide_neuron_lanes ? 48 : 24;
constexpr size_t max_dot_product_neurons = has_wide_neuron_lanes ? 24 : 12;
#else
// Lower, since these kernels convert fp16 weights slowly, and again for every few rows of input.
constexpr size_t min_outer_product_inputs = 16, max_dot_product_neurons = 0;
#endif

// Computes all neurons for a row of input, as many at a time as a vector has lanes. Always stores full vectors, so up
// to seven floats after the row are overwritten. Always inlined, so that `args` stays in registers. `sum_neuron_lanes`
// multiplies the weights for each input k, which its second argument loads, by this input.
template <class Element>
[[gnu::always_inline]] inline void compute_neuron_lanes_of_row(const unpacked_layer& args, const float* x, float* out) {
  using type = typename Element::type;
  const auto* const w = static_cast<const type*>(args.w);
  size_t neuron = 0;
  const auto compute_full_registers = [&]<class V>(std::type_identity<V>) {
    for (; args.neurons - neuron >= lane_count<V>; neuron += lane_count<V>) {
      const auto load_weights = [weights = w + neuron, w_stride = args.w_stride](size_t k) {
        return load_blocks<V>(contiguous_reader<Element>{weights + static_cast<ptrdiff_t>(k) * w_stride}, 0);
      };
      sum_neuron_lanes<V>(args, load_weights, [x](size_t k) { return V(x[k]); }).store(out + neuron);
    }
  };
  if constexpr (has_wide_neuron_lanes) compute_full_registers(std::type_identity<twice<lanes>>{});
  compute_full_registers(std::type_identity<lanes>{});
  const size_t remaining = args.neurons - neuron;
  if (remaining == 0) return;
  const auto load_remaining_weights = [&](size_t k) {
    const type* const weights = w + neuron + static_cast<ptrdiff_t>(k) * args.w_stride;
    return Element::load(partial_block<type>(weights, remaining).raw);
  };
  sum_neuron_lanes<lanes>(args, load_remaining_weights, [x](size_t k) { return lanes(x[k]); }).store(out + neuron);
}

#ifdef __AVX512F__
// Computes eight neurons for two rows of input, from `neuron` on. A register has the sums of both rows.
template <class Element>
[[gnu::always_inline]] inline void compute_eight_neurons_of_two_rows(const unpacked_layer& args, const float* x,
                                                                     float* out, size_t neuron = 0) {
  const auto* const w = static_cast<const typename Element::type*>(args.w) + neuron;
  const auto load_weights = [&](size_t k) {
    return broadcast_to_rows(Element::load(w + static_cast<ptrdiff_t>(k) * args.w_stride));
  };
  const auto load_inputs = [&](size_t k) {
    return lane_pair(lanes(x[k]), lanes(x[static_cast<ptrdiff_t>(k) + args.x_stride]));
  };
  const lane_pair sums = sum_neuron_lanes<lane_pair>(args, load_weights, load_inputs);
  sums.lower().store(out + neuron);
  sums.upper().store(out + neuron + args.out_stride);
}

// Computes a multiple of eight neurons for two rows of input. Begins with the last neurons, because up to seven floats
// after the first row are overwritten, which may belong to the second row.
template <class Element>
[[gnu::always_inline]] inline void compute_neuron_lanes_of_two_rows(const unpacked_layer& args, const float* x,
                                                                    float* out) {
  const auto* const w = static_cast<const typename Element::type*>(args.w);
  const float* const next_x = x + args.x_stride;
  size_t neuron = args.neurons;
  if (neuron % 16 != 0) {
    neuron -= 8;
    compute_eight_neurons_of_two_rows<Element>(args, x, out, neuron);
  }
  while (neuron > 0) {
    neuron -= 16;
    using two_rows = twice<lane_pair>;
    const auto load_weights = [&](size_t k) {
      const auto* const weights_of_input = w + neuron + static_cast<ptrdiff_t>(k) * args.w_stride;
      const auto weights = load_blocks<lane_pair>(contiguous_reader<Element>{weights_of_input}, 0);
      return two_rows(weights, weights);
    };
    const auto load_inputs = [=](size_t k) { return two_rows(lane_pair(x[k]), lane_pair(next_x[k])); };
    const two_rows sums = sum_neuron_lanes<two_rows>(args, load_weights, load_inputs);
    sums.a.store(out + neuron);
    sums.b.store(out + neuron + args.out_stride);
  }
}
#endif

// Computes any number of neurons for all rows of input. The weights of each input are contiguous. `sum_neuron_lanes`
// returns the sum of load_weights(k) * load_inputs(k) over all inputs k, with one neuron in each lane.
template <class Element> void compute_neuron_lanes(const unpacked_layer& layer) {
  // The compiler keeps this copy in registers, because it knows that stores don't change it.
  const unpacked_layer args = layer;
  const auto* x = static_cast<const float*>(args.x);
  float* out = args.out;
  size_t row = 0;
#ifdef __AVX512F__
  // Two rows of input are computed together, and share each load of weights, because these loads take the most time.
  // The partial sums of more rows wouldn't fit into the registers. Eight neurons have a loop of their own, which is
  // faster for few inputs. Layers with fewer neurons are padded to eight.
  if (args.neurons == 8) {
    for (; args.input_rows - row >= 2; row += 2, x += 2 * args.x_stride, out += 2 * args.out_stride)
      compute_eight_neurons_of_two_rows<Element>(args, x, out);
  } else if (args.neurons % 8 == 0) {
    for (; args.input_rows - row >= 2; row += 2, x += 2 * args.x_stride, out += 2 * args.out_stride)
      compute_neuron_lanes_of_two_rows<Element>(args, x, out);
  }
#endif
  for (; row < args.input_rows; ++row, x += args.x_stride, out += args.out_stride)
    compute_neuron_lanes_of_row<Element>(args, x, out);
}

// --- Epilogue ---------------------------------------------------------------------------------------

void add_partial_sums(float* sums, size_t part_stride, size_t n) {
  for (size_t i = 0; i < n; i += 8) {
    lanes partial_sums[8];
    for (size_t part = 0; part < 8; ++part) partial_sums[part] = lanes::load(sums + i + part * part_stride);
    sum_pairwise(partial_sums).store(sums + i);
  }
}

void accumulate_integers(int32_t* totals, const float* partial_sums, size_t part_stride, size_t n, bool is_first) {
  for (size_t i = 0; i < n; i += 8) {
    int_lanes sum = is_first ? int_lanes(0) : int_lanes::load(totals + i);
    for (size_t part = 0; part < 8; ++part)
      sum = sum + round_to_int(lanes::load(partial_sums + i + part * part_stride));
    sum.store(totals + i);
  }
}

void convert_to_floats(float* out, const int32_t* in, size_t n) {
  for (size_t i = 0; i < n; i += 8) to_lanes(int_lanes::load(in + i)).store(out + i);
}

void scale_and_add_bias(float* x, float scale, const float* bias, size_t n) {
  const lanes factor(scale);
  const contiguous_reader<f32> old_x{x};
  if (bias) {
    const auto apply = [=](lanes value, lanes bias_value) { return value * factor + bias_value; };
    transform_blocks<f32>(x, n, apply, old_x, contiguous_reader<f32>{bias});
  } else if (scale != 1) {
    transform_blocks<f32>(x, n, [=](lanes value) { return value * factor; }, old_x);
  }
}

// --- Tiny layers ------------------------------------------------------------------------------------

// Returns the dot product of k weights and inputs. Short ones only use the first of the four sums.
float tiny_dot_product(const float* w, const float* x, size_t k) {
  __m128 sums[4] = {_mm_setzero_ps(), _mm_setzero_ps(), _mm_setzero_ps(), _mm_setzero_ps()};
  const auto accumulate = [&](size_t s, size_t i) {
    sums[s] = _mm_add_ps(sums[s], _mm_mul_ps(_mm_loadu_ps(w + i), _mm_loadu_ps(x + i)));
  };
  size_t i = 0;
  const bool uses_all_sums = k >= 64;
  if (uses_all_sums)
    for (; k - i >= 16; i += 16)
      for (size_t s = 0; s < 4; ++s) accumulate(s, i + 4 * s);
  for (; k - i >= 4; i += 4) accumulate(0, i);
  for (; i < k; ++i) sums[0] = _mm_add_ss(sums[0], _mm_set_ss(w[i] * x[i]));
  const __m128 pairs = _mm_add_ps(_mm_add_ps(sums[0], sums[1]), _mm_add_ps(sums[2], sums[3]));
  const __m128 halves = _mm_hadd_ps(pairs, pairs);
  return _mm_cvtss_f32(_mm_hadd_ps(halves, halves));
}

// Up to this number of inputs, the weights of eight neurons are transposed, so that each neuron is in a lane.
constexpr size_t max_transposed_inputs = 63;
#ifdef __AVX__
constexpr size_t min_rows_to_transpose = 1;
#else
constexpr size_t min_rows_to_transpose = 2;          // for a single row, transposing takes longer than it saves
#endif

// transposed[k] receives the weights of eight neurons for input k. Up to seven vectors after the last input become 0.
void transpose_eight_neurons(const tiny_layer& layer, size_t first_neuron,
                             lanes (&transposed)[max_transposed_inputs + 1]) {
  for (size_t k = 0; k < layer.input_count; k += 8) {
    const size_t block_size = std::min<size_t>(layer.input_count - k, 8);
    lanes block[8];
    for (size_t n = 0; n < 8; ++n) {
      const float* const weights = layer.w + (first_neuron + n) * layer.w_stride + k;
      block[n] = block_size == 8 ? lanes::load(weights) : lanes::load(partial_block<float>(weights, block_size).raw);
    }
    transpose(block);
    std::copy_n(block, 8, transposed + k);
  }
}

// Returns the dot products of eight neurons, whose weights are transposed. Adds the products in the same order as
// `tiny_dot_product`.
lanes eight_tiny_dot_products(const lanes* w, const float* x, size_t input_count) {
  lanes sums[4] = {0.0f, 0.0f, 0.0f, 0.0f};
  size_t k = 0;
  for (; input_count - k >= 4; k += 4)
    for (size_t s = 0; s < 4; ++s) sums[s] = sums[s] + w[k + s] * lanes(x[k + s]);
  for (; k < input_count; ++k) sums[0] = sums[0] + w[k] * lanes(x[k]);
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

// Computes all full groups of eight neurons, and returns how many neurons these are. Not inlined, since the loop of
// `tiny_dot_products` would then have too few registers.
[[gnu::noinline]] size_t compute_groups_of_eight_neurons(const tiny_layer& layer) {
  size_t first_neuron = 0;
  for (; layer.neurons - first_neuron >= 8; first_neuron += 8) {
    lanes weights[max_transposed_inputs + 1];
    transpose_eight_neurons(layer, first_neuron, weights);
    for (size_t r = 0; r < layer.input_rows; ++r)
      eight_tiny_dot_products(weights, layer.x + r * layer.x_stride, layer.input_count)
          .store(layer.y + r * layer.y_stride + first_neuron);
  }
  return first_neuron;
}

void tiny_dot_products(const tiny_layer& layer) {
  const bool transposes = layer.input_count <= max_transposed_inputs && layer.input_rows >= min_rows_to_transpose;
  const size_t first_neuron = transposes ? compute_groups_of_eight_neurons(layer) : 0;
  for (size_t r = 0; r < layer.input_rows; ++r)
    for (size_t n = first_neuron; n < layer.neurons; ++n)
      layer.y[r * layer.y_stride + n] =
          tiny_dot_product(layer.w + n * layer.w_stride, layer.x + r * layer.x_stride, layer.input_count);
}

// Computes the sums of N registers of neurons, beginning with `first_neuron`. `load_weights` reads a register of
// weights, or fewer weights at the end of a row.
template <size_t N, class Load>
void sum_tiny_neurons(const tiny_layer& layer, const float* x, size_t first_neuron, Load load_weights,
                      lanes (&sums)[N]) {
  for (lanes& s : sums) s = lanes(0.0f);
  for (size_t k = 0; k < layer.input_count; ++k)
    for (size_t v = 0; v < N; ++v)
      sums[v] = sums[v] + load_weights(layer.w + k * layer.w_stride + first_neuron + 8 * v) * lanes(x[k]);
}

// Computes 32 neurons at a time, then 8, and then the remaining ones. Each neuron is in a lane. `sum_tiny_neurons`
// computes eight neurons for each element of its last argument, from `neuron` on.
void tiny_neuron_lanes(const tiny_layer& layer) {
  const auto load_full = [](const float* p) { return lanes::load(p); };
  for (size_t r = 0; r < layer.input_rows; ++r) {
    const float* x = layer.x + r * layer.x_stride;
    float* y = layer.y + r * layer.y_stride;
    size_t neuron = 0;
    for (; layer.neurons - neuron >= 32; neuron += 32) {
      lanes sums[4];
      sum_tiny_neurons(layer, x, neuron, load_full, sums);
      for (size_t v = 0; v < 4; ++v) sums[v].store(y + neuron + 8 * v);
    }
    lanes sum[1];
    for (; layer.neurons - neuron >= 8; neuron += 8) {
      sum_tiny_neurons(layer, x, neuron, load_full, sum);
      sum[0].store(y + neuron);
    }
    const size_t remaining = layer.neurons - neuron;
    if (remaining == 0) continue;
    const auto load_remaining = [=](const float* p) { return lanes::load(partial_block<float>(p, remaining).raw); };
    sum_tiny_neurons(layer, x, neuron, load_remaining, sum);
    partial_block<float> last;
    sum[0].store(last.raw);
    last.copy_to(y + neuron, remaining);
  }
}

template <class Element>
constexpr fully_connected_element_kernels kernels_for = {compute_dot_products<Element>, compute_neuron_lanes<Element>,
                                                         multiply_accumulate<Element>};
// Integer types have no other kernels.
constexpr fully_connected_element_kernels int8_kernels = {
    .compute_dot_products = int8_dot_products, .compute_neuron_lanes = nullptr, .multiply_accumulate = nullptr};
constexpr fully_connected_element_kernels int16_kernels = {
    .compute_dot_products = compute_dot_products<integers_as_floats<int16_t>>,
    .compute_neuron_lanes = nullptr,
    .multiply_accumulate = nullptr};

}  // namespace

constinit const fully_connected_kernels fully_connected_table = {
    .for_type = {kernels_for<f32>, kernels_for<f16>, kernels_for<b16>, int8_kernels, int16_kernels},
    .dequantizing_int8_dot_products = dequantizing_dot_products<int8_t>,
    .dequantizing_uint8_dot_products = dequantizing_dot_products<uint8_t>,
    .dequantizing_nibble_dot_products = dequantizing_dot_products<code_pair>,
    .max_quantized_layer_rows = max_quantized_layer_rows,
    .max_dot_product_rows = max_row_registers * rows_per_register,
    .max_dot_product_neurons = max_dot_product_neurons,
    .max_int8_rows = has_wide_neuron_lanes ? 4 : 16,
    .min_int8_inputs_for_any_rows = has_wide_neuron_lanes ? 64 : SIZE_MAX,
    .max_neuron_lane_weights = has_wide_neuron_lanes ? 1 << 13 : 1 << 11,
    .max_neuron_lane_inputs = has_wide_neuron_lanes ? 128 : 0,
    .min_outer_product_inputs = min_outer_product_inputs,
    .min_dot_product_inputs = has_wide_neuron_lanes ? 8 : 16,
    .add_partial_sums = add_partial_sums,
    .accumulate_integers = accumulate_integers,
    .convert_to_floats = convert_to_floats,
    .scale_and_add_bias = scale_and_add_bias,
    .tiny_dot_products = tiny_dot_products,
    .tiny_neuron_lanes = tiny_neuron_lanes};

}  // namespace velt::VELT_ISA
