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
    const __m128 first_pair = _mm_castsi128_ps(_mm_loadu_si64(row + offsets[i]));
    return _mm_loadh_pi(first_pair, reinterpret_cast<const __m64*>(row + offsets[i + 1]));
  };
  const lanes first_four_pairs = concatenate_halves(load_two_pairs(0), load_two_pairs(2));
  const lanes last_four_pairs = concatenate_halves(load_two_pairs(4), load_two_pairs(6));
  deinterleave(first_four_pairs, last_four_pairs, left, right);
}

#ifdef __AVX512F__
// Returns positions[i] - positions[0] for sixteen positions. Kernels load adjacent elements from positions[0] on, and
// permute them with these indices. For small distances, this is faster than gathering the elements.
__m512i offsets_from_first(const int32_t* positions) {
  return _mm512_sub_epi32(_mm512_loadu_si512(positions), _mm512_set1_epi32(positions[0]));
}

// Returns sixteen elements of 1, 2 or 4 registers. Index i selects lane i % 16 of register i / 16.
template <size_t n> lane_pair permute_lanes(const lane_pair (&registers)[n], __m512i indices) {
  if constexpr (n == 1) {
    return _mm512_permutexvar_ps(indices, registers[0].v);
  } else if constexpr (n == 2) {
    return _mm512_permutex2var_ps(registers[0].v, indices, registers[1].v);
  } else {
    // The instruction permutes only two registers, and ignores the bit of the index that selects the last two.
    const __m512 from_first_two = _mm512_permutex2var_ps(registers[0].v, indices, registers[1].v);
    const __m512 from_last_two = _mm512_permutex2var_ps(registers[2].v, indices, registers[3].v);
    const __mmask16 is_in_last_two = _mm512_test_epi32_mask(indices, _mm512_set1_epi32(32));
    return _mm512_mask_mov_ps(from_first_two, is_in_last_two, from_last_two);
  }
}

// Loads up to 16 * n adjacent elements of a row into registers. Permutes them to get the left and the right neighbors
// from which sixteen output pixels are interpolated.
template <class E, size_t n> struct permuted_pairs {
  int64_t first_position;
  bounded_row<E> available_elements;     // those from `first_position` on; `load` sets `data`
  __m512i left_indices, right_indices;   // indices relative to `first_position`

  void load(const typename E::type* row, lane_pair& left_elements, lane_pair& right_elements) const {
    bounded_row<E> elements = available_elements;        // has the masks for loads, which are the same for all rows
    elements.data = row + first_position;
    lane_pair registers[n];
    for (size_t k = 0; k < n; ++k) registers[k] = elements.template load<lane_pair>(static_cast<int64_t>(16 * k));
    left_elements = permute_lanes(registers, left_indices);
    right_elements = permute_lanes(registers, right_indices);
  }
  void prefetch(const typename E::type*) const {}  // the hardware prefetcher detects adjacent elements
};
#endif

// The rows that are resized horizontally in one call, and where their results are stored. Functions copy the members
// first: stores could alias them, so the compiler would reload them.
struct resized_rows {
  const float* const* in;
  float* const* out;
  size_t count;
  int32_t length;                        // number of elements of each input row
};

#ifdef __AVX512F__
// Computes sixteen columns of rows that are resized horizontally: out[i] = (1 - weights[i]) * row[positions[i]] +
// weights[i] * row[positions[i] + 1]. The elements must be within 16 * n adjacent elements of a row. These are loaded
// into n registers, from which permutations select the left and the right element of each column. The last element of
// the row is also used as the next one.
template <size_t n>
void resize_columns_by_permutation(const resized_rows& rows, const tap_block& taps, size_t first_column) {
  constexpr size_t prefetch_distance = 256;                  // in elements, further along the row
  const auto [in, out, row_count, row_length] = rows;
  const int32_t first_position = taps.positions[0], available_count = row_length - first_position;
  const __m512i left_indices = offsets_from_first(taps.positions);
  const __m512i next_indices = _mm512_add_epi32(left_indices, _mm512_set1_epi32(1));
  const __m512i last_index = _mm512_set1_epi32(available_count - 1);
  // For each row, `load` sets `data` to the element at `first_position`, so the indices count from there.
  const permuted_pairs<f32, n> element_pairs{
      .first_position = first_position,
      .available_elements = {.data = nullptr, .first = 0, .end = available_count, .outside_value = 0},
      .left_indices = left_indices,
      .right_indices = _mm512_min_epi32(next_indices, last_index)};
  const lane_pair right_weight = lane_pair::load(taps.weights);
  const lane_pair left_weight = lane_pair(1.0f) - right_weight;
  for (size_t r = 0; r < row_count; ++r) {
    for (size_t k = 0; k < n; ++k) __builtin_prefetch(in[r] + first_position + prefetch_distance + 16 * k);
    lane_pair left, right;
    element_pairs.load(in[r], left, right);
    (left_weight * left + right_weight * right).store(out[r] + first_column);
  }
}
#endif

// Computes eight columns of rows that are resized horizontally. Each column is interpolated between two adjacent
// elements inside the row, of which positions[i] is the left one. weights[i] is the weight of the right one.
void resize_columns_by_pairs(const resized_rows& rows, const int32_t* positions, const float* weights,
                             size_t first_column) {
  constexpr int32_t prefetch_distance = 256;                 // in elements
  const auto [in, out, row_count, row_length] = rows;
  const bool needs_prefetching = row_length > 1024;          // otherwise, the hardware prefetcher is sufficient
  const lanes right_weight = lanes::load(weights);
  const lanes left_weight = lanes(1.0f) - right_weight;
  for (size_t r = 0; r < row_count; ++r) {
    const float* const row = in[r];
    if (needs_prefetching)
      for (size_t k = 0; k < 8; k += 2) __builtin_prefetch(row + positions[k] + prefetch_distance);
    lanes left, right;
    load_adjacent_pairs(row, positions, left, right);
    (left_weight * left + right_weight * right).store(out[r] + first_column);
  }
}

// Computes eight columns at the end of rows that are resized horizontally, like `resize_columns_by_pairs`. The last
// element of the row is also used as the next one.
void resize_last_columns(const resized_rows& rows, const int32_t* positions, const float* weights,
                         size_t first_column) {
  const auto [in, out, row_count, row_length] = rows;
  const int32_t last_position = row_length - 1;
  const lanes right_weight = lanes::load(weights);
  const lanes left_weight = lanes(1.0f) - right_weight;
  for (size_t r = 0; r < row_count; ++r) {
    float left[8], right[8];
    for (size_t k = 0; k < 8; ++k) {
      left[k] = in[r][positions[k]];
      right[k] = in[r][std::min(positions[k] + 1, last_position)];
    }
    (left_weight * lanes::load(left) + right_weight * lanes::load(right)).store(out[r] + first_column);
  }
}

// Computes sixteen adjacent columns of rows that are resized horizontally. Column i is interpolated between the
// elements positions[i] and positions[i] + 1. Positions are ascending. If the elements are close to each other, it is
// faster to load all elements between them, and to permute these, than to load each pair separately.
void resize_columns(const resized_rows& rows, const tap_block& taps, size_t first_column) {
#ifdef __AVX512F__
  const int32_t needed_elements = taps.positions[15] + 2 - taps.positions[0];
  if (needed_elements <= 16) return resize_columns_by_permutation<1>(rows, taps, first_column);
  if (needed_elements <= 32) return resize_columns_by_permutation<2>(rows, taps, first_column);
  if (needed_elements <= 64) return resize_columns_by_permutation<4>(rows, taps, first_column);
#endif
  for (size_t k = 0; k < taps_per_block; k += 8) {
    const int32_t* const positions = taps.positions + k;
    const bool has_next_elements = positions[7] + 1 < rows.length;
    if (has_next_elements) resize_columns_by_pairs(rows, positions, taps.weights + k, first_column + k);
    else resize_last_columns(rows, positions, taps.weights + k, first_column + k);
  }
}

void resize_rows(const float* const* rows, size_t row_count, size_t row_length, const tap_block* taps,
                 size_t output_length, float* const* out) {
  const resized_rows all_rows{
      .in = rows, .out = out, .count = row_count, .length = static_cast<int32_t>(row_length)};
  for (size_t column = 0; column < output_length; column += taps_per_block)
    resize_columns(all_rows, taps[column / taps_per_block], column);
}

#ifdef __AVX512F__
// Computes up to sixteen elements out[i] = row[positions[i]]. The positions must be within 16 * n adjacent elements.
// These are loaded into n registers, which have 32 bits for each element, and permuted.
template <size_t n, class T>
[[gnu::always_inline]] inline void gather_by_permutation(const T* row, size_t row_length, const int32_t* positions,
                                                         size_t output_count, T* out) {
  const auto mask_of_first = [](size_t count) {
    return static_cast<__mmask16>((uint64_t{1} << std::min<size_t>(16, count)) - 1);
  };
  const T* const elements = row + positions[0];
  const size_t available_count = row_length - static_cast<size_t>(positions[0]);
  lane_pair registers[n];
  for (size_t k = 0; k < n; ++k) {
    const size_t first = std::min(16 * k, available_count);
    const __mmask16 load_mask = mask_of_first(available_count - first);
    __m512i loaded;
    if constexpr (sizeof(T) == 4) loaded = _mm512_maskz_loadu_epi32(load_mask, elements + first);
    else loaded = _mm512_cvtepu16_epi32(_mm256_maskz_loadu_epi16(load_mask, elements + first));
    registers[k] = _mm512_castsi512_ps(loaded);
  }
  const __m512i gathered = _mm512_castps_si512(permute_lanes(registers, offsets_from_first(positions)).v);
  const __mmask16 store_mask = mask_of_first(output_count);
  if constexpr (sizeof(T) == 4) _mm512_mask_storeu_epi32(out, store_mask, gathered);
  else _mm256_mask_storeu_epi16(out, store_mask, _mm512_cvtepi32_epi16(gathered));
}
#endif

template <class T>
void gather_elements(const void* in, [[maybe_unused]] size_t row_length, const int32_t* positions, size_t output_count,
                     void* out) {
  const T* const row = static_cast<const T*>(in);
  T* const out_row = static_cast<T*>(out);
  size_t i = 0;
#ifdef __AVX512F__
  for (; i < output_count; i += 16) {
    const int32_t distance = positions[i + 15] - positions[i];
    if (distance < 16) gather_by_permutation<1>(row, row_length, positions + i, output_count - i, out_row + i);
    else if (distance < 32) gather_by_permutation<2>(row, row_length, positions + i, output_count - i, out_row + i);
    else if (distance < 64) gather_by_permutation<4>(row, row_length, positions + i, output_count - i, out_row + i);
    else break;
  }
#endif
  for (; i < output_count; ++i) out_row[i] = row[positions[i]];
}

// Returns the elements at sixteen ascending positions. `row_end_padding` (32) floats after the row must be readable.
twice<lanes> gather_sixteen(const float* row, const int32_t* positions) {
#ifdef __AVX512F__
  if (positions[15] - positions[0] < 32) {
    const float* const first = row + positions[0];
    return _mm512_permutex2var_ps(_mm512_loadu_ps(first), offsets_from_first(positions), _mm512_loadu_ps(first + 16));
  }
#endif
  const auto load_four = [&](int i) {
    return _mm_setr_ps(row[positions[i]], row[positions[i + 1]], row[positions[i + 2]], row[positions[i + 3]]);
  };
  const lanes first_eight = concatenate_halves(load_four(0), load_four(4));
  const lanes last_eight = concatenate_halves(load_four(8), load_four(12));
  return {first_eight, last_eight};
}

// Returns weight * out_delta[position] for sixteen taps. A negative weight marks a missing tap, for which the result is
// -0, because adding -0 doesn't change any sum.
twice<lanes> load_weighted_deltas(const float* out_delta, const tap_block& taps) {
  const auto weights = twice<lanes>::load(taps.weights);
  const twice<lanes> deltas = gather_sixteen(out_delta, taps.positions);
#ifdef __AVX512F__
  const __mmask16 has_tap = _mm512_cmp_ps_mask(weights.v, _mm512_setzero_ps(), _CMP_GE_OQ);
  return _mm512_mask_mul_ps(_mm512_set1_ps(-0.0f), has_tap, weights.v, deltas.v);
#else
  return select(weights < twice<lanes>(0.0f), twice<lanes>(-0.0f), weights * deltas);
#endif
}

// Adds the gradient of an output row of a resized image to the two input rows from which it was interpolated. For each
// input element, `args.taps` lists the outputs that were computed from it, with their weights. These are its taps. The
// list has first the first tap of all elements, in blocks of sixteen, then the second one, and so on. `upper_weight`
// and `lower_weight` are the weights of the two input rows, which can be the same row.
void add_row_gradient(const row_gradient& args) {
  using float_vector = twice<lanes>;
  const auto row_length = static_cast<int64_t>(args.row_length), block_count = (row_length - 1) / 16 + 1;
  const bool has_lower_row = args.lower_weight != 0;
  const bool is_same_row = has_lower_row && args.upper_row == args.lower_row;
  const bool has_separate_lower_row = has_lower_row && !is_same_row;
  const float_vector upper_weight(args.upper_weight), lower_weight(args.lower_weight);
  const auto load_sums = [row_length](const float* row, int64_t first) {
    const bounded_row<f32> sums{.data = row, .first = 0, .end = row_length, .outside_value = 0};
    return sums.load<float_vector>(first);
  };
  for (int64_t block = 0; block < block_count; ++block) {
    const int64_t first = 16 * block;
    float_vector upper_sums = load_sums(args.upper_row, first);
    // Without a separate lower row, these sums aren't stored.
    float_vector lower_sums = has_separate_lower_row ? load_sums(args.lower_row, first) : upper_sums;
    for (size_t tap = 0; tap < args.taps_per_element; ++tap) {
      const tap_block& taps = args.taps[static_cast<int64_t>(tap) * block_count + block];
      const float_vector gradient = load_weighted_deltas(args.out_delta, taps);
      upper_sums = upper_sums + upper_weight * gradient;
      if (is_same_row) upper_sums = upper_sums + lower_weight * gradient;
      else lower_sums = lower_sums + lower_weight * gradient;
    }
    store_first_lanes<f32>(args.upper_row + first, upper_sums, row_length - first);
    if (has_separate_lower_row) store_first_lanes<f32>(args.lower_row + first, lower_sums, row_length - first);
  }
}

// Interpolates between two rows: out[i] = (1 - weight) * upper[i] + weight * lower[i]. If the weight is 0, `lower`
// isn't read.
template <class E> void blend_rows(const float* upper, const float* lower, float weight, size_t row_length, void* out) {
  auto* const out_row = static_cast<typename E::type*>(out);
  if (weight == 0) {
    const auto copy = [](lanes x) { return x; };
    return transform_blocks<E>(out_row, row_length, copy, contiguous_reader<f32>{upper});
  }
  const auto blend = [=]<class V>(V x, V y) { return V(1.0f - weight) * x + V(weight) * y; };
  const size_t tail_begin = row_length - row_length % 16;
  for (size_t i = 0; i < tail_begin; i += 16)
    store_blocks<E>(out_row + i, blend(twice<lanes>::load(upper + i), twice<lanes>::load(lower + i)));
  transform_blocks<E>(out_row + tail_begin, row_length - tail_begin, blend, contiguous_reader<f32>{upper + tail_begin},
                      contiguous_reader<f32>{lower + tail_begin});
}

// --- Positions of pixels -------------------------------------------------------------------------------------------

// Positions are limited to this number, so that they and the next ones fit into 32 bits.
constexpr int32_t max_position = 1 << 30;

// Returns the index of the element that a position outside the axis is mirrored to. `symmetric` padding repeats the
// element at the edge, and `reflection` doesn't.
int64_t mirror_index(pixel_padding padding, int64_t axis_size, int64_t position) {
  const int64_t edge_repeats = padding == pixel_padding::symmetric ? 1 : 0;
  const int64_t distance = position < 0 ? -position - edge_repeats : position;
  const int64_t period = std::max<int64_t>(1, 2 * (axis_size - 1 + edge_repeats));
  const int64_t index = distance % period;
  return index < axis_size ? index : period - index - edge_repeats;
}

// Replaces positions outside the axis by those that the padding mode uses instead, or by -1 for constant padding. If
// the axis is empty, all positions become -1.
int_lanes replace_outside_positions(pixel_padding padding, int64_t axis_size, int_lanes positions) {
  const auto last_position = static_cast<int32_t>(std::min<int64_t>(axis_size - 1, max_position + 1));
  const int_lanes clamped = min(max(positions, int_lanes(0)), int_lanes(last_position));
  if (axis_size <= 0 || padding == pixel_padding::border) return clamped;
  if (padding == pixel_padding::constant) return select(clamped == positions, positions, int_lanes(-1));
  int32_t indices[8];
  positions.store(indices);
  for (int32_t& index : indices) {
    const bool is_inside = index >= 0 && index < axis_size;
    if (!is_inside) index = static_cast<int32_t>(mirror_index(padding, axis_size, index));
  }
  return int_lanes::load(indices);
}

// Eight positions along an axis. Each position is between the elements `index_before` and `index_after`, and `fraction`
// is its distance from the first of them. With `is_nearest`, both indices are that of the nearest element.
struct axis_positions {
  lanes fraction;
  int_lanes index_before, index_after;

  // Computes the positions of eight coordinates. Leaves `fraction` unset with `is_nearest`, which doesn't need it.
  axis_positions(lanes coordinates, const coordinate_transform& transform, bool is_nearest) {
    const lanes position = (coordinates + lanes(transform.offset)) * lanes(transform.scale) + lanes(transform.shift);
    const lanes limit(static_cast<float>(max_position));       // so that indices fit into 32 bits
    const lanes clamped = min(limit, max(-limit, position));   // in this order, a NaN stays a NaN
    if (is_nearest) {                    // rounds halves away from zero
      const lanes sign = clamped & lanes(-0.0f);
      // Adding exactly 0.5 would also round up numbers slightly less than 0.5.
      const lanes almost_half = lanes(0x1.fffffep-2f) | sign;
      index_before = truncate_to_int(clamped + almost_half);
      index_after = index_before;
      return;
    }
    const lanes floored = floor(clamped);
    fraction = clamped - floored;
    index_before = truncate_to_int(floored);
    index_after = index_before + int_lanes(1);
  }

  // Returns lanes whose sign bit is set if `index_before` or `index_after` is outside the axis.
  int_lanes sign_bits_if_outside(int64_t axis_size) const {
    const auto last_index = static_cast<int32_t>(std::min<int64_t>(axis_size, max_position) - 1);
    return index_before | (int_lanes(last_index) - index_after);
  }
  void apply_padding_mode(pixel_padding padding, int64_t axis_size) {
    index_before = replace_outside_positions(padding, axis_size, index_before);
    index_after = replace_outside_positions(padding, axis_size, index_after);
  }
};

// Loads eight coordinates. If there are fewer, repeats the last one.
lanes load_coordinates(const float* coordinates, size_t count) {
  if (count >= 8) return lanes::load(coordinates);
  float padded[8];
  for (size_t k = 0; k < 8; ++k) padded[k] = coordinates[std::min(k, count - 1)];
  return lanes::load(padded);
}

// Computes the offsets of elements in a plane.
struct element_offsets {
  ptrdiff_t row_stride, column_stride;
  bool fit_int32;

  explicit element_offsets(const sampled_plane& plane)
      : row_stride(plane.row_stride), column_stride(plane.column_stride),
        fit_int32(plane.height * row_stride + plane.width * column_stride < (int64_t{1} << 31)) {}

  // Stores the offsets row * row_stride + column * column_stride of eight elements. A row or column of -1 marks an
  // element that constant padding replaces, and its offset is -1, too.
  void store(int_lanes rows, int_lanes columns, int64_t (&offsets)[8]) const {
    if (fit_int32) {
      const int_lanes row_offsets = rows * int_lanes(static_cast<int32_t>(row_stride));
      const int_lanes column_offsets = columns * int_lanes(static_cast<int32_t>(column_stride));
      const int_lanes missing_mask = shift_right(rows | columns, 31);          // -1 if the row or the column is -1
      return sign_extend((row_offsets + column_offsets) | missing_mask).store(offsets);
    }
    int32_t row_indices[8], column_indices[8];
    rows.store(row_indices);
    columns.store(column_indices);
    for (size_t k = 0; k < 8; ++k) {
      const bool is_missing = row_indices[k] < 0 || column_indices[k] < 0;
      offsets[k] = is_missing ? -1 : row_indices[k] * row_stride + column_indices[k] * column_stride;
    }
  }
};

// Finds the elements from which each pixel is interpolated, for pixels at the coordinates xs[i] and ys[i]. Processes
// blocks of eight pixels, and stores the offsets of the four elements around each pixel, and its position between them.
// If a block is inside the image, the left elements of the upper row are sufficient, because the others are next to
// them. With `is_nearest`, only stores the offset of the nearest element.
void locate_pixels(const sampled_plane& plane, const float* xs, const coordinate_transform& x_transform,
                   const float* ys, const coordinate_transform& y_transform, size_t pixel_count, pixel_block* pixels) {
  // Copies the plane: stores could alias it, so the compiler would reload it.
  const auto [height, width, row_stride, column_stride, padding, is_nearest] = plane;
  const element_offsets offsets(plane);
  // Inside the image, interpolation loads left and right elements in pairs, which needs contiguous columns.
  const bool supports_inside_blocks = column_stride == 1 || is_nearest;
  for (size_t i = 0; i < pixel_count; i += pixels_per_block) {
    pixel_block& block = pixels[i / pixels_per_block];
    axis_positions x(load_coordinates(xs + i, pixel_count - i), x_transform, is_nearest);
    axis_positions y(load_coordinates(ys + i, pixel_count - i), y_transform, is_nearest);
    const int_lanes outside_sign_bits = x.sign_bits_if_outside(width) | y.sign_bits_if_outside(height);
    const bool are_inside = mask_bits(from_bits(outside_sign_bits)) == 0;
    if (!are_inside) {
      x.apply_padding_mode(padding, width);
      y.apply_padding_mode(padding, height);
    }
    block.are_inside_image = are_inside && supports_inside_blocks;
    offsets.store(y.index_before, x.index_before, block.upper_left);
    if (is_nearest) continue;
    x.fraction.store(block.x_fraction);
    y.fraction.store(block.y_fraction);
    if (block.are_inside_image) continue;
    offsets.store(y.index_before, x.index_after, block.upper_right);
    offsets.store(y.index_after, x.index_before, block.lower_left);
    offsets.store(y.index_after, x.index_after, block.lower_right);
  }
}

// --- Pixels --------------------------------------------------------------------------------------------------------

// Gathers eight elements. Returns the padding value for negative offsets.
template <class E>
lanes load_or_pad(const typename E::type* plane, const int64_t* offsets, const typename E::type& padding_value) {
  return gather_eight<E>([&](int i) { return *(offsets[i] < 0 ? &padding_value : plane + offsets[i]); });
}

// Loads eight pairs of adjacent elements, plane[offsets[i]] and the next one, and converts them to fp32.
template <class E> void load_pairs(const typename E::type* plane, const int64_t* offsets, lanes& left, lanes& right) {
  if constexpr (std::is_same_v<E, f32>) {
    load_adjacent_pairs(plane, offsets, left, right);
  } else {
    // Both 16-bit elements of a pair are loaded as one integer. The left element has the lower bits.
    const auto load_pair = [&](int i) {
      int32_t pair;
      std::memcpy(&pair, plane + offsets[i], sizeof pair);
      return pair;
    };
    const int_lanes pairs(_mm_setr_epi32(load_pair(0), load_pair(1), load_pair(2), load_pair(3)),
                          _mm_setr_epi32(load_pair(4), load_pair(5), load_pair(6), load_pair(7)));
    left = E::to_fp32(to_words(pairs & int_lanes(0xffff)));
    right = E::to_fp32(to_words(shift_right_logical(pairs, 16)));
  }
}

// For each of eight pixels, the four elements around it, and its position between them.
struct pixel_corners { lanes upper_left, upper_right, lower_left, lower_right, x_fraction, y_fraction; };

// Loads the four elements around each of eight pixels. For a block inside the image, only `upper_left` has offsets,
// since the right elements are the next ones, and the lower elements are `row_stride` later. Otherwise, each element
// has an offset, and negative ones stand for the padding value.
template <class E>
pixel_corners load_corners(const pixel_block& block, const sampled_pixels& args,
                           const typename E::type& padding_value) {
  const auto* const plane = static_cast<const typename E::type*>(args.in_plane);
  pixel_corners corners;
  corners.x_fraction = lanes::load(block.x_fraction);
  corners.y_fraction = lanes::load(block.y_fraction);
  if (block.are_inside_image) {
    load_pairs<E>(plane, block.upper_left, corners.upper_left, corners.upper_right);
    load_pairs<E>(plane + args.row_stride, block.upper_left, corners.lower_left, corners.lower_right);
    return corners;
  }
  corners.upper_left = load_or_pad<E>(plane, block.upper_left, padding_value);
  corners.upper_right = load_or_pad<E>(plane, block.upper_right, padding_value);
  corners.lower_left = load_or_pad<E>(plane, block.lower_left, padding_value);
  corners.lower_right = load_or_pad<E>(plane, block.lower_right, padding_value);
  return corners;
}

// Interpolates eight pixels between the four elements around each. x and y are the positions between these elements,
// from 0 to 1. Both formulas have the same result, except for rounding.
template <pixel_blend formula> lanes blend_pixels(const pixel_corners& corners) {
  const auto& [upper_left, upper_right, lower_left, lower_right, x, y] = corners;
  if constexpr (formula == pixel_blend::weighted_sums) {
    const lanes one(1.0f);
    const lanes upper = (one - x) * upper_left + x * upper_right;
    const lanes lower = (one - x) * lower_left + x * lower_right;
    return (one - y) * upper + y * lower;
  } else {
    const lanes upper = upper_left + x * (upper_right - upper_left);
    const lanes lower = lower_left + x * (lower_right - lower_left);
    return upper + y * (lower - upper);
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
  for (size_t i = 0; i < args.pixel_count; i += pixels_per_block) {
    const pixel_block& block = args.pixel_blocks[i / pixels_per_block];
    const lanes pixels = blend_pixels<formula>(load_corners<E>(block, args, padding_value));
    const size_t count = std::min(pixels_per_block, args.pixel_count - i);
    store_strided<E>(out + static_cast<ptrdiff_t>(i) * args.out_stride, args.out_stride, pixels, count);
  }
}

// Copies the nearest element for each pixel. `upper_left` has the offsets of these elements, or -1 for pixels outside
// of the image that get the padding value.
template <class E> void sample_nearest(const sampled_pixels& args) {
  using T = typename E::type;
  const auto* const plane = static_cast<const T*>(args.in_plane);
  const T padding_value = from_float<T>(args.padding_value);
  const ptrdiff_t out_stride = args.out_stride;
  T* out = static_cast<T*>(args.out);
  for (size_t i = 0; i < args.pixel_count; i += pixels_per_block) {
    const pixel_block& block = args.pixel_blocks[i / pixels_per_block];
    const int64_t* const offsets = block.upper_left;
    const size_t count = std::min(pixels_per_block, args.pixel_count - i);
    if (block.are_inside_image && out_stride == 1 && count == pixels_per_block) {
      for (size_t k = 0; k < pixels_per_block; ++k) out[k] = plane[offsets[k]];
    } else {
      for (size_t k = 0; k < count; ++k)
        out[static_cast<ptrdiff_t>(k) * out_stride] = offsets[k] < 0 ? padding_value : plane[offsets[k]];
    }
    out += static_cast<ptrdiff_t>(pixels_per_block) * out_stride;
  }
}

// --- Crops ----------------------------------------------------------------------------------------------------------

// Rounds x if E is bf16. Crops of this type are rounded after each step, and others only at the end.
template <class E, class V> V round_step(V x) {
  if constexpr (std::is_same_v<E, b16>) return rounded<E>(x);
  else return x;
}

// Computes a vector of adjacent columns, beginning with `first_column`, in all rows of the grid. Each pixel is the sum
// of four elements, which are multiplied by the weights of their row and column. `element_pairs` loads the left and
// right elements between which these columns are interpolated.
template <class E, class V, class Elements>
void sample_grid_columns(const sampled_grid& args, size_t first_column, const Elements& element_pairs) {
  using T = typename E::type;
  const auto* const in = static_cast<const T*>(args.in);
  auto* out = static_cast<T*>(args.out) + static_cast<ptrdiff_t>(first_column) * args.out_column_stride;
  const column_tap_block& columns = args.column_blocks[first_column / taps_per_block];
  const V left_weight = V::load(columns.left_weights), right_weight = V::load(columns.right_weights);
  const size_t column_count = std::min(lane_count<V>, args.column_count - first_column);
  const auto weigh = [](V elements, float row_weight, V column_weight) {
    return round_step<E>(round_step<E>(elements * V(row_weight)) * column_weight);
  };
  for (size_t r = 0; r < args.row_count; ++r) {
    const tap_pair& row = args.row_taps[r];
    V upper_left, upper_right, lower_left, lower_right;
    element_pairs.load(in + row.first_offset, upper_left, upper_right);
    element_pairs.load(in + row.second_offset, lower_left, lower_right);
    if (args.prefetch_offset != 0) {
      element_pairs.prefetch(in + row.first_offset + args.prefetch_offset);
      element_pairs.prefetch(in + row.second_offset + args.prefetch_offset);
    }
    V sum = round_step<E>(weigh(upper_left, row.first_weight, left_weight) +
                          weigh(upper_right, row.first_weight, right_weight));
    sum = round_step<E>(sum + weigh(lower_left, row.second_weight, left_weight));
    sum = round_step<E>(sum + weigh(lower_right, row.second_weight, right_weight));
    store_strided<E>(out, args.out_column_stride, sum, column_count);
    out += args.out_row_stride;
  }
}

#ifdef __AVX512F__
// Returns offsets[i] - first_offset for sixteen offsets, as 32-bit integers.
__m512i to_relative_indices(const int64_t* offsets, int64_t first_offset) {
  const auto to_eight_indices = [=](const int64_t* eight_offsets) {
    return _mm512_cvtepi64_epi32(_mm512_sub_epi64(_mm512_loadu_si512(eight_offsets), _mm512_set1_epi64(first_offset)));
  };
  return _mm512_inserti64x4(_mm512_castsi256_si512(to_eight_indices(offsets)), to_eight_indices(offsets + 8), 1);
}

// Computes sixteen columns, whose elements must be within 16 * n adjacent elements of a row.
template <class E, size_t n>
void sample_columns_by_permutation(const sampled_grid& args, size_t first_column, int64_t first_offset,
                                   int64_t needed_elements) {
  const column_tap_block& columns = args.column_blocks[first_column / taps_per_block];
  const permuted_pairs<E, n> element_pairs{
      .first_position = first_offset,
      .available_elements = {.data = nullptr, .first = 0, .end = needed_elements, .outside_value = 0},
      .left_indices = to_relative_indices(columns.left_offsets, first_offset),
      .right_indices = to_relative_indices(columns.right_offsets, first_offset)};
  sample_grid_columns<E, lane_pair>(args, first_column, element_pairs);
}
#endif

// Gathers the left and right elements of columns, which may be far apart. Also prefetches those of the next plane,
// because the hardware prefetcher doesn't detect this access pattern.
template <class E> struct gathered_pairs {
  using T = typename E::type;
  const int64_t *left_offsets, *right_offsets;

  void load(const T* row, lanes& left_elements, lanes& right_elements) const {
    // Only pairs at the end of a row can differ from the others. Offsets are ascending or descending, so these pairs
    // are the first or the last ones.
    const bool are_pairs_adjacent =
        right_offsets[0] == left_offsets[0] + 1 && right_offsets[7] == left_offsets[7] + 1;
    if (are_pairs_adjacent) return load_pairs<E>(row, left_offsets, left_elements, right_elements);
    left_elements = gather_eight<E>([&](int k) { return row[left_offsets[k]]; });
    right_elements = gather_eight<E>([&](int k) { return row[right_offsets[k]]; });
  }
  void load(const T* row, twice<lanes>& left_elements, twice<lanes>& right_elements) const {
    const gathered_pairs last_eight_pairs{.left_offsets = left_offsets + 8, .right_offsets = right_offsets + 8};
    lanes first_left, first_right, last_left, last_right;
    load(row, first_left, first_right);
    last_eight_pairs.load(row, last_left, last_right);
    left_elements = {first_left, last_left};
    right_elements = {first_right, last_right};
  }
  [[gnu::always_inline]] void prefetch(const T* row) const {
    for (int k = 0; k < 8; ++k) __builtin_prefetch(row + left_offsets[k]);
  }
};

// Computes up to sixteen adjacent columns of a grid of pixels, in all rows. If the elements of these columns are close
// to each other, it is faster to load all elements between them, and to permute these, than to gather the elements.
template <class E> void sample_columns(const sampled_grid& args, size_t first_column) {
  const column_tap_block& columns = args.column_blocks[first_column / taps_per_block];
#ifdef __AVX512F__
  // Offsets are in ascending or descending order, so the first and the last ones are the limits.
  const auto [min_offset, max_offset] = std::minmax(
      {columns.left_offsets[0], columns.left_offsets[15], columns.right_offsets[0], columns.right_offsets[15]});
  const int64_t needed_elements = max_offset - min_offset + 1;
  if (needed_elements <= 16)
    return sample_columns_by_permutation<E, 1>(args, first_column, min_offset, needed_elements);
  if (needed_elements <= 32)
    return sample_columns_by_permutation<E, 2>(args, first_column, min_offset, needed_elements);
  if (needed_elements <= 64)
    return sample_columns_by_permutation<E, 4>(args, first_column, min_offset, needed_elements);
#endif
  const gathered_pairs<E> element_pairs{.left_offsets = columns.left_offsets, .right_offsets = columns.right_offsets};
  if (args.column_count - first_column <= 8) sample_grid_columns<E, lanes>(args, first_column, element_pairs);
  else sample_grid_columns<E, twice<lanes>>(args, first_column, element_pairs);
}

template <class E> void sample_grid(const sampled_grid& args) {
  for (size_t column = 0; column < args.column_count; column += taps_per_block) sample_columns<E>(args, column);
}

template <class E>
constexpr sampling_type_kernels kernels = {
    .blend = {sample_interpolated<E, pixel_blend::weighted_sums>, sample_interpolated<E, pixel_blend::lerps>},
    .copy_nearest = sample_nearest<E>,
    .blend_rows = blend_rows<E>,
    .sample_grid = sample_grid<E>};

}  // namespace

extern const sampling_kernels sampling_table;
const sampling_kernels sampling_table = {
    .for_type = {kernels<f32>, kernels<f16>, kernels<b16>},
    .resize_rows = resize_rows,
    .gather_16_or_32_bit = {gather_elements<uint16_t>, gather_elements<uint32_t>},
    .add_row_gradient = add_row_gradient,
    .locate_pixels = locate_pixels};

}  // namespace velt::VELT_ISA
