#include "kernels/fully_connected/fully_connected_kernels.h"

#include "kernels/quantization/code_lanes.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <type_traits>

namespace velt::VELT_ISA {
namespace {

template <class V> V add_in_pairs(const V (&p)[8]) {
  return ((p[0] + p[1]) + (p[2] + p[3])) + ((p[4] + p[5]) + (p[6] + p[7]));
}

template <class T> float value(T x) {
  if constexpr (std::is_integral_v<T>) return static_cast<float>(x);
  else return to_float(x);
}

// Where the K % 8 products that fill no group go.
template <class Element> constexpr bool rest_is_last = std::is_same_v<typename Element::type, int16_t>;

// --- The k of a neuron are neighbours ---------------------------------------------------------------

// Four neurons are read side by side, one of each quarter. So memory sees four long streams, which arrive as fast as in
// a plain read; rows that lie next to each other would be many short ones.
size_t quarter(const thin_layer& g) { return (g.neurons + 3) / 4; }

template <class T> struct neurons_apart {
  size_t at[4];                                      // those that do not exist repeat the last
  const T* w[4];

  neurons_apart(const thin_layer& g, size_t first) {
    for (size_t n = 0; n < 4; ++n) {
      at[n] = std::min(first + n * quarter(g), g.neurons - 1);
      w[n] = static_cast<const T*>(g.w) + static_cast<ptrdiff_t>(at[n]) * g.w_step;
    }
  }
  // What a stream reads next: the processor's own guesses end with each page.
  void fetch(size_t n, size_t k) const { __builtin_prefetch(w[n] + k + 2048 / sizeof(T)); }
};

// The rows of input that a register has side by side, and as many registers of them as there is room for.
#ifdef __AVX512F__
using dot_rows = lane_pair;
constexpr size_t row_registers = 4;
lane_pair for_all_rows(lanes weights) { return _mm512_broadcast_f32x8(weights.v); }
lanes row_of(const lane_pair& x, size_t r) { return r == 0 ? x.lower() : x.upper(); }
lane_pair load_rows(const float* const* x, size_t k) { return {lanes::load(x[0] + k), lanes::load(x[1] + k)}; }
#else
using dot_rows = lanes;
constexpr size_t row_registers = 3;
lanes for_all_rows(lanes weights) { return weights; }
lanes row_of(const lanes& x, size_t) { return x; }
lanes load_rows(const float* const* x, size_t k) { return lanes::load(x[0] + k); }
#endif
constexpr size_t rows_side_by_side = lane_count<dot_rows> / 8;
constexpr float first_lane[8] = {1};

// Of four neurons, from the parts of each.
lanes add_parts(const lanes (&p)[4]) {
  const lanes halves = add_adjacent(add_adjacent(p[0], p[1]), add_adjacent(p[2], p[3]));
  return lower_halves(halves, halves) + upper_halves(halves, halves);
}

// The sums of four neurons and a row of input.
template <class Element, class Part, class Products>
void add_parts_of_four(const thin_layer& g, size_t r, const neurons_apart<typename Element::type>& neurons, Part part,
                       Products rest) {
  float sums[8];
  add_parts({part(0), part(1), part(2), part(3)}).store(sums);
  for (size_t n = 0; n < 4; ++n) g.out[r * g.out_step + neurons.at[n]] = rest(n, sums[n]);
}

// Parts of four neurons for each register of rows; a last row that does not exist repeats the one before.
template <class Element, size_t Registers, bool Ahead> void four_dots(const thin_layer& g, size_t first_neuron) {
  constexpr size_t all_rows = Registers * rows_side_by_side;
  const neurons_apart<typename Element::type> neurons(g, first_neuron);
  const auto& w = neurons.w;
  const float* x[all_rows];
  for (size_t r = 0; r < all_rows; ++r)
    x[r] = static_cast<const float*>(g.x) + static_cast<ptrdiff_t>(std::min(r, g.rows - 1)) * g.x_step;

  const auto products = [&](size_t r, size_t n, size_t begin, size_t end, float sum) {
    for (size_t k = begin; k < end; ++k) sum += value(w[n][k]) * x[r][k];
    return sum;
  };
  const size_t rest = g.k % 8, first = rest_is_last<Element> ? 0 : rest, end = g.k - rest + first;
  dot_rows parts[Registers][4];
  for (auto& [a, b, c, d] : parts) a = b = c = d = dot_rows(0.0f);     // in registers: a loop would fill memory
  const auto add = [&](size_t k, auto kept) {
    dot_rows rows[Registers];
    for (size_t i = 0; i < Registers; ++i) rows[i] = load_rows(x + i * rows_side_by_side, k);
    for (size_t n = 0; n < 4; ++n) {
      if constexpr (Ahead) neurons.fetch(n, k);
      const dot_rows weights = for_all_rows(Element::load(w[n] + k));
      for (size_t i = 0; i < Registers; ++i) parts[i][n] = parts[i][n] + kept(weights * rows[i]);
    }
  };
  const dot_rows is_first = for_all_rows(lanes(0.0f) < lanes::load(first_lane));
  for (size_t k = 0; k < first; ++k) add(k, [=](dot_rows products) { return products & is_first; });
  for (size_t k = first; k < end; k += 8) add(k, [](dot_rows products) { return products; });
  for (size_t r = 0; r < g.rows; ++r) {
    const auto part = [&](size_t n) { return row_of(parts[r / rows_side_by_side][n], r % rows_side_by_side); };
    add_parts_of_four<Element>(g, r, neurons, part,
                               [&](size_t n, float sum) { return products(r, n, end, g.k, sum); });
  }
}

#ifdef __AVX512F__
lane_pair add_adjacent(lane_pair a, lane_pair b) {
  return _mm512_add_ps(_mm512_shuffle_ps(a.v, b.v, 0x88), _mm512_shuffle_ps(a.v, b.v, 0xdd));
}

// Adds up the first `count` lanes of each half, one after the other, into its first lane. The rest is 0, before and
// after.
void add_in_order(lane_pair (&p)[4], size_t count) {
  const __m512 low = _mm512_unpacklo_ps(p[0].v, p[1].v), high = _mm512_unpackhi_ps(p[0].v, p[1].v),
               other_low = _mm512_unpacklo_ps(p[2].v, p[3].v), other_high = _mm512_unpackhi_ps(p[2].v, p[3].v);
  const lane_pair columns[] = {_mm512_shuffle_ps(low, other_low, 0x44), _mm512_shuffle_ps(low, other_low, 0xee),
                               _mm512_shuffle_ps(high, other_high, 0x44), _mm512_shuffle_ps(high, other_high, 0xee)};
  lane_pair sums = columns[0] + columns[1] + columns[2] + columns[3];
  if (count > 4) {                                   // the other lanes stand in the second quarter of each half
    sums = _mm512_shuffle_f32x4(sums.v, sums.v, 0xa0);
    for (const lane_pair& column : columns) sums = sums + column;
    sums = _mm512_shuffle_f32x4(sums.v, sums.v, 0xf5);
  }
  p[0] = _mm512_maskz_permute_ps(0x0101, sums.v, 0x00), p[1] = _mm512_maskz_permute_ps(0x0101, sums.v, 0x55);
  p[2] = _mm512_maskz_permute_ps(0x0101, sums.v, 0xaa), p[3] = _mm512_maskz_permute_ps(0x0101, sums.v, 0xff);
}

// Of eight neurons, from the parts of two in each register.
lanes add_parts(const lane_pair (&p)[4]) {
  const lane_pair halves = add_adjacent(add_adjacent(p[0], p[1]), add_adjacent(p[2], p[3]));
  return (even_quarters(halves, halves) + odd_quarters(halves, halves)).lower();
}

// The sums of eight neurons and a row of input. The weights of neuron n begin at w + at[n]; registers hold two neurons.
// `is_first` keeps the first k % 8 products of both.
template <class Element>
lanes eight_dots(const typename Element::type* w, const ptrdiff_t (&at)[8], const float* x, size_t k,
                 lane_pair is_first) {
  const auto products = [&](size_t n, size_t i) {
    return lane_pair(Element::load(w + i + at[n]), Element::load(w + i + at[n + 4])) * for_all_rows(lanes::load(x + i));
  };
  lane_pair parts[4];
  auto& [a, b, c, d] = parts;
  a = b = c = d = lane_pair(0.0f);
  const size_t first = k % 8;
  if (first > 0) {
    a = a + (products(0, 0) & is_first), b = b + (products(1, 0) & is_first);
    c = c + (products(2, 0) & is_first), d = d + (products(3, 0) & is_first);
    if (first > 1) add_in_order(parts, first);
  }
  for (size_t i = first; i < k; i += 8)
    a = a + products(0, i), b = b + products(1, i), c = c + products(2, i), d = d + products(3, i);
  return add_parts(parts);
}

// One row of input beside weights that a cache has. Eight neurons are read side by side, one of each eighth: so each
// stream goes on where the last neuron ended. The last eighths overlap where neurons are no multiple of 8.
template <class Element> void dots_of_row(const thin_layer& g) {
  static constexpr float places[8] = {0, 1, 2, 3, 4, 5, 6, 7};
  const lane_pair is_first = for_all_rows(lanes::load(places) < lanes(static_cast<float>(g.k % 8)));
  const size_t eighth = (g.neurons + 7) / 8;
  float* out[8];
  ptrdiff_t at[8];
  for (size_t i = 0; i < 8; ++i) {
    const size_t neuron = std::min(i * eighth, g.neurons - eighth);
    out[i] = g.out + neuron, at[i] = static_cast<ptrdiff_t>(neuron) * g.w_step;
  }
  const auto* w = static_cast<const typename Element::type*>(g.w);
  for (size_t n = 0; n < eighth; ++n, w += g.w_step) {
    float sums[8];
    eight_dots<Element>(w, at, static_cast<const float*>(g.x), g.k, is_first).store(sums);
    for (size_t i = 0; i < 8; ++i) out[i][n] = sums[i];
  }
}
#endif

template <class Element, bool Ahead> void dots_of_all(const thin_layer& g) {
#ifdef __AVX512F__
  if (!Ahead && g.rows == 1 && (!rest_is_last<Element> || g.k % 8 == 0)) return dots_of_row<Element>(g);
#endif
  const auto compute = [&]<size_t... Registers>(std::index_sequence<Registers...>) {
    const size_t needed = (g.rows + rows_side_by_side - 1) / rows_side_by_side;
    for (size_t n = 0; n < quarter(g); ++n)
      ((needed == Registers + 1 && (four_dots<Element, Registers + 1, Ahead>(g, n), true)) || ...);
  };
  compute(std::make_index_sequence<row_registers>{});
}

template <class Element> void dots(const thin_layer& g) {
  if (g.is_cached) dots_of_all<Element, false>(g);
  else dots_of_all<Element, true>(g);
}

// Codes of the first neuron and, where registers have room for two, of the fifth.
template <class T> dot_rows load_codes(const T* const* codes, size_t k) {
#ifdef __AVX512F__
  return codes_to_floats<T>(load_codes_of_two_rows(codes[0] + k, codes[4] + k));
#else
  return integers_as_lanes<T>::load(*codes + k);
#endif
}

// The same for factors, each of which serves all codes of its neuron.
dot_rows load_factors(const float* const* factors, size_t n) {
#ifdef __AVX512F__
  return {lanes(factors[0][n]), lanes(factors[4][n])};
#else
  return lanes(factors[0][n]);
#endif
}

// Codes of 8 bits beside a row of floats. As many neurons as four registers hold are read side by side, one of each
// share: so memory sees long streams.
template <class T, bool has_zero, bool is_half> void dots_of_codes(const thin_layer& g, const weight_scales& by) {
  constexpr size_t together = 4 * rows_side_by_side;
  const size_t share = (g.neurons + together - 1) / together, first = g.k % 8;
  const auto* const x = static_cast<const float*>(g.x);
  const T* codes[together];
  const float *scales[together], *zeros[together];
  float* out[together];
  for (size_t i = 0; i < together; ++i) {            // the last shares overlap
    const size_t begin = std::min(i * share, g.neurons - share);
    const weight_scales factors = by.from_row(begin, g.k);
    codes[i] = static_cast<const T*>(g.w) + static_cast<ptrdiff_t>(begin) * g.w_step;
    scales[i] = factors.scale, zeros[i] = factors.zero, out[i] = g.out + begin;
  }
  const dot_rows is_first = for_all_rows(lanes(0.0f) < lanes::load(first_lane));
  for (size_t n = 0, block = 0; n < share; ++n) {
    dot_rows parts[4];
    auto& [a, b, c, d] = parts;
    a = b = c = d = dot_rows(0.0f);
    for (size_t k = 0; k < g.k; ++block) {
      const auto factors = [&](size_t i) -> weight_dequantizer<dot_rows, has_zero, is_half> {
        return {load_factors(scales + i, block), has_zero ? load_factors(zeros + i, block) : dot_rows(0.0f),
                rounding_factor(by.type)};
      };
      const weight_dequantizer<dot_rows, has_zero, is_half> weights[] = {factors(0), factors(1), factors(2),
                                                                         factors(3)};
      const auto products = [&](size_t i, size_t at) {
        return weights[i](load_codes(codes + i, at)) * for_all_rows(lanes::load(x + at));
      };
      const size_t end = k + by.length;
      for (; k < first; ++k)
        for (size_t i = 0; i < 4; ++i) parts[i] = parts[i] + (products(i, k) & is_first);
      for (; k < end; k += 8)
        a = a + products(0, k), b = b + products(1, k), c = c + products(2, k), d = d + products(3, k);
    }
    float sums[8];
    add_parts(parts).store(sums);
    for (size_t i = 0; i < together; ++i) out[i][n] = sums[i], codes[i] += g.w_step;
  }
}
template <class T> void dots_of_any_codes(const thin_layer& g, const weight_scales& by) {
  dispatch_weight_kind(by, [&]<bool has_zero, bool is_half>() { dots_of_codes<T, has_zero, is_half>(g, by); });
}

// Sixteen products of bytes, as four exact sums.
__m128i byte_products(__m128i a, __m128i b) {
  const auto upper = [](__m128i x) { return _mm_cvtepi8_epi16(_mm_srli_si128(x, 8)); };
  return _mm_add_epi32(_mm_madd_epi16(_mm_cvtepi8_epi16(a), _mm_cvtepi8_epi16(b)), _mm_madd_epi16(upper(a), upper(b)));
}

void dots_of_bytes(const thin_layer& g) {
  const auto sixteen = [](const int8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); };
  for (size_t r = 0; r < g.rows; ++r) {
    const int8_t* x = static_cast<const int8_t*>(g.x) + static_cast<ptrdiff_t>(r) * g.x_step;
    for (size_t first = 0; first < quarter(g); ++first) {
      const neurons_apart<int8_t> neurons(g, first);
      const auto& w = neurons.w;
      __m128i sums[4];
      for (__m128i& sum : sums) sum = _mm_setzero_si128();
      size_t k = 0;
      for (; g.k - k >= 16; k += 16) {
        const __m128i row = sixteen(x + k);
        for (size_t n = 0; n < 4; ++n) neurons.fetch(n, k);
        for (size_t n = 0; n < 4; ++n) sums[n] = _mm_add_epi32(sums[n], byte_products(sixteen(w[n] + k), row));
      }
      if (k < g.k) {
        int8_t row[16] = {}, weights[16] = {};
        std::memcpy(row, x + k, g.k - k);
        for (size_t n = 0; n < 4; ++n) {
          std::memcpy(weights, w[n] + k, g.k - k);
          sums[n] = _mm_add_epi32(sums[n], byte_products(sixteen(weights), sixteen(row)));
        }
      }
      const __m128i all = _mm_hadd_epi32(_mm_hadd_epi32(sums[0], sums[1]), _mm_hadd_epi32(sums[2], sums[3]));
      float values[4];
      _mm_storeu_ps(values, _mm_cvtepi32_ps(all));
      for (size_t n = 0; n < 4; ++n) g.out[r * g.out_step + neurons.at[n]] = values[n];
    }
  }
}

template <class Element, size_t Sets>
void add_groups(wide_sum& sum, const typename Element::type* w, const float* x, size_t n) {
  lanes parts[Sets];                                 // stay in registers
  for (size_t set = 0; set < Sets; ++set) parts[set] = lanes::load(sum.parts[set]);
  const auto add = [&](size_t set, size_t k) { parts[set] = parts[set] + Element::load(w + k) * lanes::load(x + k); };
  size_t k = 0;
  for (; n - k >= 8 * Sets; k += 8 * Sets)
    for (size_t set = 0; set < Sets; ++set) add(set, k + 8 * set);
  for (; k < n; k += 8) add(0, k);
  for (size_t set = 0; set < Sets; ++set) parts[set].store(sum.parts[set]);
}

template <class Element> void multiply_accumulate(wide_sum& sum, size_t sets, const void* weights, const float* x,
                                                  size_t n) {
  const auto* w = static_cast<const typename Element::type*>(weights);
  if (n < 8)
    for (size_t k = 0; k < n; ++k) sum.parts[0][0] += value(w[k]) * x[k];
  else if (sets == 2) add_groups<Element, 2>(sum, w, x, n);
  else add_groups<Element, 4>(sum, w, x, n);
}

// --- Small layers -----------------------------------------------------------------------------------

// The sums of some neurons. load(k) reads their weights, and input(k) what they are multiplied by.
template <class Neurons, class Load, class Input> Neurons sum_strip(const thin_layer& g, Load load, Input input) {
  const size_t first = g.k % 8;
  Neurons p[8];
  auto& [p0, p1, p2, p3, p4, p5, p6, p7] = p;
  p0 = p1 = p2 = p3 = p4 = p5 = p6 = p7 = Neurons(0.0f);
  const auto add = [&](Neurons& sum, size_t k) { sum = sum + load(k) * input(k); };
  for (size_t k = 0; k < first; ++k) add(p0, k);
  for (size_t k = first; k < g.k; k += 8)
    for (size_t part = 0; part < 8; ++part) add(p[part], k + part);
  return add_in_pairs(p);
}

#ifdef __AVX512F__
constexpr bool has_wide_strips = true;
#else
constexpr bool has_wide_strips = false;              // the eight parts of 16 neurons would not stay in registers
#endif

template <class Element> void strips(const thin_layer& of) {
  using type = typename Element::type;
  const thin_layer g = of;                           // a copy, which no result can overwrite: it stays in registers
  const auto* x = static_cast<const float*>(g.x);
  float* out = g.out;
  const auto* const w = static_cast<const type*>(g.w);
  size_t r = 0;
#ifdef __AVX512F__
  // Two rows side by side share the weights: reading these takes the longest.
  for (; g.neurons == 8 && g.rows - r >= 2; r += 2, x += 2 * g.x_step, out += 2 * g.out_step) {
    const lane_pair sums = sum_strip<lane_pair>(
        g, [&](size_t k) { return for_all_rows(Element::load(w + static_cast<ptrdiff_t>(k) * g.w_step)); },
        [&](size_t k) { return lane_pair(lanes(x[k]), lanes(x[static_cast<ptrdiff_t>(k) + g.x_step])); });
    sums.lower().store(out), sums.upper().store(out + g.out_step);
  }
#endif
  for (; r < g.rows; ++r, x += g.x_step, out += g.out_step) {
    size_t i = 0;
    const auto whole = [&]<class Neurons>(std::type_identity<Neurons>) {
      for (; g.neurons - i >= lane_count<Neurons>; i += lane_count<Neurons>)
        sum_strip<Neurons>(g, [line = w + i, step = g.w_step](size_t k) {
          return load_blocks<Neurons>(contiguous<Element>{line + static_cast<ptrdiff_t>(k) * step}, 0);
        }, [x](size_t k) { return Neurons(x[k]); }).store(out + i);
    };
    if constexpr (has_wide_strips) whole(std::type_identity<twice<lanes>>{});
    whole(std::type_identity<lanes>{});
    if (const size_t n = g.neurons - i; n > 0)
      sum_strip<lanes>(g, [&](size_t k) {
        return Element::load(partial<type>(w + i + static_cast<ptrdiff_t>(k) * g.w_step, n).raw);
      }, [x](size_t k) { return lanes(x[k]); }).store(out + i);
  }
}

// --- The end of a sum -------------------------------------------------------------------------------

void add_parts(float* sums, size_t part_step, size_t n) {
  for (size_t i = 0; i < n; i += 8) {
    lanes p[8];
    for (size_t part = 0; part < 8; ++part) p[part] = lanes::load(sums + i + part * part_step);
    add_in_pairs(p).store(sums + i);
  }
}

void add_exactly(int32_t* exact, const float* parts, size_t part_step, size_t n, bool is_first) {
  for (size_t i = 0; i < n; i += 8) {
    int_lanes sum = is_first ? int_lanes(0) : int_lanes::load(exact + i);
    for (size_t part = 0; part < 8; ++part) sum = sum + nearest_int(lanes::load(parts + i + part * part_step));
    sum.store(exact + i);
  }
}

void to_floats(float* out, const int32_t* in, size_t n) {
  for (size_t i = 0; i < n; i += 8) to_lanes(int_lanes::load(in + i)).store(out + i);
}

void scale_and_bias(float* x, float scale, const float* bias, size_t n) {
  const lanes factor(scale);
  if (bias) transform_blocks<f32>(x, n, [=](lanes v, lanes b) { return v * factor + b; }, contiguous<f32>{x},
                                  contiguous<f32>{bias});
  else if (scale != 1) transform_blocks<f32>(x, n, [=](lanes v) { return v * factor; }, contiguous<f32>{x});
}

// --- Tiny layers ------------------------------------------------------------------------------------

float tiny_dot(const float* w, const float* x, size_t k) {
  __m128 sums[4] = {_mm_setzero_ps(), _mm_setzero_ps(), _mm_setzero_ps(), _mm_setzero_ps()};
  const auto add = [&](size_t s, size_t i) {
    sums[s] = _mm_add_ps(sums[s], _mm_mul_ps(_mm_loadu_ps(w + i), _mm_loadu_ps(x + i)));
  };
  size_t i = 0;
  if (k >= 64)
    for (; k - i >= 16; i += 16)
      for (size_t s = 0; s < 4; ++s) add(s, i + 4 * s);
  for (; k - i >= 4; i += 4) add(0, i);
  for (; i < k; ++i) sums[0] = _mm_add_ss(sums[0], _mm_set_ss(w[i] * x[i]));
  const __m128 pairs = _mm_add_ps(_mm_add_ps(sums[0], sums[1]), _mm_add_ps(sums[2], sums[3]));
  const __m128 halves = _mm_hadd_ps(pairs, pairs);
  return _mm_cvtss_f32(_mm_hadd_ps(halves, halves));
}

void tiny_dots(const tiny_layer& g) {
  for (size_t r = 0; r < g.rows; ++r)
    for (size_t n = 0; n < g.neurons; ++n)
      g.y[r * g.y_step + n] = tiny_dot(g.w + n * g.w_step, g.x + r * g.x_step, g.k);
}

// The sums of N lanes of neurons, or of the last few of them.
template <size_t N, class Load>
void tiny_line(const tiny_layer& g, const float* x, size_t n, Load load, lanes (&sums)[N]) {
  for (lanes& s : sums) s = lanes(0.0f);
  for (size_t k = 0; k < g.k; ++k)
    for (size_t v = 0; v < N; ++v) sums[v] = sums[v] + load(g.w + k * g.w_step + n + 8 * v) * lanes(x[k]);
}

void tiny_lines(const tiny_layer& g) {
  for (size_t r = 0; r < g.rows; ++r) {
    const float* x = g.x + r * g.x_step;
    float* y = g.y + r * g.y_step;
    const auto whole = [](const float* p) { return lanes::load(p); };
    size_t n = 0;
    for (; g.neurons - n >= 32; n += 32) {
      lanes sums[4];
      tiny_line(g, x, n, whole, sums);
      for (size_t v = 0; v < 4; ++v) sums[v].store(y + n + 8 * v);
    }
    for (; n < g.neurons; n += 8) {
      const size_t rest = g.neurons - n;
      lanes sum[1];
      if (rest >= 8) {
        tiny_line(g, x, n, whole, sum);
        sum[0].store(y + n);
      } else {
        tiny_line(g, x, n, [=](const float* p) { return lanes::load(partial<float>(p, rest).raw); }, sum);
        partial<float> last;
        sum[0].store(last.raw);
        last.copy_to(y + n, rest);
      }
    }
  }
}

template <class Element>
constexpr fully_connected_element_kernels kernels_of = {dots<Element>, strips<Element>, multiply_accumulate<Element>};

}  // namespace

constinit const fully_connected_kernels fully_connected_table = {
    {kernels_of<f32>, kernels_of<f16>, kernels_of<b16>, {dots_of_bytes, nullptr, nullptr},
     {dots<integers_as_lanes<int16_t>>, nullptr, nullptr}},
    {dots_of_any_codes<int8_t>, dots_of_any_codes<uint8_t>},
    row_registers * rows_side_by_side,
    has_wide_strips ? 4 : 12,
    has_wide_strips ? 1 << 13 : 1 << 11,
    add_parts,
    add_exactly,
    to_floats,
    scale_and_bias,
    tiny_dots,
    tiny_lines};

}  // namespace velt::VELT_ISA
