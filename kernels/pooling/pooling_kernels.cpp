#include "kernels/pooling/pooling_kernels.h"

#include "foundation/loop_nest.h"
#include "kernels/simd/bounded.h"
#include "kernels/simd/gather.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/math.h"
#include "kernels/simd/row_sum.h"
#include "kernels/simd/short_rows.h"

#include <cmath>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// --- Reductions of a window ----------------------------------------------------------------------------------------

inline float max(float a, float b) { return a > b ? a : b; }
inline float sqrt(float x) { return std::sqrt(x); }

// Returns the value that an element contributes to the result of its window: for L2 norms its square, for maxima
// -infinity instead of a NaN, and else the element itself.
template <class V> V square_or_replace_nan(pool_reduction reduction, V element) {
  if (!reduction.is_sum) return max(element, V(-infinity));
  return reduction.uses_squares ? element * element : element;
}

using float_vector = twice<lanes>;
static_assert(lane_count<float_vector> == floats_per_vector);
constexpr float lane_numbers[floats_per_vector] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// Reductions for windows of 2 to 4 elements in each dimension. `accumulated` is the result of the previous elements.
struct max_pool {
  static constexpr float initial_value = -infinity;      // result of a row above the image
  static constexpr bool is_sum = false, has_scales = false, is_sequential = false;
  // if one of the values is NaN, returns x
  template <class V> static V combine(V accumulated, V x) { return max(accumulated, x); }
  static float_vector transform_element(float_vector x) { return x; }
  static float_vector finish_window(float_vector x, float_vector) { return x; }
  // The row below the image repeats the last row, which doesn't change the maximum.
  static float_vector row_below_image(float_vector last_row) { return last_row; }
};
struct max_pool_without_nans : max_pool {                // returns NaN only if all elements are NaN
  template <class V> static V combine(V accumulated, V x) { return select(x == x, max(accumulated, x), accumulated); }
#ifdef __AVX512F__
  static lane_pair combine(lane_pair accumulated, lane_pair x) {
    return _mm512_mask_max_ps(accumulated.v, _mm512_cmp_ps_mask(x.v, x.v, _CMP_ORD_Q), accumulated.v, x.v);
  }
#endif
};
struct sum_pool : max_pool {
  static constexpr float initial_value = 0;
  static constexpr bool is_sum = true, has_scales = true;
  template <class V> static V combine(V accumulated, V x) { return accumulated + x; }
  static float_vector finish_window(float_vector x, float_vector factor) { return x * factor; }
  static float_vector row_below_image(float_vector) { return float_vector(initial_value); }
};
struct l2_pool : sum_pool {
  static constexpr bool has_scales = false;
  static float_vector transform_element(float_vector x) { return x * x; }
  static float_vector finish_window(float_vector x, float_vector) { return sqrt(x); }
};
struct sequential_sum_pool : sum_pool {                  // adds elements one by one, and then scales the sum
  static constexpr bool is_sequential = true;
  static float_vector row_below_image(float_vector accumulated) { return accumulated; }
};

// Reduces the values in order. The only exception are sums of four values, which are (0 + 1) + (2 + 3). If `is_inside`
// isn't null, maxima ignore the lanes of values[k] that aren't set in is_inside[k].
template <class Pool, int value_count, class V>
V reduce_values(const V (&values)[value_count], const V* is_inside = nullptr) {
  if constexpr (Pool::is_sum && value_count == 4) return (values[0] + values[1]) + (values[2] + values[3]);
  V result = values[0];
  for (int k = 1; k < value_count; ++k) {
    const V combined = Pool::combine(result, values[k]);
    result = !Pool::is_sum && is_inside ? select(is_inside[k], combined, result) : combined;
  }
  return result;
}

// --- Small windows: each row of the input is reduced once, and combined with the results of the rows above it ------

#ifdef __AVX512F__
// Returns the lanes of `a` from lane `shift` on, followed by the first `shift` lanes of `b`.
template <int shift> lane_pair shift_lanes(lane_pair a, lane_pair b) {
  return _mm512_castsi512_ps(_mm512_alignr_epi32(_mm512_castps_si512(b.v), _mm512_castps_si512(a.v), shift));
}
// Loads n elements of a row into the first lanes. The remaining lanes are undefined.
template <int n, class E> lane_pair load_first_lanes(const unbounded_row<E>& row, int64_t position) {
  if constexpr (std::is_same_v<E, f32>) return _mm512_maskz_loadu_ps((1 << n) - 1, row.data + position);
  else return _mm512_castps256_ps512(E::to_fp32({_mm_maskz_loadu_epi16((1 << n) - 1, row.data + position)}).v);
}
template <int n, class E> lane_pair load_first_lanes(const bounded_row<E>& row, int64_t position) {
  return position >= row.end ? lane_pair(row.outside_value) : row.template load<lane_pair>(position);
}

// The number of elements of a row that `load_taps` reads for a vector of windows.
template <int window_size, int window_step>
constexpr int64_t loaded_elements = window_step * floats_per_vector + window_size - window_step;

// Loads the elements of one row for a vector of adjacent windows: taps[k] gets element k of each window. The first
// window begins at the start of the row. Loads that straddle cache lines cost more than shifting lanes. Therefore, some
// taps are shifted copies of others, with the next elements of the row added.
template <int window_size, int window_step, class Row>
void load_taps(const Row& row, float_vector (&taps)[window_size]) {
  constexpr int64_t block_size = floats_per_vector;
  const auto load_block = [&](int64_t position) { return value_barrier(row.template load<float_vector>(position)); };
  if constexpr (window_step == 1) {
    const float_vector next_elements = load_first_lanes<window_size - window_step>(row, block_size);
    taps[0] = load_block(0);
    taps[1] = shift_lanes<1>(taps[0], next_elements);
    if constexpr (window_size > 2) taps[2] = shift_lanes<2>(taps[0], next_elements);
    if constexpr (window_size > 3) taps[3] = shift_lanes<3>(taps[0], next_elements);
  } else if (window_size == 3 && reinterpret_cast<uintptr_t>(row.data) & sizeof(*row.data)) {
    // With one element of padding, windows begin at odd offsets. Loading from an even offset keeps vectors aligned.
    deinterleave(load_block(1), load_block(1 + block_size), taps[1], taps[window_size - 1]);
    taps[0] = shift_lanes<block_size - 1>(_mm512_broadcastss_ps(_mm512_castps512_ps128(load_first_lanes<1>(row, 0).v)),
                                          taps[window_size - 1]);
  } else {
    deinterleave(load_block(0), load_block(block_size), taps[0], taps[1]);
    if constexpr (window_size == 3) taps[2] = shift_lanes<1>(taps[0], load_first_lanes<1>(row, 2 * block_size));
    if constexpr (window_size == 4) {
      float_vector even, odd;
      deinterleave(load_first_lanes<2>(row, 2 * block_size), float_vector(0.0f), even, odd);
      taps[2] = shift_lanes<1>(taps[0], even), taps[3] = shift_lanes<1>(taps[1], odd);
    }
  }
}
#else
template <int window_size, int window_step>
constexpr int64_t loaded_elements =
    window_step * floats_per_vector + (window_size == 3 ? 2 : window_size - window_step);
// Loads the elements of one row for a vector of adjacent windows: taps[k] gets element k of each window. The first
// window begins at the start of the row.
template <int window_size, int window_step, class Row>
void load_taps(const Row& row, float_vector (&taps)[window_size]) {
  const auto load_block = [&](int64_t position) { return row.template load<float_vector>(position); };
  if constexpr (window_step == 1)
    for (int k = 0; k < window_size; ++k) taps[k] = load_block(k);
  else
    for (int k = 0; k < window_size; k += 2) {
      float_vector odd;
      deinterleave(load_block(k), load_block(k + floats_per_vector), taps[k], odd);
      if (k + 1 < window_size) taps[k + 1] = odd;
    }
}
#endif

// Distance in bytes from the element that is read to the one that is prefetched. The hardware prefetcher doesn't detect
// the access pattern in time, although rows are read almost in the order of memory.
constexpr int64_t prefetch_distance = 8192;
template <size_t bytes> void prefetch_ahead(const void* p) {
  for (size_t i = 0; i < bytes; i += 64) __builtin_prefetch(static_cast<const char*>(p) + prefetch_distance + i);
}

// The outputs that a kernel computes in one call: in each row of `rows` and each plane of `planes`, `block_count`
// blocks of adjacent outputs, from `first_column` on. A block has `floats_per_vector` outputs. No block begins more
// than `max_column_offset` outputs after `first_column`, so the last block may overlap the previous one.
struct output_block_range { int64_t first_column, block_count, max_column_offset; range planes, rows; };

// Reduces the elements that a vector of adjacent windows has in one input row. Sequential sums continue from
// `previous_sum`.
template <class Pool, int window_size, int window_step, class Row>
float_vector reduce_window_row(const Row& row, const float_vector& previous_sum, const float_vector* is_inside) {
  prefetch_ahead<window_step * floats_per_vector * sizeof(*row.data)>(row.data);
  float_vector elements[window_size];
  load_taps<window_size, window_step>(row, elements);
  for (float_vector& element : elements) element = Pool::transform_element(element);
  if (!Pool::is_sequential) return reduce_values<Pool>(elements, is_inside);
  float_vector sum = previous_sum;
  for (const float_vector& element : elements) sum = sum + element;
  return sum;
}

// The results of the input rows that a vector of adjacent windows has in common with the windows below.
struct shared_row_results {
  float_vector rows[4];
};

// Computes vectors (blocks) of outputs for square windows. Each window has its last window_size - window_step rows in
// common with the window below. `shared_results` has the results of these rows, so that a plane can be computed in
// several calls. Sequential sums don't use it. With `is_at_edge`, the function computes one block, whose windows may
// begin or end outside of the image.
template <class Pool, int window_size, int window_step, class In, bool is_at_edge>
[[gnu::flatten]] void pool_blocks(const pool_arguments& arguments, const output_block_range& outputs,
                                  shared_row_results* shared_results) {
  constexpr int shared_row_count = Pool::is_sequential ? 0 : window_size - window_step;
  constexpr bool has_single_block = is_at_edge || window_step == 1,
                 scales_rows = Pool::has_scales && !Pool::is_sequential;
  const pool_strides in_strides = arguments.in_strides;   // copies: stores could alias the arguments
  const auto [out, out_strides, axes, scale, is_fp16] = arguments.output;
  const auto& [z_axis, y_axis, x_axis] = axes;
  const int64_t first_input_column = outputs.first_column * window_step - x_axis.padding_before,
                block_count = has_single_block ? 1 : outputs.block_count, max_offset = outputs.max_column_offset,
                stored_count = is_at_edge ? x_axis.out_size - outputs.first_column : floats_per_vector,
                height = y_axis.in_size;
  auto row_reader = [&] {
    if constexpr (is_at_edge)
      return bounded_row<In>{nullptr, -first_input_column, x_axis.in_size - first_input_column, Pool::initial_value};
    else return unbounded_row<In>{};
  }();
  float_vector is_inside[window_size];
  for (int k = 1; k < window_size && is_at_edge && !Pool::is_sum; ++k)
    is_inside[k] =
        float_vector::load(lane_numbers) <
        float_vector(static_cast<float>((x_axis.in_size - first_input_column - k + window_step - 1) / window_step));
  const float* const column_scales = scales_rows ? scale.column_scales + outputs.first_column : nullptr;
  const float_vector block_scales = scales_rows ? float_vector::load(column_scales) : float_vector(1.0f);
  shared_row_results local_results = shared_results[0];  // a copy that the compiler can keep in registers
  shared_row_results* const results_above = has_single_block ? &local_results : shared_results;

  const auto column_offset = [&](int64_t block_index) {
    return has_single_block ? 0 : std::min(block_index * floats_per_vector, max_offset);
  };
  // Reduces the input rows `first` to `end` - 1 of a vector of windows. `in` is row 0 of the windows, and `first_row`
  // the index of this row in the image.
  const auto reduce_rows = [&]<int first, int end>(const auto* in, int64_t first_row, int64_t column,
                                                   float_vector(&row_results)[window_size]) {
#pragma GCC unroll 4
    for (int k = first; k < end; ++k) {
      const float_vector previous = row_results[std::max(0, k - 1)];
      row_results[k] = first_row + k < 0 ? float_vector(Pool::initial_value) : Pool::row_below_image(previous);
      if (first_row + k < 0 || first_row + k >= height) continue;
      row_reader.data = in + k * in_strides.row + column * window_step;
      row_results[k] =
          reduce_window_row<Pool, window_size, window_step>(row_reader, previous, is_at_edge ? is_inside : nullptr);
      if (scales_rows)
        row_results[k] =
            row_results[k] * (has_single_block ? block_scales : float_vector::load(column_scales + column));
    }
  };

  const auto first_output_row = static_cast<int64_t>(outputs.rows.begin),
             end_output_row = static_cast<int64_t>(outputs.rows.end);
  for (size_t plane = outputs.planes.begin; plane < outputs.planes.end; ++plane) {
    int64_t first_input_row = first_output_row * window_step - y_axis.padding_before;
    const auto* in = static_cast<const typename In::type*>(arguments.in) +
                     static_cast<ptrdiff_t>(plane) * in_strides.image + first_input_row * in_strides.row +
                     first_input_column;
    ptrdiff_t out_offset =
        static_cast<ptrdiff_t>(plane) * out_strides.image + first_output_row * out_strides.row + outputs.first_column;
    for (int64_t block_index = 0; block_index < block_count && shared_row_count > 0 && first_output_row == 0;
         ++block_index) {
      float_vector row_results[window_size] = {};
      reduce_rows.template operator()<0, shared_row_count>(in, first_input_row, column_offset(block_index),
                                                           row_results);
#pragma GCC unroll 4
      for (int k = 0; k < shared_row_count; ++k) results_above[block_index].rows[k] = row_results[k];
    }
    for (int64_t output_row = first_output_row; output_row < end_output_row; ++output_row,
                 first_input_row += window_step, in += window_step * in_strides.row, out_offset += out_strides.row) {
      const float_vector row_scale(scales_rows ? scale.row_scales[output_row] : scale.factor);
      for (int64_t block_index = 0; block_index < block_count; ++block_index) {
        const int64_t column = column_offset(block_index);
        float_vector row_results[window_size] = {};
#pragma GCC unroll 4
        for (int k = 0; k < shared_row_count; ++k) row_results[k] = results_above[block_index].rows[k];
        reduce_rows.template operator()<shared_row_count, window_size>(in, first_input_row, column, row_results);
#pragma GCC unroll 4
        for (int k = 0; k < shared_row_count; ++k) results_above[block_index].rows[k] = row_results[window_step + k];
        const float_vector window_result = Pool::finish_window(
            Pool::is_sequential ? row_results[window_size - 1] : reduce_values<Pool>(row_results), row_scale);
        if (std::is_same_v<In, f16> && is_fp16)
          store_first_lanes<f16>(static_cast<half*>(out) + out_offset + column, window_result, stored_count);
        else store_first_lanes<f32>(static_cast<float*>(out) + out_offset + column, window_result, stored_count);
      }
    }
  }
  if (has_single_block) shared_results[0] = local_results;
}

// The kernels for one window size and step: away from the edges of the image, and at the edges.
struct small_window_kernels {
  int64_t input_span = 0;                                // number of elements that are read from an input row for one
                                                         // vector of outputs
  void (*pool_inside)(const pool_arguments&, const output_block_range&, shared_row_results*) = nullptr;
  void (*pool_at_edges)(const pool_arguments&, const output_block_range&, shared_row_results*) = nullptr;
};
template <class Pool, int window_size, int window_step, class In>
constexpr small_window_kernels small_window_kernels_of = {
    loaded_elements<window_size, window_step>, pool_blocks<Pool, window_size, window_step, In, false>,
    pool_blocks<Pool, window_size, window_step, In, true>};
template <class Pool, class In>
constexpr small_window_kernels small_window_table[3][2] = {
    {small_window_kernels_of<Pool, 2, 1, In>, small_window_kernels_of<Pool, 2, 2, In>},
    {small_window_kernels_of<Pool, 3, 1, In>, small_window_kernels_of<Pool, 3, 2, In>},
    {small_window_kernels_of<Pool, 4, 1, In>, small_window_kernels_of<Pool, 4, 2, In>}};
template <class In>
constexpr small_window_kernels sequential_sum_table[3] = {small_window_kernels_of<sequential_sum_pool, 2, 2, In>,
                                                          small_window_kernels_of<sequential_sum_pool, 3, 2, In>,
                                                          small_window_kernels_of<sequential_sum_pool, 4, 2, In>};

template <class In> const small_window_kernels& find_small_window_kernels(const pool_arguments& arguments) {
  const window_axis& x_axis = arguments.output.axes.x_axis;
  const int64_t window_index = x_axis.window_size - 2, step_index = x_axis.step - 1;
  if (arguments.reduction.uses_squares) return small_window_table<l2_pool, In>[window_index][step_index];
  if (arguments.reduction.is_sum)
    return arguments.output.scale.column_scales ? small_window_table<sum_pool, In>[window_index][step_index]
                                                : sequential_sum_table<In>[window_index];
  return (arguments.ignores_nans ? small_window_table<max_pool_without_nans, In>
                                 : small_window_table<max_pool, In>)[window_index][step_index];
}

// Computes all outputs in tiles whose input fits into L1. A tile has some rows of a large plane, or several small
// planes.
void pool_tiles(const pool_arguments& arguments, const small_window_kernels& kernels, size_t element_bytes) {
  constexpr int64_t block_size = floats_per_vector, max_blocks = 16;
  const auto& [z_axis, y_axis, x_axis] = arguments.output.axes;
  const int64_t last_column = x_axis.out_size - block_size, max_blocks_per_call = x_axis.step == 1 ? 1 : max_blocks;
  const auto is_inside = [&](int64_t column) {
    const int64_t begin = column * x_axis.step - x_axis.padding_before;
    return begin >= 0 && begin + kernels.input_span <= x_axis.in_size;
  };
  const auto height = static_cast<size_t>(y_axis.out_size),
             row_bytes = static_cast<size_t>(std::max<int64_t>(1, x_axis.in_size) * x_axis.step) * element_bytes,
             tile_rows = std::min(height, std::max<size_t>(4, prefetch_distance / row_bytes)),
             tile_planes = tile_rows < height ? 1 : std::max<size_t>(1, prefetch_distance / (row_bytes * height));
  shared_row_results shared_results[max_blocks] = {};
  for (int64_t section_begin = 0; section_begin < x_axis.out_size; section_begin += max_blocks * block_size)
    for (size_t plane = 0; plane < arguments.image_count; plane += tile_planes)
      for (size_t row = 0; row < height; row += tile_rows) {
        const range planes{plane, std::min(arguments.image_count, plane + tile_planes)},
            rows_of_tile{row, std::min(height, row + tile_rows)};
        const int64_t section_end = std::min(x_axis.out_size, section_begin + max_blocks * block_size);
        for (int64_t column = section_begin, block_count = 0; column < section_end;
             column += block_count * block_size) {
          // Finds adjacent blocks that are inside the image. The last block may overlap the previous one, but must not
          // read elements outside of the row.
          for (block_count = 0; block_count < max_blocks_per_call && column + block_count * block_size < section_end;) {
            if (!is_inside(std::min(column + block_count * block_size, last_column))) break;
            ++block_count;
          }
          const int64_t first_column = block_count ? std::min(column, last_column) : column;
          const output_block_range outputs{first_column, std::max<int64_t>(1, block_count),
                                           block_count ? last_column - first_column : 0, planes, rows_of_tile};
          (block_count ? kernels.pool_inside : kernels.pool_at_edges)(
              arguments, outputs, shared_results + (column - section_begin) / block_size);
          block_count = outputs.block_count;
        }
      }
}
template <class In> void pool_small_windows(const pool_arguments& arguments) {
  pool_tiles(arguments, find_small_window_kernels<In>(arguments), sizeof(typename In::type));
}

// --- Packed windows ------------------------------------------------------------------------------------------------

// The rows that `pack_rows` copies: `row_count` rows of each of `plane_count` planes.
template <class T> struct row_packing {
  int64_t row_count, plane_count;
  const T* in;
  ptrdiff_t in_row_stride, in_plane_stride;
  float* out;
  int64_t out_row_stride, out_plane_stride;
  pool_reduction reduction;
  float padding_value;                   // value of elements outside of the image
};

// Calls process_block(row, plane, element) for each vector (block) of adjacent elements in some rows. `element` is the
// index of the block's first element.
// - The last block of a row overlaps the previous one, so that both end within the row.
// - If rows have up to two blocks, the outermost loop is that over the blocks of a row, which makes branches on the
//   position within a row predictable.
// - If a row is shorter than a block, process_block may write beyond its end, into the next row, which is written
//   later.
template <class F> void for_each_row_block(int64_t row_count, int64_t plane_count, int64_t width, F&& process_block) {
  const int64_t last_block = std::max<int64_t>(0, width - floats_per_vector);
  const auto for_each_row = [&](auto&& visit_row) {
    for (int64_t row = 0; row < row_count; ++row)
      for (int64_t plane = 0; plane < plane_count; ++plane) visit_row(row, plane);
  };
  if (width > 2 * floats_per_vector)
    return for_each_row([&](int64_t row, int64_t plane) {
      for (int64_t i = 0; i < width; i += floats_per_vector) process_block(row, plane, std::min(i, last_block));
    });
  if (last_block > 0) for_each_row([&](int64_t row, int64_t plane) { process_block(row, plane, last_block); });
  for_each_row([&](int64_t row, int64_t plane) { process_block(row, plane, 0); });
}

// Deinterleaves n vectors in place: blocks[k] gets the floats k, k + n, k + 2 * n, ...
template <size_t n> void deinterleave(float_vector (&blocks)[n]) {
  if constexpr (n % 2 == 0) {
    float_vector even[n / 2], odd[n / 2];
    for (size_t k = 0; k < n / 2; ++k) deinterleave(blocks[2 * k], blocks[2 * k + 1], even[k], odd[k]);
    deinterleave(even), deinterleave(odd);
    for (size_t k = 0; k < n / 2; ++k) blocks[2 * k] = even[k], blocks[2 * k + 1] = odd[k];
  } else if constexpr (n > 1) {
    float elements[n * floats_per_vector];
    for (size_t k = 0; k < n; ++k) blocks[k].store(elements + k * floats_per_vector);
    transpose_rows(blocks, elements);
  }
}

// Packs rows with contiguous elements. Elements are grouped in registers, by their position modulo the step.
template <class In, size_t step>
[[gnu::flatten]] void pack_row_blocks(const packed_windows::axis& x_axis,
                                      const row_packing<typename In::type>& packing) {
  constexpr auto signed_step = static_cast<int64_t>(step);
  const int64_t phase_count = x_axis.phase_count(), phase_stride = x_axis.phase_stride,
                padding_before = x_axis.padding_before;
  const pool_reduction reduction = packing.reduction;
  bounded_row<In> row_reader{nullptr, padding_before, padding_before + x_axis.in_size, packing.padding_value};
  for_each_row_block(
      packing.row_count, packing.plane_count, x_axis.phase_length(),
      [&](int64_t row_index, int64_t plane_index, int64_t phase_position) {
        row_reader.data =
            packing.in + row_index * packing.in_row_stride + plane_index * packing.in_plane_stride - padding_before;
        float_vector blocks[step];
        const auto load_blocks_from = [&](const auto& source) {
          for (int64_t k = 0; k < signed_step; ++k)
            blocks[k] = source.template load<float_vector>(phase_position * signed_step + k * floats_per_vector);
        };
        if (phase_position * signed_step >= row_reader.first &&
            (phase_position + floats_per_vector) * signed_step <= row_reader.end)
          load_blocks_from(unbounded_row<In>{row_reader.data});
        else load_blocks_from(row_reader);
        if (!reduction.is_sum || reduction.uses_squares)
          for (float_vector& element : blocks) element = square_or_replace_nan(reduction, element);
        deinterleave(blocks);
        float* const out =
            packing.out + row_index * packing.out_row_stride + plane_index * packing.out_plane_stride + phase_position;
        for (int64_t phase = 0; phase < signed_step; ++phase)
          if (phase < phase_count) blocks[phase].store(out + phase * phase_stride);
      });
}

template <class In>
void pack_rows(const packed_windows::axis& x_axis, ptrdiff_t stride, const row_packing<typename In::type>& packing) {
  if (stride == 1 && x_axis.step <= int64_t{max_short_row_length})
    return with_static_length(static_cast<size_t>(x_axis.step),
                       [&](auto step) { pack_row_blocks<In, step>(x_axis, packing); });
  const int64_t phase_count = x_axis.phase_count(), phase_length = x_axis.phase_length();
  for (int64_t y = 0; y < packing.row_count; ++y)
    for (int64_t z = 0; z < packing.plane_count; ++z)
      for (int64_t phase = 0; phase < phase_count; ++phase)
        for (int64_t i = 0; i < phase_length; ++i) {
          const int64_t x = i * x_axis.step + phase - x_axis.padding_before;
          const bool is_inside = x >= 0 && x < x_axis.in_size;
          packing.out[y * packing.out_row_stride + z * packing.out_plane_stride + phase * x_axis.phase_stride + i] =
              is_inside
                  ? square_or_replace_nan(
                        packing.reduction,
                        to_float(packing.in[y * packing.in_row_stride + z * packing.in_plane_stride + x * stride]))
                  : packing.padding_value;
        }
}

template <class In>
void pack_windows(const packed_windows& packed, const void* in, const pool_strides& strides, pool_reduction reduction) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  const float padding_value = reduction.is_sum ? 0 : -infinity;
  // The range of a phase's positions that are inside the image. A phase has every step-th element of an axis.
  struct position_range { int64_t begin, end; };
  const auto find_positions_inside = [](const packed_windows::axis& axis, int64_t phase) {
    const int64_t first_input_position = phase - axis.padding_before, phase_length = axis.phase_length();
    const auto count_positions_before = [&](int64_t input_position) {
      return input_position <= first_input_position
                 ? 0
                 : std::min(phase_length, (input_position - first_input_position - 1) / axis.step + 1);
    };
    return position_range{count_positions_before(0), count_positions_before(axis.in_size)};
  };
  for (int64_t depth_phase = 0; depth_phase < z_axis.phase_count(); ++depth_phase)
    for (int64_t row_phase = 0; row_phase < y_axis.phase_count(); ++row_phase) {
      const position_range plane_positions = find_positions_inside(z_axis, depth_phase),
                           row_positions = find_positions_inside(y_axis, row_phase);
      float* const out = data + depth_phase * z_axis.phase_stride + row_phase * y_axis.phase_stride;
      pack_rows<In>(x_axis, strides.column,
                    {row_positions.end - row_positions.begin, plane_positions.end - plane_positions.begin,
                     static_cast<const typename In::type*>(in) +
                         (row_positions.begin * y_axis.step + row_phase - y_axis.padding_before) * strides.row +
                         (plane_positions.begin * z_axis.step + depth_phase - z_axis.padding_before) * strides.depth,
                     y_axis.step * strides.row, z_axis.step * strides.depth,
                     out + row_positions.begin * y_axis.stride + plane_positions.begin * z_axis.stride, y_axis.stride,
                     z_axis.stride, reduction, padding_value});
      const auto fill_padding = [&](int64_t row, int64_t begin, int64_t end) {
        for (int64_t k = 0; k < x_axis.phase_count() && begin < end; ++k)
          std::fill_n(out + row * y_axis.stride + begin * z_axis.stride + k * x_axis.phase_stride,
                      (end - begin) * z_axis.stride, padding_value);
      };
      for (int64_t row = 0; row < y_axis.phase_length(); ++row) {
        const bool is_inside = row >= row_positions.begin && row < row_positions.end;
        fill_padding(row, 0, is_inside ? plane_positions.begin : z_axis.phase_length());
        if (is_inside) fill_padding(row, plane_positions.end, z_axis.phase_length());
      }
    }
}

// Returns the number of packed floats from the first result to the last one, including the unused ones between rows and
// planes.
int64_t count_packed_floats(const packed_windows& packed, int64_t row_count, int64_t column_count) {
  return (row_count - 1) * packed.y_axis.stride + (packed.z_axis.out_size - 1) * packed.z_axis.stride + column_count;
}

template <int first_sum, int end_sum>
const int32_t* add_taps_to_blocks(const float* in, const int32_t* offsets, int32_t count, float_vector (&sums)[4]) {
  for (const int32_t* const end_offset = offsets + count; offsets != end_offset; ++offsets) {
    const float_vector element = float_vector::load(in + *offsets);
#pragma GCC unroll 4
    for (int i = first_sum; i < end_sum; ++i) sums[i] = sums[i] + element;
  }
  return offsets;
}

void sum_four_blocks(const float* in, const pool_sum_plan& plan, float_vector (&results)[4]) {
  const int32_t* offsets = plan.tap_offsets.data();
  if (plan.adds_pairs) {
    const auto load_tap = [&](int i) { return float_vector::load(in + offsets[i]); };
    for (int i = 0; i < 4; ++i, in += plan.block_stride)
      results[i] = (load_tap(0) + load_tap(1)) + (load_tap(2) + load_tap(3));
    return;
  }
  float_vector sums[4] = {float_vector(0.0f), float_vector(0.0f), float_vector(0.0f), float_vector(0.0f)};
  if (plan.block_stride)
    for (const int32_t offset : plan.tap_offsets)
      for (int i = 0; i < 4; ++i) sums[i] = sums[i] + float_vector::load(in + offset + i * plan.block_stride);
  for (const pool_sum_plan::tap_range& range : plan.tap_ranges) {
    switch (range.first_block * 4 + range.end_block) {
      case 1: offsets = add_taps_to_blocks<0, 1>(in, offsets, range.count, sums); break;
      case 2: offsets = add_taps_to_blocks<0, 2>(in, offsets, range.count, sums); break;
      case 3: offsets = add_taps_to_blocks<0, 3>(in, offsets, range.count, sums); break;
      case 4: offsets = add_taps_to_blocks<0, 4>(in, offsets, range.count, sums); break;
      case 6: offsets = add_taps_to_blocks<1, 2>(in, offsets, range.count, sums); break;
      case 7: offsets = add_taps_to_blocks<1, 3>(in, offsets, range.count, sums); break;
      case 8: offsets = add_taps_to_blocks<1, 4>(in, offsets, range.count, sums); break;
      case 11: offsets = add_taps_to_blocks<2, 3>(in, offsets, range.count, sums); break;
      case 12: offsets = add_taps_to_blocks<2, 4>(in, offsets, range.count, sums); break;
      default: offsets = add_taps_to_blocks<3, 4>(in, offsets, range.count, sums);
    }
  }
  for (int i = 0; i < 4; ++i) results[i] = sums[i];
}

void compute_window_sums(const packed_windows& packed, const pool_sum_plan& plan, const pool_scale& scale) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  float* const divisors = data + plan.divisors_offset;
  if (scale.column_scales)
    for (int64_t z = 0; z < z_axis.out_size; ++z)
      for (int64_t x = 0; x < x_axis.out_size; ++x)
        divisors[z * z_axis.stride + x] = (scale.depth_scales ? scale.depth_scales[z] : 1) * scale.column_scales[x];
  const int64_t packed_count = count_packed_floats(packed, 1, x_axis.out_size),
                block_row_step = plan.are_blocks_vertical ? 1 : 0,
                block_column_step = floats_per_vector * (1 - block_row_step);
  for (int64_t row = 0; row < y_axis.out_size; row += 1 + 3 * block_row_step)
    for (int64_t i = 0; i < packed_count; i += floats_per_vector + 3 * block_column_step) {
      float_vector sums[4];
      sum_four_blocks(data + row * y_axis.stride + i, plan, sums);
      for (int64_t k = 0, y = row, position = i; k < 4 && y < y_axis.out_size && position < packed_count;
           ++k, y += block_row_step, position += block_column_step) {
        float_vector scaled_sum = sums[k] * float_vector(scale.factor);
        if (scale.column_scales)
          scaled_sum = scaled_sum / (float_vector::load(divisors + position) * float_vector(scale.row_scales[y]));
        if (scale.takes_roots) scaled_sum = sqrt(scaled_sum);
        scaled_sum.store(data + y * y_axis.stride + position);
      }
    }
}

// Computes the maxima of all windows along an axis in place: values[i] gets the maximum of the window that begins at
// values[i].
void sliding_max_along_axis(const packed_windows::axis& axis, float* values, int64_t value_count) {
  if (axis.step > 1) {
    for (int64_t i = 0; i < value_count; i += floats_per_vector) {
      float_vector maximum(-infinity);
      const float* in = values + i;
      for (int64_t remaining_taps = axis.window_size; remaining_taps > 0;
           remaining_taps -= axis.step, in += axis.stride)
        for (int64_t phase = 0; phase < std::min(axis.step, remaining_taps); ++phase)
          maximum = max(float_vector::load(in + phase * axis.phase_stride), maximum);
      maximum.store(values + i);
    }
    return;
  }
  // Computes maxima of 2 adjacent elements, then of 4, and so on.
  for (int64_t covered_taps = 1, added_taps = 1; covered_taps < axis.window_size; covered_taps += added_taps) {
    added_taps = std::min(covered_taps, axis.window_size - covered_taps);
    const int64_t tap_stride = axis.dilation * axis.stride, added_offset = added_taps * tap_stride,
                  maximum_count = value_count + (axis.window_size - covered_taps - added_taps) * tap_stride;
    for (int64_t i = 0; i < maximum_count; i += floats_per_vector)
      max(float_vector::load(values + i + added_offset), float_vector::load(values + i)).store(values + i);
  }
}

// Computes the maxima along one axis after the other. 0 and -0 are equal, and `order` decides which one is the result:
// the first in this order.
void compute_window_maxima(const packed_windows& packed, pool_order order) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  const auto reduce_axis = [&](const packed_windows::axis& axis, int64_t row_phase_count, int64_t column_phase_count,
                               int64_t value_count) {
    for (int64_t y = 0; y < row_phase_count; ++y)
      for (int64_t x = 0; x < column_phase_count; ++x)
        sliding_max_along_axis(axis, data + y * y_axis.phase_stride + x * x_axis.phase_stride, value_count);
  };
  reduce_axis(z_axis, y_axis.phase_count(), x_axis.phase_count(),
              count_packed_floats(packed, y_axis.phase_length(), x_axis.phase_length()));
  if (order == pool_order::row_by_row)
    reduce_axis(x_axis, y_axis.phase_count(), 1, count_packed_floats(packed, y_axis.phase_length(), x_axis.out_size));
  else
    reduce_axis(y_axis, 1, x_axis.phase_count(), count_packed_floats(packed, y_axis.out_size, x_axis.phase_length()));
  reduce_axis(order == pool_order::row_by_row ? y_axis : x_axis, 1, 1,
              count_packed_floats(packed, y_axis.out_size, x_axis.out_size));
}

template <class In>
void elementwise_max(const void* rows, int64_t row_count, ptrdiff_t row_stride, float* out, int64_t row_length) {
  const auto* const in = static_cast<const typename In::type*>(rows);
  const auto compute_block_maxima = [&](int64_t i, auto row) {
    float_vector maximum(-infinity);
    for (int64_t k = 0; k < row_count; ++k) {
      row.data = in + k * row_stride;
      maximum = max(row.template load<float_vector>(i), maximum);
    }
    return maximum;
  };
  if (row_length < floats_per_vector)
    return store_first_lanes<f32>(out, compute_block_maxima(0, bounded_row<In>{nullptr, 0, row_length, -infinity}),
                                  row_length);
  for (int64_t i = 0; i < row_length; i += floats_per_vector) {
    const int64_t position = std::min(i, row_length - floats_per_vector);
    compute_block_maxima(position, unbounded_row<In>{}).store(out + position);
  }
}

void sliding_max_in_row(const window_axis& x_axis, float* values, int64_t window_count) {
  if (x_axis.step == 1) return sliding_max_along_axis({x_axis}, values, window_count);
  for (int64_t i = 0; i < window_count && x_axis.step > int64_t{max_short_row_length}; ++i) {
    float maximum = -infinity;
    for (int64_t k = 0; k < x_axis.window_size; ++k) maximum = max(values[i * x_axis.step + k], maximum);
    values[i] = maximum;
  }
  with_static_length(static_cast<size_t>(x_axis.step), [&](auto length) {
    constexpr int64_t step = length;
    for (int64_t i = 0; i < window_count; i += floats_per_vector) {
      float_vector maximum(-infinity);
      for (int64_t k = 0; k < x_axis.window_size; k += step) {
        float_vector elements[length];
        for (int64_t j = 0; j < step; ++j)
          elements[j] = float_vector::load(values + i * step + k + j * floats_per_vector);
        deinterleave(elements);
        for (int64_t j = 0; j < step && k + j < x_axis.window_size; ++j) maximum = max(elements[j], maximum);
      }
      maximum.store(values + i);
    }
  });
}

template <class Out> void store_output_as(const packed_windows& packed, const pool_output& output) {
  const auto [z_axis, y_axis, x_axis] = output.axes;
  const pool_strides strides = output.strides;
  const int64_t row_stride = y_axis.step / packed.y_axis.step * packed.y_axis.stride,
                plane_stride = z_axis.step / packed.z_axis.step * packed.z_axis.stride,
                column_stride = x_axis.step / packed.x_axis.step;
  auto* const out = static_cast<typename Out::type*>(output.data);
  if (column_stride == 1 && strides.column == 1)
    return for_each_row_block(
        y_axis.out_size, z_axis.out_size, x_axis.out_size,
        [&, width = x_axis.out_size](int64_t y, int64_t z, int64_t i) {
          store_first_lanes<Out>(out + y * strides.row + z * strides.depth + i,
                                 float_vector::load(packed.data + y * row_stride + z * plane_stride + i), width - i);
        });
  for (int64_t y = 0; y < y_axis.out_size; ++y)
    for (int64_t z = 0; z < z_axis.out_size; ++z)
      for (int64_t i = 0; i < x_axis.out_size; ++i)
        out[y * strides.row + z * strides.depth + i * strides.column] =
            from_float<typename Out::type>(packed.data[y * row_stride + z * plane_stride + i * column_stride]);
}

void store_output(const packed_windows& packed, const pool_output& output) {
  if (output.is_fp16) store_output_as<f16>(packed, output);
  else store_output_as<f32>(packed, output);
}

// --- Windows that are read unpacked --------------------------------------------------------------------------------

// Reduces up to eight windows at a time, one in each lane, because each addition to a single sum would have to wait for
// the previous one. All windows of a batch must have the same number of elements inside the image.
template <class In> class window_batch {
 public:
  using T = typename In::type;
  struct window {
    const T* first_element;                              // first element of the window that is inside the image
    ptrdiff_t out_offset;
    float divisor;
  };
  struct tap_counts {
    int64_t depth, rows, columns;
    bool operator==(const tap_counts&) const = default;
  };

  explicit window_batch(const pool_arguments& arguments) : arguments_(arguments) {}
  void add(const window& new_window, const tap_counts& new_counts) {
    if (window_count_ == max_windows || new_counts != tap_counts_) reduce_and_store();
    windows_[window_count_++] = new_window, tap_counts_ = new_counts;
  }
  void reduce_and_store() {
    const auto& [out, strides, axes, scale, is_fp16] = arguments_.output;
    float results[max_windows];
    if (window_count_ == 1) {
      results[0] = reduce_elements(0.0f, [first_element = windows_[0].first_element](ptrdiff_t offset) {
        return to_float(first_element[offset]);
      });
    } else if (window_count_ > 1) {
      const T* first_elements[max_windows];
      for (size_t n = 0; n < max_windows; ++n) first_elements[n] = windows_[n < window_count_ ? n : 0].first_element;
      const auto load_element_of_each_window = [&first_elements](ptrdiff_t offset) {
        return gather_eight<In>([&](int n) { return first_elements[n][offset]; });
      };
      reduce_elements(lanes(0.0f), load_element_of_each_window).store(results);
    }
    for (size_t n = 0; n < window_count_; ++n) {
      float scaled_result = results[n] * scale.factor;
      if (scale.column_scales) scaled_result /= windows_[n].divisor;
      if (scale.takes_roots) scaled_result = sqrt(scaled_result);
      if (is_fp16) static_cast<half*>(out)[windows_[n].out_offset] = to_half(scaled_result);
      else static_cast<float*>(out)[windows_[n].out_offset] = scaled_result;
    }
    window_count_ = 0;
  }

 private:
  static constexpr size_t max_windows = lane_count<lanes>;

  template <class V, class Load> V reduce_elements(V accumulated, const Load& load_element) const {
    const pool_reduction reduction = arguments_.reduction;
    const auto& [z_axis, y_axis, x_axis] = arguments_.output.axes;
    const pool_strides& in = arguments_.in_strides;
    ptrdiff_t row_stride = y_axis.dilation * in.row, column_stride = x_axis.dilation * in.column,
              depth_stride = z_axis.dilation * in.depth;
    auto [depth_taps, row_taps, column_taps] = tap_counts_;
    if (arguments_.order == pool_order::column_by_column)
      std::swap(row_taps, column_taps), std::swap(row_stride, column_stride);  // makes columns the outer loop
    if (depth_taps == 1) std::swap(depth_taps, column_taps), depth_stride = column_stride;
    if (!reduction.is_sum) accumulated = V(-infinity);
    const auto for_each_element = [&, row_count = row_taps, column_count = column_taps,
                                   depth_count = depth_taps](auto&& f) {
      for (int64_t i = 0; i < row_count; ++i)
        for (int64_t k = 0; k < column_count; ++k)
          for (int64_t z = 0; z < depth_count; ++z)
            f(square_or_replace_nan(reduction, load_element(i * row_stride + k * column_stride + z * depth_stride)));
    };
    constexpr int64_t max_terms = 1 << 16;               // with more terms, an fp32 sum could stop growing
    if (!reduction.is_sum || row_taps * column_taps * depth_taps <= max_terms) {
      for_each_element(
          [&](V element) { accumulated = reduction.is_sum ? element + accumulated : max(element, accumulated); });
      return accumulated;
    }
    V total(0.0f);
    int64_t term_count = 0;
    for_each_element([&](V element) {
      accumulated = element + accumulated;
      if (++term_count % max_terms == 0) total = total + std::exchange(accumulated, V(0.0f));
    });
    return total + accumulated;
  }

  const pool_arguments& arguments_;
  window windows_[max_windows];
  tap_counts tap_counts_{};
  size_t window_count_ = 0;
};

// Reduces windows directly from the input, without packing them. Windows at the same position in different images have
// the same number of elements inside the image. Therefore, the innermost loop is that over images, and a batch has one
// window of each.
template <class In> void pool_unpacked(const pool_arguments& arguments) {
  const pool_strides &in = arguments.in_strides, &out = arguments.output.strides;
  const pool_scale& epilogue = arguments.output.scale;
  const auto& [z_axis, y_axis, x_axis] = arguments.output.axes;
  window_batch<In> windows(arguments);
  constexpr size_t images_per_batch = lane_count<lanes>;
  for (size_t first_image = 0; first_image < arguments.image_count; first_image += images_per_batch)
    for (int64_t z = 0; z < z_axis.out_size; ++z)
      for (int64_t y = 0; y < y_axis.out_size; ++y)
        for (int64_t x = 0; x < x_axis.out_size; ++x) {
          const window_axis::taps depth_taps = taps_in_input(z_axis, z), row_taps = taps_in_input(y_axis, y),
                                  column_taps = taps_in_input(x_axis, x);
          const auto* const first_element =
              static_cast<const typename In::type*>(arguments.in) + depth_taps.first_input_position * in.depth +
              row_taps.first_input_position * in.row + column_taps.first_input_position * in.column;
          const ptrdiff_t out_offset = z * out.depth + y * out.row + x * out.column;
          const float divisor =
              epilogue.column_scales
                  ? epilogue.column_scales[x] *
                        ((epilogue.depth_scales ? epilogue.depth_scales[z] : 1) * epilogue.row_scales[y])
                  : 1;
          for (size_t image_index = first_image;
               image_index < std::min(arguments.image_count, first_image + images_per_batch); ++image_index) {
            const auto image = static_cast<ptrdiff_t>(image_index);
            windows.add({first_element + image * in.image, out_offset + image * out.image, divisor},
                        {depth_taps.tap_count, row_taps.tap_count, column_taps.tap_count});
          }
        }
  windows.reduce_and_store();
}

template <class In> float sum_elements(const void* elements, size_t n) {
  return row_sum(n, [](auto x) { return x; }, contiguous_reader<In>{static_cast<const typename In::type*>(elements)});
}

// Returns the maximum of n elements. If the maximum is 0, returns the first zero in the input, which may be -0.
template <class In> float find_maximum(const void* elements, size_t n) {
  constexpr size_t step = 2 * floats_per_vector;
  const auto* const x = static_cast<const typename In::type*>(elements);
  twice<float_vector> maxima(-infinity);
  size_t i = 0;
  for (; n - i >= step; i += step) maxima = max(load_blocks<twice<float_vector>>(contiguous_reader<In>{x}, i), maxima);
  float_vector block_maxima = max(maxima.upper(), maxima.lower());
  for (; i < n; i += floats_per_vector)
    block_maxima = max(bounded_row<In>{x + i, 0, static_cast<int64_t>(n - i), -infinity}.template load<float_vector>(0),
                       block_maxima);
  float lane_maxima[floats_per_vector];
  block_maxima.store(lane_maxima);
  for (size_t k = floats_per_vector / 2; k > 0; k /= 2)
    for (size_t j = 0; j < k; ++j) lane_maxima[j] = max(lane_maxima[j + k], lane_maxima[j]);
  if (lane_maxima[0] != 0) return lane_maxima[0];
  return to_float(*std::find_if(x, x + n, [](auto element) { return to_float(element) == 0; }));
}

template <class In>
constexpr pool_type_kernels type_kernels = {pool_small_windows<In>, pool_unpacked<In>, pack_windows<In>,
                                            elementwise_max<In>, sum_elements<In>, find_maximum<In>};

}  // namespace

const pool_kernels pool_table = {{type_kernels<f32>, type_kernels<f16>, type_kernels<b16>},
                                 store_output, compute_window_maxima, sliding_max_in_row, compute_window_sums};

}  // namespace velt::VELT_ISA
