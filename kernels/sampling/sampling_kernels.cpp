#include "kernels/sampling/sampling_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// --- Rows ----------------------------------------------------------------------------------------------------------

// Loads row[offsets[i]] and its right neighbour for eight offsets. Each pair is loaded at once.
template <class Offset>
[[gnu::always_inline]] inline void load_adjacent_pairs(const float* row, const Offset* offsets, lanes& left,
                                                       lanes& right) {
  const auto pair = [&](int i) {
    const __m128 low = _mm_castsi128_ps(_mm_loadu_si64(row + offsets[i]));
    return _mm_loadh_pi(low, reinterpret_cast<const __m64*>(row + offsets[i + 1]));
  };
  const __m128 a = pair(0), b = pair(2), c = pair(4), d = pair(6);
  deinterleave(concatenate_halves(a, b), concatenate_halves(c, d), left, right);
}

#ifdef __AVX512F__
// Returns the distances of sixteen positions from the first one. If they are small, the elements are permuted from a
// few registers instead of being gathered.
__m512i offsets_from_first(const int32_t* positions) {
  return _mm512_sub_epi32(_mm512_loadu_si512(positions), _mm512_set1_epi32(positions[0]));
}
template <size_t n> lane_pair permute_lanes(const lane_pair (&x)[n], __m512i indices) {
  if constexpr (n == 1) {
    return _mm512_permutexvar_ps(indices, x[0].v);
  } else if constexpr (n == 2) {
    return _mm512_permutex2var_ps(x[0].v, indices, x[1].v);
  } else {
    return _mm512_mask_mov_ps(_mm512_permutex2var_ps(x[0].v, indices, x[1].v),
                              _mm512_test_epi32_mask(indices, _mm512_set1_epi32(32)),
                              _mm512_permutex2var_ps(x[2].v, indices, x[3].v));
  }
}

// Up to 16 n adjacent elements of a row, from which the left and right neighbours of sixteen pixels are permuted.
template <class E, size_t n> struct near_elements {
  int64_t first, count;
  __m512i left, right;                   // distances from the first element
  void load(const typename E::type* row, lane_pair& a, lane_pair& b) const {
    const bounded_row<E> elements{row + first, 0, count, 0};
    lane_pair x[n];
    for (size_t k = 0; k < n; ++k) x[k] = elements.template load<lane_pair>(static_cast<int64_t>(16 * k));
    a = permute_lanes(x, left), b = permute_lanes(x, right);
  }
};

template <size_t n>
void resize_near_block(const float* const* rows, size_t row_count, int32_t row_length, const tap_block& taps,
                       float* const* out, size_t i) {
  const int32_t first = taps.positions[0], available = row_length - first;
  const __m512i left = offsets_from_first(taps.positions),
                right =
                    _mm512_min_epi32(_mm512_add_epi32(left, _mm512_set1_epi32(1)), _mm512_set1_epi32(available - 1));
  const near_elements<f32, n> elements{first, available, left, right};
  const lane_pair right_weight = lane_pair::load(taps.weights), left_weight = lane_pair(1.0f) - right_weight;
  for (size_t r = 0; r < row_count; ++r) {
    for (size_t k = 0; k < n; ++k) __builtin_prefetch(rows[r] + first + 256 + 16 * k);     // prefetches the next rows
    lane_pair a, b;
    elements.load(rows[r], a, b);
    (left_weight * a + right_weight * b).store(out[r] + i);
  }
}
#endif

void resize_rows(const float* const* rows, size_t row_count, size_t row_length, const tap_block* taps, size_t n,
                 float* const* out) {
  const auto last = static_cast<int32_t>(row_length - 1);
  for (size_t i = 0; i < n; i += 16, ++taps) {
    const auto& [positions, weights] = *taps;
#ifdef __AVX512F__
    if (const int32_t span = positions[15] - positions[0]; span < 63) {
      const auto resize_block = span < 15   ? resize_near_block<1>
                                : span < 31 ? resize_near_block<2>
                                            : resize_near_block<4>;
      resize_block(rows, row_count, last + 1, *taps, out, i);
      continue;
    }
#endif
    for (size_t k = 0; k < 16; k += 8) {
      const lanes right_weight = lanes::load(weights + k), left_weight = lanes(1.0f) - right_weight;
      const auto store_blend = [&](size_t r, lanes left, lanes right) {
        (left_weight * left + right_weight * right).store(out[r] + i + k);
      };
      if (positions[k + 7] < last) {
        for (size_t r = 0; r < row_count; ++r) {
          lanes left, right;
          if (last >= 1024)                          // the hardware prefetcher handles shorter rows
            for (size_t j = k; j < k + 8; j += 2) __builtin_prefetch(rows[r] + positions[j] + 256);
          load_adjacent_pairs(rows[r], positions + k, left, right);
          store_blend(r, left, right);
        }
        continue;
      }
      for (size_t r = 0; r < row_count; ++r) {
        float left[8], right[8];
        for (size_t j = 0; j < 8; ++j)
          left[j] = rows[r][positions[k + j]], right[j] = rows[r][std::min(positions[k + j] + 1, last)];
        store_blend(r, lanes::load(left), lanes::load(right));
      }
    }
  }
}

template <class T>
void gather(const void* in, [[maybe_unused]] size_t row_length, const int32_t* positions, size_t n, void* out) {
  const T* const row = static_cast<const T*>(in);
  T* const out_row = static_cast<T*>(out);
  size_t i = 0;
#ifdef __AVX512F__
  for (; i < n && positions[i + 15] - positions[i] < 16; i += 16) {
    const auto load_mask =
                   static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, row_length - size_t(positions[i]))) - 1),
               store_mask = static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, n - i)) - 1);
    const __m512i indices = offsets_from_first(positions + i);
    if constexpr (sizeof(T) == 4)
      _mm512_mask_storeu_epi32(
          out_row + i, store_mask,
          _mm512_permutexvar_epi32(indices, _mm512_maskz_loadu_epi32(load_mask, row + positions[i])));
    else
      _mm256_mask_storeu_epi16(out_row + i, store_mask,
                               _mm256_permutexvar_epi16(_mm512_cvtepi32_epi16(indices),
                                                        _mm256_maskz_loadu_epi16(load_mask, row + positions[i])));
  }
#endif
  for (; i < n; ++i) out_row[i] = row[positions[i]];
}

// Returns sixteen weighted gradients. Without a tap, the value is -0, which doesn't change any sum.
twice<lanes> load_gradient_taps(const float* out_delta, const tap_block& taps) {
  const auto& [positions, weights] = taps;
  const auto load_four = [&](int i) {
    return _mm_setr_ps(out_delta[positions[i]], out_delta[positions[i + 1]], out_delta[positions[i + 2]],
                       out_delta[positions[i + 3]]);
  };
#ifdef __AVX512F__
  const lane_pair weight = lane_pair::load(weights);
  lane_pair elements;
  if (positions[15] - positions[0] < 32) {
    const float* const first = out_delta + positions[0];
    elements =
        _mm512_permutex2var_ps(_mm512_loadu_ps(first), offsets_from_first(positions), _mm512_loadu_ps(first + 16));
  } else {
    elements = lane_pair(concatenate_halves(load_four(0), load_four(4)), concatenate_halves(load_four(8), load_four(12)));
  }
  return _mm512_mask_mul_ps(_mm512_set1_ps(-0.0f), _mm512_cmp_ps_mask(weight.v, _mm512_setzero_ps(), _CMP_GE_OQ),
                            weight.v, elements.v);
#else
  const auto load_eight_taps = [&](int i) {
    const lanes weight = lanes::load(weights + i);
    return select(weight < lanes(0.0f), lanes(-0.0f), weight * concatenate_halves(load_four(i), load_four(i + 4)));
  };
  return {load_eight_taps(0), load_eight_taps(8)};
#endif
}

void add_row_gradient(const row_gradient& p) {
  using block = twice<lanes>;
  const auto n = static_cast<int64_t>(p.n), blocks = (n - 1) / 16 + 1;
  const bool has_lower = p.lower_weight != 0, is_same_row = has_lower && p.upper == p.lower;
  const auto load = [n](const float* row, int64_t i) {
    return bounded_row<f32>{row, 0, n, 0}.load<block>(16 * i);
  };
  for (int64_t i = 0; i < blocks; ++i) {
    block a = load(p.upper, i), b = has_lower && !is_same_row ? load(p.lower, i) : a;
    for (size_t k = 0; k < p.taps_per_element; ++k) {
      const block gradient = load_gradient_taps(p.out_delta, p.taps[static_cast<int64_t>(k) * blocks + i]);
      a = a + block(p.upper_weight) * gradient;
      if (is_same_row) a = a + block(p.lower_weight) * gradient;
      else b = b + block(p.lower_weight) * gradient;
    }
    store_first_lanes<f32>(p.upper + 16 * i, a, n - 16 * i);
    if (has_lower && !is_same_row) store_first_lanes<f32>(p.lower + 16 * i, b, n - 16 * i);
  }
}

template <class E> void blend_rows(const float* upper, const float* lower, float weight, size_t n, void* out) {
  auto* const out_row = static_cast<typename E::type*>(out);
  if (weight == 0) return transform_blocks<E>(out_row, n, [](lanes x) { return x; }, contiguous<f32>{upper});
  const auto blend = [=]<class V>(V x, V y) { return V(1.0f - weight) * x + V(weight) * y; };
  const size_t blocks_end = n - n % 16;
  for (size_t i = 0; i < blocks_end; i += 16)
    store_blocks<E>(out_row + i, blend(twice<lanes>::load(upper + i), twice<lanes>::load(lower + i)));
  transform_blocks<E>(out_row + blocks_end, n - blocks_end, blend, contiguous<f32>{upper + blocks_end},
                      contiguous<f32>{lower + blocks_end});
}

// --- Pixels --------------------------------------------------------------------------------------------------------

// Returns the element that is the mirror image of position i outside an axis of n elements. `symmetric` padding repeats
// the element at the edge, and `reflection` doesn't.
int64_t mirror_index(pixel_padding padding, int64_t n, int64_t i) {
  const bool repeats_edge = padding == pixel_padding::symmetric;
  if (i < 0) i = -i - repeats_edge;
  const int64_t period = std::max<int64_t>(1, 2 * n - 2 + 2 * repeats_edge);
  i %= period;
  return i < n ? i : period - i - repeats_edge;
}

// Returns the elements that replace eight positions outside the axis, or -1 for constant padding.
int_lanes apply_padding(pixel_padding padding, int64_t n, int_lanes positions) {
  const int_lanes last(static_cast<int32_t>(std::min<int64_t>(n - 1, (1 << 30) + 1))),
      clamped = min(max(positions, int_lanes(0)), last);
  if (n <= 0 || padding == pixel_padding::border) return clamped;
  if (padding == pixel_padding::constant) return select(clamped == positions, positions, int_lanes(-1));
  int32_t elements[8];
  positions.store(elements);
  for (int32_t& position : elements)
    if (position < 0 || position >= n) position = static_cast<int32_t>(mirror_index(padding, n, position));
  return int_lanes::load(elements);
}

// Eight positions along an axis. `first` and `second` are the elements before and after each position, and `fraction`
// is the distance from the first one. With `is_nearest`, both are the nearest element.
struct axis_positions {
  lanes fraction;
  int_lanes first, second;

  axis_positions(lanes coordinates, const coordinate_transform& transform, bool is_nearest) {
    const lanes position = (coordinates + lanes(transform.offset)) * lanes(transform.scale) + lanes(transform.shift),
                clamped = min(max(position, lanes(-0x1p30f)), lanes(0x1p30f));
    if (is_nearest) {                    // halves are rounded away from zero
      const lanes almost_half = lanes(0x1.fffffep-2f) | (clamped & lanes(-0.0f));
      first = second = truncate_to_int(clamped + almost_half);
      return;
    }
    const lanes floored = floor(clamped);
    fraction = position - floored;
    first = truncate_to_int(floored), second = first + int_lanes(1);
  }
  // The sign bit of a lane is set if one of its elements is outside of an axis of n elements.
  int_lanes find_outside(int64_t n) const {
    return first | (int_lanes(static_cast<int32_t>(std::min<int64_t>(n, 1 << 30) - 1)) - second);
  }
  void apply_padding_mode(pixel_padding padding, int64_t n) {
    first = apply_padding(padding, n, first), second = apply_padding(padding, n, second);
  }
};

void locate_pixels(const sampled_plane& plane, const float* xs, const coordinate_transform& x_transform,
                   const float* ys, const coordinate_transform& y_transform, size_t n, pixel_block* pixels) {
  const auto [height, width, row_stride, column_stride, padding, is_nearest] = plane;
  const bool is_small = height * row_stride + width * column_stride < (int64_t{1} << 31);
  const auto store_offsets = [=](int_lanes row, int_lanes column, int64_t(&offsets)[8]) {
    if (is_small) {
      const int_lanes offset = row * int_lanes(static_cast<int32_t>(row_stride)) +
                               column * int_lanes(static_cast<int32_t>(column_stride));
      return extend_sign(offset | shift_right(row | column, 31)).store(offsets);
    }
    int32_t rows[8], columns[8];
    row.store(rows), column.store(columns);
    for (size_t k = 0; k < 8; ++k)
      offsets[k] = rows[k] < 0 || columns[k] < 0 ? -1 : rows[k] * row_stride + columns[k] * column_stride;
  };
  for (size_t i = 0; i < n; i += 8, ++pixels) {
    const auto load_coordinates = [=](const float* coordinates) {
      if (n - i >= 8) return lanes::load(coordinates + i);
      float last[8];
      for (size_t k = 0; k < 8; ++k) last[k] = coordinates[std::min(i + k, n - 1)];
      return lanes::load(last);
    };
    axis_positions x(load_coordinates(xs), x_transform, is_nearest), y(load_coordinates(ys), y_transform, is_nearest);
    const bool are_inside = mask_bits(from_bits(x.find_outside(width) | y.find_outside(height))) == 0;
    if (!are_inside) x.apply_padding_mode(padding, width), y.apply_padding_mode(padding, height);
    pixels->are_inside_image = are_inside && (column_stride == 1 || is_nearest);  // neighbours are loaded in pairs
    store_offsets(y.first, x.first, pixels->upper_left);
    if (is_nearest) continue;
    x.fraction.store(pixels->x_fraction), y.fraction.store(pixels->y_fraction);
    if (pixels->are_inside_image) continue;
    store_offsets(y.first, x.second, pixels->upper_right);
    store_offsets(y.second, x.first, pixels->lower_left), store_offsets(y.second, x.second, pixels->lower_right);
  }
}

// Gathers eight elements. Negative offsets give the padding value.
template <class E>
lanes load_or_pad(const typename E::type* plane, const int64_t* offsets, const typename E::type& padding) {
  return gather_eight<E>([&](int i) { return *(offsets[i] < 0 ? &padding : plane + offsets[i]); });
}

template <class E> void load_pairs(const typename E::type* plane, const int64_t* offsets, lanes& left, lanes& right) {
  if constexpr (std::is_same_v<E, f32>) {
    load_adjacent_pairs(plane, offsets, left, right);
  } else {
    const auto pair = [&](int i) {
      int32_t bits;
      std::memcpy(&bits, plane + offsets[i], sizeof bits);
      return bits;
    };
    const int_lanes pairs(_mm_setr_epi32(pair(0), pair(1), pair(2), pair(3)),
                          _mm_setr_epi32(pair(4), pair(5), pair(6), pair(7)));
    left = E::to_fp32(to_words(pairs & int_lanes(0xffff)));
    right = E::to_fp32(to_words(shift_right_logical(pairs, 16)));
  }
}

// The four neighbours of eight pixels (upper left, upper right, lower left, lower right), and the fractions of their
// positions.
struct pixel_neighbours { lanes a, b, c, d, x, y; };
template <class E>
pixel_neighbours load_pixels(const pixel_block& block, const sampled_pixels& row, const typename E::type& padding) {
  const auto* const plane = static_cast<const typename E::type*>(row.plane);
  pixel_neighbours result;
  result.x = lanes::load(block.x_fraction), result.y = lanes::load(block.y_fraction);
  if (block.are_inside_image) {
    load_pairs<E>(plane, block.upper_left, result.a, result.b);
    load_pairs<E>(plane + row.row_stride, block.upper_left, result.c, result.d);
    return result;
  }
  const auto load_neighbours = [&](const int64_t* offsets) { return load_or_pad<E>(plane, offsets, padding); };
  result.a = load_neighbours(block.upper_left), result.b = load_neighbours(block.upper_right);
  result.c = load_neighbours(block.lower_left), result.d = load_neighbours(block.lower_right);
  return result;
}

template <pixel_blend kind> lanes blend_pixels(const pixel_neighbours& p) {
  const lanes one(1.0f);
  if constexpr (kind == pixel_blend::weighted_sums) {
    const lanes upper = (one - p.x) * p.a + p.x * p.b, lower = (one - p.x) * p.c + p.x * p.d;
    return (one - p.y) * upper + p.y * lower;
  } else {
    const lanes upper = p.a + p.x * (p.b - p.a), lower = p.c + p.x * (p.d - p.c);
    return upper + p.y * (lower - upper);
  }
}

// Stores the first n lanes, `stride` elements apart.
template <class E, class V>
void store_strided(typename E::type* out, ptrdiff_t stride, const V& x, size_t n) {
  if (stride == 1) return store_first_lanes<E>(out, x, static_cast<int64_t>(n));
  typename E::type results[lane_count<V>];
  store_blocks<E>(results, x);
  for (size_t k = 0; k < n; ++k) out[static_cast<ptrdiff_t>(k) * stride] = results[k];
}

template <class E, pixel_blend kind> [[gnu::flatten]] void blend(const sampled_pixels& row) {
  auto* const out = static_cast<typename E::type*>(row.out);
  const auto padding = from_float<typename E::type>(row.padding_value);
  for (size_t i = 0; i < row.count; i += 8)
    store_strided<E>(out + static_cast<ptrdiff_t>(i) * row.out_stride, row.out_stride,
                     blend_pixels<kind>(load_pixels<E>(row.pixels[i / 8], row, padding)),
                     std::min<size_t>(8, row.count - i));
}

template <class E> void copy(const sampled_pixels& row) {
  using T = typename E::type;
  const auto* const plane = static_cast<const T*>(row.plane);
  const T padding = from_float<T>(row.padding_value);
  const ptrdiff_t out_stride = row.out_stride;
  T* out = static_cast<T*>(row.out);
  for (size_t i = 0; i < row.count; i += 8, out += 8 * out_stride) {
    const pixel_block& block = row.pixels[i / 8];
    const int64_t* const offsets = block.upper_left;
    if (block.are_inside_image && out_stride == 1 && row.count - i >= 8) {
      for (size_t k = 0; k < 8; ++k) out[k] = plane[offsets[k]];
      continue;
    }
    for (size_t k = 0; k < std::min<size_t>(8, row.count - i); ++k)
      out[static_cast<ptrdiff_t>(k) * out_stride] = offsets[k] < 0 ? padding : plane[offsets[k]];
  }
}

// --- Crops ----------------------------------------------------------------------------------------------------------

// Computes a block of columns, beginning with column i, in all rows of the grid.
template <class E, class V, class Elements>
void sample_grid_columns(const sampled_grid& p, size_t i, const Elements& elements) {
  using T = typename E::type;
  const auto* const in = static_cast<const T*>(p.in);
  auto* out = static_cast<T*>(p.out) + static_cast<ptrdiff_t>(i) * p.out_column_stride;
  const grid_columns& columns = p.columns[i / 16];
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
  for (size_t r = 0; r < p.row_count; ++r, out += p.out_row_stride) {
    const tap_pair& row = p.rows[r];
    V a, b, c, d;
    elements.load(in + row.first, a, b), elements.load(in + row.second, c, d);
    if constexpr (requires { elements.prefetch(in); })
      if (p.prefetch_offset)
        elements.prefetch(in + row.first + p.prefetch_offset), elements.prefetch(in + row.second + p.prefetch_offset);
    const V upper = sum(product(a, row.first_weight, left), product(b, row.first_weight, right));
    store_strided<E>(out, p.out_column_stride,
                     sum(sum(upper, product(c, row.second_weight, left)), product(d, row.second_weight, right)), n);
  }
}

#ifdef __AVX512F__
// Computes sixteen columns if their elements span less than 64 elements of a row. Returns false if they don't.
template <class E> bool sample_near_columns(const sampled_grid& p, size_t i) {
  const auto& [left, right, left_weight, right_weight] = p.columns[i / 16];
  const auto [first, last] = std::minmax({left[0], left[15], right[0], right[15]});
  if (last - first >= 64) return false;
  const auto to_indices = [from = _mm512_set1_epi64(first)](const int64_t* offsets) {
    const auto to_eight_indices = [&](const int64_t* eight_offsets) {
      return _mm512_cvtepi64_epi32(_mm512_sub_epi64(_mm512_loadu_si512(eight_offsets), from));
    };
    return _mm512_inserti64x4(_mm512_castsi256_si512(to_eight_indices(offsets)), to_eight_indices(offsets + 8), 1);
  };
  const auto sample_with = [&]<size_t n>(std::integral_constant<size_t, n>) {
    sample_grid_columns<E, lane_pair>(
        p, i, near_elements<E, n>{first, last - first + 1, to_indices(left), to_indices(right)});
  };
  if (last - first < 16) sample_with(std::integral_constant<size_t, 1>{});
  else if (last - first < 32) sample_with(std::integral_constant<size_t, 2>{});
  else sample_with(std::integral_constant<size_t, 4>{});
  return true;
}
#endif

// Gathers columns at any distance. The hardware prefetcher doesn't detect where the next plane needs them, so they are
// prefetched.
template <class E> struct far_elements {
  using T = typename E::type;
  const int64_t *left, *right;
  void load(const T* row, lanes& a, lanes& b) const {
    if (right[0] == left[0] + 1 && right[7] == left[7] + 1) return load_pairs<E>(row, left, a, b);
    a = gather_eight<E>([&](int k) { return row[left[k]]; }), b = gather_eight<E>([&](int k) { return row[right[k]]; });
  }
  void load(const T* row, twice<lanes>& a, twice<lanes>& b) const {
    lanes x[2], y[2];
    load(row, x[0], y[0]), far_elements{left + 8, right + 8}.load(row, x[1], y[1]);
    a = {x[0], x[1]}, b = {y[0], y[1]};
  }
  [[gnu::always_inline]] void prefetch(const T* row) const {
    for (int k = 0; k < 8; ++k) __builtin_prefetch(row + left[k]);
  }
};

template <class E> void sample_grid(const sampled_grid& p) {
  for (size_t i = 0; i < p.column_count; i += 16) {
#ifdef __AVX512F__
    if (sample_near_columns<E>(p, i)) continue;
#endif
    const far_elements<E> elements{p.columns[i / 16].left, p.columns[i / 16].right};
    if (p.column_count - i <= 8) sample_grid_columns<E, lanes>(p, i, elements);
    else sample_grid_columns<E, twice<lanes>>(p, i, elements);
  }
}

template <class E>
constexpr sampling_type_kernels kernels = {
    {blend<E, pixel_blend::weighted_sums>, blend<E, pixel_blend::lerps>}, copy<E>, blend_rows<E>, sample_grid<E>};

}  // namespace

extern const sampling_kernels sampling_table;
const sampling_kernels sampling_table = {{kernels<f32>, kernels<f16>, kernels<b16>},
                                         resize_rows,
                                         {gather<uint16_t>, gather<uint32_t>},
                                         add_row_gradient,
                                         locate_pixels};

}  // namespace velt::VELT_ISA
