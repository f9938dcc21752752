#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <functional>
#include <span>

namespace velt {
namespace {

// Maximum output positions that stay in the caches while they are used for all weights.
constexpr size_t max_cached_positions = 16384;
constexpr size_t floats_per_cache_line = 16;

// The sums of a weight's gradient are stored in sets of eight, for eight interleaved columns.
// - gradient_order::interleaved_8x8: a set for each of eight interleaved rows, one for the last rows, and one for the
//   last columns, which has a sum for each of eight interleaved rows.
// - Other orders: a set for the columns in full blocks, and one for the columns after them.
constexpr size_t interleaved_rows = 8, last_rows_set = 8, last_columns_set = 9;
constexpr size_t block_columns_set = 0, columns_after_blocks_set = 1;
constexpr size_t columns_per_block = 4;                // with gradient_order::blocks

// Whether a tap is inside the input for fewer output columns than a block has.
bool has_narrow_taps(const window_axis& x_axis) {
  for (size_t tap = 0; tap < static_cast<size_t>(x_axis.window_size); ++tap)
    if (valid_outputs_for_tap(x_axis, tap).size() < columns_per_block) return true;
  return false;
}

// Whether the planes would evict each other from L1. A column is read in all images before the next one, and planes
// whose distance is a multiple of 1024 bytes map to the same cache sets. Batches of 32 x 32 pixels took up to eight
// times as long.
bool do_planes_share_cache_sets(const convolution_shape& shape) {
  constexpr size_t max_planes = 20;                    // maximum number of planes of which L1 can hold a column
  constexpr size_t cache_set_period = 1024 / sizeof(float);
  const size_t plane_count = shape.images * (shape.input_channels + shape.output_channels);
  if (is_pointwise(shape) || plane_count <= max_planes) return false;
  return shape.input_plane_size() % cache_set_period == 0 || shape.output_plane_size() % cache_set_period == 0;
}

// The planes of a layer: those of the caller, or copies in a layout that is read faster.
class prepared_planes {
 public:
  convolution_shape shape;
  const call_vector<weight_subset> subsets;
  const bool is_interleaved_8x8;
  const bool has_narrow_taps;
  const float *dy, *input;
  float* const result;
  const size_t plane_padding;                          // floats between copied planes
  // If column_step is n, the copied input of an image consists of n arrays, each with every n-th element. phase_stride:
  // floats from one of these arrays to the next.
  const size_t column_step, phase_stride;
  const plane_offsets plane_strides, image_strides;    // in floats
  plane_offsets row_strides;                           // in floats

  // Transposed copies of the columns after the full groups of eight. These columns have a partial sum for each of eight
  // interleaved rows, so rows have to be contiguous. Null if there are no such columns.
  const float *last_column_dy = nullptr, *last_column_input = nullptr;
  plane_offsets first_last_columns{};                  // the indices of the first copied columns
  plane_offsets last_columns_plane_strides{};          // in floats

  // Copies the planes if adjacent outputs use strided inputs, or if the planes would evict each other from L1.
  // Otherwise uses those of the caller. Planes only evict each other if a column is read in all images at a time, which
  // interleaved_8x8 doesn't do.
  //
  // Members are initialized in the order of their declarations, and each one may use those before it. The division for
  // row_strides.input is exact: is_plane_gradient_fast requires that the row step is a multiple of the column step if
  // there are several output rows. Otherwise, the stride isn't used.
  prepared_planes(const convolution_shape& original, const float* input_data, const float* dy_data, float* out)
      : shape(original), subsets(plan_gradient_orders(original)),
        is_interleaved_8x8(subsets[0].order == gradient_order::interleaved_8x8),
        has_narrow_taps(velt::has_narrow_taps(original.x_axis)), dy(dy_data), input(input_data), result(out),
        plane_padding(!is_interleaved_8x8 && do_planes_share_cache_sets(original) ? floats_per_cache_line : 0),
        column_step(static_cast<size_t>(original.x_axis.step)),
        phase_stride(ceil_div(original.input_plane_size(), column_step) + plane_padding),
        plane_strides{.dy = original.output_plane_size() + plane_padding, .input = column_step * phase_stride},
        image_strides{.dy = original.groups * original.output_channels * plane_strides.dy,
                      .input = original.groups * original.input_channels * plane_strides.input},
        row_strides{.dy = static_cast<size_t>(original.x_axis.out_size),
                    .input = static_cast<size_t>(original.y_axis.step * original.x_axis.in_size) / column_step} {
    if (column_step > 1 || plane_padding > 0) copy_input();
    if (plane_padding > 0) copy_dy();
    if (is_interleaved_8x8) copy_last_columns();
    // Has to follow the copies, which use the sizes of the original planes.
    shape = with_flattened_rows(original, subsets[0].order);
    // With a 1 x 1 kernel, the batch may have become a single image, in which each row is one of the original images.
    const bool are_images_rows = shape.images != original.images;
    if (are_images_rows) row_strides = image_strides;
  }

  size_t sum_set_count() const { return is_interleaved_8x8 ? last_columns_set + 1 : columns_after_blocks_set + 1; }
  // Returns the size of a set of sums for all output channels. The kernel needs an even number of these.
  size_t sum_set_floats() const { return round_up(shape.output_channels, 2) * 8; }
  // Returns the offset of an input element in its copied plane.
  size_t offset_in_copied_plane(size_t index) const { return index % column_step * phase_stride + index / column_step; }

 private:
  // Some adjacent columns of all planes.
  struct plane_columns {
    const float* data;                                 // the first column in the first plane
    size_t plane_stride, row_stride;                   // in floats
    size_t column_count, row_count;
  };
  // Copies columns so that each is contiguous.
  void transpose_columns(const plane_columns& columns, size_t plane_count, float* out, size_t out_plane_stride) const {
    parallel_apply(plane_count, shape.threads, [&](size_t i, size_t) {
      transpose_2d(sizeof(float), {.width = columns.column_count, .height = columns.row_count},
                   {columns.data + i * columns.plane_stride, columns.row_stride},
                   {out + i * out_plane_stride, out_plane_stride / columns.column_count});
    });
  }

  // Copies the input so that the elements that adjacent outputs read are contiguous. If the column step is n, splits
  // each plane into n arrays, each of which has every n-th element: with a step of 2, the even and the odd ones.
  void copy_input() {
    const size_t plane_size = shape.input_plane_size(), phase_length = plane_size / column_step;
    input_buffer_ = allocate_floats(shape.images * image_strides.input);
    float* const copy = input_buffer_.get();
    transpose_columns({.data = input,
                       .plane_stride = plane_size,
                       .row_stride = column_step,
                       .column_count = column_step,
                       .row_count = phase_length},
                      input_plane_count_, copy, plane_strides.input);
    // Copies the elements that are left over if the plane size isn't a multiple of the step.
    for (size_t i = 0; i < input_plane_count_; ++i)
      for (size_t index = phase_length * column_step; index < plane_size; ++index)
        copy[i * plane_strides.input + offset_in_copied_plane(index)] = input[i * plane_size + index];
    input = copy;
  }

  void copy_dy() {
    const size_t plane_size = shape.output_plane_size();
    dy_buffer_ = allocate_floats(shape.images * image_strides.dy);
    parallel_apply(output_plane_count_, shape.threads, [&](size_t i, size_t) {
      std::copy_n(dy + i * plane_size, plane_size, dy_buffer_.get() + i * plane_strides.dy);
    });
    dy = dy_buffer_.get();
  }

  // Copies the last columns of `dy` and of the input as [plane][column][row], for last_column_dy and last_column_input.
  // These are the columns that are left after the full groups of eight. Their products are distributed to partial sums
  // by row, so the rows of a column have to be contiguous. Taps that are in the padding for some outputs have other
  // groups, so copies all columns that are left for any tap.
  void copy_last_columns() {
    const auto output_width = static_cast<size_t>(shape.x_axis.out_size);
    const auto input_width = static_cast<size_t>(shape.x_axis.in_size);
    const auto output_height = static_cast<size_t>(shape.y_axis.out_size);
    const auto input_height = static_cast<size_t>(shape.y_axis.in_size);
    const range last_outputs{outputs_after_full_groups(shape.x_axis).begin, output_width};
    const range last_inputs = inputs_in_windows(shape.x_axis, last_outputs);
    if (last_outputs.size() == 0 || last_inputs.size() == 0) return;
    first_last_columns = {.dy = last_outputs.begin, .input = last_inputs.begin};
    last_columns_plane_strides = {.dy = last_outputs.size() * output_height,
                                  .input = last_inputs.size() * input_height};
    const size_t dy_floats = output_plane_count_ * last_columns_plane_strides.dy;
    const size_t input_floats = input_plane_count_ * last_columns_plane_strides.input;
    last_columns_buffer_ = allocate_floats(dy_floats + input_floats);
    float* const copied_dy = last_columns_buffer_.get();
    float* const copied_input = copied_dy + dy_floats;
    transpose_columns({.data = dy + last_outputs.begin,
                       .plane_stride = plane_strides.dy,
                       .row_stride = output_width,
                       .column_count = last_outputs.size(),
                       .row_count = output_height},
                      output_plane_count_, copied_dy, last_columns_plane_strides.dy);
    transpose_columns({.data = input + last_inputs.begin,
                       .plane_stride = plane_strides.input,
                       .row_stride = input_width,
                       .column_count = last_inputs.size(),
                       .row_count = input_height},
                      input_plane_count_, copied_input, last_columns_plane_strides.input);
    last_column_dy = copied_dy;
    last_column_input = copied_input;
  }

  // numbers of planes in all images
  const size_t input_plane_count_ = shape.images * shape.groups * shape.input_channels,
               output_plane_count_ = shape.images * shape.groups * shape.output_channels;
  float_buffer input_buffer_, dy_buffer_, last_columns_buffer_;
};

// Selects the rows remainder, remainder + step, remainder + 2 * step, ...
struct row_selection { size_t step, remainder; };
constexpr row_selection all_rows{.step = 1, .remainder = 0};

// Sums the gradients of some weights over one image or all images. The weights are those at some taps, between the
// input channels of a group and output channels that have the same order of summation.
class tap_summation {
 public:
  // `tap_range` selects taps by their number: adjacent numbers have the same window column, and then the same window
  // row. `sums` has the sums of all taps.
  tap_summation(const prepared_planes& layer, size_t group, const weight_subset& subset, size_t image, range tap_range,
                float* sums)
      : layer_(layer), subset_(subset), output_channel_count_(subset.output_channels.size()),
        sum_set_floats_(layer.sum_set_floats()) {
    taps_.reserve(tap_range.size());
    for (size_t tap_index = tap_range.begin; tap_index < tap_range.end; ++tap_index)
      taps_.push_back(make_tap(group, image, tap_index, sums));
  }

  // Sums the output rows whose index has the given remainder modulo 8, in full groups of eight rows and columns. Call
  // sum_last_rows_and_columns afterwards.
  void sum_interleaved_rows(size_t row_remainder) const {
    const size_t sum_set = row_remainder;
    clear_sums({sum_set, sum_set + 1});
    sum_rows({.step = interleaved_rows, .remainder = row_remainder}, {.set = sum_set}, [](const tap_data& tap) {
      return tap_region{.rows = {0, tap.rows_rounded_to_8()}, .columns = {0, tap.columns_rounded_to_8()}};
    });
  }
  // Sums the last rows, which are after the full groups of eight rows, and the last columns, which are after the full
  // groups of eight columns. Leaves the corner in which both meet to merge_sums. A set has eight partial sums for each
  // weight: last_rows_set distributes the last rows to them by column, and last_columns_set the last columns by row.
  void sum_last_rows_and_columns() const {
    static_assert(last_columns_set == last_rows_set + 1);
    clear_sums({last_rows_set, last_columns_set + 1});
    sum_rows(all_rows, {.set = last_rows_set}, [](const tap_data& tap) {
      return tap_region{.rows = {tap.rows_rounded_to_8(), tap.rows.size()},
                        .columns = {0, tap.columns_rounded_to_8()}};
    });
    // prepared_planes has copied the last columns so that each of them is contiguous, like an image with a single row.
    // So the kernel gets the last columns as images, and their rows as columns. tap_data::last_columns points to this
    // copy, and to the sums in last_columns_set.
    const plane_gradient_args args{.output_channels = output_channel_count_,
                                   .output_stride = layer_.last_columns_plane_strides.dy,
                                   .is_interleaved = true,
                                   .image_strides = {.dy = static_cast<size_t>(layer_.shape.y_axis.out_size),
                                                     .input = static_cast<size_t>(layer_.shape.y_axis.in_size)}};
    sum_taps(args, [](const tap_data& tap) {
      return tap_pixels{.planes = tap.last_columns,
                        .row_count = 1,
                        .column_count = tap.rows_rounded_to_8(),
                        .image_count = tap.columns.size() - tap.columns_rounded_to_8()};
    });
  }

  // Sums all pixels of all images, for orders other than gradient_order::interleaved_8x8. sum_columns adds the columns
  // that its lambda selects to a set of eight sums. The columns in full blocks are distributed to the eight sums of
  // their set, in one or two passes over the rows.
  void sum_all_positions() const {
    clear_sums({0, layer_.sum_set_count()});
    for (size_t pass = 0; pass < pass_count(subset_.order); ++pass)
      sum_columns({.set = block_columns_set},
                  [&](size_t column_count) { return subset_.interleaved_columns(column_count, pass); });
    sum_columns_after_blocks();
  }

  // Merges the partial sums, and stores the gradients. With `adds_to_result`, adds them to the gradients of the
  // previous images.
  void merge_sums(bool adds_to_result) const {
    const size_t output_stride = layer_.shape.input_channels * layer_.shape.tap_count();
    for (const tap_data& tap : taps_)
      for (size_t output_channel = 0; output_channel < output_channel_count_; ++output_channel) {
        float* const gradient = tap.result + output_channel * output_stride;
        const float sum = merge_sums_of_weight(tap, output_channel);
        *gradient = sum + (adds_to_result ? *gradient : 0.0f);
      }
  }

 private:
  struct tap_data {
    range rows, columns;                               // outputs for which the tap is inside the input
    // first_position: the operands at the first row and column of these ranges. last_columns: the operands at the last
    // columns, in their transposed copy.
    tap_planes first_position, last_columns;
    float* result;                                     // the gradient of the first output channel's weight

    size_t rows_rounded_to_8() const { return rows.size() / 8 * 8; }
    size_t columns_rounded_to_8() const { return columns.size() / 8 * 8; }
  };
  // Output rows and columns, counted from the first output for which the tap is inside the input.
  struct tap_region { range rows, columns; };
  // Where products are added: to the eight sums of a set by column, or all of them to its sum `first_sum`.
  struct sum_selection {
    size_t set, first_sum = 0;
    bool is_interleaved = true;
  };
  struct tap_pixels {                                  // the pixels that a kernel call adds for a tap
    tap_planes planes;
    size_t row_count, column_count, image_count;
  };

  // Returns where the products of a tap are: the outputs that use the tap, and its operands, sums and gradient. The
  // operands are those of the first output that uses the tap, for the first output channel.
  // tap_index numbers the taps as [window column][window row][input channel].
  //
  // interleaved_8x8 distributes the last columns (those after the full groups of eight) to partial sums by row. The
  // kernel reads them from a transposed copy, in which the rows of a column are contiguous. last_columns has the
  // operands in this copy.
  tap_data make_tap(size_t group, size_t image, size_t tap_index, float* sums) const {
    const convolution_shape& shape = layer_.shape;
    const auto window_height = static_cast<size_t>(shape.y_axis.window_size);
    const auto window_width = static_cast<size_t>(shape.x_axis.window_size);
    const size_t input_channel = tap_index % shape.input_channels;
    const size_t window_row = tap_index / shape.input_channels % window_height;
    const size_t window_column = tap_index / shape.input_channels / window_height;
    const size_t first_output_channel = group * shape.output_channels + subset_.output_channels.begin;
    const size_t kernel_index = first_output_channel * shape.input_channels + input_channel;

    tap_data tap{.rows = valid_outputs_for_tap(shape.y_axis, window_row),
                 .columns = valid_outputs_for_tap(shape.x_axis, window_column),
                 .first_position = {.dy = layer_.dy,
                                    .input = layer_.input,
                                    .sums = sums + tap_index * layer_.sum_set_count() * sum_set_floats_},
                 .last_columns = {},
                 .result = layer_.result + (kernel_index * window_height + window_row) * window_width + window_column};
    const bool is_only_in_padding = tap.rows.size() == 0 || tap.columns.size() == 0;
    if (is_only_in_padding) {
      tap.rows = {};
      tap.columns = {};
      return tap;
    }
    const size_t input_row = input_index(shape.y_axis, tap.rows.begin, window_row);
    const size_t input_column = input_index(shape.x_axis, tap.columns.begin, window_column);
    const size_t input_index_in_plane = input_row * static_cast<size_t>(shape.x_axis.in_size) + input_column;
    // The planes of the first output channel and of the input channel, numbered through all images.
    const size_t dy_plane = image * shape.groups * shape.output_channels + first_output_channel;
    const size_t input_plane = (image * shape.groups + group) * shape.input_channels + input_channel;
    tap.first_position.dy +=
        dy_plane * layer_.plane_strides.dy + tap.rows.begin * layer_.row_strides.dy + tap.columns.begin;
    // Only copies of the input have another order of elements: see copy_input.
    tap.first_position.input +=
        input_plane * layer_.plane_strides.input + layer_.offset_in_copied_plane(input_index_in_plane);

    const size_t columns_in_groups = tap.columns_rounded_to_8();
    const bool has_last_columns = layer_.is_interleaved_8x8 && columns_in_groups < tap.columns.size();
    if (!has_last_columns) return tap;
    tap.last_columns = {.dy = last_dy_column(dy_plane, tap.columns.begin + columns_in_groups) + tap.rows.begin,
                        .input = last_input_column(input_plane, input_column + columns_in_groups) + input_row,
                        .sums = tap.first_position.sums + last_columns_set * sum_set_floats_};
    return tap;
  }

  // Return the first element of a column in the transposed copies of the last columns. `column` is its index in the
  // original plane.
  const float* last_dy_column(size_t plane, size_t column) const {
    const auto height = static_cast<size_t>(layer_.shape.y_axis.out_size);
    return layer_.last_column_dy + plane * layer_.last_columns_plane_strides.dy +
           (column - layer_.first_last_columns.dy) * height;
  }
  const float* last_input_column(size_t plane, size_t column) const {
    const auto height = static_cast<size_t>(layer_.shape.y_axis.in_size);
    return layer_.last_column_input + plane * layer_.last_columns_plane_strides.input +
           (column - layer_.first_last_columns.input) * height;
  }

  void clear_sums(range sum_sets) const {
    for (const tap_data& tap : taps_)
      std::fill_n(tap.first_position.sums + sum_sets.begin * sum_set_floats_,
                  sum_sets.size() * sum_set_floats_, 0.0f);
  }

  // Returns the operands at a row and column, which count from the first output for which the tap is inside the input.
  tap_planes planes_at_position(const tap_data& tap, size_t row, size_t column) const {
    return {.dy = tap.first_position.dy + row * layer_.row_strides.dy + column,
            .input = tap.first_position.input + row * layer_.row_strides.input + column,
            .sums = tap.first_position.sums};
  }

  // Adds some columns of all rows to the selected sums of each tap. select_columns(n) returns which of n columns to
  // add.
  template <class F> void sum_columns(const sum_selection& sums, F&& select_columns) const {
    sum_rows(all_rows, sums, [&](const tap_data& tap) {
      return tap_region{.rows = {0, tap.rows.size()}, .columns = select_columns(tap.columns.size())};
    });
  }

  // Sums the columns after the full blocks. With gradient_order::blocks, each of these up to three columns has its own
  // partial sum, and `first_last_column_sum` returns the first of these. Otherwise, they share one.
  void sum_columns_after_blocks() const {
    if (subset_.order != gradient_order::blocks) {
      sum_columns({.set = columns_after_blocks_set, .is_interleaved = false}, [&](size_t column_count) {
        return range{subset_.columns_in_blocks(column_count), column_count};
      });
      return;
    }
    if (sums_last_columns_at_once()) {
      sum_columns({.set = columns_after_blocks_set}, [&](size_t column_count) {
        const bool has_last_columns = subset_.columns_in_blocks(column_count) < column_count;
        return has_last_columns ? range{column_count - columns_per_block, column_count} : range{};
      });
      return;
    }
    // If there are fewer columns, the other ranges don't contain a column: `column` is then at least column_count.
    for (size_t i = 0; i < columns_per_block - 1; ++i)
      sum_columns({.set = columns_after_blocks_set, .first_sum = i, .is_interleaved = false}, [&](size_t column_count) {
        const size_t column = subset_.columns_in_blocks(column_count) + i;
        return range{column, std::min(column + 1, column_count)};
      });
  }

  // Whether the columns after the full blocks are summed in one kernel call, although each has its own partial sum. The
  // kernel can't distribute fewer than four columns to sums. So it gets the last four columns, and adds them to the
  // first four sums of the set. Those before the last columns are in a block, and their sums in this set are ignored.
  bool sums_last_columns_at_once() const {
    return subset_.order == gradient_order::blocks && !layer_.has_narrow_taps;
  }
  // Returns the index of the sum for the first column after the full blocks. If there are fewer than three such
  // columns, the sums after theirs are 0.
  size_t first_last_column_sum(const tap_data& tap) const {
    if (!sums_last_columns_at_once()) return 0;
    const size_t column_count = tap.columns.size();
    return columns_per_block - (column_count - subset_.columns_in_blocks(column_count));
  }

  // Adds some pixels of each tap to the selected sums of the tap. The pixels are the selected rows of the region that
  // find_region(tap) returns. Processes as many positions at a time as stay in the caches, in images_at_once_ images: a
  // single image for interleaved_8x8, and otherwise all images.
  //
  // Regions and cached_columns count from the first output for which the tap is inside the input. `selection` and
  // cached_rows count from the first output row of the layer, so that all taps use the same rows of `dy` at a time.
  // Each part of the columns starts at a multiple of 8 (see max_columns), so that the kernel, which distributes columns
  // to eight sums in turn, continues with the first sum. The columns after the blocks are few, and aren't split.
  template <class F> void sum_rows(const row_selection& selection, const sum_selection& sums, F&& find_region) const {
    const auto height = static_cast<size_t>(layer_.shape.y_axis.out_size);
    const auto width = static_cast<size_t>(layer_.shape.x_axis.out_size);
    const bool has_blocks = layer_.is_interleaved_8x8 || sums.set == block_columns_set;
    const size_t max_rows = std::max<size_t>(max_cached_positions / (width * images_at_once_), 1);
    const size_t max_columns =
        has_blocks ? std::max<size_t>(max_cached_positions / images_at_once_ / 8, 1) * 8 : width;
    const plane_gradient_args args{.output_channels = output_channel_count_,
                                   .output_stride = layer_.plane_strides.dy,
                                   .is_interleaved = sums.is_interleaved,
                                   .row_strides = {.dy = selection.step * layer_.row_strides.dy,
                                                   .input = selection.step * layer_.row_strides.input},
                                   .image_strides = layer_.image_strides};
    const auto sum_cached_rows = [&](range cached_rows) {
      for_each_subrange({0, width}, max_columns, [&](range cached_columns) {
        sum_taps(args, [&](const tap_data& tap) {
          // The rows and columns of the region that are in the cached part. If there are none, a range may end before
          // it begins, which select_every_nth and select_pixels treat as empty.
          const tap_region region = find_region(tap);
          const range rows{std::max(cached_rows.begin, tap.rows.begin + region.rows.begin),
                           std::min(cached_rows.end, tap.rows.begin + region.rows.end)};
          const range columns{std::max(cached_columns.begin, region.columns.begin),
                              std::min(cached_columns.end, region.columns.end)};
          return select_pixels(tap, select_every_nth(selection.step, selection.remainder, rows), columns, sums);
        });
      });
    };
    // Taps only share a kernel call, and the `dy` that it loads, if they have the same rows. So the rows that all taps
    // have are summed separately from those before and after them, which are in the padding for some taps. With a
    // single output channel or few products, the additional calls take longer than this saves.
    constexpr size_t min_products_per_tap = 4096;        // measured
    const size_t products_per_tap = height / selection.step * width * images_at_once_ * output_channel_count_;
    const bool splits_rows = output_channel_count_ > 1 && products_per_tap >= min_products_per_tap;
    const range shared_rows = splits_rows ? find_shared_rows(height, find_region) : range{0, height};
    for (const range rows : {range{0, shared_rows.begin}, shared_rows, range{shared_rows.end, height}})
      for_each_subrange(rows, round_up(max_rows, selection.step), sum_cached_rows);
  }

  // Returns the output rows that are in the regions of all taps, or all output rows if there are none.
  template <class F> range find_shared_rows(size_t height, F&& find_region) const {
    range shared{0, height};
    for (const tap_data& tap : taps_) {
      const range rows = find_region(tap).rows;
      shared.begin = std::max(shared.begin, tap.rows.begin + rows.begin);
      shared.end = std::min(shared.end, tap.rows.begin + rows.end);
    }
    return shared.begin < shared.end ? shared : range{0, height};
  }

  // Returns the pixels in the given output rows and columns, for adding their products to the selected sums. Rows are
  // counted from the first output row of the layer, and columns from the first one for which the tap is inside the
  // input.
  tap_pixels select_pixels(const tap_data& tap, const strided_range& rows, range columns,
                           const sum_selection& sums) const {
    if (rows.count == 0 || columns.begin >= columns.end) return {};
    tap_planes planes = planes_at_position(tap, rows.first - tap.rows.begin, columns.begin);
    planes.sums += sums.set * sum_set_floats_ + sums.first_sum;
    return {.planes = planes,
            .row_count = rows.count,
            .column_count = columns.size(),
            .image_count = images_at_once_};
  }

  // Calls find_pixels(tap) for all taps, and adds the products of the returned pixels to the sums of each tap. A tap is
  // a position in the window, for one input channel. A kernel call processes successive taps with the same numbers of
  // rows, columns and images. So `taps` collects taps until the next one needs another call. The first tap always does,
  // since `args` has no rows yet: accumulate_taps then gets an empty list, and does nothing.
  template <class F> void sum_taps(plane_gradient_args args, F&& find_pixels) const {
    small_vector<tap_planes, 12> taps;                 // the taps of the next kernel call; allocates for more than 12
    for (const tap_data& tap : taps_) {
      const tap_pixels pixels = find_pixels(tap);
      if (pixels.row_count == 0 || pixels.column_count == 0 || pixels.image_count == 0) continue;
      const bool has_same_size = pixels.row_count == args.row_count && pixels.column_count == args.column_count &&
                                 pixels.image_count == args.image_count;
      // Calls are fastest if all taps have the same `dy`. So a new `dy` starts a new call, unless the current one only
      // has few sums.
      const bool has_enough_sums = taps.size() * output_channel_count_ >= 3;
      if (!has_same_size || (has_enough_sums && pixels.planes.dy != taps.back().dy)) {
        accumulate_taps(args, taps);
        taps.clear();
        args.row_count = pixels.row_count;
        args.column_count = pixels.column_count;
        args.image_count = pixels.image_count;
      }
      taps.push_back(pixels.planes);
    }
    accumulate_taps(args, taps);
  }

  // Calls the kernel, unless there are no taps.
  void accumulate_taps(plane_gradient_args args, std::span<const tap_planes> taps) const {
    if (taps.empty()) return;
    args.taps = taps.data();
    args.tap_count = taps.size();
    kernels_.accumulate_plane_gradients(args);
  }

  // Returns the gradient of a weight: the total of its partial sums, in the order that merge_partial_sums defines. It
  // calls the lambdas below to load the sums. They are stored in sets of eight: `sums[set * sum_set_floats_ + i]` is
  // sum i of a set. interleaved_8x8 has a set for each of eight interleaved rows, one for the last rows and one for the
  // last columns. Other orders have a set for eight interleaved columns, and one for the columns after the full blocks.
  float merge_sums_of_weight(const tap_data& tap, size_t output_channel) const {
    const float* const sums = tap.first_position.sums + output_channel * 8;
    if (!layer_.is_interleaved_8x8) {
      const float* const last_sums = sums + columns_after_blocks_set * sum_set_floats_ + first_last_column_sum(tap);
      const auto get_column_sum = [&](size_t i) { return i < 8 ? sums[i] : last_sums[i - 8]; };
      const auto get_no_sum = [](size_t) { return 0.0f; };  // only interleaved_8x8 has the other partial sums
      return merge_partial_sums(subset_.order, get_column_sum, get_no_sum, std::identity{});
    }
    // pairwise_sum adds the sums of eight interleaved rows in pairs: for each of eight interleaved columns, and for the
    // last columns. Row y of the layer was added to set y % 8, but the first row of the tap comes first. The sums of
    // the last columns are in this order already, since their kernel calls started at the first row of the tap.
    float interleaved_sums[9];
    for (size_t i = 0; i < 8; ++i)
      interleaved_sums[i] = pairwise_sum(
          [&](size_t row) { return sums[(tap.rows.begin + row) % interleaved_rows * sum_set_floats_ + i]; });
    interleaved_sums[8] = pairwise_sum([&](size_t row) { return sums[last_columns_set * sum_set_floats_ + row]; });
    const auto get_last_rows_sum = [&](size_t i) { return sums[last_rows_set * sum_set_floats_ + i]; };
    const auto get_interleaved_sum = [&](size_t i) { return interleaved_sums[i]; };
    const auto add_corner = [&](float sum) { return add_corner_products(tap, output_channel, sum); };
    return merge_partial_sums(subset_.order, get_last_rows_sum, get_interleaved_sum, add_corner);
  }

  // Adds the products of the outputs after the full groups of eight rows and columns: see corner_sum_index.
  float add_corner_products(const tap_data& tap, size_t output_channel, float sum) const {
    for (size_t row = tap.rows_rounded_to_8(); row < tap.rows.size(); ++row)
      for (size_t column = tap.columns_rounded_to_8(); column < tap.columns.size(); ++column) {
        const tap_planes planes = planes_at_position(tap, row, column);
        sum += planes.dy[output_channel * layer_.plane_strides.dy] * *planes.input;
      }
    return sum;
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const prepared_planes& layer_;
  const weight_subset& subset_;
  const size_t output_channel_count_, sum_set_floats_;
  const size_t images_at_once_ = layer_.is_interleaved_8x8 ? 1 : layer_.shape.images;
  call_vector<tap_data> taps_;
};

// Splits the summation of a layer's gradient into tasks.
class plane_gradient_runner {
 public:
  explicit plane_gradient_runner(const prepared_planes& layer) : layer_(layer) {
    const convolution_shape& shape = layer.shape;
    const size_t macs = shape.groups * shape.output_channels * tap_count_ * shape.images * shape.output_plane_size();
    threads_ = std::min(resolve_thread_count(shape.threads), ceil_div(macs, min_thread_macs));
    images_at_once_ = std::clamp<size_t>(max_sums / sum_floats_ / subset_count_, 1, image_count_);
    sum_buffer_ = allocate_floats(subset_count_ * images_at_once_ * sum_floats_);
  }

  void compute_gradient() const {
    for_each_subrange({0, image_count_}, images_at_once_, [&](range images) {
      if (layer_.is_interleaved_8x8) sum_interleaved_rows(images);
      sum_and_merge(images);
    });
  }

 private:
  static constexpr size_t min_thread_macs = size_t{1} << 17;  // minimum multiply-accumulates for another thread
  // Maximum sums in memory at a time, unless a single image has more.
  static constexpr size_t max_sums = size_t{1} << 20;

  // A subset index selects a group and a subset of its weights.
  tap_summation make_summation(size_t subset_index, size_t image, range taps) const {
    const size_t group = subset_index / layer_.subsets.size(), subset = subset_index % layer_.subsets.size();
    const size_t buffer_index = subset_index * images_at_once_ + image % images_at_once_;
    return {layer_, group, layer_.subsets[subset], image, taps, sum_buffer_.get() + buffer_index * sum_floats_};
  }

  // Sums the full groups of eight rows and columns. With several threads, each of the interleaved rows is a task.
  void sum_interleaved_rows(range images) const {
    const size_t row_splits = threads_ > 1 ? interleaved_rows : 1;
    const size_t tasks_per_subset = images.size() * row_splits;
    parallel_apply(subset_count_ * tasks_per_subset, threads_, [&](size_t i, size_t) {
      const size_t image = images.begin + i % tasks_per_subset / row_splits;
      const tap_summation summation = make_summation(i / tasks_per_subset, image, {0, tap_count_});
      for (size_t row = i % row_splits; row < interleaved_rows; row += row_splits) summation.sum_interleaved_rows(row);
    });
  }

  // Sums the pixels that sum_interleaved_rows leaves, or all pixels if the order isn't interleaved_8x8. Then merges the
  // partial sums, and adds them to the result. Each task has some taps of a subset: of the weights of a group that are
  // summed in the same order. Images are added in order, so that the results are always the same.
  void sum_and_merge(range images) const {
    const size_t tap_splits = std::min(tap_count_, threads_);
    parallel_apply(subset_count_ * tap_splits, threads_, [&](size_t i, size_t) {
      const range taps = even_chunk(tap_count_, i % tap_splits, tap_splits);
      for (size_t image = images.begin; image < images.end; ++image) {
        const tap_summation summation = make_summation(i / tap_splits, image, taps);
        if (layer_.is_interleaved_8x8) summation.sum_last_rows_and_columns();
        else summation.sum_all_positions();
        const bool adds_to_result = image > 0;
        summation.merge_sums(adds_to_result);
      }
    });
  }

  const prepared_planes& layer_;
  const size_t subset_count_ = layer_.shape.groups * layer_.subsets.size();
  const size_t tap_count_ = layer_.shape.input_channels * layer_.shape.tap_count();  // of all input channels
  const size_t image_count_ = layer_.is_interleaved_8x8 ? layer_.shape.images : 1;   // 1: sums all images together
  const size_t sum_floats_ = tap_count_ * layer_.sum_set_count() * layer_.sum_set_floats();  // for a subset
  size_t threads_ = 1, images_at_once_ = 1;
  float_buffer sum_buffer_;
};

}  // namespace

// Each weight has a constant cost in compute_plane_gradient, whereas in the other algorithms, each thread packs all
// pixels. So compute_plane_gradient is faster if there are few pairs of an input and an output channel, compared to the
// numbers of pixels and threads. All limits were found by measurements.
bool is_plane_gradient_fast(const convolution_shape& shape) {
  const call_vector<weight_subset> subsets = plan_gradient_orders(shape);
  const bool is_interleaved_8x8 = subsets[0].order == gradient_order::interleaved_8x8;
  // sum_all_positions adds a row of all images before the next row, so all orders of summation have to do so, too.
  if (!is_interleaved_8x8 && !std::ranges::all_of(subsets, is_row_major, &weight_subset::order)) return false;
  // prepared_planes distributes the input to x_axis.step arrays. The inputs of successive rows have to be in the same
  // array, with a constant stride.
  if (shape.y_axis.out_size > 1 && shape.y_axis.step % shape.x_axis.step != 0) return false;
  const size_t threads = resolve_thread_count(shape.threads), pixels = shape.images * shape.output_plane_size();
  const size_t channel_pairs = shape.groups * shape.input_channels * shape.output_channels;
  // Without padding, all weights use the same number of pixels, and loading these from planes is faster.
  if (shape.groups == 1 && (is_interleaved_8x8 || is_pointwise(shape))) {
    const size_t max_pairs_for_threads = 100 + 20 * threads, max_pairs_for_pixels = pixels / 40;
    return channel_pairs <= std::min(max_pairs_for_pixels, max_pairs_for_threads);
  }
  // The other algorithms load a vector for each product if there is a single input channel. So planes are also faster
  // for many output channels, unless they are so narrow that most columns are summed one by one, or copying them takes
  // long: `dy` if it is large or there are several threads, or an input of which windows skip columns.
  constexpr size_t min_large_dy = size_t{1} << 22;       // floats. Its copy isn't kept in memory for the next call
  const bool has_single_input = shape.groups * shape.input_channels == 1;
  const bool is_copying_dy_slow = threads > 1 || shape.output_channels * pixels >= min_large_dy;
  const bool is_copying_slow = (is_copying_dy_slow && do_planes_share_cache_sets(shape)) ||
                               shape.x_axis.step > shape.x_axis.window_size;
  if (has_single_input && !is_copying_slow && !has_narrow_taps(shape.x_axis)) {
    const size_t max_outputs = threads > 2 ? 64 : 128;   // each thread loads all of `dy`
    if (shape.output_channels <= std::min(max_outputs, pixels / 12)) return true;
  }
  // Packing takes little time for a single narrow image. With a single thread, this is also so for small planes with
  // one kernel per group, and for short rows with 16 input channels, or 16 output channels and narrow taps. The other
  // algorithms are then faster from fewer channel pairs on.
  const bool is_single_narrow_image = shape.images == 1 && shape.x_axis.out_size <= 8;
  const bool has_small_planes = shape.input_channels * shape.output_channels == 1 && shape.output_plane_size() <= 256;
  const bool fills_lanes = shape.input_channels == 16 || (shape.output_channels == 16 && has_narrow_taps(shape.x_axis));
  const bool has_short_rows = fills_lanes && shape.x_axis.out_size <= 28 && shape.x_axis.padding_before > 0 &&
                              shape.x_axis.step == 1;
  const bool is_packing_fast = is_single_narrow_image || (threads == 1 && (has_small_planes || has_short_rows));
  const size_t max_pairs_for_threads = is_packing_fast ? 12 : 12 + 8 * threads;
  const size_t max_pairs_for_pixels = 3 + pixels / 128;
  return channel_pairs <= std::min(max_pairs_for_pixels, max_pairs_for_threads);
}

void compute_plane_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  const prepared_planes layer(shape, input, dy, result);
  plane_gradient_runner(layer).compute_gradient();
}

}  // namespace velt
