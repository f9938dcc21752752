#include "kernels/sampling/sampling_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/rounded.h"

namespace velt::VELT_ISA {
namespace {

// --- Rows ----------------------------------------------------------------------------------------------------------

// Loads eight pairs of adjacent elements, row[offsets[i]] and row[offsets[i] + 1], with one load for each pair.
template <class Offset>
[[gnu::always_inline]] inline void load_adjacent_pairs(const float* row, const Offset* offsets, lanes& left,
                                                       lanes& right) {
  const auto load_two_pairs = [&](int i) {
    const __m128 low = _mm_castsi128_ps(_mm_loadu_si64(row + offsets[i]));
    return _mm_loadh_pi(low, reinterpret_cast<const __m64*>(row + offsets[i + 1]));
  };
  const __m128 a = load_two_pairs(0), b = load_two_pairs(2), c = load_two_pairs(4), d = load_two_pairs(6);
  deinterleave(concatenate_halves(a, b), concatenate_halves(c, d), left, right);
}

#ifdef __AVX512F__
// Returns positions[i] - positions[0] for sixteen positions. Kernels load adjacent elements from positions[0] on, and
// permute them with these indices. For small distances, this is faster than gathering the elements.
__m512i offsets_from_first(const int32_t* positions) {
  return _mm512_sub_epi32(_mm512_loadu_si512(positions), _mm512_set1_epi32(positions[0]));
}
template <size_t n> lane_pair permute_lanes(const lane_pair (&registers)[n], __m512i indices) {
  if constexpr (n == 1) {
    return _mm512_permutexvar_ps(indices, registers[0].v);
  } else if constexpr (n == 2) {
    return _mm512_permutex2var_ps(registers[0].v, indices, registers[1].v);
  } else {
    return _mm512_mask_mov_ps(_mm512_permutex2var_ps(registers[0].v, indices, registers[1].v),
                              _mm512_test_epi32_mask(indices, _mm512_set1_epi32(32)),
                              _mm512_permutex2var_ps(registers[2].v, indices, registers[3].v));
  }
}

// Loads up to 16 * n adjacent elements of a row into registers. Permutes them to get the left and the right neighbors
// from which sixteen output pixels are interpolated.
template <class E, size_t n> struct permuted_pairs {
  int64_t first_position, available_elements;
  __m512i left_indices, right_indices;   // indices relative to `first_position`
  void load(const typename E::type* row, lane_pair& left_elements, lane_pair& right_elements) const {
    const bounded_row<E> elements{row + first_position, 0, available_elements, 0};
    lane_pair registers[n];
    for (size_t k = 0; k < n; ++k) registers[k] = elements.template load<lane_pair>(static_cast<int64_t>(16 * k));
    left_elements = permute_lanes(registers, left_indices), right_elements = permute_lanes(registers, right_indices);
  }
};

template <size_t n>
void resize_block_by_permutation(const float* const* rows, size_t row_count, int32_t row_length, const tap_block& taps,
                                 float* const* out, size_t out_column) {
  const int32_t first_position = taps.positions[0], available_elements = row_length - first_position;
  const __m512i left_indices = offsets_from_first(taps.positions),
                right_indices = _mm512_min_epi32(_mm512_add_epi32(left_indices, _mm512_set1_epi32(1)),
                                                 _mm512_set1_epi32(available_elements - 1));
  const permuted_pairs<f32, n> elements{first_position, available_elements, left_indices, right_indices};
  const lane_pair right_weight = lane_pair::load(taps.weights), left_weight = lane_pair(1.0f) - right_weight;
  for (size_t row = 0; row < row_count; ++row) {
    // prefetches elements further along the row
    for (size_t k = 0; k < n; ++k) __builtin_prefetch(rows[row] + first_position + 256 + 16 * k);
    lane_pair left_elements, right_elements;
    elements.load(rows[row], left_elements, right_elements);
    (left_weight * left_elements + right_weight * right_elements).store(out[row] + out_column);
  }
}
#endif

void resize_rows(const float* const* rows, size_t row_count, size_t row_length, const tap_block* taps,
                 size_t output_length, float* const* out) {
  const auto last_position = static_cast<int32_t>(row_length - 1);
  for (size_t i = 0; i < output_length; i += 16, ++taps) {
    const auto& [positions, weights] = *taps;
#ifdef __AVX512F__
    if (const int32_t span = positions[15] - positions[0]; span < 63) {
      const auto resize_block = span < 15   ? resize_block_by_permutation<1>
                                : span < 31 ? resize_block_by_permutation<2>
                                            : resize_block_by_permutation<4>;
      resize_block(rows, row_count, last_position + 1, *taps, out, i);
      continue;
    }
#endif
    for (size_t k = 0; k < 16; k += 8) {
      const lanes right_weight = lanes::load(weights + k), left_weight = lanes(1.0f) - right_weight;
      const auto store_blend = [&](size_t r, lanes left, lanes right) {
        (left_weight * left + right_weight * right).store(out[r] + i + k);
      };
      if (positions[k + 7] < last_position) {
        for (size_t r = 0; r < row_count; ++r) {
          lanes left, right;
          if (last_position >= 1024)                 // for shorter rows, the hardware prefetcher is sufficient
            for (size_t j = k; j < k + 8; j += 2) __builtin_prefetch(rows[r] + positions[j] + 256);
          load_adjacent_pairs(rows[r], positions + k, left, right);
          store_blend(r, left, right);
        }
        continue;
      }
      for (size_t r = 0; r < row_count; ++r) {
        float left[8], right[8];
        for (size_t j = 0; j < 8; ++j)
          left[j] = rows[r][positions[k + j]], right[j] = rows[r][std::min(positions[k + j] + 1, last_position)];
        store_blend(r, lanes::load(left), lanes::load(right));
      }
    }
  }
}

template <class T>
void gather_elements(const void* in, [[maybe_unused]] size_t row_length, const int32_t* positions, size_t output_count,
                     void* out) {
  const T* const row = static_cast<const T*>(in);
  T* const out_row = static_cast<T*>(out);
  size_t i = 0;
#ifdef __AVX512F__
  for (; i < output_count && positions[i + 15] - positions[i] < 16; i += 16) {
    const auto load_mask =
                   static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, row_length - size_t(positions[i]))) - 1),
               store_mask = static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, output_count - i)) - 1);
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
  for (; i < output_count; ++i) out_row[i] = row[positions[i]];
}

// Returns weight * out_delta[position] for sixteen taps. A negative weight marks a missing tap, for which the result is
// -0, because adding -0 doesn't change any sum.
twice<lanes> load_weighted_deltas(const float* out_delta, const tap_block& taps) {
  const auto& [positions, weights] = taps;
  const auto load_four = [&](int i) {
    return _mm_setr_ps(out_delta[positions[i]], out_delta[positions[i + 1]], out_delta[positions[i + 2]],
                       out_delta[positions[i + 3]]);
  };
#ifdef __AVX512F__
  const lane_pair weight = lane_pair::load(weights);
  lane_pair elements;
  if (positions[15] - positions[0] < 32) {
    const float* const first_delta = out_delta + positions[0];
    elements = _mm512_permutex2var_ps(_mm512_loadu_ps(first_delta), offsets_from_first(positions),
                                      _mm512_loadu_ps(first_delta + 16));
  } else {
    elements =
        lane_pair(concatenate_halves(load_four(0), load_four(4)), concatenate_halves(load_four(8), load_four(12)));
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

void add_row_gradient(const row_gradient& args) {
  using float_vector = twice<lanes>;
  const auto row_length = static_cast<int64_t>(args.row_length), block_count = (row_length - 1) / 16 + 1;
  const bool has_lower_row = args.lower_weight != 0, is_same_row = has_lower_row && args.upper_row == args.lower_row;
  const auto load_block = [row_length](const float* row, int64_t i) {
    return bounded_row<f32>{row, 0, row_length, 0}.load<float_vector>(16 * i);
  };
  for (int64_t i = 0; i < block_count; ++i) {
    float_vector upper_sums = load_block(args.upper_row, i),
                 lower_sums = has_lower_row && !is_same_row ? load_block(args.lower_row, i) : upper_sums;
    for (size_t k = 0; k < args.taps_per_element; ++k) {
      const float_vector gradient =
          load_weighted_deltas(args.out_delta, args.taps[static_cast<int64_t>(k) * block_count + i]);
      upper_sums = upper_sums + float_vector(args.upper_weight) * gradient;
      if (is_same_row) upper_sums = upper_sums + float_vector(args.lower_weight) * gradient;
      else lower_sums = lower_sums + float_vector(args.lower_weight) * gradient;
    }
    store_first_lanes<f32>(args.upper_row + 16 * i, upper_sums, row_length - 16 * i);
    if (has_lower_row && !is_same_row) store_first_lanes<f32>(args.lower_row + 16 * i, lower_sums, row_length - 16 * i);
  }
}

template <class E> void blend_rows(const float* upper, const float* lower, float weight, size_t row_length, void* out) {
  auto* const out_row = static_cast<typename E::type*>(out);
  if (weight == 0)
    return transform_blocks<E>(out_row, row_length, [](lanes x) { return x; }, contiguous_reader<f32>{upper});
  const auto blend = [=]<class V>(V x, V y) { return V(1.0f - weight) * x + V(weight) * y; };
  const size_t blocks_end = row_length - row_length % 16;
  for (size_t i = 0; i < blocks_end; i += 16)
    store_blocks<E>(out_row + i, blend(twice<lanes>::load(upper + i), twice<lanes>::load(lower + i)));
  transform_blocks<E>(out_row + blocks_end, row_length - blocks_end, blend, contiguous_reader<f32>{upper + blocks_end},
                      contiguous_reader<f32>{lower + blocks_end});
}

// --- Pixels --------------------------------------------------------------------------------------------------------

// Returns the index of the element that a position outside the axis is mirrored to. `symmetric` padding repeats the
// element at the edge, and `reflection` doesn't.
int64_t mirror_index(pixel_padding padding, int64_t axis_size, int64_t position) {
  const bool repeats_edge = padding == pixel_padding::symmetric;
  if (position < 0) position = -position - repeats_edge;
  const int64_t period = std::max<int64_t>(1, 2 * axis_size - 2 + 2 * repeats_edge);
  position %= period;
  return position < axis_size ? position : period - position - repeats_edge;
}

// Replaces positions outside the axis by those that the padding mode uses instead, or by -1 for constant padding.
int_lanes replace_outside_positions(pixel_padding padding, int64_t axis_size, int_lanes positions) {
  const int_lanes last_position(static_cast<int32_t>(std::min<int64_t>(axis_size - 1, (1 << 30) + 1))),
      clamped = min(max(positions, int_lanes(0)), last_position);
  if (axis_size <= 0 || padding == pixel_padding::border) return clamped;
  if (padding == pixel_padding::constant) return select(clamped == positions, positions, int_lanes(-1));
  int32_t position_values[8];
  positions.store(position_values);
  for (int32_t& position : position_values)
    if (position < 0 || position >= axis_size)
      position = static_cast<int32_t>(mirror_index(padding, axis_size, position));
  return int_lanes::load(position_values);
}

// Eight positions along an axis. Each position is between the elements `index_before` and `index_after`, and `fraction`
// is its distance from the first of them. With `is_nearest`, both indices are that of the nearest element.
struct axis_positions {
  lanes fraction;
  int_lanes index_before, index_after;

  axis_positions(lanes coordinates, const coordinate_transform& transform, bool is_nearest) {
    const lanes position = (coordinates + lanes(transform.offset)) * lanes(transform.scale) + lanes(transform.shift),
                clamped = min(max(position, lanes(-0x1p30f)), lanes(0x1p30f));
    if (is_nearest) {                    // rounds halves away from zero
      const lanes almost_half = lanes(0x1.fffffep-2f) | (clamped & lanes(-0.0f));
      index_before = index_after = truncate_to_int(clamped + almost_half);
      return;
    }
    const lanes floored = floor(clamped);
    fraction = position - floored;
    index_before = truncate_to_int(floored), index_after = index_before + int_lanes(1);
  }
  // Returns lanes whose sign bit is set if `index_before` or `index_after` is outside the axis.
  int_lanes sign_bits_if_outside(int64_t axis_size) const {
    return index_before | (int_lanes(static_cast<int32_t>(std::min<int64_t>(axis_size, 1 << 30) - 1)) - index_after);
  }
  void apply_padding_mode(pixel_padding padding, int64_t axis_size) {
    index_before = replace_outside_positions(padding, axis_size, index_before),
    index_after = replace_outside_positions(padding, axis_size, index_after);
  }
};

void locate_pixels(const sampled_plane& plane, const float* xs, const coordinate_transform& x_transform,
                   const float* ys, const coordinate_transform& y_transform, size_t pixel_count, pixel_block* pixels) {
  const auto [height, width, row_stride, column_stride, padding, is_nearest] = plane;
  const bool fits_int32 = height * row_stride + width * column_stride < (int64_t{1} << 31);
  const auto store_offsets = [=](int_lanes row, int_lanes column, int64_t(&offsets)[8]) {
    if (fits_int32) {
      const int_lanes offset = row * int_lanes(static_cast<int32_t>(row_stride)) +
                               column * int_lanes(static_cast<int32_t>(column_stride));
      return sign_extend(offset | shift_right(row | column, 31)).store(offsets);
    }
    int32_t rows[8], columns[8];
    row.store(rows), column.store(columns);
    for (size_t k = 0; k < 8; ++k)
      offsets[k] = rows[k] < 0 || columns[k] < 0 ? -1 : rows[k] * row_stride + columns[k] * column_stride;
  };
  for (size_t i = 0; i < pixel_count; i += 8, ++pixels) {
    const auto load_coordinates = [=](const float* coordinates) {
      if (pixel_count - i >= 8) return lanes::load(coordinates + i);
      float last_coordinates[8];
      for (size_t k = 0; k < 8; ++k) last_coordinates[k] = coordinates[std::min(i + k, pixel_count - 1)];
      return lanes::load(last_coordinates);
    };
    axis_positions x(load_coordinates(xs), x_transform, is_nearest), y(load_coordinates(ys), y_transform, is_nearest);
    const bool are_inside = mask_bits(from_bits(x.sign_bits_if_outside(width) | y.sign_bits_if_outside(height))) == 0;
    if (!are_inside) x.apply_padding_mode(padding, width), y.apply_padding_mode(padding, height);
    // inside the image, interpolation loads left and right elements in pairs, which needs contiguous columns
    pixels->are_inside_image = are_inside && (column_stride == 1 || is_nearest);
    store_offsets(y.index_before, x.index_before, pixels->upper_left);
    if (is_nearest) continue;
    x.fraction.store(pixels->x_fraction), y.fraction.store(pixels->y_fraction);
    if (pixels->are_inside_image) continue;
    store_offsets(y.index_before, x.index_after, pixels->upper_right);
    store_offsets(y.index_after, x.index_before, pixels->lower_left),
        store_offsets(y.index_after, x.index_after, pixels->lower_right);
  }
}

// Gathers eight elements. Returns the padding value for negative offsets.
template <class E>
lanes load_or_pad(const typename E::type* plane, const int64_t* offsets, const typename E::type& padding_value) {
  return gather_eight<E>([&](int i) { return *(offsets[i] < 0 ? &padding_value : plane + offsets[i]); });
}

template <class E> void load_pairs(const typename E::type* plane, const int64_t* offsets, lanes& left, lanes& right) {
  if constexpr (std::is_same_v<E, f32>) {
    load_adjacent_pairs(plane, offsets, left, right);
  } else {
    const auto load_pair_bits = [&](int i) {
      int32_t bits;
      std::memcpy(&bits, plane + offsets[i], sizeof bits);
      return bits;
    };
    const int_lanes pairs(_mm_setr_epi32(load_pair_bits(0), load_pair_bits(1), load_pair_bits(2), load_pair_bits(3)),
                          _mm_setr_epi32(load_pair_bits(4), load_pair_bits(5), load_pair_bits(6), load_pair_bits(7)));
    left = E::to_fp32(to_words(pairs & int_lanes(0xffff)));
    right = E::to_fp32(to_words(shift_right_logical(pairs, 16)));
  }
}

// For each of eight pixels, the four elements around it, and its position between them.
struct pixel_corners { lanes upper_left, upper_right, lower_left, lower_right, x_fraction, y_fraction; };
template <class E>
pixel_corners load_corners(const pixel_block& block, const sampled_pixels& args,
                           const typename E::type& padding_value) {
  const auto* const plane = static_cast<const typename E::type*>(args.in_plane);
  pixel_corners corners;
  corners.x_fraction = lanes::load(block.x_fraction), corners.y_fraction = lanes::load(block.y_fraction);
  if (block.are_inside_image) {
    load_pairs<E>(plane, block.upper_left, corners.upper_left, corners.upper_right);
    load_pairs<E>(plane + args.row_stride, block.upper_left, corners.lower_left, corners.lower_right);
    return corners;
  }
  const auto load_corner = [&](const int64_t* offsets) { return load_or_pad<E>(plane, offsets, padding_value); };
  corners.upper_left = load_corner(block.upper_left), corners.upper_right = load_corner(block.upper_right);
  corners.lower_left = load_corner(block.lower_left), corners.lower_right = load_corner(block.lower_right);
  return corners;
}

template <pixel_blend formula> lanes blend_pixels(const pixel_corners& corners) {
  const lanes one(1.0f);
  if constexpr (formula == pixel_blend::weighted_sums) {
    const lanes upper = (one - corners.x_fraction) * corners.upper_left + corners.x_fraction * corners.upper_right,
                lower = (one - corners.x_fraction) * corners.lower_left + corners.x_fraction * corners.lower_right;
    return (one - corners.y_fraction) * upper + corners.y_fraction * lower;
  } else {
    const lanes upper = corners.upper_left + corners.x_fraction * (corners.upper_right - corners.upper_left),
                lower = corners.lower_left + corners.x_fraction * (corners.lower_right - corners.lower_left);
    return upper + corners.y_fraction * (lower - upper);
  }
}

// Stores the first value_count lanes of a vector, `stride` elements apart.
template <class E, class V>
void store_strided(typename E::type* out, ptrdiff_t stride, const V& values, size_t value_count) {
  if (stride == 1) return store_first_lanes<E>(out, values, static_cast<int64_t>(value_count));
  typename E::type results[lane_count<V>];
  store_blocks<E>(results, values);
  for (size_t k = 0; k < value_count; ++k) out[static_cast<ptrdiff_t>(k) * stride] = results[k];
}

template <class E, pixel_blend formula> [[gnu::flatten]] void sample_interpolated(const sampled_pixels& args) {
  auto* const out = static_cast<typename E::type*>(args.out);
  const auto padding_value = from_float<typename E::type>(args.padding_value);
  for (size_t i = 0; i < args.pixel_count; i += 8)
    store_strided<E>(out + static_cast<ptrdiff_t>(i) * args.out_stride, args.out_stride,
                     blend_pixels<formula>(load_corners<E>(args.pixel_blocks[i / 8], args, padding_value)),
                     std::min<size_t>(8, args.pixel_count - i));
}

template <class E> void sample_nearest(const sampled_pixels& args) {
  using T = typename E::type;
  const auto* const plane = static_cast<const T*>(args.in_plane);
  const T padding_value = from_float<T>(args.padding_value);
  const ptrdiff_t out_stride = args.out_stride;
  T* out = static_cast<T*>(args.out);
  for (size_t i = 0; i < args.pixel_count; i += 8, out += 8 * out_stride) {
    const pixel_block& block = args.pixel_blocks[i / 8];
    const int64_t* const offsets = block.upper_left;
    if (block.are_inside_image && out_stride == 1 && args.pixel_count - i >= 8) {
      for (size_t k = 0; k < 8; ++k) out[k] = plane[offsets[k]];
      continue;
    }
    for (size_t k = 0; k < std::min<size_t>(8, args.pixel_count - i); ++k)
      out[static_cast<ptrdiff_t>(k) * out_stride] = offsets[k] < 0 ? padding_value : plane[offsets[k]];
  }
}

// --- Crops ----------------------------------------------------------------------------------------------------------

// Computes a vector of columns, beginning with first_column, in all rows of the grid. `element_pairs` loads the left
// and right elements between which these columns are interpolated.
template <class E, class V, class Elements>
void sample_grid_columns(const sampled_grid& args, size_t first_column, const Elements& element_pairs) {
  using T = typename E::type;
  const auto* const in = static_cast<const T*>(args.in);
  auto* out = static_cast<T*>(args.out) + static_cast<ptrdiff_t>(first_column) * args.out_column_stride;
  const column_tap_block& columns = args.column_blocks[first_column / 16];
  const V left_weight = V::load(columns.left_weights), right_weight = V::load(columns.right_weights);
  const size_t column_count = std::min(lane_count<V>, args.column_count - first_column);
  const auto multiply_by_weights = [](V x, float vertical, V horizontal) {
    if constexpr (std::is_same_v<E, b16>) return rounded<E>(rounded<E>(x * V(vertical)) * horizontal);
    else return x * V(vertical) * horizontal;
  };
  const auto add = [](V x, V y) {
    if constexpr (std::is_same_v<E, b16>) return rounded<E>(x + y);
    else return x + y;
  };
  for (size_t r = 0; r < args.row_count; ++r, out += args.out_row_stride) {
    const tap_pair& row = args.row_taps[r];
    V upper_left, upper_right, lower_left, lower_right;
    element_pairs.load(in + row.first_offset, upper_left, upper_right),
        element_pairs.load(in + row.second_offset, lower_left, lower_right);
    if constexpr (requires { element_pairs.prefetch(in); })
      if (args.prefetch_offset)
        element_pairs.prefetch(in + row.first_offset + args.prefetch_offset),
            element_pairs.prefetch(in + row.second_offset + args.prefetch_offset);
    const V upper = add(multiply_by_weights(upper_left, row.first_weight, left_weight),
                        multiply_by_weights(upper_right, row.first_weight, right_weight));
    store_strided<E>(out, args.out_column_stride,
                     add(add(upper, multiply_by_weights(lower_left, row.second_weight, left_weight)),
                         multiply_by_weights(lower_right, row.second_weight, right_weight)),
                     column_count);
  }
}

#ifdef __AVX512F__
// Computes sixteen columns if the elements that they need are within 64 adjacent elements of a row. Otherwise returns
// false.
template <class E> bool try_sample_by_permutation(const sampled_grid& args, size_t first_column) {
  const auto& [left_offsets, right_offsets, left_weights, right_weights] = args.column_blocks[first_column / 16];
  const auto [min_offset, max_offset] =
      std::minmax({left_offsets[0], left_offsets[15], right_offsets[0], right_offsets[15]});
  if (max_offset - min_offset >= 64) return false;
  const auto to_indices = [first_offset = _mm512_set1_epi64(min_offset)](const int64_t* offsets) {
    const auto to_eight_indices = [&](const int64_t* eight_offsets) {
      return _mm512_cvtepi64_epi32(_mm512_sub_epi64(_mm512_loadu_si512(eight_offsets), first_offset));
    };
    return _mm512_inserti64x4(_mm512_castsi256_si512(to_eight_indices(offsets)), to_eight_indices(offsets + 8), 1);
  };
  const auto sample_from_registers = [&]<size_t n>(std::integral_constant<size_t, n>) {
    sample_grid_columns<E, lane_pair>(args, first_column,
                                      permuted_pairs<E, n>{min_offset, max_offset - min_offset + 1,
                                                           to_indices(left_offsets), to_indices(right_offsets)});
  };
  if (max_offset - min_offset < 16) sample_from_registers(std::integral_constant<size_t, 1>{});
  else if (max_offset - min_offset < 32) sample_from_registers(std::integral_constant<size_t, 2>{});
  else sample_from_registers(std::integral_constant<size_t, 4>{});
  return true;
}
#endif

// Gathers the left and right elements of columns, which may be far apart. Also prefetches those of the next plane,
// because the hardware prefetcher doesn't detect this access pattern.
template <class E> struct gathered_pairs {
  using T = typename E::type;
  const int64_t *left_offsets, *right_offsets;
  void load(const T* row, lanes& left_elements, lanes& right_elements) const {
    if (right_offsets[0] == left_offsets[0] + 1 && right_offsets[7] == left_offsets[7] + 1)
      return load_pairs<E>(row, left_offsets, left_elements, right_elements);
    left_elements = gather_eight<E>([&](int k) { return row[left_offsets[k]]; }),
    right_elements = gather_eight<E>([&](int k) { return row[right_offsets[k]]; });
  }
  void load(const T* row, twice<lanes>& left_elements, twice<lanes>& right_elements) const {
    lanes left_halves[2], right_halves[2];
    load(row, left_halves[0], right_halves[0]),
        gathered_pairs{left_offsets + 8, right_offsets + 8}.load(row, left_halves[1], right_halves[1]);
    left_elements = {left_halves[0], left_halves[1]}, right_elements = {right_halves[0], right_halves[1]};
  }
  [[gnu::always_inline]] void prefetch(const T* row) const {
    for (int k = 0; k < 8; ++k) __builtin_prefetch(row + left_offsets[k]);
  }
};

template <class E> void sample_grid(const sampled_grid& args) {
  for (size_t first_column = 0; first_column < args.column_count; first_column += 16) {
#ifdef __AVX512F__
    if (try_sample_by_permutation<E>(args, first_column)) continue;
#endif
    const gathered_pairs<E> element_pairs{args.column_blocks[first_column / 16].left_offsets,
                                          args.column_blocks[first_column / 16].right_offsets};
    if (args.column_count - first_column <= 8) sample_grid_columns<E, lanes>(args, first_column, element_pairs);
    else sample_grid_columns<E, twice<lanes>>(args, first_column, element_pairs);
  }
}

template <class E>
constexpr sampling_type_kernels kernels = {
    {sample_interpolated<E, pixel_blend::weighted_sums>, sample_interpolated<E, pixel_blend::lerps>},
    sample_nearest<E>,
    blend_rows<E>,
    sample_grid<E>};

}  // namespace

extern const sampling_kernels sampling_table;
const sampling_kernels sampling_table = {{kernels<f32>, kernels<f16>, kernels<b16>},
                                         resize_rows,
                                         {gather_elements<uint16_t>, gather_elements<uint32_t>},
                                         add_row_gradient,
                                         locate_pixels};

}  // namespace velt::VELT_ISA
