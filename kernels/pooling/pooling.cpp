#include "kernels/pooling/pooling.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr double to_double(int64_t x) { return static_cast<double>(x); }

constexpr bool has_narrow_padding(const window_axis& axis) {
  return axis.padding_before < axis.window_size && padding_after(axis) < axis.window_size;
}

// Returns to_scale(n) for each output of an axis, where n is the number of elements along this axis by which the sum of
// the window is divided. The sum is divided by the numbers of all axes: if one column of a 3x3 window is in the padding
// and doesn't count, by 3 for the rows and by 2 for the columns. The result has `floats_per_vector` more elements than
// the axis, because kernels read whole vectors.
template <class F> call_vector<float> make_axis_scales(const window_axis& axis, pool_divisor divisor, F&& to_scale) {
  const float scale_of_whole_window = divisor == pool_divisor::none ? 1 : to_scale(axis.window_size);
  call_vector<float> scales(static_cast<size_t>(axis.out_size + floats_per_vector), scale_of_whole_window);
  if (divisor == pool_divisor::none || divisor == pool_divisor::window_size) return scales;

  // Windows with taps outside of the input are only at both ends of the axis. Returns false for other windows.
  const auto set_scale_of_partial_window = [&](int64_t output) {
    int64_t tap_count = taps_in_input(axis, output).tap_count;
    if (tap_count == axis.window_size) return false;
    if (divisor == pool_divisor::taps_in_input_or_one) tap_count = std::max<int64_t>(1, tap_count);
    scales[static_cast<size_t>(output)] = to_scale(tap_count);
    return true;
  };
  int64_t begin = 0, end = axis.out_size;
  while (begin < end && set_scale_of_partial_window(begin)) ++begin;
  while (begin < end && set_scale_of_partial_window(end - 1)) --end;
  return scales;
}
call_vector<float> make_axis_divisors(const window_axis& axis, pool_divisor divisor) {
  return make_axis_scales(axis, divisor, [](int64_t n) { return static_cast<float>(n); });
}
call_vector<float> make_axis_reciprocals(const window_axis& axis, pool_divisor divisor) {
  return make_axis_scales(axis, divisor, [](int64_t n) { return 1.0f / static_cast<float>(n); });
}

// Restricts an axis to up to `max_outputs` outputs, beginning with output `first_output`.
window_axis limit_axis_to_outputs(window_axis axis, int64_t first_output, int64_t max_outputs) {
  axis.padding_before -= first_output * axis.step;
  axis.out_size = std::min(max_outputs, axis.out_size - first_output);
  return axis;
}

// Splits the outputs of some axes into tiles, which have as many outputs as `tile_axes`. Calls
// process_tile(first_output, axes) for each tile, with the axes restricted to the tile.
template <class F>
void for_each_output_tile(const pool_axes& axes, const pool_axes& tile_axes, F&& process_tile) {
  const int64_t depth = tile_axes.z_axis.out_size, height = tile_axes.y_axis.out_size,
                width = tile_axes.x_axis.out_size;
  for (int64_t z = 0; z < axes.z_axis.out_size; z += depth)
    for (int64_t y = 0; y < axes.y_axis.out_size; y += height)
      for (int64_t x = 0; x < axes.x_axis.out_size; x += width)
        process_tile(pool_position{.z = z, .y = y, .x = x},
                     pool_axes{.z_axis = limit_axis_to_outputs(axes.z_axis, z, depth),
                               .y_axis = limit_axis_to_outputs(axes.y_axis, y, height),
                               .x_axis = limit_axis_to_outputs(axes.x_axis, x, width)});
}

// Sizes of the buffer for packed windows, in floats. If possible, tiles of outputs are chosen so that their windows
// need at most preferred_packed_floats, which stay in the cache. Kernels may access up to 8 vectors after the last
// packed row.
constexpr double max_packed_floats = 1 << 16, preferred_packed_floats = 1 << 14;
struct pool_scratch { float data[(1 << 16) + 8 * floats_per_vector]; };

// Up to this step, deinterleaving a row is fast.
constexpr int64_t max_fast_deinterleave_step = 8;

// Returns the axis with a step of 1, so that there is a window for every position and not only for the outputs.
window_axis with_all_windows(window_axis axis) {
  axis.out_size = (axis.out_size - 1) * axis.step + 1;
  axis.step = 1;
  return axis;
}

// These functions return the axis with which the packed algorithm computes maxima. It has all windows if they are
// dilated, if they are more than 4 times as long as their step, or if deinterleaving a row is slow.
window_axis choose_axis_for_maxima(const window_axis& axis) {
  const bool is_long = axis.window_size > 4 * axis.step;
  return is_long || axis.dilation != 1 ? with_all_windows(axis) : axis;
}
window_axis choose_row_axis_for_maxima(const window_axis& x_axis) {
  const bool is_deinterleave_slow = x_axis.step > max_fast_deinterleave_step && x_axis.step <= x_axis.window_size;
  return is_deinterleave_slow ? with_all_windows(x_axis) : choose_axis_for_maxima(x_axis);
}

// Returns how many elements of an axis are packed if elements between windows are skipped.
double count_covered_elements(const window_axis& axis) {
  const int64_t elements_per_step = std::min(axis.step, axis.window_size);
  return to_double(std::min(axis.in_size, (axis.out_size - 1) * elements_per_step + axis.window_size));
}

// Whether summing windows without packing takes no longer than packing them first. Costs are estimated in additions of
// an element, with factors that were measured. Packing skips rows and planes that are in no window, but no elements
// within a row.
//
// The result must be false for sums of four adjacent elements at a step of 4, because only the packed algorithm adds
// them in pairs. It is: for each window, unpacked sums cost 4 + 60, and packing 4 * 2.4.
bool is_unpacked_sum_fast(const pooling& pool) {
  if (!pool.reduction.is_sum) return false;
  const window_axis &z_axis = pool.z_axis, &y_axis = pool.y_axis, &x_axis = pool.x_axis;
  constexpr double cost_per_window = 60;
  const double window_count = to_double(z_axis.out_size) * to_double(y_axis.out_size) * to_double(x_axis.out_size);
  const double taps_per_window =
      to_double(z_axis.window_size) * to_double(y_axis.window_size) * to_double(x_axis.window_size);
  const double unpacked_cost = window_count * (taps_per_window + cost_per_window);

  const double cost_per_packed_element = x_axis.step > max_fast_deinterleave_step ? 4.5 : 2.4;
  const int64_t row_length = std::min(x_axis.in_size, (x_axis.out_size - 1) * x_axis.step + x_axis.window_size);
  const double packed_elements =
      count_covered_elements(z_axis) * count_covered_elements(y_axis) * to_double(row_length);
  return unpacked_cost <= cost_per_packed_element * packed_elements;
}

}  // namespace

bool can_pool(VELTDataType in_type, VELTDataType out_type) {
  if (out_type == VELTDataTypeFloat16) return in_type == out_type;
  return out_type == VELTDataTypeFloat32 && pool_types::index_of(in_type) < pool_types::size;
}

void find_argmax(VELTDataType type, const pool_argmax& request) {
  select_kernels_for_cpu(pool_gradient_table).find_argmax[pool_types::index_of(type)](request);
}
void assign_to_maxima(VELTDataType type, const pool_max_gradient& request) {
  select_kernels_for_cpu(pool_gradient_table).assign_to_maxima[pool_types::index_of(type)](request);
}

// The first algorithm whose `try_plan` function returns true is used. Global pooling and small windows add elements in
// another order than the other algorithms, which changes the last bits of sums. Therefore, the choice must not depend
// on estimated times.
constexpr pooling_plan::algorithm pooling_plan::algorithms[algorithm_count] = {
    {.try_plan = &pooling_plan::try_plan_global, .run = &pooling_plan::run_global, .is_slow = false},
    {.try_plan = &pooling_plan::try_plan_small_windows,
     .run = &pooling_plan::run_kernel<&pool_type_kernels::pool_small_windows>, .is_slow = false},
    {.try_plan = &pooling_plan::try_plan_separable, .run = &pooling_plan::run_separable, .is_slow = true},
    {.try_plan = &pooling_plan::try_plan_packed, .run = &pooling_plan::run_packed, .is_slow = true},
    {.try_plan = &pooling_plan::try_plan_unpacked,
     .run = &pooling_plan::run_kernel<&pool_type_kernels::pool_unpacked>, .is_slow = true},
};

// Whether images have a single plane, and windows don't use any padding before or after it.
static bool has_no_depth(const window_axis& z_axis) {
  return z_axis.window_size == 1 && z_axis.in_size == 1 && z_axis.out_size == 1 && z_axis.padding_before == 0;
}

// Chooses the first algorithm in the table `algorithms`, from `first_algorithm` on, that supports the pool. Its
// `try_plan` function also prepares what only depends on the sizes and strides, such as scales and tiles.
pooling_plan::pooling_plan(const pooling& pool, VELTDataType in_type, VELTDataType out_type, pool_strides in_strides,
                           pool_strides out_strides, size_t first_algorithm)
    : pool_(pool), in_type_(in_type), out_type_(out_type), in_strides_(in_strides), out_strides_(out_strides),
      kernels_(select_kernels_for_cpu(pool_table)), in_type_kernels_(kernels_.for_type[pool_types::index_of(in_type)]),
      is_2d_(has_no_depth(pool.z_axis)),
      is_contiguous_2d_(is_2d_ && in_strides.column == 1 && out_strides.column == 1 && pool.y_axis.dilation == 1 &&
                        pool.x_axis.dilation == 1),
      algorithm_index_(first_algorithm) {
  if (!pool.reduction.has_divisor) pool_.divisor = pool_divisor::none;
  if (is_2d_) {
    // A batch of images can be processed like the planes of a volume.
    in_strides_.depth = in_strides.image;
    out_strides_.depth = out_strides.image;
  }
  while (true) {                                         // ends, because the last algorithm supports all pools
    const auto try_plan = algorithms[algorithm_index_].try_plan;
    if ((this->*try_plan)()) return;
    ++algorithm_index_;
  }
}

void pooling_plan::run(const void* in, void* out, size_t image_count, range rows) const {
  if (image_count == 0 || rows.begin >= rows.end) return;
  const auto first_row = static_cast<int64_t>(rows.begin), row_count = static_cast<int64_t>(rows.end) - first_row;
  const auto run_algorithm = algorithms[algorithm_index_].run;
  (this->*run_algorithm)({.in = static_cast<const std::byte*>(in), .out = static_cast<std::byte*>(out),
                          .image_count = image_count, .first_row = first_row,
                          .y_axis = limit_axis_to_outputs(pool_.y_axis, first_row, row_count)});
}

template <class F> void pooling_plan::for_each_image(row_chunk chunk, F&& process_image) const {
  for (; chunk.image_count > 0; --chunk.image_count) {
    process_image(chunk);
    chunk.in += in_strides_.image * static_cast<ptrdiff_t>(element_bytes(in_type_));
    chunk.out += out_strides_.image * static_cast<ptrdiff_t>(element_bytes(out_type_));
  }
}

// --- Whole planes ----------------------------------------------------------------------------------------------------

// Plans global pooling, in which a single window covers all rows. Returns false if the pool isn't supported. Maxima
// need contiguous planes, and are found in the order of memory, which decides whether 0 or -0 is the result. Maxima of
// up to 16 elements are left to the algorithm for small windows, which treats NaNs differently. The window may be
// narrower than the input.
bool pooling_plan::try_plan_global() {
  const window_axis &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  const bool has_single_window = y_axis.out_size == 1 && x_axis.out_size == 1;
  const bool has_padding =
      y_axis.padding_before != 0 || x_axis.padding_before != 0 || x_axis.window_size > x_axis.in_size;
  if (!is_contiguous_2d_ || !has_single_window || has_padding || y_axis.window_size != y_axis.in_size) return false;

  const int64_t element_count = y_axis.window_size * x_axis.window_size;
  if (!pool_.reduction.is_sum) {
    constexpr int64_t max_small_window_elements = 16;
    const bool is_contiguous = y_axis.window_size == 1 || in_strides_.row == x_axis.window_size;
    return pool_.order == pool_order::row_by_row && is_contiguous && element_count > max_small_window_elements;
  }
  if (pool_.reduction.uses_squares) return false;
  if (pool_.divisor != pool_divisor::none) sum_factor_ = 1.0f / static_cast<float>(element_count);
  // A single row has any stride. This one makes `reduce_plane` choose the fastest function.
  if (y_axis.window_size == 1) in_strides_.row = x_axis.window_size;
  return true;
}

// Returns the sum of some rows of a plane. Not inlined, because `run_global` would keep its own pointers in memory.
[[gnu::noinline]] static float sum_rows(const pool_type_kernels& kernels, const std::byte* in, size_t height,
                                        size_t width, ptrdiff_t row_bytes) {
  float sum = 0;
  for (size_t row = 0; row < height; ++row, in += row_bytes) sum += kernels.sum(in, width);
  return sum;
}

// Returns the sum or the maximum of a window that covers all rows of a plane. Always inlined, because a call takes 6 %
// of the time for a maximum of 5x5 elements.
[[gnu::always_inline]] inline float pooling_plan::reduce_plane(const std::byte* in, size_t height, size_t width) const {
  if (!pool_.reduction.is_sum) return in_type_kernels_.find_maximum(in, height * width);
  if (in_strides_.row == static_cast<ptrdiff_t>(width)) return in_type_kernels_.sum(in, height * width);
  const ptrdiff_t row_bytes = in_strides_.row * static_cast<ptrdiff_t>(element_bytes(in_type_));
  return sum_rows(in_type_kernels_, in, height, width, row_bytes);
}

void pooling_plan::run_global(const row_chunk& chunk) const {
  const auto height = static_cast<size_t>(pool_.y_axis.window_size);
  const auto width = static_cast<size_t>(pool_.x_axis.window_size);
  for_each_image(chunk, [&](const row_chunk& image) {
    const float result = reduce_plane(image.in, height, width) * sum_factor_;
    if (stores_fp16()) *reinterpret_cast<half*>(image.out) = to_half(result);
    else *reinterpret_cast<float*>(image.out) = result;
  });
}

// --- Small windows, row by row ---------------------------------------------------------------------------------------

// Whether there are kernels for the size and step of the windows: 2 to 4 elements at a step of 1 or 2. Windows are
// squares, or parts of a single row.
bool pooling_plan::has_small_windows() const {
  const window_axis &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  const bool is_single_row = y_axis.window_size == 1 && y_axis.step == 1 && y_axis.in_size == 1 &&
                             y_axis.out_size == 1 && y_axis.padding_before == 0;
  const bool is_square = y_axis.window_size == x_axis.window_size && y_axis.step == x_axis.step;
  if (!is_single_row && !is_square) return false;
  return x_axis.window_size >= 2 && x_axis.window_size <= 4 && x_axis.step <= 2;
}

// Plans the kernels for small windows, which reduce each row of the input only once. Returns false if there is no
// kernel for the pool. Kernels for sums of squares have no divisors. Kernels for averages with a wide output multiply
// by a reciprocal for each column and row, `column_scales_` and `row_scales_`.
bool pooling_plan::try_plan_small_windows() {
  const window_axis &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  const bool is_input_empty = y_axis.in_size == 0 || x_axis.in_size == 0;
  if (!is_contiguous_2d_ || is_input_empty || !has_small_windows()) return false;
  // Padding that is narrower than the windows leaves at least one element of the input in each of them.
  if (!has_narrow_padding(y_axis) || !has_narrow_padding(x_axis)) return false;
  if (!pool_.reduction.is_sum) return true;              // maxima have no scales

  const bool has_wide_output = x_axis.out_size >= 8;
  if (pool_.reduction.uses_squares) return has_wide_output && !pool_.reduction.has_divisor;
  if (has_wide_output) {
    column_scales_ = make_axis_reciprocals(x_axis, pool_.divisor);
    row_scales_ = make_axis_reciprocals(y_axis, pool_.divisor);
    return true;
  }
  // For narrow outputs, the kernel adds element by element, row by row, and multiplies all sums by the same factor. It
  // only exists for a step of 2.
  if (pool_.divisor != pool_divisor::window_size || pool_.order != pool_order::row_by_row || x_axis.step != 2)
    return false;
  compute_scales();
  return true;
}

// --- Windows that are read unpacked ----------------------------------------------------------------------------------

bool pooling_plan::try_plan_unpacked() {
  compute_scales();
  return true;
}

// Computes `sum_factor_` if all sums are divided by the same number, and else the divisors of each axis.
void pooling_plan::compute_scales() {
  const window_axis &z_axis = pool_.z_axis, &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  if (pool_.divisor == pool_divisor::none) return;
  if (pool_.divisor == pool_divisor::window_size) {
    sum_factor_ = 1.0f / static_cast<float>(z_axis.window_size * y_axis.window_size * x_axis.window_size);
    return;
  }
  column_scales_ = make_axis_divisors(x_axis, pool_.divisor);
  row_scales_ = make_axis_divisors(y_axis, pool_.divisor);
  depth_scales_ = make_axis_divisors(z_axis, pool_.divisor);
}

template <auto kernel> void pooling_plan::run_kernel(const row_chunk& chunk) const {
  const pool_axes axes{.z_axis = pool_.z_axis, .y_axis = chunk.y_axis, .x_axis = pool_.x_axis};
  (in_type_kernels_.*kernel)({.in = chunk.in, .in_strides = in_strides_, .image_count = chunk.image_count,
                              .reduction = pool_.reduction, .order = pool_.order, .ignores_nans = pool_.ignores_nans,
                              .output = make_pool_output(chunk.out, axes, {.y = chunk.first_row})});
}

// Describes the part of the output tensor that begins at `first_output`: its address, and the scales of its columns,
// rows and planes. `axes` are those of this part.
pool_output pooling_plan::make_pool_output(std::byte* image, const pool_axes& axes,
                                           const pool_position& first_output) const {
  const ptrdiff_t offset = first_output.z * out_strides_.depth + first_output.y * out_strides_.row +
                           first_output.x * out_strides_.column;
  pool_output output{.data = image + offset * static_cast<ptrdiff_t>(element_bytes(out_type_)),
                     .strides = out_strides_,
                     .axes = axes,
                     .scale = {.factor = sum_factor_, .takes_roots = pool_.reduction.uses_squares},
                     .is_fp16 = stores_fp16()};
  if (!column_scales_.empty()) {
    output.scale.column_scales = column_scales_.data() + first_output.x;
    output.scale.row_scales = row_scales_.data() + first_output.y;
    if (!is_2d_) output.scale.depth_scales = depth_scales_.data() + first_output.z;
  }
  return output;
}

// --- Separable maxima of volumes -------------------------------------------------------------------------------------

// Returns how many maxima to compute for each row. Kernels process the contiguous rows of the buffer as one long row,
// so the number includes windows that begin in one row and end in the next one. Their results are ignored.
static int64_t count_maxima_per_row(const window_axis& x_axis) {
  return x_axis.out_size + (x_axis.window_size - 1) / x_axis.step;
}

// Returns the number of floats that `reduce_axis_by_axis` needs for some outputs: a row for each row of outputs, and
// the maxima along the depth for one plane of outputs.
static double count_separable_floats(const pool_axes& axes) {
  const auto& [z_axis, y_axis, x_axis] = axes;
  const double row_length = to_double(count_maxima_per_row(x_axis)) * to_double(x_axis.step);
  const double row_count = to_double(z_axis.out_size) * to_double(y_axis.out_size) + 1;
  const double covered_rows = to_double(y_axis.out_size - 1) * to_double(y_axis.step) + to_double(window_span(y_axis));
  return row_count * row_length + covered_rows * to_double(x_axis.in_size);
}

// Plans the separable algorithm, which computes maxima along the depth, then along columns, and then along rows. So if
// 0 and -0 are equal maxima, it returns the first one in the order `column_by_column`. Returns false if it doesn't
// support the pool, or if windows begin in every row and plane, because the packed algorithm is faster for such
// windows.
bool pooling_plan::try_plan_separable() {
  const window_axis &z_axis = pool_.z_axis, &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  if (pool_.reduction.is_sum || pool_.order != pool_order::column_by_column) return false;
  if (is_2d_ || in_strides_.column != 1 || x_axis.dilation != 1) return false;
  const bool begins_everywhere =
      z_axis.step == 1 && y_axis.step == 1 && (z_axis.out_size > 1 || y_axis.out_size > 1);
  if (begins_everywhere) return false;

  // Halves the tile until its buffer stays in the cache, first along the depth.
  tile_axes_ = {.z_axis = z_axis, .y_axis = y_axis, .x_axis = x_axis};
  while (count_separable_floats(tile_axes_) > preferred_packed_floats) {
    window_axis& halved_axis = tile_axes_.z_axis.out_size > 1 ? tile_axes_.z_axis : tile_axes_.y_axis;
    // A tile that can't be halved may exceed the cache, but not the buffer.
    if (halved_axis.out_size == 1) return count_separable_floats(tile_axes_) <= max_packed_floats;
    halved_axis.out_size = (halved_axis.out_size + 1) / 2;
  }
  return true;
}

void pooling_plan::run_separable(const row_chunk& chunk) const {
  const pool_axes axes{.z_axis = pool_.z_axis, .y_axis = chunk.y_axis, .x_axis = pool_.x_axis};
  for_each_image(chunk, [&](const row_chunk& image) {
    for_each_output_tile(axes, tile_axes_, [&](pool_position first_output, const pool_axes& tile) {
      first_output.y += chunk.first_row;
      reduce_axis_by_axis(image.in, make_pool_output(image.out, tile, first_output));
    });
  });
}

// Computes maxima along the depth, then along the columns, and then along the rows. The scratch buffer has two parts:
// - `plane_maxima`: the maxima along the depth for one plane of outputs, with a row for each covered row of the input.
// - `maxima`: the maxima along depth and columns. It has a row for each row of outputs, in all planes, with the padding
//   of the input, and `step` elements for each window. In the end, the maxima of the windows overwrite the beginning of
//   `maxima`, without gaps: a row then has `maxima_per_row` elements.
void pooling_plan::reduce_axis_by_axis(const std::byte* in, const pool_output& output) const {
  const auto& [z_axis, y_axis, x_axis] = output.axes;
  const int64_t maxima_per_row = count_maxima_per_row(x_axis), row_length = maxima_per_row * x_axis.step;
  const int64_t row_count = z_axis.out_size * y_axis.out_size;
  float* const maxima = thread_scratch<pool_scratch>().data;
  float* const plane_maxima = maxima + row_count * row_length;

  // Elements of the padding are -infinity. If all windows are in the padding, nothing is copied.
  const int64_t copied_length = std::min(x_axis.in_size, row_length - x_axis.padding_before);
  if (copied_length < row_length) std::fill(maxima, plane_maxima, -std::numeric_limits<float>::infinity());

  const input_rows rows = find_covered_rows(y_axis);
  const auto max_of_fp32_rows = kernels_.for_type[pool_types::index_of(VELTDataTypeFloat32)].elementwise_max;
  float* out_row = maxima + x_axis.padding_before;
  for (int64_t z = 0; z < z_axis.out_size; ++z) {
    reduce_depth(in, z_axis, z, rows, plane_maxima);
    for (int64_t y = 0; y < y_axis.out_size && copied_length > 0; ++y, out_row += row_length) {
      const window_axis::taps row_taps = taps_in_input(y_axis, y);
      const float* const first_row = plane_maxima + (row_taps.first_input_position - rows.begin) * x_axis.in_size;
      // Computes the maxima along the columns, for one row of outputs.
      max_of_fp32_rows(first_row, row_taps.tap_count, y_axis.dilation * x_axis.in_size, out_row, copied_length);
    }
  }
  // Computes the maxima along the rows, in all rows at once.
  kernels_.sliding_max_in_row(x_axis, maxima, row_count * maxima_per_row);

  // `store_output` only needs to know where the results are.
  packed_windows packed{.z_axis = {z_axis}, .y_axis = {y_axis}, .x_axis = {x_axis}, .data = maxima};
  packed.y_axis.stride = maxima_per_row;
  packed.z_axis.stride = y_axis.out_size * maxima_per_row;
  kernels_.store_output(packed, output);
}

// Returns the rows of the input from the first to the last window.
pooling_plan::input_rows pooling_plan::find_covered_rows(const window_axis& y_axis) {
  const int64_t windows_end = (y_axis.out_size - 1) * y_axis.step + window_span(y_axis) - y_axis.padding_before;
  return {.begin = std::max<int64_t>(0, -y_axis.padding_before), .end = std::min(y_axis.in_size, windows_end)};
}

// Computes the maxima along the depth for one plane of outputs, for each element in some rows of the input. So out[i]
// is the maximum of element i in all planes that the windows contain. The rows of the result are contiguous.
void pooling_plan::reduce_depth(const std::byte* in, const window_axis& z_axis, int64_t output_plane,
                                const input_rows& rows, float* out) const {
  const int64_t width = pool_.x_axis.in_size;
  const bool are_rows_contiguous = in_strides_.row == width;
  const int64_t rows_per_call = are_rows_contiguous ? rows.end - rows.begin : 1;
  const window_axis::taps depth_taps = taps_in_input(z_axis, output_plane);
  for (int64_t y = rows.begin; y < rows.end; y += rows_per_call, out += rows_per_call * width) {
    const ptrdiff_t offset = depth_taps.first_input_position * in_strides_.depth + y * in_strides_.row;
    in_type_kernels_.elementwise_max(in + offset * static_cast<ptrdiff_t>(element_bytes(in_type_)),
                                     depth_taps.tap_count, z_axis.dilation * in_strides_.depth, out,
                                     rows_per_call * width);
  }
}

// --- Packed windows --------------------------------------------------------------------------------------------------

// Sets the axes of packed windows, but not their strides.
void pooling_plan::set_packed_axes(packed_windows& packed, const pool_axes& axes) const {
  window_axis &z_axis = packed.z_axis, &y_axis = packed.y_axis, &x_axis = packed.x_axis;
  if (pool_.reduction.is_sum) {
    z_axis = axes.z_axis;
    y_axis = axes.y_axis;
    x_axis = axes.x_axis;
  } else {
    z_axis = choose_axis_for_maxima(axes.z_axis);
    y_axis = choose_axis_for_maxima(axes.y_axis);
    x_axis = choose_row_axis_for_maxima(axes.x_axis);
  }
}

// Sets the strides of the buffer for packed windows. Rows of sums are followed by unused floats, because kernels write
// whole vectors. `count_packed_windows_floats` has to count all unused floats, too, or the buffer could overflow.
void pooling_plan::set_packed_strides(packed_windows& packed) const {
  auto& [z_axis, y_axis, x_axis, data] = packed;
  z_axis.stride = x_axis.phase_length();
  y_axis.stride = z_axis.phase_length() * z_axis.stride + (pool_.reduction.is_sum ? floats_per_vector : 0);
  z_axis.phase_stride = y_axis.phase_length() * y_axis.stride + floats_per_vector;
  y_axis.phase_stride = z_axis.phase_count() * z_axis.phase_stride;
  x_axis.phase_stride = y_axis.phase_count() * y_axis.phase_stride;
}

// Returns an upper bound for the size of the buffer for packed windows, in floats.
static double count_packed_windows_floats(const packed_windows& packed) {
  const auto& [z_axis, y_axis, x_axis, data] = packed;
  // Kernels process up to four rows of outputs at a time, and may access rows after the last one. The first of these
  // rows holds the divisors of sums.
  const int64_t unused_rows = y_axis.out_size > 1 ? 4 : 1;
  const double row_size = to_double(z_axis.phase_length()) * to_double(x_axis.phase_length()) + floats_per_vector;
  const double row_count = to_double(y_axis.phase_length()) + to_double(unused_rows);
  const double phase_count =
      to_double(z_axis.phase_count()) * to_double(y_axis.phase_count()) * to_double(x_axis.phase_count());
  return phase_count * row_count * row_size;
}

// Returns which proportion of the elements along an axis neighboring tiles have in common. A single output can't be
// split, which counts as a larger proportion than that of any window in the buffer.
static double estimate_overlap(const window_axis& axis) {
  if (axis.out_size == 1) return max_packed_floats;
  return to_double(window_span(axis) - 1) / (to_double(axis.out_size) * to_double(axis.step));
}

// Like `estimate_overlap`, for the columns. Neighboring tiles share cache lines, too, even if their windows have no
// elements in common. These count as a vector, which avoids tiles of a few columns and all rows.
static double estimate_column_overlap(const window_axis& x_axis) {
  if (x_axis.out_size == 1) return estimate_overlap(x_axis);
  const int64_t shared_columns = std::max(window_span(x_axis) - 1, int64_t{floats_per_vector});
  return to_double(shared_columns) / (to_double(x_axis.out_size) * to_double(x_axis.step));
}

static window_axis& find_axis_with_least_overlap(pool_axes& axes) {
  window_axis& rows_or_planes =
      estimate_overlap(axes.y_axis) < estimate_overlap(axes.z_axis) ? axes.y_axis : axes.z_axis;
  return estimate_column_overlap(axes.x_axis) < estimate_overlap(rows_or_planes) ? axes.x_axis : rows_or_planes;
}

// Plans the packed algorithm: chooses how many outputs have their windows packed into the buffer at a time. These
// outputs are a tile. Starts with all outputs, and halves the tile until its windows stay in the cache. Stops earlier
// if they fit into the buffer, and smaller tiles would read too many elements twice. Returns false if the buffer can't
// hold a single window, or if summing without packing is faster.
bool pooling_plan::try_plan_packed() {
  if (is_unpacked_sum_fast(pool_)) return false;
  constexpr int64_t max_images_per_tile = 1 << 10;
  // Two tiles may both read up to this proportion of the elements along an axis.
  constexpr double max_overlap = 0.25;
  tile_axes_ = {.z_axis = pool_.z_axis, .y_axis = pool_.y_axis, .x_axis = pool_.x_axis};
  if (is_2d_) tile_axes_.z_axis = {.in_size = max_images_per_tile, .out_size = max_images_per_tile};
  while (true) {
    set_packed_axes(packed_, tile_axes_);
    const double packed_floats = count_packed_windows_floats(packed_);
    if (packed_floats <= preferred_packed_floats) break;
    window_axis& halved_axis = find_axis_with_least_overlap(tile_axes_);
    if (packed_floats <= max_packed_floats && estimate_overlap(halved_axis) > max_overlap) break;
    if (halved_axis.out_size == 1) return false;
    halved_axis.out_size = (halved_axis.out_size + 1) / 2;
  }
  set_packed_strides(packed_);
  if (pool_.reduction.is_sum) plan_packed_sums();
  compute_scales();
  return true;
}

// Whether sums of four adjacent elements are added in pairs: (0 + 1) + (2 + 3).
bool pooling_plan::adds_pairs() const {
  const auto& [z_axis, y_axis, x_axis, data] = packed_;
  const int64_t output_count = pool_.x_axis.out_size;
  const bool has_four_adjacent_taps =
      z_axis.window_size == 1 && y_axis.window_size == 1 && x_axis.window_size == 4;
  if (!has_four_adjacent_taps || y_axis.step != 1 || x_axis.step != 4) return false;
  return output_count >= 4 && (y_axis.in_size != 1 || output_count < 8);
}

// Calls process_tap(y, x) for some rows and columns, in the order in which elements of a window are added.
template <class F>
static void for_each_tap(pool_order order, int64_t row_count, int64_t column_count, F&& process_tap) {
  if (order == pool_order::row_by_row) {
    for (int64_t y = 0; y < row_count; ++y)
      for (int64_t x = 0; x < column_count; ++x) process_tap(y, x);
  } else {
    for (int64_t x = 0; x < column_count; ++x)
      for (int64_t y = 0; y < row_count; ++y) process_tap(y, x);
  }
}

// Appends the offsets of taps, the elements of a window, to the plan for sums. An offset is the distance of the tap
// from the first element of the window in the buffer of packed windows, and is the same for all windows. Appends the
// taps in some rows and columns, with all planes along the depth.
void pooling_plan::append_tap_offsets(int64_t row_count, int64_t column_count) {
  const auto& [z_axis, y_axis, x_axis, data] = packed_;
  // Reserves memory first: growing the vector would take as long as a small pool.
  sum_plan_.tap_offsets.reserve(static_cast<size_t>(row_count * column_count * z_axis.window_size));
  for_each_tap(pool_.order, row_count, column_count, [&](int64_t y, int64_t x) {
    const int64_t offset_in_plane =
        y_axis.position_offset(y * y_axis.dilation) + x_axis.position_offset(x * x_axis.dilation);
    for (int64_t z = 0; z < z_axis.window_size; ++z) {
      const int64_t offset = z_axis.position_offset(z * z_axis.dilation) + offset_in_plane;
      sum_plan_.tap_offsets.push_back(static_cast<int32_t>(offset));
    }
  });
}

// Adds the taps to the last range if that is for the same blocks, and else begins a new range.
static void append_tap_range(call_vector<pool_sum_plan::tap_range>& ranges, const pool_sum_plan::tap_range& taps) {
  const bool has_same_blocks = !ranges.empty() && ranges.back().first_block == taps.first_block &&
                               ranges.back().end_block == taps.end_block;
  if (has_same_blocks) ranges.back().count += taps.count;
  else ranges.push_back(taps);
}

// Plans how the kernel sums four vectors (blocks) of windows at a time. A block has one window in each lane. The blocks
// are below each other, or in one row. `block_step` is the distance between the first elements of two blocks, in rows
// or columns of the input.
void pooling_plan::plan_packed_sums() {
  const auto& [z_axis, y_axis, x_axis, data] = packed_;
  sum_plan_.adds_pairs = adds_pairs();
  sum_plan_.are_blocks_vertical = y_axis.out_size > 1;
  // The kernel computes the divisors of the sums in a row, and stores them after the packed windows. These end with the
  // last phase of columns, the outermost dimension of the buffer.
  sum_plan_.divisors_offset = x_axis.phase_count() * x_axis.phase_stride;

  // Elements that several blocks have in common are loaded once, except for dilated windows and for sums that are added
  // in pairs: (0 + 1) + (2 + 3).
  const bool is_vertical = sum_plan_.are_blocks_vertical;
  const int64_t block_step = is_vertical ? y_axis.step : floats_per_vector * x_axis.step;
  const bool do_blocks_overlap = block_step < (is_vertical ? y_axis : x_axis).window_size;
  const bool is_dilated = y_axis.dilation != 1 || x_axis.dilation != 1;
  if (do_blocks_overlap && !is_dilated && !sum_plan_.adds_pairs) {
    sum_plan_.block_stride = 0;                          // tells the kernel that blocks have elements in common
    return plan_shared_taps(block_step);
  }
  sum_plan_.block_stride = is_vertical ? y_axis.stride : floats_per_vector;
  append_tap_offsets(y_axis.window_size, x_axis.window_size);
}

// Plans sums of four blocks that have elements in common. They begin `block_step` rows or columns after each other.
// With windows of 3 rows at a step of 2, and blocks below each other, the blocks have these rows:
//
//   row        0 1 2 3 4 5 6 7 8
//   block 0    x x x
//   block 1        x x x
//   block 2            x x x
//   block 3                x x x
//
// So the elements of rows 0 and 1 are added to block 0, those of row 2 to the blocks 0 and 1, and so on.
void pooling_plan::plan_shared_taps(int64_t block_step) {
  constexpr int64_t block_count = 4, expected_range_count = 8;
  const bool is_vertical = sum_plan_.are_blocks_vertical;
  const int64_t window_height = packed_.y_axis.window_size, window_width = packed_.x_axis.window_size;
  const int64_t window_size = is_vertical ? window_height : window_width;
  const int64_t size_of_blocks = window_size + (block_count - 1) * block_step;
  const int64_t row_count = is_vertical ? size_of_blocks : window_height;
  const int64_t column_count = is_vertical ? window_width : size_of_blocks;
  append_tap_offsets(row_count, column_count);
  sum_plan_.tap_ranges.reserve(expected_range_count);
  for_each_tap(pool_.order, row_count, column_count, [&](int64_t y, int64_t x) {
    // Block k has the positions from k * block_step to k * block_step + window_size - 1.
    const int64_t position = is_vertical ? y : x;
    const int64_t first_block = position < window_size ? 0 : (position - window_size) / block_step + 1;
    const int64_t end_block = std::min(block_count, position / block_step + 1);
    // A row and column of the window has one element in each plane.
    append_tap_range(sum_plan_.tap_ranges, {.count = static_cast<int32_t>(packed_.z_axis.window_size),
                                            .first_block = static_cast<uint8_t>(first_block),
                                            .end_block = static_cast<uint8_t>(end_block)});
  });
}

void pooling_plan::run_packed(const row_chunk& chunk) const {
  const auto image_count = static_cast<int64_t>(chunk.image_count);
  // a batch of 2D images is processed like the planes of one volume
  if (is_2d_) return run_packed_tiles(chunk, {.in_size = image_count, .out_size = image_count});
  for_each_image(chunk, [&](const row_chunk& image) { run_packed_tiles(image, pool_.z_axis); });
}

// Pools an image, or a batch of 2D images as the planes of `z_axis`, in tiles of outputs. For each tile, copies the
// elements of all windows to the buffer, in fp32 and with their padding, reduces the windows there, and stores the
// results.
void pooling_plan::run_packed_tiles(const row_chunk& image, const window_axis& z_axis) const {
  packed_windows packed = packed_;
  packed.data = thread_scratch<pool_scratch>().data;
  const pool_axes axes{.z_axis = z_axis, .y_axis = image.y_axis, .x_axis = pool_.x_axis};
  for_each_output_tile(axes, tile_axes_, [&](pool_position first_output, const pool_axes& tile) {
    first_output.y += image.first_row;
    set_packed_axes(packed, tile);
    // Maxima are also computed for the unused floats between rows, so the buffer gets the strides of this tile. For
    // sums, it keeps the strides that sum_plan_ was made for.
    if (!pool_.reduction.is_sum) set_packed_strides(packed);
    in_type_kernels_.pack_windows(packed, image.in, in_strides_, pool_.reduction);
    const pool_output output = make_pool_output(image.out, tile, first_output);
    if (pool_.reduction.is_sum) kernels_.compute_window_sums(packed, sum_plan_, output.scale);
    else kernels_.compute_window_maxima(packed, pool_.order);
    kernels_.store_output(packed, output);
  });
}

}  // namespace velt
