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

// Stores the maximum of one window, and the offset of the first element in the window that is equal to it.
template <class In>
void find_window_argmax(const pool_argmax& args, const window_axis::taps& row_taps, int64_t window_index) {
  const window_axis::taps column_taps = taps_in_input(args.x_axis, window_index);
  float maximum = -infinity;
  int64_t maximum_offset = -1;
  for (int64_t i = 0; i < row_taps.tap_count; ++i) {
    const auto* const row = static_cast<const typename In::type*>(args.in) +
                            (row_taps.first_input_position + i * args.y_axis.dilation) * args.in_row_stride +
                            column_taps.first_input_position * args.in_column_stride;
    for (int64_t k = 0; k < column_taps.tap_count; ++k)
      if (const float x = to_float(row[k * args.x_axis.dilation * args.in_column_stride]); x > maximum)
        maximum = x,
        maximum_offset = (row_taps.first_input_position + i * args.y_axis.dilation) * args.row_stride +
                         (column_taps.first_input_position + k * args.x_axis.dilation) * args.column_stride;
  }
  args.maxima[window_index] = maximum, args.max_offsets[window_index] = maximum_offset;
}

template <class In> void find_argmax(const pool_argmax& args) {
  using T = typename In::type;
  const window_axis x_axis = args.x_axis;                // a copy, because stores could alias args.x_axis
  const window_axis::taps row_taps = taps_in_input(args.y_axis, args.output_row);
  // Offsets are computed in fp32 vectors, which represent integers exactly up to 2^24.
  const int64_t row_offset_step = args.y_axis.dilation * args.row_stride;
  const auto column_offset_step = static_cast<float>(x_axis.dilation * args.column_stride);
  const bool has_exact_offsets = static_cast<double>(row_taps.tap_count) * static_cast<double>(row_offset_step) +
                                     static_cast<double>(x_axis.window_size) * column_offset_step <= 1 << 24;
  const bool can_load_blocks = has_exact_offsets && args.in_column_stride == 1 && x_axis.step <= 2;
  for (int64_t first_output = 0; first_output < x_axis.out_size; first_output += lane_count<float_vector>) {
    const int64_t output_count = std::min<int64_t>(lane_count<float_vector>, x_axis.out_size - first_output),
                  first_input_column = first_output * x_axis.step - x_axis.padding_before;
    const bool are_windows_inside =
        first_input_column >= 0 &&
        first_input_column + window_span(x_axis) - 1 + x_axis.step * int64_t{lane_count<float_vector>} <=
            x_axis.in_size;
    // Processes windows one by one if vectors would be slower:
    // - With fewer than 4 windows, most lanes would be idle.
    // - In large windows, few elements are a new maximum, so a well-predicted branch is faster than a vector maximum.
    if (!can_load_blocks && (!has_exact_offsets || output_count < 4 || x_axis.window_size * row_taps.tap_count > 32)) {
      for (int64_t i = 0; i < output_count; ++i) find_window_argmax<In>(args, row_taps, first_output + i);
      continue;
    }
    float_vector maxima(-infinity), offsets(-1.0f);
    const auto update_maxima = [&](const auto& load_tap) {
      for (int64_t i = 0; i < row_taps.tap_count; ++i) {
        const T* const row = static_cast<const T*>(args.in) +
                             (row_taps.first_input_position + i * args.y_axis.dilation) * args.in_row_stride;
        auto tap_offset = static_cast<float>(i * row_offset_step);
        for (int64_t k = 0; k < x_axis.window_size; ++k, tap_offset += column_offset_step) {
          const float_vector x = load_tap(row, first_input_column + k * x_axis.dilation), is_larger = x > maxima;
          maxima = max(x, maxima);
          offsets = select(is_larger, float_vector(tap_offset), offsets);
        }
      }
    };
    if (can_load_blocks && are_windows_inside) {
      update_maxima([&](const T* elements, int64_t position) {
        return load_strided<float_vector>(unbounded_row<In>{elements}, position, x_axis.step);
      });
    } else if (can_load_blocks) {
      bounded_row<In> row{nullptr, -first_input_column, x_axis.in_size - first_input_column, -infinity};
      update_maxima([&](const T* elements, int64_t position) {
        row.data = elements + first_input_column;
        return load_strided<float_vector>(row, position - first_input_column, x_axis.step);
      });
    } else {
      update_maxima([&](const T* elements, int64_t position) {
        float x[lane_count<float_vector>];
        std::fill_n(x, lane_count<float_vector>, -infinity);
        for (int64_t i = 0; i < output_count; ++i, position += x_axis.step)
          if (position >= 0 && position < x_axis.in_size) x[i] = to_float(elements[position * args.in_column_stride]);
        return float_vector::load(x);
      });
    }
    store_first_lanes<f32>(args.maxima + first_output, maxima, output_count);
    float relative_offsets[lane_count<float_vector>];
    offsets.store(relative_offsets);
    const int64_t first_offset =
                      row_taps.first_input_position * args.row_stride + first_input_column * args.column_stride,
                  output_offset_step = x_axis.step * args.column_stride;
    for (int64_t i = 0; i < output_count; ++i)
      args.max_offsets[first_output + i] =
          relative_offsets[i] < 0 ? -1
                                  : first_offset + i * output_offset_step + static_cast<int64_t>(relative_offsets[i]);
  }
}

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
float_vector load_window_values(const float* window_values, const block_windows& windows) {
#ifdef __AVX512F__
  return _mm512_maskz_permutexvar_ps(static_cast<__mmask16>(windows.covered_mask),
                                     _mm512_loadu_epi32(windows.window_offsets),
                                     _mm512_loadu_ps(window_values + windows.first_window));
#else
  float values[floats_per_vector];
  for (int lane = 0; lane < floats_per_vector; ++lane)
    values[lane] = window_values[windows.first_window + windows.window_offsets[lane]];
  for (int lane = 0; windows.covered_mask != 0xffff && lane < floats_per_vector; ++lane)
    if (!(windows.covered_mask >> lane & 1)) values[lane] = 0;
  return float_vector::load(values);
#endif
}

void broadcast_window_values(const pool_window_broadcast& args) {
  const int64_t width = args.x_axis.in_size, height = args.y_axis.in_size, row_stride = args.row_stride;
  const bool accumulates = args.accumulates;
  const float_vector factor(args.factor);
  int64_t next_row = 0;
  const auto fill_rows_until = [&](int64_t end_row, const float* window_values) {
    if (next_row >= end_row) return;
    const auto fill_block = [=, row_count = end_row - next_row, windows_by_block = args.windows_by_block,
                             plane = args.out_plane + next_row * row_stride](int64_t column, auto column_count) {
      const float_vector values =
          window_values ? load_window_values(window_values, windows_by_block[column / floats_per_vector]) * factor
                        : float_vector(0.0f);
      float* out = plane + column;
      for (int64_t y = 0; y < row_count; ++y, out += row_stride) {
        __builtin_prefetch(out + 2048, 1);               // prefetches memory for the next planes
        const float_vector old_values =
            accumulates ? bounded_row<f32>{out, 0, column_count, 0}.template load<float_vector>(0) : float_vector(0.0f);
        store_first_lanes<f32>(out, old_values + values, column_count);
      }
    };
    int64_t column = 0;
    for (; width - column >= floats_per_vector; column += floats_per_vector)
      fill_block(column, std::integral_constant<int64_t, floats_per_vector>{});
    if (column < width) fill_block(column, width - column);
    next_row = end_row;
  };
  for (int64_t output_row = 0; output_row < args.y_axis.out_size; ++output_row) {
    const int64_t begin = output_row * args.y_axis.step - args.y_axis.padding_before;
    fill_rows_until(std::min(begin, height), nullptr);
    fill_rows_until(std::min(begin + args.y_axis.window_size, height),
                    args.window_values + output_row * args.x_axis.out_size);
  }
  fill_rows_until(height, nullptr);
}

}  // namespace

const pool_gradient_kernels pool_gradient_table = {
    {find_argmax<f32>, find_argmax<f16>, find_argmax<b16>}, add_window_sums, broadcast_window_values};

}  // namespace velt::VELT_ISA
