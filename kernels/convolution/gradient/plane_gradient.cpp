#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// maximum output positions that stay in the caches while they are used for all weights
constexpr size_t max_cached_positions = 16384;

// The sums of a weight's gradient are stored in blocks of eight, for eight interleaved columns.
// - gradient_order::interleaved_8x8: a block for each of eight interleaved rows, one for the last rows, and one for the
//   last columns.
// - Other orders: a block for most columns, and blocks for the remaining columns.
constexpr size_t interleaved_rows = 8, last_rows_block = 8, last_columns_block = 9;

// Whether the planes would evict each other from L1. A column is read in all images before the next one, and planes
// whose distance is a multiple of 1024 bytes map to the same cache sets. Batches of 32 x 32 pixels took up to eight
// times as long.
bool do_planes_share_cache_sets(const convolution_shape& shape) {
  constexpr size_t max_planes = 20;                    // maximum number of planes of which L1 can hold a column
  return !is_pointwise(shape) && shape.images * (shape.input_channels + shape.output_channels) > max_planes &&
         (shape.input_plane_size() % 256 == 0 || shape.output_plane_size() % 256 == 0);
}

// The planes of a layer: those of the caller, or copies in a layout that is read faster.
class prepared_planes {
 public:
  convolution_shape shape;
  const std::vector<weight_subset> subsets;
  const bool is_interleaved_8x8;
  const float *dy, *input, *last_column_dy = nullptr, *last_column_input = nullptr;
  float* const result;
  const size_t plane_padding;                          // floats between copied planes
  // If column_step is n, the copied input of an image consists of n arrays, each with every n-th element. phase_stride:
  // floats from one of these arrays to the next.
  const size_t column_step, phase_stride;
  const plane_offsets plane_strides, image_strides;    // in floats
  // In floats, except last_columns_start: the index of the first column in last_column_dy and last_column_input.
  plane_offsets row_strides, last_columns_start{}, last_columns_strides{};

  prepared_planes(const convolution_shape& original, const float* input_data, const float* dy_data, float* out)
      : shape(original), subsets(plan_gradient_orders(original)),
        is_interleaved_8x8(subsets[0].order == gradient_order::interleaved_8x8), dy(dy_data),
        input(input_data), result(out),
        plane_padding(!is_interleaved_8x8 && do_planes_share_cache_sets(original) ? 16 : 0),
        column_step(static_cast<size_t>(original.x_axis.step)),
        phase_stride(ceil_div(original.input_plane_size(), column_step) + plane_padding),
        plane_strides{original.output_plane_size() + plane_padding, column_step * phase_stride},
        image_strides{original.groups * original.output_channels * plane_strides.dy,
                      original.groups * original.input_channels * plane_strides.input},
        row_strides{static_cast<size_t>(original.x_axis.out_size),
                    static_cast<size_t>(original.y_axis.step * original.x_axis.in_size) / column_step} {
    if (column_step > 1 || plane_padding) copy_planes();
    if (is_interleaved_8x8) copy_last_columns();
    shape = with_flattened_rows(original, subsets[0].order);
    if (shape.images != original.images) row_strides = image_strides;
  }

  size_t sum_block_count() const { return is_interleaved_8x8 ? last_columns_block + 1 : 4; }
  size_t sum_block_floats() const { return round_up(shape.output_channels, 2) * 8; }
  size_t phased_index(size_t index) const { return index % column_step * phase_stride + index / column_step; }

 private:
  // Transposes the first `column_count` columns of each plane.
  void transpose_columns(const float* in, size_t plane_count, size_t plane_stride, size_t row_stride,
                         size_t column_count, size_t row_count, float* out, size_t out_plane_stride) const {
    parallel_apply(plane_count, shape.threads, [&](size_t i, size_t) {
      transpose_2d(sizeof(float), column_count, row_count, in + i * plane_stride, row_stride,
                   out + i * out_plane_stride, out_plane_stride / column_count);
    });
  }

  // Copies the planes. If the column step is n, splits each image into n arrays, each of which has every n-th element.
  // So the elements that adjacent outputs read are contiguous.
  void copy_planes() {
    const size_t plane_size = shape.input_plane_size(), phase_length = plane_size / column_step;
    buffer_ =
        platform::allocate_floats(shape.images * (image_strides.input + (plane_padding ? image_strides.dy : 0)));
    transpose_columns(input, input_plane_count_, plane_size, column_step, column_step, phase_length, buffer_.get(),
                      plane_strides.input);
    for (size_t i = 0; i < input_plane_count_; ++i)
      for (size_t index = phase_length * column_step; index < plane_size; ++index)
        buffer_[i * plane_strides.input + phased_index(index)] = input[i * plane_size + index];
    input = buffer_.get();
    if (!plane_padding) return;
    float* const copied_dy = buffer_.get() + shape.images * image_strides.input;
    transpose_columns(dy, output_plane_count_, shape.output_plane_size(), 1, 1, shape.output_plane_size(),
                      copied_dy, plane_strides.dy);
    dy = copied_dy;
  }

  // Copies the columns after the full groups of eight, transposed. These columns have a partial sum for each of eight
  // interleaved rows, so rows have to be contiguous.
  void copy_last_columns() {
    const auto output_width = static_cast<size_t>(shape.x_axis.out_size),
               input_width = static_cast<size_t>(shape.x_axis.in_size),
               output_height = static_cast<size_t>(shape.y_axis.out_size),
               input_height = static_cast<size_t>(shape.y_axis.in_size);
    const range last_outputs{outputs_after_full_groups(shape.x_axis).begin, output_width},
        last_inputs = inputs_in_windows(shape.x_axis, last_outputs);
    if (length(last_outputs) == 0 || length(last_inputs) == 0) return;
    const plane_offsets last_column_counts{length(last_outputs), length(last_inputs)};
    last_columns_start = {last_outputs.begin, last_inputs.begin};
    last_columns_strides = {last_column_counts.dy * output_height, last_column_counts.input * input_height};
    buffer_ = platform::allocate_floats(output_plane_count_ * last_columns_strides.dy +
                                        input_plane_count_ * last_columns_strides.input);
    float* const copied_input = buffer_.get() + output_plane_count_ * last_columns_strides.dy;
    transpose_columns(dy + last_columns_start.dy, output_plane_count_, plane_strides.dy, output_width,
                      last_column_counts.dy, output_height, buffer_.get(), last_columns_strides.dy);
    transpose_columns(input + last_columns_start.input, input_plane_count_, plane_strides.input, input_width,
                      last_column_counts.input, input_height, copied_input, last_columns_strides.input);
    last_column_dy = buffer_.get(), last_column_input = copied_input;
  }

  // numbers of planes in all images
  const size_t input_plane_count_ = shape.images * shape.groups * shape.input_channels,
               output_plane_count_ = shape.images * shape.groups * shape.output_channels;
  platform::float_buffer buffer_;
};

// Sums the gradients of some weights over one image or all images. The weights are those at some taps, between the
// input channels of a group and output channels that have the same order of summation.
class tap_summation {
 public:
  // `tap_range` selects taps by their number: adjacent numbers have the same window column, and then the same window
  // row.
  tap_summation(const prepared_planes& layer, size_t group, const weight_subset& subset, size_t image, range tap_range,
                float* sums)
      : layer_(layer), subset_(subset), output_channel_count_(length(subset.output_channels)),
        sum_block_floats_(layer.sum_block_floats()) {
    const convolution_shape& shape = layer.shape;
    const auto height = static_cast<size_t>(shape.y_axis.window_size),
               width = static_cast<size_t>(shape.x_axis.window_size);
    const size_t first_output = group * shape.output_channels + subset.output_channels.begin,
                 first_dy_plane = image * shape.groups * shape.output_channels + first_output;
    taps_.reserve(length(tap_range));
    for (size_t tap_index = tap_range.begin; tap_index < tap_range.end; ++tap_index) {
      const size_t input_channel = tap_index % shape.input_channels,
                   window_row = tap_index / shape.input_channels % height,
                   window_column = tap_index / shape.input_channels / height,
                   input_plane = (image * shape.groups + group) * shape.input_channels + input_channel;
      tap_data tap{valid_outputs_for_tap(shape.y_axis, window_row),
                   valid_outputs_for_tap(shape.x_axis, window_column),
                   {},
                   {},
                   layer.result +
                       ((first_output * shape.input_channels + input_channel) * height + window_row) * width +
                       window_column};
      if (length(tap.rows) == 0 || length(tap.columns) == 0) tap.rows = tap.columns = {};
      const size_t input_row = length(tap.rows) ? input_index(shape.y_axis, tap.rows.begin, window_row) : 0,
                   input_column = length(tap.rows) ? input_index(shape.x_axis, tap.columns.begin, window_column) : 0;
      float* const tap_sums = sums + tap_index * layer.sum_block_count() * sum_block_floats_;
      tap.first_position = {
          layer.dy + first_dy_plane * layer.plane_strides.dy + tap.rows.begin * layer.row_strides.dy +
              tap.columns.begin,
          layer.input + input_plane * layer.plane_strides.input +
              layer.phased_index(input_row * static_cast<size_t>(shape.x_axis.in_size) + input_column),
          tap_sums};
      if (layer.is_interleaved_8x8 && tap.columns_rounded_to_8() < length(tap.columns))
        tap.last_columns = {layer.last_column_dy + first_dy_plane * layer.last_columns_strides.dy +
                                tap.rows.begin +
                                (tap.columns.begin + tap.columns_rounded_to_8() - layer.last_columns_start.dy) *
                                    static_cast<size_t>(shape.y_axis.out_size),
                            layer.last_column_input + input_plane * layer.last_columns_strides.input + input_row +
                                (input_column + tap.columns_rounded_to_8() - layer.last_columns_start.input) *
                                    static_cast<size_t>(shape.y_axis.in_size),
                            tap_sums + last_columns_block * sum_block_floats_};
      taps_.push_back(tap);
    }
  }

  // Sums the output rows whose index has the given remainder modulo 8, in full groups of eight rows and columns. Call
  // sum_last_rows_and_columns afterwards.
  void sum_interleaved_rows(size_t row_remainder) const {
    clear_sums(row_remainder, 1);
    sum_rows(row_remainder, interleaved_rows, row_remainder, [](const tap_data& tap) {
      return tap_region{{0, tap.rows_rounded_to_8()}, {0, tap.columns_rounded_to_8()}};
    });
  }
  void sum_last_rows_and_columns() const {
    clear_sums(last_rows_block, 2);
    sum_rows(0, 1, last_rows_block, [](const tap_data& tap) {
      return tap_region{{tap.rows_rounded_to_8(), length(tap.rows)}, {0, tap.columns_rounded_to_8()}};
    });
    sum_taps({.output_channels = output_channel_count_,
              .output_stride = layer_.last_columns_strides.dy,
              .is_interleaved = true,
              .image_strides = {static_cast<size_t>(layer_.shape.y_axis.out_size),
                                static_cast<size_t>(layer_.shape.y_axis.in_size)}},
             [](const tap_data& tap) {
               return tap_pixels{tap.last_columns, 1, tap.rows_rounded_to_8(),
                                 length(tap.columns) - tap.columns_rounded_to_8()};
             });
  }

  // Sums all pixels of all images, for orders other than gradient_order::interleaved_8x8.
  void sum_all_positions() const {
    clear_sums(0, layer_.sum_block_count());
    const auto sum_into_block = [&](size_t block_index, auto&& select_columns) {
      sum_rows(0, 1, block_index, [&](const tap_data& tap) {
        return tap_region{{0, length(tap.rows)}, select_columns(length(tap.columns))};
      });
    };
    for (size_t pass = 0; pass < pass_count(subset_.order); ++pass)
      sum_into_block(0, [&](size_t columns) { return subset_.interleaved_columns(columns, pass); });
    // number of partial sums for the columns after the full blocks
    const size_t remaining_sum_count = subset_.order == gradient_order::blocks ? 3 : 1;
    for (size_t i = 0; i < remaining_sum_count; ++i)
      sum_into_block(1 + i, [&](size_t columns) {
        const size_t first_column = subset_.columns_in_blocks(columns) + i;
        return range{first_column, remaining_sum_count > 1 ? std::min(first_column + 1, columns) : columns};
      });
  }

  // Merges the partial sums, and stores the gradients. With `adds_to_result`, adds them to the gradients of the
  // previous images.
  void merge_sums(bool adds_to_result) const {
    for (const tap_data& tap : taps_)
      for (size_t output_channel = 0; output_channel < output_channel_count_; ++output_channel) {
        const float* const sums = tap.first_position.sums + output_channel * 8;
        float* const out = tap.result + output_channel * layer_.shape.input_channels * layer_.shape.tap_count();
        const auto get_column_sum = [&](size_t column) {
          if (layer_.is_interleaved_8x8) return sums[last_rows_block * sum_block_floats_ + column];
          return column < 8 ? sums[column] : sums[(column - 7) * sum_block_floats_];
        };
        float interleaved_sums[9];                     // values of get_interleaved_rows_sum for all columns
        if (layer_.is_interleaved_8x8) {
          for (size_t i = 0; i < 8; ++i)
            interleaved_sums[i] = pairwise_sum(
                [&](size_t row) { return sums[(tap.rows.begin + row) % interleaved_rows * sum_block_floats_ + i]; });
          interleaved_sums[8] =
              pairwise_sum([&](size_t row) { return sums[last_columns_block * sum_block_floats_ + row]; });
        }
        const auto add_corner = [&](float sum) {
          for (size_t row = tap.rows_rounded_to_8(); row < length(tap.rows); ++row)
            for (size_t column = tap.columns_rounded_to_8(); column < length(tap.columns); ++column) {
              const tap_planes planes = planes_at_position(tap, row, column, 0);
              sum += planes.dy[output_channel * layer_.plane_strides.dy] * *planes.input;
            }
          return sum;
        };
        const auto get_interleaved_rows_sum = [&](size_t column) { return interleaved_sums[column]; };
        *out = merge_partial_sums(subset_.order, get_column_sum, get_interleaved_rows_sum, add_corner) +
               (adds_to_result ? *out : 0.0f);
      }
  }

 private:
  struct tap_data {
    range rows, columns;                               // outputs for which the tap is inside the input
    // first_position: the operands at the first row and column of these ranges. last_columns: the operands at the last
    // columns, in their transposed copy.
    tap_planes first_position, last_columns;
    float* result;

    size_t rows_rounded_to_8() const { return length(rows) / 8 * 8; }
    size_t columns_rounded_to_8() const { return length(columns) / 8 * 8; }
  };
  // Output rows and columns, counted from the first output for which the tap is inside the input.
  struct tap_region { range rows, columns; };
  struct tap_pixels {                                  // the pixels that a kernel call adds for a tap
    tap_planes planes;
    size_t row_count, column_count, image_count;
  };

  void clear_sums(size_t first_block, size_t block_count) const {
    for (const tap_data& tap : taps_)
      std::fill_n(tap.first_position.sums + first_block * sum_block_floats_, block_count * sum_block_floats_, 0.0f);
  }

  tap_planes planes_at_position(const tap_data& tap, size_t row, size_t column, size_t sum_block) const {
    return {tap.first_position.dy + row * layer_.row_strides.dy + column,
            tap.first_position.input + row * layer_.row_strides.input + column,
            tap.first_position.sums + sum_block * sum_block_floats_};
  }

  // Adds some pixels of each tap to a block of the tap's sums. The pixels are the rows row_remainder, row_remainder +
  // row_step, ... of the region that find_region(tap) returns. Processes as many positions at a time as stay in the
  // caches.
  template <class F> void sum_rows(size_t row_remainder, size_t row_step, size_t sum_block, F&& find_region) const {
    const auto height = static_cast<size_t>(layer_.shape.y_axis.out_size),
               width = static_cast<size_t>(layer_.shape.x_axis.out_size);
    const size_t image_count = layer_.is_interleaved_8x8 ? 1 : layer_.shape.images,
                 cached_row_count =
                     round_up(std::max<size_t>(max_cached_positions / (width * image_count), 1), row_step),
                 cached_column_count = std::max<size_t>(max_cached_positions / image_count / 8, 1) * 8;
    const plane_gradient_args args{
        .output_channels = output_channel_count_,
        .output_stride = layer_.plane_strides.dy,
        .is_interleaved = layer_.is_interleaved_8x8 || sum_block == 0,
        .row_strides = {row_step * layer_.row_strides.dy, row_step * layer_.row_strides.input},
        .image_strides = layer_.image_strides};
    for_each_subrange({0, height}, cached_row_count, [&](range cached_rows) {
      for_each_subrange({0, width}, cached_column_count, [&](range cached_columns) {
        sum_taps(args, [&](const tap_data& tap) {
          const tap_region region = find_region(tap);
          const strided_range row_indices =
              select_every_nth(row_step, row_remainder,
                               {std::max(cached_rows.begin, tap.rows.begin + region.rows.begin),
                                std::min(cached_rows.end, tap.rows.begin + region.rows.end)});
          const size_t first_column = std::max(cached_columns.begin, region.columns.begin),
                       end_column = std::min(cached_columns.end, region.columns.end);
          if (row_indices.count == 0 || first_column >= end_column) return tap_pixels{};
          return tap_pixels{planes_at_position(tap, row_indices.first - tap.rows.begin, first_column, sum_block),
                            row_indices.count, end_column - first_column, image_count};
        });
      });
    });
  }

  // Adds the pixels that find_pixels(tap) returns, for all taps. A kernel call processes successive taps with the
  // same numbers of rows, columns and images.
  template <class F> void sum_taps(plane_gradient_args args, F&& find_pixels) const {
    small_vector<tap_planes, 12> collected_taps;
    const auto process_collected_taps = [&] {
      args.taps = collected_taps.data(), args.tap_count = collected_taps.size();
      if (!collected_taps.empty()) kernels_.accumulate_plane_gradients(args);
      collected_taps.clear();
    };
    for (const tap_data& tap : taps_) {
      const tap_pixels pixels = find_pixels(tap);
      if (!pixels.row_count || !pixels.column_count || !pixels.image_count) continue;
      // Starts a new kernel call if the number of rows, columns or images changes. Also starts one if `dy` changes,
      // once the current call has several sums, since calls are fastest if all taps have the same `dy`.
      if (pixels.row_count != args.row_count || pixels.column_count != args.column_count ||
          pixels.image_count != args.image_count ||
          (collected_taps.size() * output_channel_count_ >= 3 && pixels.planes.dy != collected_taps.back().dy)) {
        process_collected_taps();
        args.row_count = pixels.row_count, args.column_count = pixels.column_count,
        args.image_count = pixels.image_count;
      }
      collected_taps.push_back(pixels.planes);
    }
    process_collected_taps();
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const prepared_planes& layer_;
  const weight_subset& subset_;
  const size_t output_channel_count_, sum_block_floats_;
  std::vector<tap_data> taps_;
};

}  // namespace

bool is_plane_gradient_fast(const convolution_shape& shape) {
  const std::vector<weight_subset> subsets = plan_gradient_orders(shape);
  const bool is_interleaved_8x8 = subsets[0].order == gradient_order::interleaved_8x8;
  if (!is_interleaved_8x8 && !std::ranges::all_of(subsets, is_row_major, &weight_subset::order)) return false;
  if (shape.y_axis.out_size > 1 && shape.y_axis.step % shape.x_axis.step != 0) return false;
  // These conditions were found by measurements. Each weight has a constant cost here, whereas in the other algorithms,
  // each thread packs all pixels.
  // - Packing takes little time for a single narrow image. With a single thread, this is also so for small planes with
  //   one kernel per group, and for short rows with 16 channels. So fewer channel pairs are allowed for these layers.
  // - Without padding, all weights use the same number of pixels, and loading these from planes is faster.
  const size_t channel_pairs = shape.groups * shape.input_channels * shape.output_channels,
               pixels = shape.images * shape.output_plane_size(), threads = resolve_thread_count(shape.threads);
  const bool is_narrow = shape.images == 1 && shape.x_axis.out_size <= 8,
             is_small =
                 threads == 1 && shape.input_channels * shape.output_channels == 1 && shape.output_plane_size() <= 256,
             is_wide = threads == 1 && std::max(shape.input_channels, shape.output_channels) == 16 &&
                       shape.x_axis.out_size <= 28 && shape.x_axis.padding_before > 0 && shape.x_axis.step == 1;
  const size_t max_channel_pairs = is_narrow || is_small || is_wide ? 12 : 12 + 8 * threads;
  return shape.groups == 1 && (is_interleaved_8x8 || is_pointwise(shape))
             ? channel_pairs <= std::min(pixels / 40, 100 + 20 * threads)
             : channel_pairs <= std::min(3 + pixels / 128, max_channel_pairs);
}

void compute_plane_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  constexpr size_t min_thread_macs = size_t{1} << 17;
  constexpr size_t max_sums = size_t{1} << 20;          // maximum sums in memory at a time, unless a single image has
                                                        // more
  const prepared_planes layer(shape, input, dy, result);
  const size_t subset_count = shape.groups * layer.subsets.size(), taps = shape.input_channels * shape.tap_count(),
               sum_floats_per_subset = taps * layer.sum_block_count() * layer.sum_block_floats(),
               macs = shape.groups * shape.output_channels * taps * shape.images * shape.output_plane_size(),
               threads = std::min(resolve_thread_count(shape.threads), ceil_div(macs, min_thread_macs)),
               separate_image_count = layer.is_interleaved_8x8 ? shape.images : 1,
               images_at_once =
                   std::clamp<size_t>(max_sums / sum_floats_per_subset / subset_count, 1, separate_image_count),
               row_splits = threads > 1 ? interleaved_rows : 1, tap_splits = std::min(taps, threads);
  const platform::float_buffer sum_buffer =
      platform::allocate_floats(subset_count * images_at_once * sum_floats_per_subset);
  const auto make_summation = [&](size_t subset_index, size_t image, range tap_range) {
    return tap_summation(
        layer, subset_index / layer.subsets.size(), layer.subsets[subset_index % layer.subsets.size()], image,
        tap_range, sum_buffer.get() + (subset_index * images_at_once + image % images_at_once) * sum_floats_per_subset);
  };
  for_each_subrange({0, separate_image_count}, images_at_once, [&](range image_range) {
    if (layer.is_interleaved_8x8)
      parallel_apply(subset_count * length(image_range) * row_splits, threads, [&](size_t i, size_t) {
        const tap_summation summation = make_summation(
            i / row_splits / length(image_range), image_range.begin + i / row_splits % length(image_range), {0, taps});
        for (size_t row_remainder = i % row_splits; row_remainder < interleaved_rows; row_remainder += row_splits)
          summation.sum_interleaved_rows(row_remainder);
      });
    parallel_apply(subset_count * tap_splits, threads, [&](size_t i, size_t) {
      for (size_t image = image_range.begin; image < image_range.end; ++image) {
        const tap_summation summation =
            make_summation(i / tap_splits, image, even_chunk(taps, i % tap_splits, tap_splits));
        if (layer.is_interleaved_8x8) summation.sum_last_rows_and_columns();
        else summation.sum_all_positions();
        summation.merge_sums(image > 0);
      }
    });
  });
}

}  // namespace velt
