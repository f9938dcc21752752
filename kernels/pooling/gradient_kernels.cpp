#include "kernels/pooling/pooling_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/interleave.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

using float_vector = twice<lanes>;
static_assert(lane_count<float_vector> == floats_per_vector);

// Loads a vector of adjacent elements (step = 1) or of every second element (step = 2) of a row, beginning at
// `position`.
template <class V, class Row> V load_strided(const Row& row, int64_t position, int64_t step) {
  if (step == 1) return row.template load<V>(position);
  V even, odd;
  deinterleave(row.template load<V>(position), row.template load<V>(position + int64_t{lane_count<V>}), even, odd);
  return even;
}

// --- Positions of maxima ---------------------------------------------------------------------------------------------

// Stores the maximum of one window, and the offset of the first element in the window that is equal to it, or -1 if no
// element is larger than -infinity. The offset isn't for the input, but for another plane of the same size, which has
// the strides `args.row_stride` and `args.column_stride`. `row_taps` are the rows of the window that are inside the
// image.
template <class In>
void find_window_argmax(const pool_argmax& args, const window_axis::taps& row_taps, int64_t window_index) {
  const window_axis::taps column_taps = taps_in_input(args.x_axis, window_index);
  float maximum = -infinity;
  int64_t max_offset = -1;
  for (int64_t i = 0; i < row_taps.tap_count; ++i) {
    const int64_t y = row_taps.first_input_position + i * args.y_axis.dilation;
    const auto* const row = static_cast<const typename In::type*>(args.in) + y * args.in_row_stride;
    for (int64_t k = 0; k < column_taps.tap_count; ++k) {
      const int64_t x = column_taps.first_input_position + k * args.x_axis.dilation;
      const float element = to_float(row[x * args.in_column_stride]);
      if (element > maximum) {
        maximum = element;
        max_offset = y * args.row_stride + x * args.column_stride;
      }
    }
  }
  args.maxima[window_index] = maximum;
  args.max_offsets[window_index] = max_offset;
}

// A vector (block) of adjacent windows. The last block of a row may have fewer windows than the vector has lanes.
struct window_block {
  int64_t first_window, window_count;
  int64_t first_input_column;            // the first column of the first window; negative if it is in the padding
};

// The maxima of a block of windows, and the offset of each maximum from the first element of its window. Offsets are
// computed in fp32, and are -1 if no element is larger than -infinity.
struct block_argmax { float_vector maxima, relative_offsets; };

// Finds the maxima of a block of windows. load_elements(row, column) returns the element in this column of the row for
// the first window, and the corresponding elements for the other windows, or -infinity outside of the image. Offsets
// are counted from the first element of each window, and computed in fp32, like the elements.
template <class In, class Load>
block_argmax find_block_argmax(const pool_argmax& args, const window_axis::taps& row_taps, const window_block& block,
                               const Load& load_elements) {
  const int64_t row_offset_step = args.y_axis.dilation * args.row_stride;
  const auto column_offset_step = static_cast<float>(args.x_axis.dilation * args.column_stride);
  float_vector maxima(-infinity), relative_offsets(-1.0f);
  for (int64_t i = 0; i < row_taps.tap_count; ++i) {
    const int64_t y = row_taps.first_input_position + i * args.y_axis.dilation;
    const auto* const row = static_cast<const typename In::type*>(args.in) + y * args.in_row_stride;
    auto tap_offset = static_cast<float>(i * row_offset_step);
    for (int64_t k = 0; k < args.x_axis.window_size; ++k, tap_offset += column_offset_step) {
      const float_vector elements = load_elements(row, block.first_input_column + k * args.x_axis.dilation);
      const float_vector is_larger = elements > maxima;
      maxima = max(elements, maxima);
      relative_offsets = select(is_larger, float_vector(tap_offset), relative_offsets);
    }
  }
  return {maxima, relative_offsets};
}

// Whether the vectors that are loaded for a block of windows are inside the row.
bool is_block_inside(const window_axis& x_axis, const window_block& block) {
  const int64_t loaded_length = window_span(x_axis) - 1 + x_axis.step * floats_per_vector;
  return block.first_input_column >= 0 && block.first_input_column + loaded_length <= x_axis.in_size;
}

// Finds the maxima of a block of windows whose elements can be loaded as vectors: rows are contiguous, and the step is
// 1 or 2. The vectors must be inside the row.
template <class In>
block_argmax load_block_argmax(const pool_argmax& args, const window_axis::taps& row_taps, const window_block& block) {
  const int64_t step = args.x_axis.step;
  return find_block_argmax<In>(args, row_taps, block, [=](const typename In::type* row, int64_t column) {
    return load_strided<float_vector>(unbounded_row<In>{row}, column, step);
  });
}

// Does the same as `load_block_argmax`, but the vectors may begin before the row or end after it. Only inlined with
// AVX-512: with fewer registers, the loop over blocks would have to keep most of its variables in memory.
template <class In>
#ifndef __AVX512F__
[[gnu::noinline, gnu::flatten]]
#endif
block_argmax load_edge_block_argmax(const pool_argmax& args, const window_axis::taps& row_taps,
                                    const window_block& block) {
  const window_axis x_axis = args.x_axis;
  // The reader counts columns from the start of the first window, because loads of a `bounded_row` are fast if they
  // begin soon after its `data`. If this window begins with 1 column of padding, for example, `first_input_column` is
  // -1, and the image begins at column 1 of the reader. Lanes outside of the image get -infinity.
  bounded_row<In> reader{.data = nullptr, .first = -block.first_input_column,
                         .end = x_axis.in_size - block.first_input_column, .outside_value = -infinity};
  return find_block_argmax<In>(args, row_taps, block, [&](const typename In::type* row, int64_t column) {
    reader.data = row + block.first_input_column;        // each call can be for another row
    return load_strided<float_vector>(reader, column - block.first_input_column, x_axis.step);
  });
}

// Finds the maxima of a block of windows with any step and stride. Loads the elements one by one.
template <class In>
block_argmax gather_block_argmax(const pool_argmax& args, const window_axis::taps& row_taps,
                                 const window_block& block) {
  using T = typename In::type;
  const window_axis& x_axis = args.x_axis;
  return find_block_argmax<In>(args, row_taps, block, [&](const T* row, int64_t column) {
    float elements[floats_per_vector];
    std::fill_n(elements, floats_per_vector, -infinity);
    for (int64_t i = 0; i < block.window_count; ++i, column += x_axis.step)
      if (column >= 0 && column < x_axis.in_size) elements[i] = to_float(row[column * args.in_column_stride]);
    return float_vector::load(elements);
  });
}

// Stores the maxima of a block of adjacent windows, and the offset of each maximum in the plane. `result` has offsets
// from the first element of each window, or -1 if a window has no maximum.
void store_block_argmax(const pool_argmax& args, const window_axis::taps& row_taps, const window_block& block,
                        const block_argmax& result) {
  store_first_lanes<f32>(args.maxima + block.first_window, result.maxima, block.window_count);
  float relative_offsets[floats_per_vector];
  result.relative_offsets.store(relative_offsets);
  const int64_t first_offset =
      row_taps.first_input_position * args.row_stride + block.first_input_column * args.column_stride;
  const int64_t window_offset_step = args.x_axis.step * args.column_stride;
  int64_t* const max_offsets = args.max_offsets + block.first_window;
  for (int64_t i = 0; i < block.window_count; ++i) {
    const int64_t offset = first_offset + i * window_offset_step + static_cast<int64_t>(relative_offsets[i]);
    max_offsets[i] = relative_offsets[i] < 0 ? -1 : offset;
  }
}

// Whether fp32 represents all offsets within a window exactly, which it does up to 2^24.
bool has_exact_offsets(const pool_argmax& args) {
  constexpr double max_exact_offset = 1 << 24;
  const auto row_offset_step = static_cast<double>(args.y_axis.dilation * args.row_stride);
  const auto column_offset_step = static_cast<double>(args.x_axis.dilation * args.column_stride);
  return static_cast<double>(args.y_axis.window_size) * row_offset_step +
             static_cast<double>(args.x_axis.window_size) * column_offset_step <= max_exact_offset;
}

// Finds the maxima of a block of windows, and their offsets. Loads elements one by one, because those of adjacent
// windows can't be loaded as vectors, or because there is only one window. `can_use_vectors` is whether fp32 lanes can
// hold the offsets.
template <class In>
void find_argmax_by_element(const pool_argmax& args, const window_axis::taps& row_taps, const window_block& block,
                            bool can_use_vectors) {
  // The elements are only compared as vectors if that is faster:
  // - With fewer than 4 windows, most lanes would be idle.
  // - In large windows, few elements are a new maximum, so a well-predicted branch is faster than a vector maximum.
  constexpr int64_t min_gathered_windows = 4, max_gathered_taps = 32;
  const bool is_faster_with_vectors = block.window_count >= min_gathered_windows &&
                                      args.x_axis.window_size * row_taps.tap_count <= max_gathered_taps;
  if (can_use_vectors && is_faster_with_vectors)
    return store_block_argmax(args, row_taps, block, gather_block_argmax<In>(args, row_taps, block));
  for (int64_t i = 0; i < block.window_count; ++i) find_window_argmax<In>(args, row_taps, block.first_window + i);
}

// Calls process_block(args, row_taps, block) for each block of windows in the requested rows of outputs. `row_taps` are
// the rows of these windows. `args` is like `request`, but its results begin with those of the current row.
template <class F> void for_each_window_block(const pool_argmax& request, F&& process_block) {
  pool_argmax args = request;            // this copy stays in registers, because stores can't alias it
  const int64_t windows_per_row = args.x_axis.out_size;
  for (int64_t i = 0; i < args.row_count; ++i) {
    const window_axis::taps row_taps = taps_in_input(args.y_axis, args.first_output_row + i);
    for (int64_t first_window = 0; first_window < windows_per_row; first_window += floats_per_vector) {
      const window_block block{.first_window = first_window,
                               .window_count = std::min(floats_per_vector, windows_per_row - first_window),
                               .first_input_column = first_window * args.x_axis.step - args.x_axis.padding_before};
      process_block(args, row_taps, block);
    }
    args.maxima += args.maxima_row_stride;
    args.max_offsets += windows_per_row;
  }
}

// Finds the maxima of all windows in some rows of outputs, and their offsets. Compares vectors of adjacent windows if
// fp32 lanes can hold the offsets.
template <class In> [[gnu::flatten]] void find_argmax(const pool_argmax& request) {
  const bool can_use_vectors = has_exact_offsets(request);
  // A pool of whole planes has one window per row, which would leave all other lanes idle.
  const bool has_adjacent_windows = request.x_axis.out_size > 1;
  // `load_strided` supports steps of 1 and 2.
  const bool can_load_vectors =
      can_use_vectors && has_adjacent_windows && request.in_column_stride == 1 && request.x_axis.step <= 2;
  // Each kind of elements has a loop of its own, which needs fewer registers than a common one.
  if (can_load_vectors)
    for_each_window_block(request, [&](const pool_argmax& args, const auto& row_taps, const window_block& block) {
      // `args` refers to a local copy of `request`, which the compiler keeps in registers. It couldn't do so if the
      // address of the copy were passed to `load_edge_block_argmax`, which isn't always inlined. So this function gets
      // `request`, which has the same input. Only the pointers to the results differ, and it doesn't use them.
      const block_argmax result = is_block_inside(args.x_axis, block)
                                      ? load_block_argmax<In>(args, row_taps, block)
                                      : load_edge_block_argmax<In>(request, row_taps, block);
      store_block_argmax(args, row_taps, block, result);
    });
  else
    for_each_window_block(request, [=](const pool_argmax& args, const auto& row_taps, const window_block& block) {
      find_argmax_by_element<In>(args, row_taps, block, can_use_vectors);
    });
}

// --- Gradients of maxima in pairs of columns -------------------------------------------------------------------------

// Finds the maxima of adjacent windows of two columns. `row` reads the first row of the windows. Returns the position
// of the first maximum in each window, counted row by row, or -1 if no element is larger than -infinity.
template <class Row> float_vector find_pair_argmax(Row row, ptrdiff_t row_stride, int64_t row_count) {
  float_vector maxima(-infinity), positions(-1.0f), position(0.0f);
  for (int64_t i = 0; i < row_count; ++i, row.data += row_stride) {
    float_vector columns[2];
    deinterleave(row.template load<float_vector>(0), row.template load<float_vector>(floats_per_vector), columns[0],
                 columns[1]);
    for (const float_vector& elements : columns) {
      positions = select(elements > maxima, position, positions);
      maxima = max(elements, maxima);
      position = position + float_vector(1.0f);
    }
  }
  return positions;
}

// Writes `deltas`, the gradients of adjacent windows of two columns, to the elements at `positions`, and 0 to all other
// elements of the windows.
void store_pair_deltas(float* row, ptrdiff_t row_stride, int64_t row_count, int64_t column_count, float_vector deltas,
                       float_vector positions) {
  const float_vector zeros(0.0f);
  float_vector position(0.0f);
  for (int64_t i = 0; i < row_count; ++i, row += row_stride) {
    float_vector columns[2], halves[2];
    for (float_vector& column : columns) {
      column = select(positions == position, deltas, zeros);
      position = position + float_vector(1.0f);
    }
    interleave(columns[0], columns[1], halves[0], halves[1]);
    store_first_lanes<f32>(row, halves[0], column_count);
    if (column_count > floats_per_vector)
      store_first_lanes<f32>(row + floats_per_vector, halves[1], column_count - floats_per_vector);
  }
}

template <class In> [[gnu::flatten]] void assign_to_maxima(const pool_max_gradient& request) {
  const pool_max_gradient args = request;                // this copy stays in registers
  constexpr int64_t columns_per_block = 2 * floats_per_vector;
  const int64_t width = 2 * args.windows_per_row;
  for (int64_t y = 0; y < args.window_row_count; ++y) {
    const auto* const in = static_cast<const typename In::type*>(args.in) + y * args.row_step * args.in_row_stride;
    float* const in_delta = args.in_delta + y * args.row_step * args.in_delta_row_stride;
    const float* const out_delta = args.out_delta + y * args.windows_per_row;
    for (int64_t x = 0; x < width; x += columns_per_block) {
      const int64_t column_count = std::min(columns_per_block, width - x);
      // The sums turn -0 into 0, as if the gradients were added to a plane of zeros.
      const float_vector deltas = float_vector(0.0f) + float_vector::load(out_delta + x / 2);
      const bounded_row<In> last_columns{.data = in + x, .first = 0, .end = column_count, .outside_value = -infinity};
      const float_vector positions =
          column_count == columns_per_block
              ? find_pair_argmax(unbounded_row<In>{in + x}, args.in_row_stride, args.rows_per_window)
              : find_pair_argmax(last_columns, args.in_row_stride, args.rows_per_window);
      store_pair_deltas(in_delta + x, args.in_delta_row_stride, args.rows_per_window, column_count, deltas, positions);
    }
  }
}

// --- Distribution of gradients to windows ----------------------------------------------------------------------------

// Reads the elements of `row`, and adds to each element the values of all windows that contain it: element i gets the
// sum of window_values[i] to window_values[i + windows_per_element - 1].
struct row_with_window_sums {
  const float *row, *window_values;
  int64_t windows_per_element;
  template <class Load> lanes load_sum(size_t i, const Load& load) const {
    lanes sum = load(row + i);
    for (int64_t k = 0; k < windows_per_element; ++k) sum = sum + load(window_values + i + k);
    return sum;
  }
  lanes load(size_t i) const { return load_sum(i, lanes::load); }
  lanes load(size_t i, size_t n) const {
    return load_sum(i, [n](const float* address) { return lanes::load(partial_block(address, n).raw); });
  }
};
void add_window_sums(float* row, const float* window_values, size_t row_length, int64_t windows_per_element) {
  transform_blocks<f32>(
      row, row_length, [](lanes sum) { return sum; }, row_with_window_sums{row, window_values, windows_per_element});
}

// Returns a value for each element of a vector: that of the window which contains the element, or 0 if no window does.
// Element k is in window `first_window` + `window_offsets[k]` if bit k of `covered_mask` is set, and else in no window.
float_vector load_window_values(const float* window_values, const block_windows& windows) {
#ifdef __AVX512F__
  return _mm512_maskz_permutexvar_ps(static_cast<__mmask16>(windows.covered_mask),
                                     _mm512_loadu_epi32(windows.window_offsets),
                                     _mm512_loadu_ps(window_values + windows.first_window));
#else
  constexpr uint32_t all_lanes = (1 << floats_per_vector) - 1;
  float values[floats_per_vector];
  for (int lane = 0; lane < floats_per_vector; ++lane)
    values[lane] = window_values[windows.first_window + windows.window_offsets[lane]];
  if (windows.covered_mask != all_lanes)
    for (int lane = 0; lane < floats_per_vector; ++lane) {
      const bool is_covered = windows.covered_mask >> lane & 1;
      if (!is_covered) values[lane] = 0;
    }
  return float_vector::load(values);
#endif
}

// Writes or adds the same vector to the first `column_count` elements of several rows.
template <class Count>
void fill_block(float* out, ptrdiff_t row_stride, int64_t row_count, Count column_count, float_vector values,
                bool accumulates) {
  constexpr ptrdiff_t prefetch_distance = 2048;          // in floats; reaches into the next planes
  constexpr int for_writing = 1;
  for (int64_t y = 0; y < row_count; ++y, out += row_stride) {
    __builtin_prefetch(out + prefetch_distance, for_writing);
    float_vector old_values(0.0f);
    if (accumulates) old_values = bounded_row<f32>{out, 0, column_count, 0}.template load<float_vector>(0);
    store_first_lanes<f32>(out, old_values + values, column_count);
  }
}

// Fills rows of a plane with the values of windows. Has copies of the arguments, because stores could alias those.
struct row_filler {
  float* plane;
  ptrdiff_t row_stride;
  int64_t width;
  const block_windows* windows_by_block;
  float_vector factor;
  bool accumulates;

  // Writes the value of each window to the elements of the window, in the rows `begin` to `end` - 1 of the plane. All
  // these rows are in the same row of windows, whose values are `window_values`. If this is null, they are between two
  // rows of windows, and get 0.
  void fill_rows(int64_t begin, int64_t end, const float* window_values) const {
    float* out = plane + begin * row_stride;
    const block_windows* windows = windows_by_block;
    for (int64_t column = 0; column < width; column += floats_per_vector, out += floats_per_vector, ++windows) {
      float_vector values(0.0f);
      if (window_values) values = load_window_values(window_values, *windows) * factor;
      const int64_t column_count = width - column;
      // A type of its own, so that the compiler specializes fill_block for whole vectors.
      constexpr std::integral_constant<int64_t, floats_per_vector> whole_vector;
      if (column_count >= whole_vector) fill_block(out, row_stride, end - begin, whole_vector, values, accumulates);
      else fill_block(out, row_stride, end - begin, column_count, values, accumulates);
    }
  }
};

// Writes the value of each window to all elements of the window, and 0 to elements that are in no window. With
// `accumulates`, adds these values to the plane instead. Windows don't overlap.
[[gnu::flatten]] void broadcast_window_values(const pool_window_broadcast& args) {
  const row_filler filler{.plane = args.out_plane, .row_stride = args.row_stride, .width = args.x_axis.in_size,
                          .windows_by_block = args.windows_by_block, .factor = float_vector(args.factor),
                          .accumulates = args.accumulates};
  const window_axis y_axis = args.y_axis;                // a copy, because stores could alias args.y_axis
  const int64_t height = y_axis.in_size, outputs_per_row = args.x_axis.out_size;
  constexpr const float* no_windows = nullptr;           // rows between the windows get 0
  const float* window_values = args.window_values;
  int64_t next_row = 0;
  for (int64_t output_row = 0; output_row < y_axis.out_size; ++output_row) {
    const int64_t window_begin = output_row * y_axis.step - y_axis.padding_before;
    const int64_t begin = std::clamp<int64_t>(window_begin, 0, height);
    const int64_t end = std::clamp<int64_t>(window_begin + y_axis.window_size, 0, height);
    if (next_row < begin) [[unlikely]] filler.fill_rows(next_row, begin, no_windows);
    filler.fill_rows(begin, end, window_values);
    window_values += outputs_per_row;
    next_row = end;
  }
  if (next_row < height) filler.fill_rows(next_row, height, no_windows);
}

template <class... T> constexpr pool_gradient_kernels make_gradient_table(type_list<T...>) {
  return {{find_argmax<element_policy<T>>...},
          {assign_to_maxima<element_policy<T>>...},
          add_window_sums,
          broadcast_window_values};
}

}  // namespace

constinit const pool_gradient_kernels pool_gradient_table = make_gradient_table(pool_types());

}  // namespace velt::VELT_ISA
