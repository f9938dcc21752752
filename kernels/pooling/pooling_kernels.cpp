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
// window begins at the start of the row. For windows of 3 elements, the first lanes get these elements of the row:
//
//                         taps[0]     taps[1]     taps[2]
//   window_step is 1      0 1 2 3     1 2 3 4     2 3 4 5
//   window_step is 2      0 2 4 6     1 3 5 7     2 4 6 8
//
// Loads that straddle cache lines cost more than shifting lanes. Therefore, some taps are shifted copies of others,
// with the next elements of the row added.
template <int window_size, int window_step, class Row>
void load_taps(const Row& row, float_vector (&taps)[window_size]) {
  constexpr int64_t block_size = floats_per_vector;
  // The barrier makes the compiler load the whole vector before it moves any lanes.
  const auto load_block = [&](int64_t position) { return value_barrier(row.template load<float_vector>(position)); };
  // The address is a multiple of the element size, so this bit tells whether it is an odd multiple.
  const bool begins_at_odd_element = (reinterpret_cast<uintptr_t>(row.data) & sizeof(*row.data)) != 0;
  if constexpr (window_step == 1) {
    const float_vector next_elements = load_first_lanes<window_size - window_step>(row, block_size);
    taps[0] = load_block(0);
    taps[1] = shift_lanes<1>(taps[0], next_elements);
    if constexpr (window_size > 2) taps[2] = shift_lanes<2>(taps[0], next_elements);
    if constexpr (window_size > 3) taps[3] = shift_lanes<3>(taps[0], next_elements);
  } else if (window_size == 3 && begins_at_odd_element) {
    // With one element of padding, windows begin at odd offsets. Loading from an even offset keeps vectors aligned. So
    // the elements 1 2 3 4 ... are loaded, which are taps[1] (1 3 5 ...) and taps[2] (2 4 6 ...).
    float_vector& last_tap = taps[window_size - 1];
    deinterleave(load_block(1), load_block(1 + block_size), taps[1], last_tap);
    // taps[0] (0 2 4 ...) is element 0, followed by taps[2] without its last lane.
    const __m512 first_element = _mm512_broadcastss_ps(_mm512_castps512_ps128(load_first_lanes<1>(row, 0).v));
    taps[0] = shift_lanes<block_size - 1>(first_element, last_tap);
  } else {
    deinterleave(load_block(0), load_block(block_size), taps[0], taps[1]);
    if constexpr (window_size == 3) taps[2] = shift_lanes<1>(taps[0], load_first_lanes<1>(row, 2 * block_size));
    if constexpr (window_size == 4) {
      float_vector even, odd;
      deinterleave(load_first_lanes<2>(row, 2 * block_size), float_vector(0.0f), even, odd);
      taps[2] = shift_lanes<1>(taps[0], even);
      taps[3] = shift_lanes<1>(taps[1], odd);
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

// Selects the rows `first` to `end` - 1 of a window, as an argument.
template <int first, int end> struct window_rows {};

// The results of the input rows that a vector of adjacent windows has in common with the windows below.
struct shared_row_results {
  float_vector rows[4];                                  // windows have up to 4 rows, and share up to 3
};

// Finds out which windows of a block have tap k inside the image: is_inside[k] is set in their lanes. `end_column` is
// the end of the image, counted from the first column of the first window.
template <int window_size, int window_step>
void find_taps_inside(int64_t end_column, float_vector (&is_inside)[window_size]) {
  for (int k = 1; k < window_size; ++k) {
    const int64_t window_count = (end_column - k + window_step - 1) / window_step;
    is_inside[k] = float_vector::load(lane_numbers) < float_vector(static_cast<float>(window_count));
  }
}

// Computes vectors (blocks) of outputs for square windows, in this order: plane, row, block. Reduces each row of a
// window, and then combines the results of its rows. A window has its last window_size - window_step rows in common
// with the window below. These shared rows are reduced only once. With windows of 3x3 elements at a step of 2, this is
// every other row of the input:
//
//   input row       0 1 2 3 4
//   output row 0    x x x
//   output row 1        x x x
//
// `shared_results` has the results of the shared rows for each block, and keeps them between calls, so that a plane can
// be computed in several calls. Sequential sums don't use it, because they add all elements of a window one by one.
//
// With `is_at_edge`, the function computes one block, whose windows may begin or end outside of the image.
//
// Averages multiply the result of each row of a window by the scales of the columns, and that of the whole window by
// the scale of the output row (`scales_rows`).
//
// This is one function for speed: with a class for its variables and steps, windows of 3x3 elements at a step of 2 take
// 12 % longer.
template <class Pool, int window_size, int window_step, class In, bool is_at_edge>
[[gnu::flatten]] void pool_blocks(const pool_arguments& arguments, const output_block_range& outputs,
                                  shared_row_results* shared_results) {
  constexpr int shared_row_count = Pool::is_sequential ? 0 : window_size - window_step;
  // At a step of 1, most rows are shared. Their results stay in registers if there is only one block.
  constexpr bool has_single_block = is_at_edge || window_step == 1;
  constexpr bool scales_rows = Pool::has_scales && !Pool::is_sequential;
  // Copies, because stores could alias the arguments.
  const pool_strides in_strides = arguments.in_strides;
  const range planes = outputs.planes;
  const auto* const first_image = static_cast<const typename In::type*>(arguments.in);
  const auto [out, out_strides, axes, scale, is_fp16] = arguments.output;
  const auto& [z_axis, y_axis, x_axis] = axes;
  const int64_t height = y_axis.in_size;
  const int64_t first_input_column = outputs.first_column * window_step - x_axis.padding_before;
  // This is the end of the image, counted from the first column of the first window.
  const int64_t end_column = x_axis.in_size - first_input_column;
  const int64_t block_count = has_single_block ? 1 : outputs.block_count, max_offset = outputs.max_column_offset;
  // The last block of a row can have fewer outputs than the vector has lanes.
  const int64_t stored_count = is_at_edge ? x_axis.out_size - outputs.first_column : floats_per_vector;

  auto row_reader = [&] {
    if constexpr (is_at_edge) return bounded_row<In>{nullptr, -first_input_column, end_column, Pool::initial_value};
    else return unbounded_row<In>{};
  }();
  float_vector is_inside[window_size];
  // Maxima ignore the taps outside of the image, since the padding would replace a NaN before it.
  if (is_at_edge && !Pool::is_sum) find_taps_inside<window_size, window_step>(end_column, is_inside);
  const float* const column_scales = scales_rows ? scale.column_scales + outputs.first_column : nullptr;
  const float_vector block_scales = scales_rows ? float_vector::load(column_scales) : float_vector(1.0f);
  shared_row_results local_results;                      // a copy that the compiler can keep in registers
#pragma GCC unroll 4
  for (int k = 0; k < shared_row_count; ++k) local_results.rows[k] = shared_results[0].rows[k];
  // The results of the rows that the current windows have in common with those above them.
  shared_row_results* const results_above = has_single_block ? &local_results : shared_results;

  // Returns the first output of a block, counted from `outputs.first_column`. The last block may overlap the previous
  // one.
  const auto column_offset = [&](int64_t block_index) {
    return has_single_block ? 0 : std::min(block_index * floats_per_vector, max_offset);
  };
  // Reduces some rows of a vector of windows. `in` is row 0 of the windows, and `first_row` the index of this row in
  // the image.
  const auto reduce_rows = [&]<int first, int end>(window_rows<first, end>, const auto* in, int64_t first_row,
                                                   int64_t column, float_vector(&row_results)[window_size]) {
#pragma GCC unroll 4
    for (int k = first; k < end; ++k) {
      // First assumes that the row is outside of the image. `previous` is the sum so far for sequential sums, and for
      // maxima what is repeated below the image.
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
  for (size_t plane = planes.begin; plane < planes.end; ++plane) {
    int64_t input_row = first_output_row * window_step - y_axis.padding_before;
    const auto* in = first_image + static_cast<ptrdiff_t>(plane) * in_strides.image + input_row * in_strides.row +
                     first_input_column;
    ptrdiff_t out_offset =
        static_cast<ptrdiff_t>(plane) * out_strides.image + first_output_row * out_strides.row + outputs.first_column;

    // At the top of the image, computes the results that otherwise come from the windows above. With the last two
    // conditions in an `if` around the loop, GCC's code is 8 % slower.
    for (int64_t block = 0; block < block_count && shared_row_count > 0 && first_output_row == 0; ++block) {
      float_vector row_results[window_size] = {};
      reduce_rows(window_rows<0, shared_row_count>(), in, input_row, column_offset(block), row_results);
#pragma GCC unroll 4
      for (int k = 0; k < shared_row_count; ++k) results_above[block].rows[k] = row_results[k];
    }

    for (int64_t output_row = first_output_row; output_row < end_output_row; ++output_row) {
      const float_vector row_scale(scales_rows ? scale.row_scales[output_row] : scale.factor);
      for (int64_t block = 0; block < block_count; ++block) {
        const int64_t column = column_offset(block);
        float_vector row_results[window_size] = {};
#pragma GCC unroll 4
        for (int k = 0; k < shared_row_count; ++k) row_results[k] = results_above[block].rows[k];
        reduce_rows(window_rows<shared_row_count, window_size>(), in, input_row, column, row_results);
#pragma GCC unroll 4
        for (int k = 0; k < shared_row_count; ++k) results_above[block].rows[k] = row_results[window_step + k];
        // The last row of a sequential sum has the sum of the whole window.
        const float_vector window_result = Pool::finish_window(
            Pool::is_sequential ? row_results[window_size - 1] : reduce_values<Pool>(row_results), row_scale);
        // Only fp16 input can have fp16 output, and it can have fp32 output, too.
        if (std::is_same_v<In, f16> && is_fp16)
          store_first_lanes<f16>(static_cast<half*>(out) + out_offset + column, window_result, stored_count);
        else store_first_lanes<f32>(static_cast<float*>(out) + out_offset + column, window_result, stored_count);
      }
      input_row += window_step;
      in += window_step * in_strides.row;
      out_offset += out_strides.row;
    }
  }
  if (!has_single_block) return;
#pragma GCC unroll 4
  for (int k = 0; k < shared_row_count; ++k) shared_results[0].rows[k] = local_results.rows[k];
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

// Returns how many adjacent blocks of outputs, from `column` to `end_column`, can be computed without reading elements
// outside of the row. The last block may overlap the previous one, so that it ends with the row.
int64_t count_blocks_inside(const window_axis& x_axis, int64_t input_span, int64_t column, int64_t end_column) {
  const int64_t last_column = x_axis.out_size - floats_per_vector;
  int64_t block_count = 0;
  for (; column < end_column; column += floats_per_vector, ++block_count) {
    const int64_t first_input_column = std::min(column, last_column) * x_axis.step - x_axis.padding_before;
    if (first_input_column < 0 || first_input_column + input_span > x_axis.in_size) break;
  }
  return block_count;
}

// The number of blocks of outputs that are computed together in each row. The results of their input rows stay in L1.
constexpr int64_t max_blocks = 16;

// Computes the outputs in the columns `begin` to `end` - 1, in some rows of some planes, in blocks of
// `floats_per_vector` columns. The last block can overlap the previous one, so that it ends with the row. Blocks at the
// edges of the image, and rows shorter than a block, need a slower kernel, which computes one block per call.
// `kernels.input_span` is the number of elements that a block reads from each row. `shared_results` has an element for
// each block: the results of the input rows that its windows have in common with the next windows below.
void pool_columns(const pool_arguments& arguments, const small_window_kernels& kernels, int64_t begin, int64_t end,
                  range planes, range rows, shared_row_results* shared_results) {
  const window_axis& x_axis = arguments.output.axes.x_axis;
  const int64_t last_column = x_axis.out_size - floats_per_vector;
  const int64_t max_blocks_per_call = x_axis.step == 1 ? 1 : max_blocks;   // see `has_single_block` in pool_blocks
  for (int64_t column = begin; column < end;) {
    const int64_t end_of_call = std::min(end, column + max_blocks_per_call * floats_per_vector);
    const int64_t blocks_inside = count_blocks_inside(x_axis, kernels.input_span, column, end_of_call);
    if (blocks_inside > 0) {
      const int64_t first_column = std::min(column, last_column);
      // `max_column_offset` makes the last block of the row begin at `last_column`.
      const output_block_range outputs{.first_column = first_column, .block_count = blocks_inside,
                                       .max_column_offset = last_column - first_column, .planes = planes, .rows = rows};
      kernels.pool_inside(arguments, outputs, shared_results);
      column += blocks_inside * floats_per_vector;
      shared_results += blocks_inside;
    } else {
      const output_block_range outputs{.first_column = column, .block_count = 1, .max_column_offset = 0,
                                       .planes = planes, .rows = rows};
      kernels.pool_at_edges(arguments, outputs, shared_results);
      column += floats_per_vector;
      ++shared_results;
    }
  }
}

// Computes all outputs in tiles whose input fits into L1. A tile has some rows of a large plane, or several small
// planes. Its input has about `prefetch_distance` bytes, so that kernels prefetch the next tile. Tiles of a plane are
// computed from top to bottom: `shared_results` passes the results of the input rows that two tiles have in common on
// to the lower one.
void pool_tiles(const pool_arguments& arguments, const small_window_kernels& kernels, size_t element_bytes) {
  const window_axis &y_axis = arguments.output.axes.y_axis, &x_axis = arguments.output.axes.x_axis;
  const auto height = static_cast<size_t>(y_axis.out_size);
  // Each output row needs `step` more rows of the input. Both axes have the same step, unless there is only one row.
  const auto elements_per_output_row = static_cast<size_t>(std::max<int64_t>(1, x_axis.in_size) * x_axis.step);
  const size_t row_bytes = elements_per_output_row * element_bytes;
  // Limits the number of kernel calls for wide images. At a step of 1, a call only computes a single block of columns.
  const size_t min_tile_rows = x_axis.step == 1 ? 8 : 4;
  const size_t tile_rows = std::min(height, std::max(min_tile_rows, prefetch_distance / row_bytes));
  const bool has_whole_planes = tile_rows == height;
  const size_t tile_planes = has_whole_planes ? std::max<size_t>(1, prefetch_distance / (row_bytes * height)) : 1;
  shared_row_results shared_results[max_blocks] = {};
  for (int64_t begin = 0; begin < x_axis.out_size; begin += max_blocks * floats_per_vector) {
    const int64_t end = std::min(x_axis.out_size, begin + max_blocks * floats_per_vector);
    for (size_t plane = 0; plane < arguments.image_count; plane += tile_planes)
      for (size_t row = 0; row < height; row += tile_rows) {
        const range planes{plane, std::min(arguments.image_count, plane + tile_planes)};
        const range rows{row, std::min(height, row + tile_rows)};
        pool_columns(arguments, kernels, begin, end, planes, rows, shared_results);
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
  const T* in;                           // first element of the first row that is inside the image
  ptrdiff_t in_row_stride, in_plane_stride;
  float* out;
  int64_t out_row_stride, out_plane_stride;
  pool_reduction reduction;
  float padding_value;                   // value of elements outside of the image

  const T* in_row(int64_t row, int64_t plane) const { return in + row * in_row_stride + plane * in_plane_stride; }
  float* out_row(int64_t row, int64_t plane) const { return out + row * out_row_stride + plane * out_plane_stride; }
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

// Deinterleaves n vectors in place: blocks[k] gets the floats k, k + n, k + 2 * n, ... If n is even, separates the
// floats with even and odd indices first, and then deinterleaves both halves.
template <size_t n> void deinterleave(float_vector (&blocks)[n]) {
  if constexpr (n % 2 == 0) {
    float_vector even[n / 2], odd[n / 2];
    for (size_t k = 0; k < n / 2; ++k) deinterleave(blocks[2 * k], blocks[2 * k + 1], even[k], odd[k]);
    deinterleave(even);
    deinterleave(odd);
    for (size_t k = 0; k < n / 2; ++k) {
      blocks[2 * k] = even[k];
      blocks[2 * k + 1] = odd[k];
    }
  } else if constexpr (n > 1) {
    float elements[n * floats_per_vector];
    for (size_t k = 0; k < n; ++k) blocks[k].store(elements + k * floats_per_vector);
    transpose_rows(blocks, elements);                    // sets blocks[k] to the elements k, k + n, k + 2 * n, ...
  }
}

// Loads n adjacent vectors of a row, beginning with element `index`.
template <class In, size_t n>
void load_adjacent_blocks(const bounded_row<In>& row, int64_t index, float_vector (&blocks)[n]) {
  const auto load_blocks_from = [&](const auto& reader) {
    for (size_t k = 0; k < n; ++k)
      blocks[k] = reader.template load<float_vector>(index + static_cast<int64_t>(k) * floats_per_vector);
  };
  const bool is_inside = index >= row.first && index + static_cast<int64_t>(n) * floats_per_vector <= row.end;
  if (is_inside) load_blocks_from(unbounded_row<In>{row.data});
  else load_blocks_from(row);
}

// Packs rows with contiguous elements: converts them to fp32, adds the padding, and groups them into phases. Phase k
// has the elements k, k + step, k + 2 * step, ... At a step of 3, the order is 0 3 6 ..., 1 4 7 ..., 2 5 8 ... This is
// done in registers, for `step` vectors at a time. If windows are narrower than the step, the last phases are in no
// window, and aren't stored. `packing` is a copy, because stores could alias a reference.
template <class In, size_t step>
[[gnu::flatten]] void pack_row_blocks(const packed_windows::axis& x_axis,
                                      const row_packing<typename In::type> packing) {
  const int64_t phase_count = x_axis.phase_count(), phase_stride = x_axis.phase_stride,
                padding_before = x_axis.padding_before;
  const pool_reduction reduction = packing.reduction;
  // Counts elements from the beginning of the padding. Those outside of the image get the padding value.
  bounded_row<In> padded_row{.data = nullptr, .first = padding_before, .end = padding_before + x_axis.in_size,
                             .outside_value = packing.padding_value};
  const auto pack_block = [&](int64_t row, int64_t plane, int64_t phase_position) {
    padded_row.data = packing.in_row(row, plane) - padding_before;
    float_vector blocks[step];
    load_adjacent_blocks(padded_row, phase_position * static_cast<int64_t>(step), blocks);
    if (!reduction.is_sum || reduction.uses_squares)
      for (float_vector& element : blocks) element = square_or_replace_nan(reduction, element);
    deinterleave(blocks);
    float* const out = packing.out_row(row, plane) + phase_position;
    for (int64_t phase = 0; phase < static_cast<int64_t>(step); ++phase)
      if (phase < phase_count) blocks[phase].store(out + phase * phase_stride);
  };
  for_each_row_block(packing.row_count, packing.plane_count, x_axis.phase_length(), pack_block);
}

// A range of positions in a phase. A phase has every step-th element of an axis.
struct position_range { int64_t begin, end; };

// Returns the positions of a phase that are inside the image.
position_range find_positions_inside(const packed_windows::axis& axis, int64_t phase) {
  const int64_t first_input_position = phase - axis.padding_before;
  const auto count_positions_before = [&](int64_t input_position) -> int64_t {
    if (input_position <= first_input_position) return 0;
    return std::min(axis.phase_length(), (input_position - first_input_position - 1) / axis.step + 1);
  };
  return {.begin = count_positions_before(0), .end = count_positions_before(axis.in_size)};
}

// Packs rows with any stride and step, element by element.
template <class In>
void pack_strided_rows(const packed_windows::axis& x_axis, ptrdiff_t stride,
                       const row_packing<typename In::type>& packing) {
  const int64_t phase_count = x_axis.phase_count(), phase_length = x_axis.phase_length();
  for (int64_t phase = 0; phase < phase_count; ++phase) {
    const position_range inside = find_positions_inside(x_axis, phase);
    const ptrdiff_t first_offset = (phase - x_axis.padding_before) * stride, offset_step = x_axis.step * stride;
    for (int64_t row = 0; row < packing.row_count; ++row)
      for (int64_t plane = 0; plane < packing.plane_count; ++plane) {
        const auto* const in = packing.in_row(row, plane);
        float* const out = packing.out_row(row, plane) + phase * x_axis.phase_stride;
        std::fill(out, out + inside.begin, packing.padding_value);
        for (int64_t i = inside.begin; i < inside.end; ++i)
          out[i] = square_or_replace_nan(packing.reduction, to_float(in[first_offset + i * offset_step]));
        std::fill(out + inside.end, out + phase_length, packing.padding_value);
      }
  }
}

template <class In>
void pack_rows(const packed_windows::axis& x_axis, ptrdiff_t stride, const row_packing<typename In::type>& packing) {
  if (stride == 1 && x_axis.step <= int64_t{max_short_row_length})
    return with_static_length(static_cast<size_t>(x_axis.step),
                              [&](auto step) { pack_row_blocks<In, step>(x_axis, packing); });
  pack_strided_rows<In>(x_axis, stride, packing);
}

// Fills the rows and planes that are outside of the image with `padding_value`. `rows` and `planes` are inside the
// image. The elements of an axis are grouped into phases, by their position modulo the step, so that element k of
// adjacent windows is contiguous. The function processes one phase of rows and planes, which begins at `phase`, and all
// phases of columns. For each phase of columns, the buffer has:
//
//   row 0 of plane 0, row 0 of plane 1, ..., row 1 of plane 0, row 1 of plane 1, ...
//
// The same row of the next plane begins `z_axis.stride` floats later, the next row `y_axis.stride` floats later, and
// the next phase of columns `x_axis.phase_stride` floats later.
void fill_packed_padding(const packed_windows& packed, float* phase, const position_range& rows,
                         const position_range& planes, float padding_value) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  const int64_t row_count = y_axis.phase_length(), plane_count = z_axis.phase_length();
  const auto fill = [&](const position_range& outer_rows, const position_range& outer_planes) {
    const int64_t value_count = (outer_planes.end - outer_planes.begin) * z_axis.stride;
    if (value_count == 0) return;
    for (int64_t y = outer_rows.begin; y < outer_rows.end; ++y) {
      float* const row = phase + y * y_axis.stride + outer_planes.begin * z_axis.stride;
      for (int64_t column_phase = 0; column_phase < x_axis.phase_count(); ++column_phase)
        std::fill_n(row + column_phase * x_axis.phase_stride, value_count, padding_value);
    }
  };
  fill({.begin = 0, .end = rows.begin}, {.begin = 0, .end = plane_count});
  fill(rows, {.begin = 0, .end = planes.begin});
  fill(rows, {.begin = planes.end, .end = plane_count});
  fill({.begin = rows.end, .end = row_count}, {.begin = 0, .end = plane_count});
}

// Copies the elements of all windows to the buffer, and adds the padding. Elements are grouped into phases along each
// axis, by their position modulo the step: at a step of 3, the order is 0 3 6 ..., 1 4 7 ..., 2 5 8 ... So element k of
// adjacent windows is contiguous. Each iteration packs one phase of planes and rows, with all phases of columns.
template <class In>
void pack_windows(const packed_windows& packed, const void* in, const pool_strides& strides, pool_reduction reduction) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  const float padding_value = reduction.is_sum ? 0 : -infinity;
  for (int64_t depth_phase = 0; depth_phase < z_axis.phase_count(); ++depth_phase)
    for (int64_t row_phase = 0; row_phase < y_axis.phase_count(); ++row_phase) {
      const position_range planes = find_positions_inside(z_axis, depth_phase);
      const position_range rows = find_positions_inside(y_axis, row_phase);
      const int64_t first_input_plane = planes.begin * z_axis.step + depth_phase - z_axis.padding_before;
      const int64_t first_input_row = rows.begin * y_axis.step + row_phase - y_axis.padding_before;
      float* const phase = data + depth_phase * z_axis.phase_stride + row_phase * y_axis.phase_stride;
      pack_rows<In>(x_axis, strides.column,
                    {.row_count = rows.end - rows.begin,
                     .plane_count = planes.end - planes.begin,
                     .in = static_cast<const typename In::type*>(in) + first_input_row * strides.row +
                           first_input_plane * strides.depth,
                     .in_row_stride = y_axis.step * strides.row,
                     .in_plane_stride = z_axis.step * strides.depth,
                     .out = phase + rows.begin * y_axis.stride + planes.begin * z_axis.stride,
                     .out_row_stride = y_axis.stride,
                     .out_plane_stride = z_axis.stride,
                     .reduction = reduction,
                     .padding_value = padding_value});
      // Has to follow pack_rows, which may write beyond the end of a row.
      fill_packed_padding(packed, phase, rows, planes, padding_value);
    }
}

// --- Sums of packed windows ----------------------------------------------------------------------------------------

// Returns the number of packed floats from the first result to the last one, including the unused ones between rows and
// planes.
int64_t count_packed_floats(const packed_windows& packed, int64_t row_count, int64_t column_count) {
  return (row_count - 1) * packed.y_axis.stride + (packed.z_axis.out_size - 1) * packed.z_axis.stride + column_count;
}

// Adds the elements at the first `count` offsets to the sums first_sum to end_sum - 1. Returns the remaining offsets.
template <int first_sum, int end_sum>
const int32_t* add_taps_to_blocks(const float* in, const int32_t* offsets, int32_t count, float_vector (&sums)[4]) {
  for (const int32_t* const end_offset = offsets + count; offsets != end_offset; ++offsets) {
    const float_vector element = float_vector::load(in + *offsets);
#pragma GCC unroll 4
    for (int i = first_sum; i < end_sum; ++i) sums[i] = sums[i] + element;
  }
  return offsets;
}

// Sums four blocks of windows that have elements in common. A block has one window in each lane. Each range of the plan
// has successive elements that belong to the blocks `first_block` to `end_block` - 1. These numbers become template
// arguments, so that all sums stay in registers.
void sum_overlapping_blocks(const float* in, const pool_sum_plan& plan, float_vector (&sums)[4]) {
  const int32_t* offsets = plan.tap_offsets.data();
  constexpr auto blocks = [](int first, int end) { return first * 4 + end; };
  for (const pool_sum_plan::tap_range& range : plan.tap_ranges) {
    const int32_t count = range.count;
    switch (blocks(range.first_block, range.end_block)) {
      case blocks(0, 1): offsets = add_taps_to_blocks<0, 1>(in, offsets, count, sums); break;
      case blocks(0, 2): offsets = add_taps_to_blocks<0, 2>(in, offsets, count, sums); break;
      case blocks(0, 3): offsets = add_taps_to_blocks<0, 3>(in, offsets, count, sums); break;
      case blocks(0, 4): offsets = add_taps_to_blocks<0, 4>(in, offsets, count, sums); break;
      case blocks(1, 2): offsets = add_taps_to_blocks<1, 2>(in, offsets, count, sums); break;
      case blocks(1, 3): offsets = add_taps_to_blocks<1, 3>(in, offsets, count, sums); break;
      case blocks(1, 4): offsets = add_taps_to_blocks<1, 4>(in, offsets, count, sums); break;
      case blocks(2, 3): offsets = add_taps_to_blocks<2, 3>(in, offsets, count, sums); break;
      case blocks(2, 4): offsets = add_taps_to_blocks<2, 4>(in, offsets, count, sums); break;
      default: offsets = add_taps_to_blocks<3, 4>(in, offsets, count, sums);
    }
  }
}

// Sums four blocks of windows. A block has `floats_per_vector` adjacent windows, one in each lane. `in` is the first
// element of the first window. The blocks begin `plan.block_stride` floats after each other. If they have elements in
// common, `block_stride` is 0, and the plan says which elements belong to which blocks.
void sum_four_blocks(const float* in, const pool_sum_plan& plan, float_vector (&results)[4]) {
  if (plan.adds_pairs) {                                 // windows have four elements
    const int32_t* const offsets = plan.tap_offsets.data();
    const auto load_tap = [&](int i) { return float_vector::load(in + offsets[i]); };
    for (int i = 0; i < 4; ++i, in += plan.block_stride)
      results[i] = (load_tap(0) + load_tap(1)) + (load_tap(2) + load_tap(3));
    return;
  }
  float_vector sums[4] = {float_vector(0.0f), float_vector(0.0f), float_vector(0.0f), float_vector(0.0f)};
  const bool do_blocks_overlap = plan.block_stride == 0;
  if (do_blocks_overlap) {
    sum_overlapping_blocks(in, plan, sums);
  } else {
    for (const int32_t offset : plan.tap_offsets)
      for (int i = 0; i < 4; ++i) sums[i] = sums[i] + float_vector::load(in + offset + i * plan.block_stride);
  }
  for (int i = 0; i < 4; ++i) results[i] = sums[i];
}

// Computes the products of the divisors for depth and columns, for each window in a row of all planes.
void multiply_divisors(const packed_windows& packed, const pool_scale& scale, float* divisors) {
  for (int64_t z = 0; z < packed.z_axis.out_size; ++z) {
    const float depth_divisor = scale.depth_scales ? scale.depth_scales[z] : 1;
    for (int64_t x = 0; x < packed.x_axis.out_size; ++x)
      divisors[z * packed.z_axis.stride + x] = depth_divisor * scale.column_scales[x];
  }
}

// Sums all windows, and multiplies each sum by `scale.factor`, or divides it by the scales of its depth, row and
// column. Four blocks are summed at a time. A block is a vector of adjacent windows, with one window in each lane. The
// result of a window overwrites its first element in the buffer, which no later window contains.
void compute_window_sums(const packed_windows& packed, const pool_sum_plan& plan, const pool_scale& scale) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  // For each position in a row: the scale of its column, times that of its plane.
  float* const divisors = data + plan.divisors_offset;
  if (scale.column_scales) multiply_divisors(packed, scale, divisors);
  const auto scale_sum = [&](float_vector sum, int64_t row, int64_t position) {
    sum = sum * float_vector(scale.factor);
    if (scale.column_scales)
      sum = sum / (float_vector::load(divisors + position) * float_vector(scale.row_scales[row]));
    return scale.takes_roots ? sqrt(sum) : sum;
  };
  // Four blocks are in four rows, or next to each other in one row.
  const int64_t rows_per_step = plan.are_blocks_vertical ? 4 : 1;
  const int64_t columns_per_step = plan.are_blocks_vertical ? floats_per_vector : 4 * floats_per_vector;
  const auto sum_windows_in_rows = [&](int64_t first_row, int64_t begin, int64_t end) {
    for (int64_t first = begin; first < end; first += columns_per_step) {
      float_vector sums[4];
      sum_four_blocks(data + first_row * y_axis.stride + first, plan, sums);
      for (int64_t k = 0; k < 4; ++k) {
        const int64_t row = first_row + (plan.are_blocks_vertical ? k : 0);
        const int64_t position = first + (plan.are_blocks_vertical ? 0 : k * floats_per_vector);
        if (row >= y_axis.out_size || position >= end) break;
        scale_sum(sums[k], row, position).store(data + row * y_axis.stride + position);
      }
    }
  };
  // The rows of all planes are summed as one long row, which includes the windows that begin in one plane and end in
  // the next one. Summing each plane on its own skips these. This never takes more steps if the last step of a plane
  // ends before the next plane, and only then it overwrites none of its elements.
  const bool sums_planes_separately = round_up(x_axis.out_size, columns_per_step) <= z_axis.stride;
  const int64_t run_count = sums_planes_separately ? z_axis.out_size : 1;
  constexpr int64_t single_row = 1;
  const int64_t run_length =
      sums_planes_separately ? x_axis.out_size : count_packed_floats(packed, single_row, x_axis.out_size);
  for (int64_t first_row = 0; first_row < y_axis.out_size; first_row += rows_per_step)
    for (int64_t run = 0; run < run_count; ++run)
      sum_windows_in_rows(first_row, run * z_axis.stride, run * z_axis.stride + run_length);
}

// --- Maxima of packed windows --------------------------------------------------------------------------------------

// Computes the maxima of all windows along an axis with a step above 1, in place: values[i] gets the maximum of the
// window that begins at values[i]. No later window contains this element. Elements are grouped into phases, by their
// position modulo the step. With windows of 3 elements at a step of 2, the buffer has
//
//   phase 0: 0 2 4 6 ...    phase 1: 1 3 5 7 ...
//
// and window i has element i of phase 0, element i of phase 1, and element i + 1 of phase 0.
void sliding_max_with_step(const packed_windows::axis& axis, float* values, int64_t value_count) {
  // Copies, because stores could alias the axis.
  const int64_t window_size = axis.window_size, step = axis.step;
  const int64_t stride = axis.stride, phase_stride = axis.phase_stride;
  for (int64_t i = 0; i < value_count; i += floats_per_vector) {
    float_vector maximum(-infinity);
    const float* in = values + i;
    for (int64_t first_tap = 0; first_tap < window_size; first_tap += step, in += stride) {
      const int64_t phase_count = std::min(step, window_size - first_tap);
      for (int64_t phase = 0; phase < phase_count; ++phase)
        maximum = max(float_vector::load(in + phase * phase_stride), maximum);
    }
    maximum.store(values + i);
  }
}
// Like `sliding_max_with_step`, but for a step of 1. Computes maxima of 2 adjacent elements, then of 4, and so on.
void sliding_max_everywhere(const packed_windows::axis& axis, float* values, int64_t value_count) {
  const int64_t tap_stride = axis.dilation * axis.stride;
  for (int64_t covered_taps = 1; covered_taps < axis.window_size;) {
    const int64_t added_taps = std::min(covered_taps, axis.window_size - covered_taps);
    const int64_t added_offset = added_taps * tap_stride;
    covered_taps += added_taps;
    const int64_t maximum_count = value_count + (axis.window_size - covered_taps) * tap_stride;
    for (int64_t i = 0; i < maximum_count; i += floats_per_vector)
      max(float_vector::load(values + i + added_offset), float_vector::load(values + i)).store(values + i);
  }
}
void sliding_max_along_axis(const packed_windows::axis& axis, float* values, int64_t value_count) {
  if (axis.step > 1) sliding_max_with_step(axis, values, value_count);
  else sliding_max_everywhere(axis, values, value_count);
}

// Computes the maxima along one axis after the other. 0 and -0 are equal, and `order` decides which one is the result:
// the first in this order. The elements of each axis are grouped into phases, by their position modulo the step: at a
// step of 2, phase 0 has the elements 0 2 4 ..., and phase 1 the others. The maximum of a window overwrites its first
// element, which is in the first phase.
void compute_window_maxima(const packed_windows& packed, pool_order order) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  // Once an axis is reduced, only the first of its phases is needed, and the first `out_size` positions in the phase.
  struct remaining_size { int64_t phase_count, length; };
  remaining_size rows{y_axis.phase_count(), y_axis.phase_length()};
  remaining_size columns{x_axis.phase_count(), x_axis.phase_length()};
  const auto reduce_axis = [&](const packed_windows::axis& axis) {
    // Processes all rows and planes of a phase as one long row.
    const int64_t value_count = count_packed_floats(packed, rows.length, columns.length);
    for (int64_t y = 0; y < rows.phase_count; ++y)
      for (int64_t x = 0; x < columns.phase_count; ++x)
        sliding_max_along_axis(axis, data + y * y_axis.phase_stride + x * x_axis.phase_stride, value_count);
  };
  const auto reduce_along_x = [&] {
    columns = {.phase_count = 1, .length = x_axis.out_size};
    reduce_axis(x_axis);
  };
  const auto reduce_along_y = [&] {
    rows = {.phase_count = 1, .length = y_axis.out_size};
    reduce_axis(y_axis);
  };
  reduce_axis(z_axis);
  if (order == pool_order::row_by_row) {
    reduce_along_x();
    reduce_along_y();
  } else {
    reduce_along_y();
    reduce_along_x();
  }
}

// Computes the maximum of several rows for each column: out[i] = max(rows[0][i], rows[1][i], ...).
template <class In>
void elementwise_max(const void* rows, int64_t row_count, ptrdiff_t row_stride, float* out, int64_t row_length) {
  const auto* const in = static_cast<const typename In::type*>(rows);
  const auto compute_block_maxima = [&](int64_t position, auto row) {
    float_vector maximum(-infinity);
    for (int64_t k = 0; k < row_count; ++k) {
      row.data = in + k * row_stride;
      maximum = max(row.template load<float_vector>(position), maximum);
    }
    return maximum;
  };
  if (row_length < floats_per_vector) {
    const bounded_row<In> short_row{.data = nullptr, .first = 0, .end = row_length, .outside_value = -infinity};
    return store_first_lanes<f32>(out, compute_block_maxima(0, short_row), row_length);
  }
  for (int64_t i = 0; i < row_length; i += floats_per_vector) {
    // The last block overlaps the previous one, so that it ends with the row.
    const int64_t position = std::min(i, row_length - floats_per_vector);
    compute_block_maxima(position, unbounded_row<In>{}).store(out + position);
  }
}

// Computes a vector of maxima for a small step. Groups the elements by their position modulo the step, so that a vector
// has element k of each window.
template <int64_t step> float_vector max_of_strided_windows(const float* values, int64_t window_size) {
  float_vector maximum(-infinity);
  for (int64_t first_tap = 0; first_tap < window_size; first_tap += step) {
    float_vector taps[step];
    for (int64_t k = 0; k < step; ++k) taps[k] = float_vector::load(values + first_tap + k * floats_per_vector);
    deinterleave(taps);
    for (int64_t k = 0; k < step && first_tap + k < window_size; ++k) maximum = max(taps[k], maximum);
  }
  return maximum;
}

// Computes `window_count` maxima in place: values[i] gets the maximum of the window that begins at values[i * step].
// A maximum can be stored at once, because later windows begin after values[i].
void sliding_max_in_row(const window_axis& x_axis, float* values, int64_t window_count) {
  const int64_t step = x_axis.step, window_size = x_axis.window_size;
  if (step == 1) return sliding_max_along_axis({x_axis}, values, window_count);
  if (step > int64_t{max_short_row_length}) {            // with_static_length doesn't support such steps
    for (int64_t i = 0; i < window_count; ++i) {
      float maximum = -infinity;
      for (int64_t k = 0; k < window_size; ++k) maximum = max(values[i * step + k], maximum);
      values[i] = maximum;
    }
    return;
  }
  with_static_length(static_cast<size_t>(step), [&](auto static_step) {
    for (int64_t i = 0; i < window_count; i += floats_per_vector)
      max_of_strided_windows<int64_t{static_step}>(values + i * step, window_size).store(values + i);
  });
}

// --- Output --------------------------------------------------------------------------------------------------------

// Converts the results to the output type, and stores them. The result of a window is at the position of its first
// element in the buffer `packed`.
template <class Out> void store_output_as(const packed_windows& packed, const pool_output& output) {
  const auto [z_axis, y_axis, x_axis] = output.axes;
  const pool_strides strides = output.strides;
  // Some maxima are computed for windows at each position, with a step of 1. Then only those at the steps of the output
  // are stored.
  const int64_t plane_stride = z_axis.step / packed.z_axis.step * packed.z_axis.stride;
  const int64_t row_stride = y_axis.step / packed.y_axis.step * packed.y_axis.stride;
  const int64_t column_stride = x_axis.step / packed.x_axis.step;
  auto* const out = static_cast<typename Out::type*>(output.data);
  const int64_t width = x_axis.out_size;
  if (column_stride == 1 && strides.column == 1)
    return for_each_row_block(y_axis.out_size, z_axis.out_size, width, [&, width](int64_t y, int64_t z, int64_t x) {
      const float* const results = packed.data + y * row_stride + z * plane_stride + x;
      store_first_lanes<Out>(out + y * strides.row + z * strides.depth + x, float_vector::load(results), width - x);
    });
  for (int64_t y = 0; y < y_axis.out_size; ++y)
    for (int64_t z = 0; z < z_axis.out_size; ++z) {
      const float* const results = packed.data + y * row_stride + z * plane_stride;
      auto* const out_row = out + y * strides.row + z * strides.depth;
      for (int64_t x = 0; x < width; ++x)
        out_row[x * strides.column] = from_float<typename Out::type>(results[x * column_stride]);
    }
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
    tap_counts_ = new_counts;
    windows_[window_count_] = new_window;
    ++window_count_;
  }
  // Reduces the windows of the batch, stores their results, and empties the batch. `reduce_elements` calls the function
  // for each offset from the first element of a window.
  void reduce_and_store() {
    float results[max_windows];
    if (window_count_ == 1) {
      const T* const first_element = windows_[0].first_element;
      results[0] = reduce_elements<float>([=](ptrdiff_t offset) { return to_float(first_element[offset]); });
    } else if (window_count_ > 1) {
      // Unused lanes repeat the first window.
      const T* first_elements[max_windows];
      for (size_t n = 0; n < max_windows; ++n) first_elements[n] = windows_[n < window_count_ ? n : 0].first_element;
      const auto load_element_of_each_window = [&](ptrdiff_t offset) {
        return gather_eight<In>([&](int n) { return first_elements[n][offset]; });
      };
      reduce_elements<lanes>(load_element_of_each_window).store(results);
    }
    for (size_t n = 0; n < window_count_; ++n) store_result(results[n], windows_[n]);
    window_count_ = 0;
  }

 private:
  static constexpr size_t max_windows = lane_count<lanes>;

  void store_result(float result, const window& window) const {
    const pool_output& output = arguments_.output;
    result *= output.scale.factor;
    if (output.scale.column_scales) result /= window.divisor;
    if (output.scale.takes_roots) result = sqrt(result);
    if (output.is_fp16) static_cast<half*>(output.data)[window.out_offset] = to_half(result);
    else static_cast<float*>(output.data)[window.out_offset] = result;
  }

  // Calls process_element(offset) for each element of a window, in the order in which the elements are added.
  template <class F> void for_each_element(F&& process_element) const {
    struct loop { int64_t count; ptrdiff_t stride; };
    const auto& [z_axis, y_axis, x_axis] = arguments_.output.axes;
    const pool_strides& in = arguments_.in_strides;
    loop depth{tap_counts_.depth, z_axis.dilation * in.depth};
    loop outer{tap_counts_.rows, y_axis.dilation * in.row};
    loop inner{tap_counts_.columns, x_axis.dilation * in.column};
    if (arguments_.order == pool_order::column_by_column) std::swap(outer, inner);
    // A loop over a single plane would be slower as the innermost one.
    if (depth.count == 1) std::swap(depth, inner);
    for (int64_t i = 0; i < outer.count; ++i)
      for (int64_t k = 0; k < inner.count; ++k)
        for (int64_t z = 0; z < depth.count; ++z)
          process_element(i * outer.stride + k * inner.stride + z * depth.stride);
  }

  // Returns the sum or the maximum of the elements. V is `float` for a single window, or `lanes` for one in each lane.
  template <class V, class Load> V reduce_elements(const Load& load_element) const {
    constexpr int64_t max_terms = 1 << 16;               // with more terms, an fp32 sum could stop growing
    const pool_reduction reduction = arguments_.reduction;
    if (!reduction.is_sum) {
      V maximum(-infinity);
      for_each_element([&](ptrdiff_t offset) {
        maximum = max(square_or_replace_nan(reduction, load_element(offset)), maximum);
      });
      return maximum;
    }
    V sum(0.0f);
    if (tap_counts_.rows * tap_counts_.columns * tap_counts_.depth <= max_terms) {
      for_each_element([&](ptrdiff_t offset) { sum = square_or_replace_nan(reduction, load_element(offset)) + sum; });
      return sum;
    }
    V total(0.0f);
    int64_t term_count = 0;
    for_each_element([&](ptrdiff_t offset) {
      sum = square_or_replace_nan(reduction, load_element(offset)) + sum;
      ++term_count;
      if (term_count % max_terms == 0) total = total + std::exchange(sum, V(0.0f));
    });
    return total + sum;
  }

  const pool_arguments& arguments_;
  window windows_[max_windows];
  tap_counts tap_counts_{};
  size_t window_count_ = 0;
};

// Returns the number by which the sum of a window is divided.
float find_divisor(const pool_scale& scale, const pool_position& output) {
  if (!scale.column_scales) return 1;
  const float depth_scale = scale.depth_scales ? scale.depth_scales[output.z] : 1;
  return scale.column_scales[output.x] * (depth_scale * scale.row_scales[output.y]);
}

// Adds the windows of one output position in the images `first_image` to `end_image` - 1 to a batch, which reduces up
// to eight windows at a time. `tap_count` is the number of elements along an axis that are inside the image, and
// `first_input_position` the first of them.
template <class In>
void add_windows_of_images(const pool_arguments& arguments, const pool_position& output, size_t first_image,
                           size_t end_image, window_batch<In>& batch) {
  const pool_strides &in = arguments.in_strides, &out = arguments.output.strides;
  const auto& [z_axis, y_axis, x_axis] = arguments.output.axes;
  const window_axis::taps depth_taps = taps_in_input(z_axis, output.z);
  const window_axis::taps row_taps = taps_in_input(y_axis, output.y);
  const window_axis::taps column_taps = taps_in_input(x_axis, output.x);
  const ptrdiff_t in_offset = depth_taps.first_input_position * in.depth + row_taps.first_input_position * in.row +
                              column_taps.first_input_position * in.column;
  const ptrdiff_t out_offset = output.z * out.depth + output.y * out.row + output.x * out.column;
  const float divisor = find_divisor(arguments.output.scale, output);
  for (size_t image_index = first_image; image_index < end_image; ++image_index) {
    const auto image = static_cast<ptrdiff_t>(image_index);
    batch.add({.first_element = static_cast<const typename In::type*>(arguments.in) + in_offset + image * in.image,
               .out_offset = out_offset + image * out.image, .divisor = divisor},
              {.depth = depth_taps.tap_count, .rows = row_taps.tap_count, .columns = column_taps.tap_count});
  }
}

// Reduces windows directly from the input, without packing them. Windows at the same position in different images have
// the same number of elements inside the image. Therefore, the innermost loop is that over images, and a batch has one
// window of each.
template <class In> void pool_unpacked(const pool_arguments& arguments) {
  const auto& [z_axis, y_axis, x_axis] = arguments.output.axes;
  window_batch<In> batch(arguments);
  constexpr size_t images_per_batch = lane_count<lanes>;
  for (size_t first_image = 0; first_image < arguments.image_count; first_image += images_per_batch) {
    const size_t end_image = std::min(arguments.image_count, first_image + images_per_batch);
    for (int64_t z = 0; z < z_axis.out_size; ++z)
      for (int64_t y = 0; y < y_axis.out_size; ++y)
        for (int64_t x = 0; x < x_axis.out_size; ++x)
          add_windows_of_images<In>(arguments, {.z = z, .y = y, .x = x}, first_image, end_image, batch);
  }
  batch.reduce_and_store();
}

// --- Whole planes --------------------------------------------------------------------------------------------------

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
  for (; i < n; i += floats_per_vector) {
    const bounded_row<In> tail{.data = x + i, .first = 0, .end = static_cast<int64_t>(n - i),
                               .outside_value = -infinity};
    block_maxima = max(tail.template load<float_vector>(0), block_maxima);
  }

  float lane_maxima[floats_per_vector];
  block_maxima.store(lane_maxima);
  for (size_t k = floats_per_vector / 2; k > 0; k /= 2)
    for (size_t j = 0; j < k; ++j) lane_maxima[j] = max(lane_maxima[j + k], lane_maxima[j]);
  const float maximum = lane_maxima[0];
  if (maximum != 0) return maximum;
  return to_float(*std::find_if(x, x + n, [](auto element) { return to_float(element) == 0; }));
}

template <class In>
constexpr pool_type_kernels type_kernels = {
    .pool_small_windows = pool_small_windows<In>, .pool_unpacked = pool_unpacked<In>, .pack_windows = pack_windows<In>,
    .elementwise_max = elementwise_max<In>, .sum = sum_elements<In>, .find_maximum = find_maximum<In>};

template <class... T> constexpr pool_kernels make_pool_table(type_list<T...>) {
  return {.for_type = {type_kernels<element_policy<T>>...},
          .store_output = store_output,
          .compute_window_maxima = compute_window_maxima,
          .sliding_max_in_row = sliding_max_in_row,
          .compute_window_sums = compute_window_sums};
}

}  // namespace

constinit const pool_kernels pool_table = make_pool_table(pool_types());

}  // namespace velt::VELT_ISA
