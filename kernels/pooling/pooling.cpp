#include "kernels/pooling/pooling.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr bool has_narrow_padding(const window_axis& axis) {
  return axis.padding_before < axis.window_size && padding_after(axis) < axis.window_size;
}

// For each output of an axis, returns the number of window elements by which a sum is divided to get the average, or
// the reciprocal of this number. Sums are divided by the numbers of all axes. `divisor` tells whether elements in the
// padding count. The result has floats_per_vector more elements than the axis, because kernels read whole vectors.
std::vector<float> make_axis_divisors(const window_axis& axis, pool_divisor divisor, bool returns_reciprocals) {
  std::vector<float> divisors(static_cast<size_t>(axis.out_size + floats_per_vector), 1.0f);
  if (divisor == pool_divisor::none) return divisors;
  for (size_t output = 0; output < static_cast<size_t>(axis.out_size); ++output) {
    const int64_t tap_count = taps_in_input(axis, static_cast<int64_t>(output)).tap_count;
    divisors[output] =
        static_cast<float>(divisor == pool_divisor::window_size            ? axis.window_size
                           : divisor == pool_divisor::taps_in_input_or_one ? std::max<int64_t>(1, tap_count)
                                                                           : tap_count);
    if (returns_reciprocals) divisors[output] = 1.0f / divisors[output];
  }
  return divisors;
}

// Restricts an axis to `output_count` outputs, beginning with output `first_output`.
window_axis limit_axis_to_outputs(window_axis axis, int64_t first_output, int64_t output_count) {
  axis.padding_before -= first_output * axis.step;
  axis.out_size = output_count;
  return axis;
}

// Splits the outputs of an axis into tiles of `tile.out_size`. Calls process_tile(first_output, tile_axis) for each
// tile, with the index of its first output, and the axis restricted to the tile.
template <class F> void for_each_output_tile(const window_axis& axis, const window_axis& tile, F&& process_tile) {
  for (int64_t first_output = 0; first_output < axis.out_size; first_output += tile.out_size)
    process_tile(first_output,
                 limit_axis_to_outputs(axis, first_output, std::min(tile.out_size, axis.out_size - first_output)));
}

// Sizes of the buffer for packed windows, in floats. If possible, tiles of outputs are chosen so that their windows
// need at most preferred_packed_floats, which stay in the cache. Kernels may access up to 8 vectors after the last
// packed row.
constexpr double max_packed_floats = 1 << 16, preferred_packed_floats = 1 << 14;
struct pool_scratch { float data[(1 << 16) + 8 * floats_per_vector]; };

// Returns the window parameters with which the packed algorithm computes maxima along an axis. The step is 1, so that
// there is a maximum for every position and not only for the outputs, if one of these conditions is met:
// - windows are dilated;
// - windows are more than 4 times as long as their step;
// - the step along a row is above 8, which makes deinterleaving the row slow.
window_axis choose_axis_for_maxima(window_axis axis, bool is_innermost) {
  const bool is_deinterleave_slow = is_innermost && axis.step > 8 && axis.step <= axis.window_size;
  if (axis.dilation == 1 && axis.window_size <= 4 * axis.step && !is_deinterleave_slow) return axis;
  axis.out_size = (axis.out_size - 1) * axis.step + 1;
  axis.step = 1;
  return axis;
}

// Whether summing windows without packing takes no longer than packing them first. Returns false for sums of four
// adjacent elements, because only the packed algorithm adds them in pairs. The estimate counts elements:
// - A sum costs as much as 60 additional elements.
// - Packing skips rows and planes that are in no window, but no elements within a row.
// - Packing a row takes longer if the step is above 8, because deinterleaving is slow.
bool is_unpacked_sum_fast(const pooling& pool) {
  const window_axis &z_axis = pool.z_axis, &y_axis = pool.y_axis, &x_axis = pool.x_axis;
  const auto product = [](auto... n) { return (static_cast<double>(n) * ...); };
  const auto count_covered_elements = [](const window_axis& axis, int64_t max_step) {
    return std::min(axis.in_size, (axis.out_size - 1) * std::min(axis.step, max_step) + axis.window_size);
  };
  const double window_count = product(z_axis.out_size, y_axis.out_size, x_axis.out_size),
               taps_per_window = product(z_axis.window_size, y_axis.window_size, x_axis.window_size),
               packed_elements = product(count_covered_elements(z_axis, z_axis.window_size),
                                         count_covered_elements(y_axis, y_axis.window_size),
                                         count_covered_elements(x_axis, x_axis.step));
  return pool.reduction.is_sum &&
         window_count * (taps_per_window + 60) <= (x_axis.step > 8 ? 4.5 : 2.4) * packed_elements;
}

}  // namespace

bool can_pool(VELTDataType in_type, VELTDataType out_type) {
  if (out_type == VELTDataTypeFloat16) return in_type == out_type;
  return out_type == VELTDataTypeFloat32 && pool_types::index_of(in_type) < pool_types::size;
}

void find_argmax(VELTDataType type, const pool_argmax& request) {
  select_kernels_for_cpu(pool_gradient_table).find_argmax[pool_types::index_of(type)](request);
}

// The first algorithm whose `try_plan` function returns true is used. Global pooling and small windows add elements in
// another order than the other algorithms, which changes the last bits of sums. Therefore, the choice must not depend
// on estimated times.
constexpr pooling_plan::algorithm pooling_plan::algorithms[algorithm_count] = {
    {&pooling_plan::try_plan_global, &pooling_plan::run_global, false},
    {&pooling_plan::try_plan_small_windows, &pooling_plan::run_kernel<&pool_type_kernels::pool_small_windows>, false},
    {&pooling_plan::try_plan_separable, &pooling_plan::run_separable, true},
    {&pooling_plan::try_plan_packed, &pooling_plan::run_packed, true},
    {&pooling_plan::compute_scales, &pooling_plan::run_kernel<&pool_type_kernels::pool_unpacked>, true},
};

pooling_plan::pooling_plan(const pooling& pool, VELTDataType in_type, VELTDataType out_type, pool_strides in_strides,
                           pool_strides out_strides, size_t first_algorithm)
    : pool_(pool), in_type_(in_type), out_type_(out_type), in_strides_(in_strides), out_strides_(out_strides),
      kernels_(select_kernels_for_cpu(pool_table)), in_type_kernels_(kernels_.for_type[pool_types::index_of(in_type)]),
      is_2d_(pool.z_axis.window_size * pool.z_axis.in_size * pool.z_axis.out_size == 1 &&
             pool.z_axis.padding_before == 0),
      is_contiguous_2d_(is_2d_ && in_strides.column == 1 && out_strides.column == 1 && pool.y_axis.dilation == 1 &&
                        pool.x_axis.dilation == 1),
      algorithm_index_(first_algorithm) {
  if (!pool.reduction.has_divisor) pool_.divisor = pool_divisor::none;
  if (is_2d_) in_strides_.depth = in_strides.image, out_strides_.depth = out_strides.image;
  while (!(this->*algorithms[algorithm_index_].try_plan)()) ++algorithm_index_;
}

void pooling_plan::run(const void* in, void* out, size_t image_count, range rows) const {
  if (image_count == 0 || rows.begin >= rows.end) return;
  const auto first_row = static_cast<int64_t>(rows.begin), row_count = static_cast<int64_t>(rows.end) - first_row;
  (this->*algorithms[algorithm_index_].run)({static_cast<const std::byte*>(in), static_cast<std::byte*>(out),
                                             image_count, first_row,
                                             limit_axis_to_outputs(pool_.y_axis, first_row, row_count)});
}

template <class F> void pooling_plan::for_each_image(row_chunk chunk, F&& process_image) const {
  for (; chunk.image_count > 0; --chunk.image_count) {
    process_image(chunk);
    chunk.in += in_strides_.image * static_cast<ptrdiff_t>(element_bytes(in_type_));
    chunk.out += out_strides_.image * static_cast<ptrdiff_t>(element_bytes(out_type_));
  }
}

// --- Whole planes ----------------------------------------------------------------------------------------------------

// Plans global pooling, in which the window covers the whole plane. Returns false if the pool isn't supported. Maxima
// need contiguous planes. Maxima of up to 16 elements are left to the algorithm for small windows, which treats NaNs
// differently.
bool pooling_plan::try_plan_global() {
  const window_axis &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  const bool is_one_row = y_axis.window_size == 1 || in_strides_.row == x_axis.window_size,
             is_long_maximum =
                 pool_.order == pool_order::row_by_row && is_one_row && y_axis.window_size * x_axis.window_size > 16;
  if (!is_contiguous_2d_ || !(pool_.reduction.is_sum ? !pool_.reduction.uses_squares : is_long_maximum) ||
      y_axis.out_size != 1 || x_axis.out_size != 1 || y_axis.window_size != y_axis.in_size ||
      x_axis.window_size > x_axis.in_size || y_axis.padding_before != 0 || x_axis.padding_before != 0)
    return false;
  if (pool_.divisor != pool_divisor::none)
    sum_factor_ = 1.0f / static_cast<float>(y_axis.window_size * x_axis.window_size);
  return true;
}

void pooling_plan::run_global(const row_chunk& chunk) const {
  const auto window_height = static_cast<size_t>(pool_.y_axis.window_size),
             window_width = static_cast<size_t>(pool_.x_axis.window_size);
  for_each_image(chunk, [&](const row_chunk& image_rows) {
    float reduced_value = 0;
    if (!pool_.reduction.is_sum) {
      reduced_value = in_type_kernels_.find_maximum(image_rows.in, window_height * window_width);
    } else if (in_strides_.row == static_cast<ptrdiff_t>(window_width)) {
      reduced_value = in_type_kernels_.sum(image_rows.in, window_height * window_width);
    } else {
      for (size_t row = 0; row < window_height; ++row)
        reduced_value += in_type_kernels_.sum(
            image_rows.in + static_cast<ptrdiff_t>(row * element_bytes(in_type_)) * in_strides_.row, window_width);
    }
    reduced_value *= sum_factor_;
    if (stores_fp16()) *reinterpret_cast<half*>(image_rows.out) = to_half(reduced_value);
    else *reinterpret_cast<float*>(image_rows.out) = reduced_value;
  });
}

// --- Small windows, row by row ---------------------------------------------------------------------------------------

bool pooling_plan::try_plan_small_windows() {
  const window_axis &y_axis = pool_.y_axis, &x_axis = pool_.x_axis;
  const bool is_row = y_axis.window_size == 1 && y_axis.step == 1 && y_axis.in_size == 1 && y_axis.out_size == 1 &&
                      y_axis.padding_before == 0,
             is_square = y_axis.window_size == x_axis.window_size && y_axis.step == x_axis.step;
  if (!is_contiguous_2d_ || y_axis.in_size * x_axis.in_size == 0 || (!is_row && !is_square) || x_axis.window_size < 2 ||
      x_axis.window_size > 4 || x_axis.step > 2 || !has_narrow_padding(y_axis) || !has_narrow_padding(x_axis) ||
      (pool_.reduction.uses_squares && pool_.reduction.has_divisor))
    return false;
  if (!pool_.reduction.is_sum) return true;
  if (x_axis.out_size >= 8) {
    if (!pool_.reduction.uses_squares)
      column_scales_ = make_axis_divisors(x_axis, pool_.divisor, true),
      row_scales_ = make_axis_divisors(y_axis, pool_.divisor, true);
    return true;
  }
  return pool_.divisor == pool_divisor::window_size && pool_.order == pool_order::row_by_row && x_axis.step == 2 &&
         compute_scales();
}

// --- Windows that are read unpacked ----------------------------------------------------------------------------------

bool pooling_plan::compute_scales() {
  if (pool_.divisor == pool_divisor::none) return true;
  if (pool_.divisor == pool_divisor::window_size) {
    sum_factor_ =
        1.0f / static_cast<float>(pool_.z_axis.window_size * pool_.y_axis.window_size * pool_.x_axis.window_size);
    return true;
  }
  column_scales_ = make_axis_divisors(pool_.x_axis, pool_.divisor, false);
  row_scales_ = make_axis_divisors(pool_.y_axis, pool_.divisor, false);
  depth_scales_ = make_axis_divisors(pool_.z_axis, pool_.divisor, false);
  return true;
}

template <auto kernel> void pooling_plan::run_kernel(const row_chunk& chunk) const {
  (in_type_kernels_.*kernel)(
      {chunk.in, in_strides_, chunk.image_count, pool_.reduction, pool_.order, pool_.ignores_nans,
       make_pool_output(chunk.out, {pool_.z_axis, chunk.y_axis, pool_.x_axis}, 0, chunk.first_row, 0)});
}

// Describes the part of the output tensor that begins at the output (first_depth, first_row, first_column).
pool_output pooling_plan::make_pool_output(std::byte* image, const pool_axes& axes, int64_t first_depth,
                                           int64_t first_row, int64_t first_column) const {
  const ptrdiff_t offset =
      first_depth * out_strides_.depth + first_row * out_strides_.row + first_column * out_strides_.column;
  image += offset * static_cast<ptrdiff_t>(element_bytes(out_type_));
  pool_output output{
      image, out_strides_, axes, {.factor = sum_factor_, .takes_roots = pool_.reduction.uses_squares}, stores_fp16()};
  if (!column_scales_.empty()) {
    output.scale.column_scales = column_scales_.data() + first_column,
    output.scale.row_scales = row_scales_.data() + first_row;
    if (!is_2d_) output.scale.depth_scales = depth_scales_.data() + first_depth;
  }
  return output;
}

// --- Separable maxima of volumes -------------------------------------------------------------------------------------

// Returns how many maxima to compute for each row. Kernels process the contiguous rows of the buffer as one long row,
// so the number includes windows that begin in one row and end in the next one. Their results are ignored.
static int64_t count_maxima_per_row(const window_axis& x_axis) {
  return x_axis.out_size + (x_axis.window_size - 1) / x_axis.step;
}

// Plans the separable algorithm, which computes maxima along one axis after the other. Returns false if it doesn't
// support the pool, or if windows begin in every row and plane, because the packed algorithm is faster for such
// windows.
bool pooling_plan::try_plan_separable() {
  const auto& [z_axis, y_axis, x_axis] = tile_axes_ = {pool_.z_axis, pool_.y_axis, pool_.x_axis};
  if (pool_.reduction.is_sum || pool_.order != pool_order::column_by_column || is_2d_ || in_strides_.column != 1 ||
      x_axis.dilation != 1 || (z_axis.step * y_axis.step == 1 && z_axis.out_size * y_axis.out_size > 1))
    return false;
  const auto to_double = [](int64_t x) { return static_cast<double>(x); };
  const double row_length = to_double(count_maxima_per_row(x_axis)) * to_double(x_axis.step);
  while (true) {
    const double covered_rows =
                     to_double(y_axis.out_size - 1) * to_double(y_axis.step) + to_double(window_span(y_axis)),
                 scratch_floats = (to_double(z_axis.out_size) * to_double(y_axis.out_size) + 1) * row_length +
                                  covered_rows * to_double(x_axis.in_size);
    if (scratch_floats <= preferred_packed_floats) return true;
    int64_t& outputs_in_tile = z_axis.out_size > 1 ? tile_axes_.z_axis.out_size : tile_axes_.y_axis.out_size;
    if (outputs_in_tile == 1) return scratch_floats <= max_packed_floats;
    outputs_in_tile = (outputs_in_tile + 1) / 2;
  }
}

void pooling_plan::run_separable(const row_chunk& chunk) const {
  for_each_image(chunk, [&](const row_chunk& image_rows) {
    for_each_output_tile(pool_.z_axis, tile_axes_.z_axis, [&](int64_t z, const window_axis& z_tile) {
      for_each_output_tile(image_rows.y_axis, tile_axes_.y_axis, [&](int64_t y, const window_axis& y_tile) {
        reduce_axis_by_axis(image_rows.in, make_pool_output(image_rows.out, {z_tile, y_tile, pool_.x_axis}, z,
                                                            image_rows.first_row + y, 0));
      });
    });
  });
}

void pooling_plan::reduce_axis_by_axis(const std::byte* in, const pool_output& output) const {
  const auto& [z_axis, y_axis, x_axis] = output.axes;
  const int64_t maxima_per_row = count_maxima_per_row(x_axis), row_length = maxima_per_row * x_axis.step,
                copied_length = std::min(x_axis.in_size, row_length - x_axis.padding_before),
                first_row = std::max<int64_t>(0, -y_axis.padding_before),
                end_row = std::min(y_axis.in_size,
                                   (y_axis.out_size - 1) * y_axis.step + window_span(y_axis) - y_axis.padding_before),
                rows_per_call = in_strides_.row == x_axis.in_size ? end_row - first_row : 1;
  float *const maxima = thread_scratch<pool_scratch>().data,
               *const plane_maxima = maxima + z_axis.out_size * y_axis.out_size * row_length;
  if (copied_length < row_length) std::fill(maxima, plane_maxima, -std::numeric_limits<float>::infinity());
  const auto max_of_fp32_rows = kernels_.for_type[pool_types::index_of(VELTDataTypeFloat32)].elementwise_max;
  float* out_row = maxima + x_axis.padding_before;
  for (int64_t z = 0; z < z_axis.out_size; ++z) {
    const window_axis::taps depth_taps = taps_in_input(z_axis, z);
    for (int64_t y = first_row; y < end_row; y += rows_per_call)
      in_type_kernels_.elementwise_max(
          in + (depth_taps.first_input_position * in_strides_.depth + y * in_strides_.row) *
                   static_cast<ptrdiff_t>(element_bytes(in_type_)),
          depth_taps.tap_count, z_axis.dilation * in_strides_.depth, plane_maxima + (y - first_row) * x_axis.in_size,
          rows_per_call * x_axis.in_size);
    for (int64_t y = 0; y < y_axis.out_size && copied_length > 0; ++y, out_row += row_length) {
      const window_axis::taps row_taps = taps_in_input(y_axis, y);
      max_of_fp32_rows(plane_maxima + (row_taps.first_input_position - first_row) * x_axis.in_size, row_taps.tap_count,
                       y_axis.dilation * x_axis.in_size, out_row, copied_length);
    }
  }
  kernels_.sliding_max_in_row(x_axis, maxima, z_axis.out_size * y_axis.out_size * maxima_per_row);
  packed_windows packed{{z_axis}, {y_axis}, {x_axis}, maxima};
  packed.y_axis.stride = maxima_per_row, packed.z_axis.stride = y_axis.out_size * maxima_per_row;
  kernels_.store_output(packed, output);
}

// --- Packed windows --------------------------------------------------------------------------------------------------

void pooling_plan::set_packed_axes(packed_windows& packed, const pool_axes& axes) const {
  const auto set_packed_axis = [&](packed_windows::axis& packed_axis, const window_axis& axis, bool is_innermost) {
    static_cast<window_axis&>(packed_axis) = pool_.reduction.is_sum ? axis : choose_axis_for_maxima(axis, is_innermost);
  };
  set_packed_axis(packed.z_axis, axes.z_axis, false), set_packed_axis(packed.y_axis, axes.y_axis, false),
      set_packed_axis(packed.x_axis, axes.x_axis, true);
}

// Sets the strides of the buffer for packed windows. Rows of sums are followed by unused floats, because kernels write
// whole vectors.
void pooling_plan::set_packed_strides(packed_windows& packed) const {
  auto& [z_axis, y_axis, x_axis, data] = packed;
  z_axis.stride = x_axis.phase_length();
  y_axis.stride = z_axis.phase_length() * z_axis.stride + (pool_.reduction.is_sum ? floats_per_vector : 0);
  z_axis.phase_stride = y_axis.phase_length() * y_axis.stride + floats_per_vector;
  y_axis.phase_stride = z_axis.phase_count() * z_axis.phase_stride;
  x_axis.phase_stride = y_axis.phase_count() * y_axis.phase_stride;
}

// Plans the packed algorithm: chooses how many outputs have their windows packed into the buffer at a time. Starts with
// all outputs, and halves the tile until its windows stay in the cache. Stops earlier if they fit into the buffer, and
// smaller tiles would read too many elements twice. Returns false if the buffer can't hold a single window, or if
// summing without packing is faster.
bool pooling_plan::try_plan_packed() {
  if (is_unpacked_sum_fast(pool_)) return false;
  auto& [z_axis, y_axis, x_axis, data] = packed_;
  tile_axes_ = {pool_.z_axis, pool_.y_axis, pool_.x_axis};
  if (is_2d_) tile_axes_.z_axis.in_size = tile_axes_.z_axis.out_size = 1 << 10;
  const auto to_double = [](int64_t x) { return static_cast<double>(x); };
  const auto estimate_overlap = [&](const window_axis* axis) {
    return axis->out_size == 1
               ? max_packed_floats
               : to_double(window_span(*axis) - 1) / (to_double(axis->out_size) * to_double(axis->step));
  };
  while (true) {
    set_packed_axes(packed_, tile_axes_);
    const double row_size = to_double(z_axis.phase_length()) * to_double(x_axis.phase_length()) + floats_per_vector,
                 row_count = to_double(y_axis.phase_length()) + (y_axis.out_size > 1 ? 4 : 1),
                 packed_floats = to_double(z_axis.phase_count()) * to_double(y_axis.phase_count()) *
                                 to_double(x_axis.phase_count()) * row_count * row_size;
    window_axis* const halved_axis =
        std::ranges::min({&tile_axes_.z_axis, &tile_axes_.y_axis, &tile_axes_.x_axis}, {}, estimate_overlap);
    if (packed_floats <= preferred_packed_floats ||
        (packed_floats <= max_packed_floats && estimate_overlap(halved_axis) > 0.25))
      break;
    if (halved_axis->out_size == 1) return false;
    halved_axis->out_size = (halved_axis->out_size + 1) / 2;
  }
  set_packed_strides(packed_);
  if (pool_.reduction.is_sum) plan_packed_sums();
  return compute_scales();
}

void pooling_plan::plan_packed_sums() {
  const auto& [z_axis, y_axis, x_axis, data] = packed_;
  const int64_t output_count = pool_.x_axis.out_size;
  // Sums of windows with four adjacent elements are added in pairs: (0 + 1) + (2 + 3).
  sum_plan_.adds_pairs = z_axis.window_size * y_axis.window_size * y_axis.step == 1 && x_axis.window_size == 4 &&
                         x_axis.step == 4 && output_count >= 4 && (y_axis.in_size != 1 || output_count < 8);
  sum_plan_.are_blocks_vertical = y_axis.out_size > 1;
  // the divisors are stored after the packed windows
  sum_plan_.divisors_offset = x_axis.phase_count() * x_axis.phase_stride;
  // Four vectors of windows are summed at a time. Elements that several of these vectors have in common are loaded
  // once, except for dilated windows and sums in pairs.
  const int64_t row_step = sum_plan_.are_blocks_vertical ? y_axis.step : 0,
                column_step = sum_plan_.are_blocks_vertical ? 0 : floats_per_vector * x_axis.step;
  const bool shares_taps = row_step < y_axis.window_size && column_step < x_axis.window_size &&
                           y_axis.dilation * x_axis.dilation == 1 && !sum_plan_.adds_pairs;
  if (!shares_taps) sum_plan_.block_stride = sum_plan_.are_blocks_vertical ? y_axis.stride : floats_per_vector;
  const int64_t extra_blocks = shares_taps ? 3 : 0, tap_row_count = y_axis.window_size + extra_blocks * row_step,
                tap_column_count = x_axis.window_size + extra_blocks * column_step;
  // Reserves memory first: growing the vectors would take as long as a small pool.
  sum_plan_.tap_offsets.reserve(static_cast<size_t>(tap_row_count * tap_column_count * z_axis.window_size));
  if (shares_taps) sum_plan_.tap_ranges.reserve(8);
  const auto append_taps = [&](int64_t y, int64_t x) {
    const int64_t tap_position = row_step ? y : x, window_size = (row_step ? y_axis : x_axis).window_size,
                  block_step = row_step + column_step;
    const auto first_block = static_cast<uint8_t>(
                   tap_position >= window_size ? (tap_position - window_size) / block_step + 1 : 0),
               end_block = static_cast<uint8_t>(std::min<int64_t>(4, tap_position / block_step + 1));
    if (shares_taps && (sum_plan_.tap_ranges.empty() || sum_plan_.tap_ranges.back().first_block != first_block ||
                        sum_plan_.tap_ranges.back().end_block != end_block))
      sum_plan_.tap_ranges.push_back({0, first_block, end_block});
    if (shares_taps) sum_plan_.tap_ranges.back().count += static_cast<int32_t>(z_axis.window_size);
    for (int64_t z = 0; z < z_axis.window_size; ++z)
      sum_plan_.tap_offsets.push_back(static_cast<int32_t>(z_axis.position_offset(z * z_axis.dilation) +
                                                           y_axis.position_offset(y * y_axis.dilation) +
                                                           x_axis.position_offset(x * x_axis.dilation)));
  };
  if (pool_.order == pool_order::row_by_row)
    for (int64_t y = 0; y < tap_row_count; ++y)
      for (int64_t x = 0; x < tap_column_count; ++x) append_taps(y, x);
  else
    for (int64_t x = 0; x < tap_column_count; ++x)
      for (int64_t y = 0; y < tap_row_count; ++y) append_taps(y, x);
}

void pooling_plan::run_packed(const row_chunk& chunk) const {
  const auto image_count = static_cast<int64_t>(chunk.image_count);
  // a batch of 2D images is processed like the planes of one volume
  if (is_2d_) return run_packed_tiles(chunk, {.in_size = image_count, .out_size = image_count});
  for_each_image(chunk, [&](const row_chunk& image_rows) { run_packed_tiles(image_rows, pool_.z_axis); });
}

void pooling_plan::run_packed_tiles(const row_chunk& image, const window_axis& z_axis) const {
  packed_windows packed = packed_;
  packed.data = thread_scratch<pool_scratch>().data;
  for_each_output_tile(z_axis, tile_axes_.z_axis, [&](int64_t z, const window_axis& z_tile) {
    for_each_output_tile(image.y_axis, tile_axes_.y_axis, [&](int64_t y, const window_axis& y_tile) {
      for_each_output_tile(pool_.x_axis, tile_axes_.x_axis, [&](int64_t x, const window_axis& x_tile) {
        const pool_output output = make_pool_output(image.out, {z_tile, y_tile, x_tile}, z, image.first_row + y, x);
        set_packed_axes(packed, output.axes);
        // The strides of the buffer have to be those of this tile, because maxima are also computed for the unused
        // floats between rows.
        if (!pool_.reduction.is_sum) set_packed_strides(packed);
        in_type_kernels_.pack_windows(packed, image.in, in_strides_, pool_.reduction);
        if (pool_.reduction.is_sum) kernels_.compute_window_sums(packed, sum_plan_, output.scale);
        else kernels_.compute_window_maxima(packed, pool_.order);
        kernels_.store_output(packed, output);
      });
    });
  });
}

}  // namespace velt
