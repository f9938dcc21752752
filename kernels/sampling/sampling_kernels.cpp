#include "kernels/sampling/sampling_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// --- Rows ----------------------------------------------------------------------------------------------------------

// row[places[i]] and its right neighbour for eight places, each pair read at once.
template <class Place>
[[gnu::always_inline]] inline void load_neighbours(const float* row, const Place* places, lanes& left, lanes& right) {
  const auto pair = [&](int i) {
    const __m128 low = _mm_castsi128_ps(_mm_loadu_si64(row + places[i]));
    return _mm_loadh_pi(low, reinterpret_cast<const __m64*>(row + places[i + 1]));
  };
  const __m128 a = pair(0), b = pair(2), c = pair(4), d = pair(6);
  deinterleave(from_halves(a, b), from_halves(c, d), left, right);
}

#ifdef __AVX512F__
// How far sixteen places lie behind the first one. Elements that lie close come out of a few registers.
__m512i distances(const int32_t* places) {
  return _mm512_sub_epi32(_mm512_loadu_si512(places), _mm512_set1_epi32(places[0]));
}
template <size_t n> lane_pair pick_lanes(const lane_pair (&x)[n], __m512i places) {
  if constexpr (n == 1) {
    return _mm512_permutexvar_ps(places, x[0].v);
  } else if constexpr (n == 2) {
    return _mm512_permutex2var_ps(x[0].v, places, x[1].v);
  } else {
    return _mm512_mask_mov_ps(_mm512_permutex2var_ps(x[0].v, places, x[1].v),
                              _mm512_test_epi32_mask(places, _mm512_set1_epi32(32)),
                              _mm512_permutex2var_ps(x[2].v, places, x[3].v));
  }
}

// Some elements of a row, up to 16 n, of which two blocks are picked.
template <class E, size_t n> struct close_elements {
  int64_t first, count;
  __m512i left, right;                   // behind the first one
  void load(const typename E::type* row, lane_pair& a, lane_pair& b) const {
    const bounded_row<E> elements{row + first, 0, count, 0};
    lane_pair x[n];
    for (size_t k = 0; k < n; ++k) x[k] = elements.template load<lane_pair>(static_cast<int64_t>(16 * k));
    a = pick_lanes(x, left), b = pick_lanes(x, right);
  }
};

template <size_t n>
void stretch_close(const float* const* rows, size_t count, int32_t length, const tap_block& taps, float* const* out,
                   size_t i) {
  const int32_t first = taps.places[0], there = length - first;
  const __m512i left = distances(taps.places), right = _mm512_min_epi32(_mm512_add_epi32(left, _mm512_set1_epi32(1)),
                                                                        _mm512_set1_epi32(there - 1));
  const close_elements<f32, n> elements{first, there, left, right};
  const lane_pair weight = lane_pair::load(taps.weights), rest = lane_pair(1.0f) - weight;
  for (size_t r = 0; r < count; ++r) {
    for (size_t k = 0; k < n; ++k) __builtin_prefetch(rows[r] + first + 256 + 16 * k);     // the rows that follow
    lane_pair a, b;
    elements.load(rows[r], a, b);
    (rest * a + weight * b).store(out[r] + i);
  }
}
#endif

void stretch(const float* const* rows, size_t count, size_t length, const tap_block* taps, size_t n,
             float* const* out) {
  const auto last = static_cast<int32_t>(length - 1);
  for (size_t i = 0; i < n; i += 16, ++taps) {
    const auto& [places, weights] = *taps;
#ifdef __AVX512F__
    if (const int32_t span = places[15] - places[0]; span < 63) {
      const auto stretch_block = span < 15 ? stretch_close<1> : span < 31 ? stretch_close<2> : stretch_close<4>;
      stretch_block(rows, count, last + 1, *taps, out, i);
      continue;
    }
#endif
    for (size_t k = 0; k < 16; k += 8) {
      const lanes weight = lanes::load(weights + k), rest = lanes(1.0f) - weight;
      const auto join = [&](size_t r, lanes left, lanes right) {
        (rest * left + weight * right).store(out[r] + i + k);
      };
      if (places[k + 7] < last) {
        for (size_t r = 0; r < count; ++r) {
          lanes left, right;
          if (last >= 1024)                          // shorter rows come by themselves
            for (size_t j = k; j < k + 8; j += 2) __builtin_prefetch(rows[r] + places[j] + 256);
          load_neighbours(rows[r], places + k, left, right);
          join(r, left, right);
        }
        continue;
      }
      for (size_t r = 0; r < count; ++r) {
        float left[8], right[8];
        for (size_t j = 0; j < 8; ++j)
          left[j] = rows[r][places[k + j]], right[j] = rows[r][std::min(places[k + j] + 1, last)];
        join(r, lanes::load(left), lanes::load(right));
      }
    }
  }
}

template <class T>
void pick(const void* from, [[maybe_unused]] size_t length, const int32_t* places, size_t n, void* to) {
  const T* const row = static_cast<const T*>(from);
  T* const out = static_cast<T*>(to);
  size_t i = 0;
#ifdef __AVX512F__
  for (; i < n && places[i + 15] - places[i] < 16; i += 16) {
    const auto there = static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, length - size_t(places[i]))) - 1),
               wanted = static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, n - i)) - 1);
    const __m512i where = distances(places + i);
    if constexpr (sizeof(T) == 4)
      _mm512_mask_storeu_epi32(out + i, wanted,
                               _mm512_permutexvar_epi32(where, _mm512_maskz_loadu_epi32(there, row + places[i])));
    else
      _mm256_mask_storeu_epi16(out + i, wanted,
                               _mm256_permutexvar_epi16(_mm512_cvtepi32_epi16(where),
                                                        _mm256_maskz_loadu_epi16(there, row + places[i])));
  }
#endif
  for (; i < n; ++i) out[i] = row[places[i]];
}

// Sixteen shares, or -0, which changes no sum.
twice<lanes> load_shares(const float* outputs, const tap_block& taps) {
  const auto& [places, weights] = taps;
  const auto four = [&](int i) {
    return _mm_setr_ps(outputs[places[i]], outputs[places[i + 1]], outputs[places[i + 2]], outputs[places[i + 3]]);
  };
#ifdef __AVX512F__
  const lane_pair weight = lane_pair::load(weights);
  lane_pair elements;
  if (places[15] - places[0] < 32) {
    const float* const first = outputs + places[0];
    elements = _mm512_permutex2var_ps(_mm512_loadu_ps(first), distances(places), _mm512_loadu_ps(first + 16));
  } else {
    elements = lane_pair(from_halves(four(0), four(4)), from_halves(four(8), four(12)));
  }
  return _mm512_mask_mul_ps(_mm512_set1_ps(-0.0f), _mm512_cmp_ps_mask(weight.v, _mm512_setzero_ps(), _CMP_GE_OQ),
                            weight.v, elements.v);
#else
  const auto share = [&](int i) {
    const lanes weight = lanes::load(weights + i);
    return select(weight < lanes(0.0f), lanes(-0.0f), weight * from_halves(four(i), four(i + 4)));
  };
  return {share(0), share(8)};
#endif
}

void give(const given_row& p) {
  using block = twice<lanes>;
  const auto n = static_cast<int64_t>(p.n), blocks = (n - 1) / 16 + 1;
  const bool has_lower = p.lower_weight != 0, is_one = has_lower && p.upper == p.lower;
  const auto load = [n](const float* row, int64_t i) {
    return bounded_row<f32>{row, 0, n, 0}.load<block>(16 * i);
  };
  for (int64_t i = 0; i < blocks; ++i) {
    block a = load(p.upper, i), b = has_lower && !is_one ? load(p.lower, i) : a;
    for (size_t k = 0; k < p.shares; ++k) {
      const block share = load_shares(p.outputs, p.taps[static_cast<int64_t>(k) * blocks + i]);
      a = a + block(p.upper_weight) * share;
      if (is_one) a = a + block(p.lower_weight) * share;
      else b = b + block(p.lower_weight) * share;
    }
    store_first<f32>(p.upper + 16 * i, a, n - 16 * i);
    if (has_lower && !is_one) store_first<f32>(p.lower + 16 * i, b, n - 16 * i);
  }
}

template <class E> void join(const float* upper, const float* lower, float weight, size_t n, void* out) {
  auto* const to = static_cast<typename E::type*>(out);
  if (weight == 0) return transform_blocks<E>(to, n, [](lanes x) { return x; }, contiguous<f32>{upper});
  const auto blend = [=]<class V>(V x, V y) { return V(1.0f - weight) * x + V(weight) * y; };
  const size_t whole = n - n % 16;
  for (size_t i = 0; i < whole; i += 16)
    store_blocks<E>(to + i, blend(twice<lanes>::load(upper + i), twice<lanes>::load(lower + i)));
  transform_blocks<E>(to + whole, n - whole, blend, contiguous<f32>{upper + whole}, contiguous<f32>{lower + whole});
}

// --- Pixels --------------------------------------------------------------------------------------------------------

// The element of an axis of n that is seen at place i in a mirror: at the outermost element, or at its outer edge.
int64_t mirrored(pixel_padding padding, int64_t n, int64_t i) {
  const bool at_edge = padding == pixel_padding::symmetric;
  if (i < 0) i = -i - at_edge;
  const int64_t there_and_back = std::max<int64_t>(1, 2 * n - 2 + 2 * at_edge);
  i %= there_and_back;
  return i < n ? i : there_and_back - i - at_edge;
}

// The elements that stand for eight places, and -1 where none does.
int_lanes pad_places(pixel_padding padding, int64_t n, int_lanes places) {
  const int_lanes last(static_cast<int32_t>(std::min<int64_t>(n - 1, (1 << 30) + 1))),
      closest = min(max(places, int_lanes(0)), last);
  if (n <= 0 || padding == pixel_padding::border) return closest;
  if (padding == pixel_padding::constant) return select(closest == places, places, int_lanes(-1));
  int32_t all[8];
  places.store(all);
  for (int32_t& place : all)
    if (place < 0 || place >= n) place = static_cast<int32_t>(mirrored(padding, n, place));
  return int_lanes::load(all);
}

// Eight places along an axis: the elements in front of each and behind it, or the nearest one twice, and how far the
// place lies behind the first one.
struct axis_places {
  lanes rest;
  int_lanes first, second;

  axis_places(lanes coordinates, const place_rule& rule, bool nearest) {
    const lanes place = (coordinates + lanes(rule.offset)) * lanes(rule.scale) + lanes(rule.half),
                bounded = min(max(place, lanes(-0x1p30f)), lanes(0x1p30f));
    if (nearest) {                       // halves go away from zero
      const lanes almost_half = lanes(0x1.fffffep-2f) | (bounded & lanes(-0.0f));
      first = second = truncate_to_int(bounded + almost_half);
      return;
    }
    const lanes whole = floor(bounded);
    rest = place - whole;
    first = truncate_to_int(whole), second = first + int_lanes(1);
  }
  // With a sign where one lies outside of n elements.
  int_lanes outside(int64_t n) const {
    return first | (int_lanes(static_cast<int32_t>(std::min<int64_t>(n, 1 << 30) - 1)) - second);
  }
  void pad(pixel_padding padding, int64_t n) {
    first = pad_places(padding, n, first), second = pad_places(padding, n, second);
  }
};

void find_pixels(const sampled_plane& plane, const float* xs, const place_rule& x_rule, const float* ys,
                 const place_rule& y_rule, size_t n, pixel_block* pixels) {
  const auto [height, width, down, right, padding, nearest] = plane;
  const bool is_small = height * down + width * right < (int64_t{1} << 31);
  const auto find = [=](int_lanes row, int_lanes column, int64_t(&offsets)[8]) {
    if (is_small) {
      const int_lanes offset = row * int_lanes(static_cast<int32_t>(down)) +
                               column * int_lanes(static_cast<int32_t>(right));
      return extend_sign(offset | shift_right(row | column, 31)).store(offsets);
    }
    int32_t rows[8], columns[8];
    row.store(rows), column.store(columns);
    for (size_t k = 0; k < 8; ++k)
      offsets[k] = rows[k] < 0 || columns[k] < 0 ? -1 : rows[k] * down + columns[k] * right;
  };
  for (size_t i = 0; i < n; i += 8, ++pixels) {
    const auto load = [=](const float* coordinates) {
      if (n - i >= 8) return lanes::load(coordinates + i);
      float last[8];
      for (size_t k = 0; k < 8; ++k) last[k] = coordinates[std::min(i + k, n - 1)];
      return lanes::load(last);
    };
    axis_places x(load(xs), x_rule, nearest), y(load(ys), y_rule, nearest);
    const bool are_inside = mask_bits(from_bits(x.outside(width) | y.outside(height))) == 0;
    if (!are_inside) x.pad(padding, width), y.pad(padding, height);
    pixels->are_inside = are_inside && (right == 1 || nearest);            // neighbours are loaded in pairs
    find(y.first, x.first, pixels->upper_left);
    if (nearest) continue;
    x.rest.store(pixels->x), y.rest.store(pixels->y);
    if (pixels->are_inside) continue;
    find(y.first, x.second, pixels->upper_right);
    find(y.second, x.first, pixels->lower_left), find(y.second, x.second, pixels->lower_right);
  }
}

// Eight elements, and what stands for those that don't exist.
template <class E>
lanes load_places(const typename E::type* plane, const int64_t* places, const typename E::type& padding) {
  return gather_eight<E>([&](int i) { return *(places[i] < 0 ? &padding : plane + places[i]); });
}

template <class E> void load_pairs(const typename E::type* plane, const int64_t* places, lanes& left, lanes& right) {
  if constexpr (std::is_same_v<E, f32>) {
    load_neighbours(plane, places, left, right);
  } else {
    const auto pair = [&](int i) {
      int32_t bits;
      std::memcpy(&bits, plane + places[i], sizeof bits);
      return bits;
    };
    const int_lanes pairs(_mm_setr_epi32(pair(0), pair(1), pair(2), pair(3)),
                          _mm_setr_epi32(pair(4), pair(5), pair(6), pair(7)));
    left = E::widen(to_words(pairs & int_lanes(0xffff)));
    right = E::widen(to_words(shift_right_logical(pairs, 16)));
  }
}

// The neighbours of eight pixels.
struct neighbours { lanes a, b, c, d, x, y; };
template <class E>
neighbours load_pixels(const pixel_block& of, const sample_row& row, const typename E::type& padding) {
  const auto* const plane = static_cast<const typename E::type*>(row.plane);
  neighbours result;
  result.x = lanes::load(of.x), result.y = lanes::load(of.y);
  if (of.are_inside) {
    load_pairs<E>(plane, of.upper_left, result.a, result.b);
    load_pairs<E>(plane + row.line, of.upper_left, result.c, result.d);
    return result;
  }
  const auto load = [&](const int64_t* places) { return load_places<E>(plane, places, padding); };
  result.a = load(of.upper_left), result.b = load(of.upper_right);
  result.c = load(of.lower_left), result.d = load(of.lower_right);
  return result;
}

template <pixel_blend form> lanes blend_pixels(const neighbours& p) {
  const lanes one(1.0f);
  if constexpr (form == pixel_blend::sums) {
    const lanes upper = (one - p.x) * p.a + p.x * p.b, lower = (one - p.x) * p.c + p.x * p.d;
    return (one - p.y) * upper + p.y * lower;
  } else {
    const lanes upper = p.a + p.x * (p.b - p.a), lower = p.c + p.x * (p.d - p.c);
    return upper + p.y * (lower - upper);
  }
}

// The first n lanes, `distance` elements from each other.
template <class E, class V>
void store_apart(typename E::type* out, ptrdiff_t distance, const V& x, size_t n) {
  if (distance == 1) return store_first<E>(out, x, static_cast<int64_t>(n));
  typename E::type results[lane_count<V>];
  store_blocks<E>(results, x);
  for (size_t k = 0; k < n; ++k) out[static_cast<ptrdiff_t>(k) * distance] = results[k];
}

template <class E, pixel_blend form> [[gnu::flatten]] void blend(const sample_row& row) {
  auto* const out = static_cast<typename E::type*>(row.out);
  const auto padding = from_float<typename E::type>(row.padding);
  for (size_t i = 0; i < row.count; i += 8)
    store_apart<E>(out + static_cast<ptrdiff_t>(i) * row.out_distance, row.out_distance,
                   blend_pixels<form>(load_pixels<E>(row.pixels[i / 8], row, padding)),
                   std::min<size_t>(8, row.count - i));
}

template <class E> void copy(const sample_row& row) {
  using T = typename E::type;
  const auto* const plane = static_cast<const T*>(row.plane);
  const T padding = from_float<T>(row.padding);
  const ptrdiff_t distance = row.out_distance;
  T* out = static_cast<T*>(row.out);
  for (size_t i = 0; i < row.count; i += 8, out += 8 * distance) {
    const pixel_block& block = row.pixels[i / 8];
    const int64_t* const places = block.upper_left;
    if (block.are_inside && distance == 1 && row.count - i >= 8) {
      for (size_t k = 0; k < 8; ++k) out[k] = plane[places[k]];
      continue;
    }
    for (size_t k = 0; k < std::min<size_t>(8, row.count - i); ++k)
      out[static_cast<ptrdiff_t>(k) * distance] = places[k] < 0 ? padding : plane[places[k]];
  }
}

// --- Crops ----------------------------------------------------------------------------------------------------------

// Where rows meet the columns from i on.
template <class E, class V, class Elements>
void cross_columns(const crossed_plane& p, size_t i, const Elements& elements) {
  using T = typename E::type;
  const auto* const in = static_cast<const T*>(p.in);
  auto* out = static_cast<T*>(p.out) + static_cast<ptrdiff_t>(i) * p.out_column;
  const crossed_columns& columns = p.columns[i / 16];
  const V left = V::load(columns.left_weight), right = V::load(columns.right_weight);
  const size_t n = std::min(lane_count<V>, p.column_count - i);
  const auto product = [](V x, float vertical, V horizontal) {
    if constexpr (std::is_same_v<E, b16>) return rounded<E>(rounded<E>(x * V(vertical)) * horizontal);
    else return x * V(vertical) * horizontal;
  };
  const auto sum = [](V x, V y) {
    if constexpr (std::is_same_v<E, b16>) return rounded<E>(x + y);
    else return x + y;
  };
  for (size_t r = 0; r < p.row_count; ++r, out += p.out_row) {
    const pixel_pair& row = p.rows[r];
    V a, b, c, d;
    elements.load(in + row.first, a, b), elements.load(in + row.second, c, d);
    if constexpr (requires { elements.fetch(in); })
      if (p.next) elements.fetch(in + row.first + p.next), elements.fetch(in + row.second + p.next);
    const V upper = sum(product(a, row.first_weight, left), product(b, row.first_weight, right));
    store_apart<E>(out, p.out_column,
                   sum(sum(upper, product(c, row.second_weight, left)), product(d, row.second_weight, right)), n);
  }
}

#ifdef __AVX512F__
// Sixteen columns at once where all of their elements lie close.
template <class E> bool cross_close(const crossed_plane& p, size_t i) {
  const auto& [left, right, left_weight, right_weight] = p.columns[i / 16];
  const auto [first, last] = std::minmax({left[0], left[15], right[0], right[15]});
  if (last - first >= 64) return false;
  const auto places = [from = _mm512_set1_epi64(first)](const int64_t* at) {
    const auto half = [&](const int64_t* eight) {
      return _mm512_cvtepi64_epi32(_mm512_sub_epi64(_mm512_loadu_si512(eight), from));
    };
    return _mm512_inserti64x4(_mm512_castsi256_si512(half(at)), half(at + 8), 1);
  };
  const auto cross_in = [&]<size_t n>(std::integral_constant<size_t, n>) {
    cross_columns<E, lane_pair>(p, i, close_elements<E, n>{first, last - first + 1, places(left), places(right)});
  };
  if (last - first < 16) cross_in(std::integral_constant<size_t, 1>{});
  else if (last - first < 32) cross_in(std::integral_constant<size_t, 2>{});
  else cross_in(std::integral_constant<size_t, 4>{});
  return true;
}
#endif

// Columns that lie anywhere. The processor doesn't foresee where the next plane has them: they come meanwhile.
template <class E> struct distant_elements {
  using T = typename E::type;
  const int64_t *left, *right;
  void load(const T* row, lanes& a, lanes& b) const {
    if (right[0] == left[0] + 1 && right[7] == left[7] + 1) return load_pairs<E>(row, left, a, b);
    a = gather_eight<E>([&](int k) { return row[left[k]]; }), b = gather_eight<E>([&](int k) { return row[right[k]]; });
  }
  void load(const T* row, twice<lanes>& a, twice<lanes>& b) const {
    lanes x[2], y[2];
    load(row, x[0], y[0]), distant_elements{left + 8, right + 8}.load(row, x[1], y[1]);
    a = {x[0], x[1]}, b = {y[0], y[1]};
  }
  [[gnu::always_inline]] void fetch(const T* row) const {
    for (int k = 0; k < 8; ++k) __builtin_prefetch(row + left[k]);
  }
};

template <class E> void cross(const crossed_plane& p) {
  for (size_t i = 0; i < p.column_count; i += 16) {
#ifdef __AVX512F__
    if (cross_close<E>(p, i)) continue;
#endif
    const distant_elements<E> elements{p.columns[i / 16].left, p.columns[i / 16].right};
    if (p.column_count - i <= 8) cross_columns<E, lanes>(p, i, elements);
    else cross_columns<E, twice<lanes>>(p, i, elements);
  }
}

template <class E>
constexpr sampling_kernels kernels = {
    {blend<E, pixel_blend::sums>, blend<E, pixel_blend::steps>}, copy<E>, join<E>, cross<E>};

}  // namespace

extern const sampling_table sampling_kernels_of;
const sampling_table sampling_kernels_of = {
    {kernels<f32>, kernels<f16>, kernels<b16>}, stretch, {pick<uint16_t>, pick<uint32_t>}, give, find_pixels};

}  // namespace velt::VELT_ISA
