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

// Positions that stay in the caches while they are used for all weights.
constexpr size_t cached_positions = 16384;

// The sums of a weight are in blocks of eight, for eight interleaved columns.
// - gradient_order::large: a block for each of eight interleaved rows, one for the last rows, and one for the last
//   columns.
// - Other orders: a block for most columns, and blocks for the remaining columns.
constexpr size_t interleaved_rows = 8, last_rows_block = 8, last_columns_block = 9;

// Whether the planes would evict each other from L1. A column is read in all images before the next one, and planes
// whose distance is a multiple of 1024 bytes map to the same cache sets. Batches of 32 x 32 pixels took up to eight
// times as long.
bool do_planes_share_cache_sets(const convolution_shape& shape) {
  constexpr size_t max_planes = 20;                    // planes of a group of which L1 can hold a column
  return !is_pointwise(shape) && shape.images * (shape.inputs + shape.outputs) > max_planes &&
         (shape.in_plane() % 256 == 0 || shape.out_plane() % 256 == 0);
}

// The planes of a layer, in place or copied to a layout that is read faster.
class prepared_planes {
 public:
  convolution_shape shape;
  const std::vector<weight_subset> subsets;
  const bool is_large;
  const float *deltas, *images, *last_deltas = nullptr, *last_images = nullptr;
  float* const result;
  const size_t plane_padding;                          // floats between copied planes
  // `step` is the column step. Elements that were adjacent are phase_stride floats apart in the copy.
  const size_t step, phase_stride;
  const plane_offsets plane_strides, image_strides;    // in floats
  // In floats, except last_columns_start: the index of the first column in last_deltas and last_images.
  plane_offsets row_strides, last_columns_start{}, last_columns_strides{};

  prepared_planes(const convolution_shape& original, const float* images_data, const float* deltas_data, float* out)
      : shape(original), subsets(plan_gradient_orders(original)), is_large(subsets[0].order == gradient_order::large),
        deltas(deltas_data), images(images_data), result(out),
        plane_padding(!is_large && do_planes_share_cache_sets(original) ? 16 : 0),
        step(static_cast<size_t>(original.columns.step)),
        phase_stride(ceil_div(original.in_plane(), step) + plane_padding),
        plane_strides{original.out_plane() + plane_padding, step * phase_stride},
        image_strides{original.groups * original.outputs * plane_strides.deltas,
                      original.groups * original.inputs * plane_strides.image},
        row_strides{static_cast<size_t>(original.columns.out),
                    static_cast<size_t>(original.rows.step * original.columns.in) / step} {
    if (step > 1 || plane_padding) copy_planes();
    if (is_large) copy_last_columns();
    shape = with_flattened_rows(original, subsets[0].order);
    if (shape.images != original.images) row_strides = image_strides;
  }

  size_t block_count() const { return is_large ? last_columns_block + 1 : 4; }
  size_t block_size() const { return round_up(shape.outputs, 2) * 8; }
  size_t phased_index(size_t index) const { return index % step * phase_stride + index / step; }

 private:
  // Transposes the first `columns` columns of each plane.
  void transpose_columns(const float* in, size_t planes, size_t plane_stride, size_t row_stride, size_t columns,
                         size_t rows, float* out, size_t out_plane_stride) const {
    parallel_apply(planes, shape.threads, [&](size_t i, size_t) {
      transpose_2d(sizeof(float), columns, rows, in + i * plane_stride, row_stride, out + i * out_plane_stride,
                   out_plane_stride / columns);
    });
  }

  // Copies the planes, with the columns of images split into `step` phases: every `step`-th element, which windows read
  // for adjacent outputs, becomes contiguous.
  void copy_planes() {
    const size_t size = shape.in_plane(), full_steps = size / step;
    buffer_ =
        platform::allocate_floats(shape.images * (image_strides.image + (plane_padding ? image_strides.deltas : 0)));
    transpose_columns(images, inputs_, size, step, step, full_steps, buffer_.get(), plane_strides.image);
    for (size_t i = 0; i < inputs_; ++i)
      for (size_t index = full_steps * step; index < size; ++index)
        buffer_[i * plane_strides.image + phased_index(index)] = images[i * size + index];
    images = buffer_.get();
    if (!plane_padding) return;
    float* const copied_deltas = buffer_.get() + shape.images * image_strides.image;
    transpose_columns(deltas, outputs_, shape.out_plane(), 1, 1, shape.out_plane(), copied_deltas,
                      plane_strides.deltas);
    deltas = copied_deltas;
  }

  // Copies the columns after the full groups of eight, transposed. These columns have a partial sum for each of eight
  // interleaved rows, so rows have to be contiguous.
  void copy_last_columns() {
    const auto out = static_cast<size_t>(shape.columns.out), in = static_cast<size_t>(shape.columns.in),
               out_rows = static_cast<size_t>(shape.rows.out), in_rows = static_cast<size_t>(shape.rows.in);
    const range last_outputs{outputs_after_multiple_of_8(shape.columns).begin, out},
        last_inputs = inputs_in_windows(shape.columns, last_outputs);
    if (length(last_outputs) == 0 || length(last_inputs) == 0) return;
    const plane_offsets last_counts{length(last_outputs), length(last_inputs)};
    last_columns_start = {last_outputs.begin, last_inputs.begin};
    last_columns_strides = {last_counts.deltas * out_rows, last_counts.image * in_rows};
    buffer_ = platform::allocate_floats(outputs_ * last_columns_strides.deltas + inputs_ * last_columns_strides.image);
    float* const copied_images = buffer_.get() + outputs_ * last_columns_strides.deltas;
    transpose_columns(deltas + last_columns_start.deltas, outputs_, plane_strides.deltas, out, last_counts.deltas,
                      out_rows, buffer_.get(), last_columns_strides.deltas);
    transpose_columns(images + last_columns_start.image, inputs_, plane_strides.image, in, last_counts.image, in_rows,
                      copied_images, last_columns_strides.image);
    last_deltas = buffer_.get(), last_images = copied_images;
  }

  const size_t inputs_ = shape.images * shape.groups * shape.inputs,             // numbers of planes
               outputs_ = shape.images * shape.groups * shape.outputs;
  platform::float_buffer buffer_;
};

// Sums the gradients of some taps between the input channels of a group and output channels with the same order. The
// sums are over one image or all images.
class tap_summation {
 public:
  // `tap_range`: taps are numbered so that adjacent ones have the same window column, and then the same window row.
  tap_summation(const prepared_planes& layer, size_t group, const weight_subset& subset, size_t image, range tap_range,
                float* sums)
      : layer_(layer), subset_(subset), outputs_(length(subset.outputs)), block_floats_(layer.block_size()) {
    const convolution_shape& shape = layer.shape;
    const auto height = static_cast<size_t>(shape.rows.window), width = static_cast<size_t>(shape.columns.window);
    const size_t first_output = group * shape.outputs + subset.outputs.begin,
                 output = image * shape.groups * shape.outputs + first_output;
    taps_.reserve(length(tap_range));
    for (size_t i = tap_range.begin; i < tap_range.end; ++i) {
      const size_t input = i % shape.inputs, row = i / shape.inputs % height, column = i / shape.inputs / height,
                   plane = (image * shape.groups + group) * shape.inputs + input;
      tap_data tap{outputs_with_tap_inside(shape.rows, row), outputs_with_tap_inside(shape.columns, column), {}, {},
                   layer.result + ((first_output * shape.inputs + input) * height + row) * width + column};
      if (length(tap.rows) == 0 || length(tap.columns) == 0) tap.rows = tap.columns = {};
      const size_t input_row = length(tap.rows) ? input_index(shape.rows, tap.rows.begin, row) : 0,
                   input_column = length(tap.rows) ? input_index(shape.columns, tap.columns.begin, column) : 0;
      float* const tap_sums = sums + i * layer.block_count() * block_floats_;
      tap.first = {layer.deltas + output * layer.plane_strides.deltas + tap.rows.begin * layer.row_strides.deltas +
                       tap.columns.begin,
                   layer.images + plane * layer.plane_strides.image +
                       layer.phased_index(input_row * static_cast<size_t>(shape.columns.in) + input_column),
                   tap_sums};
      if (layer.is_large && tap.columns_rounded_to_8() < length(tap.columns))
        tap.last = {layer.last_deltas + output * layer.last_columns_strides.deltas + tap.rows.begin +
                        (tap.columns.begin + tap.columns_rounded_to_8() - layer.last_columns_start.deltas) *
                            static_cast<size_t>(shape.rows.out),
                    layer.last_images + plane * layer.last_columns_strides.image + input_row +
                        (input_column + tap.columns_rounded_to_8() - layer.last_columns_start.image) *
                            static_cast<size_t>(shape.rows.in),
                    tap_sums + last_columns_block * block_floats_};
      taps_.push_back(tap);
    }
  }

  // Sums the output rows with the given remainder modulo 8, in full groups of eight rows and columns. Call
  // sum_last_rows_and_columns afterwards.
  void sum_interleaved_rows(size_t remainder) const {
    clear_sums(remainder, 1);
    sum_rows(remainder, interleaved_rows, remainder,
             [](const tap_data& tap) { return area{{0, tap.rows_rounded_to_8()}, {0, tap.columns_rounded_to_8()}}; });
  }
  void sum_last_rows_and_columns() const {
    clear_sums(last_rows_block, 2);
    sum_rows(0, 1, last_rows_block, [](const tap_data& tap) {
      return area{{tap.rows_rounded_to_8(), length(tap.rows)}, {0, tap.columns_rounded_to_8()}};
    });
    sum_taps({.outputs = outputs_,
              .output_stride = layer_.last_columns_strides.deltas,
              .is_interleaved = true,
              .image_strides = {static_cast<size_t>(layer_.shape.rows.out), static_cast<size_t>(layer_.shape.rows.in)}},
             [](const tap_data& tap) {
               return tap_run{tap.last, 1, tap.rows_rounded_to_8(), length(tap.columns) - tap.columns_rounded_to_8()};
             });
  }

  // Sums all pixels of all images, for orders other than gradient_order::large.
  void sum_all_positions() const {
    clear_sums(0, layer_.block_count());
    const auto sum_block = [&](size_t block, auto&& columns_to_sum) {
      sum_rows(0, 1, block,
               [&](const tap_data& tap) { return area{{0, length(tap.rows)}, columns_to_sum(length(tap.columns))}; });
    };
    for (size_t pass = 0; pass < pass_count(subset_.order); ++pass)
      sum_block(0, [&](size_t columns) { return subset_.interleaved_columns(columns, pass); });
    // Partial sums for the columns after the full blocks.
    const size_t last_sums = subset_.order == gradient_order::blocks ? 3 : 1;
    for (size_t i = 0; i < last_sums; ++i)
      sum_block(1 + i, [&](size_t columns) {
        const size_t first = subset_.columns_in_blocks(columns) + i;
        return range{first, last_sums > 1 ? std::min(first + 1, columns) : columns};
      });
  }

  // Merges the partial sums, and stores the gradients. With `adds_to_result`, adds them to the gradients of the
  // previous images.
  void merge_sums(bool adds_to_result) const {
    for (const tap_data& tap : taps_)
      for (size_t output = 0; output < outputs_; ++output) {
        const float* const sums = tap.first.sums + output * 8;
        float* const out = tap.result + output * layer_.shape.inputs * layer_.shape.taps();
        const auto column_sum = [&](size_t column) {
          if (layer_.is_large) return sums[last_rows_block * block_floats_ + column];
          return column < 8 ? sums[column] : sums[(column - 7) * block_floats_];
        };
        float interleaved_sums[9];                     // interleaved_rows_sum for all columns
        if (layer_.is_large) {
          for (size_t i = 0; i < 8; ++i)
            interleaved_sums[i] = pairwise_sum(
                [&](size_t row) { return sums[(tap.rows.begin + row) % interleaved_rows * block_floats_ + i]; });
          interleaved_sums[8] =
              pairwise_sum([&](size_t row) { return sums[last_columns_block * block_floats_ + row]; });
        }
        const auto add_corner = [&](float sum) {
          for (size_t row = tap.rows_rounded_to_8(); row < length(tap.rows); ++row)
            for (size_t column = tap.columns_rounded_to_8(); column < length(tap.columns); ++column) {
              const plane_pair pair = pair_at_position(tap, row, column, 0);
              sum += pair.deltas[output * layer_.plane_strides.deltas] * *pair.image;
            }
          return sum;
        };
        const auto interleaved_rows_sum = [&](size_t column) { return interleaved_sums[column]; };
        *out = merge_partial_sums(subset_.order, column_sum, interleaved_rows_sum, add_corner) +
               (adds_to_result ? *out : 0.0f);
      }
  }

 private:
  struct tap_data {
    range rows, columns;                               // outputs for which the tap is inside the input
    // The operands at the first of these outputs, and those at the last columns, in their transposed copy.
    plane_pair first, last;
    float* result;

    size_t rows_rounded_to_8() const { return length(rows) / 8 * 8; }
    size_t columns_rounded_to_8() const { return length(columns) / 8 * 8; }
  };
  struct area { range rows, columns; };                // relative to the first output of a tap
  struct tap_run {                                     // the pixels that a kernel call adds for a tap
    plane_pair pair;
    size_t rows, columns, images;
  };

  void clear_sums(size_t block, size_t count) const {
    for (const tap_data& tap : taps_) std::fill_n(tap.first.sums + block * block_floats_, count * block_floats_, 0.0f);
  }

  plane_pair pair_at_position(const tap_data& tap, size_t row, size_t column, size_t block) const {
    return {tap.first.deltas + row * layer_.row_strides.deltas + column,
            tap.first.image + row * layer_.row_strides.image + column, tap.first.sums + block * block_floats_};
  }

  // Adds the rows `remainder`, remainder + row_step, ... of each tap's area to a block of its sums. Processes as many
  // positions at a time as stay in the caches.
  template <class F> void sum_rows(size_t remainder, size_t row_step, size_t block, F&& find_area) const {
    const auto height = static_cast<size_t>(layer_.shape.rows.out),
               width = static_cast<size_t>(layer_.shape.columns.out);
    const size_t images = layer_.is_large ? 1 : layer_.shape.images,
                 rows = round_up(std::max<size_t>(cached_positions / (width * images), 1), row_step),
                 columns = std::max<size_t>(cached_positions / images / 8, 1) * 8;
    const plane_gradient_args args{
        .outputs = outputs_,
        .output_stride = layer_.plane_strides.deltas,
        .is_interleaved = layer_.is_large || block == 0,
        .row_strides = {row_step * layer_.row_strides.deltas, row_step * layer_.row_strides.image},
        .image_strides = layer_.image_strides};
    for_each_subrange({0, height}, rows, [&](range cached_rows) {
      for_each_subrange({0, width}, columns, [&](range cached_columns) {
        sum_taps(args, [&](const tap_data& tap) {
          const area tap_area = find_area(tap);
          const strided_range row_indices =
              every_nth(row_step, remainder,
                        {std::max(cached_rows.begin, tap.rows.begin + tap_area.rows.begin),
                         std::min(cached_rows.end, tap.rows.begin + tap_area.rows.end)});
          const size_t column = std::max(cached_columns.begin, tap_area.columns.begin),
                       end = std::min(cached_columns.end, tap_area.columns.end);
          if (row_indices.count == 0 || column >= end) return tap_run{};
          return tap_run{pair_at_position(tap, row_indices.first - tap.rows.begin, column, block), row_indices.count,
                         end - column, images};
        });
      });
    });
  }

  // Adds the pixels that find_run(tap) returns, for all taps. A kernel call processes successive taps whose runs have
  // the same size.
  template <class F> void sum_taps(plane_gradient_args args, F&& find_run) const {
    small_vector<plane_pair, 12> pairs;
    const auto flush_pairs = [&] {
      args.pairs = pairs.data(), args.pair_count = pairs.size();
      if (!pairs.empty()) kernels_.accumulate_planes(args);
      pairs.clear();
    };
    for (const tap_data& tap : taps_) {
      const tap_run run = find_run(tap);
      if (!run.rows || !run.columns || !run.images) continue;
      // Starts a new kernel call if the size of the run changes. Also starts one if the deltas change, once the current
      // call has several sums, since calls are fastest if all pairs have the same deltas.
      if (run.rows != args.rows || run.columns != args.columns || run.images != args.images ||
          (pairs.size() * outputs_ >= 3 && run.pair.deltas != pairs.back().deltas)) {
        flush_pairs();
        args.rows = run.rows, args.columns = run.columns, args.images = run.images;
      }
      pairs.push_back(run.pair);
    }
    flush_pairs();
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const prepared_planes& layer_;
  const weight_subset& subset_;
  const size_t outputs_, block_floats_;
  std::vector<tap_data> taps_;
};

}  // namespace

bool is_plane_gradient_fast(const convolution_shape& shape) {
  const std::vector<weight_subset> subsets = plan_gradient_orders(shape);
  const bool is_large = subsets[0].order == gradient_order::large;
  if (!is_large && !std::ranges::all_of(subsets, is_row_major, &weight_subset::order)) return false;
  if (shape.rows.out > 1 && shape.rows.step % shape.columns.step != 0) return false;
  // Measured. Each weight has a constant cost here, whereas in the other algorithms, each thread packs all pixels.
  // - This algorithm is fast for a single narrow image.
  // - With a single thread, it is also fast for small planes with one kernel, and for short rows with 16 channels.
  // - Without padding, all weights use the same number of pixels, and loading these from planes is faster.
  const size_t pairs = shape.groups * shape.inputs * shape.outputs, pixels = shape.images * shape.out_plane(),
               threads = resolve_thread_count(shape.threads);
  const bool is_narrow = shape.images == 1 && shape.columns.out <= 8,
             is_small = threads == 1 && shape.inputs * shape.outputs == 1 && shape.out_plane() <= 256,
             is_wide = threads == 1 && std::max(shape.inputs, shape.outputs) == 16 && shape.columns.out <= 28 &&
                       shape.columns.padding_before > 0 && shape.columns.step == 1;
  const size_t max_pairs = is_narrow || is_small || is_wide ? 12 : 12 + 8 * threads;
  return shape.groups == 1 && (is_large || is_pointwise(shape)) ? pairs <= std::min(pixels / 40, 100 + 20 * threads)
                                                                : pairs <= std::min(3 + pixels / 128, max_pairs);
}

void compute_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  constexpr size_t min_thread_macs = size_t{1} << 17;
  constexpr size_t max_sums = size_t{1} << 20;          // sums in memory at a time, unless a single image has more
  const prepared_planes layer(shape, images, deltas, result);
  const size_t subset_count = shape.groups * layer.subsets.size(), taps = shape.inputs * shape.taps(),
               subset_floats = taps * layer.block_count() * layer.block_size(),
               macs = shape.groups * shape.outputs * taps * shape.images * shape.out_plane(),
               threads = std::min(resolve_thread_count(shape.threads), ceil_div(macs, min_thread_macs)),
               separate_images = layer.is_large ? shape.images : 1,
               images_at_once = std::clamp<size_t>(max_sums / subset_floats / subset_count, 1, separate_images),
               row_splits = threads > 1 ? interleaved_rows : 1, tap_splits = std::min(taps, threads);
  const platform::float_buffer memory = platform::allocate_floats(subset_count * images_at_once * subset_floats);
  const auto make_summation = [&](size_t subset_index, size_t image, range tap_range) {
    return tap_summation(layer, subset_index / layer.subsets.size(), layer.subsets[subset_index % layer.subsets.size()],
                         image, tap_range,
                         memory.get() + (subset_index * images_at_once + image % images_at_once) * subset_floats);
  };
  for_each_subrange({0, separate_images}, images_at_once, [&](range image_range) {
    if (layer.is_large)
      parallel_apply(subset_count * length(image_range) * row_splits, threads, [&](size_t i, size_t) {
        const tap_summation summation = make_summation(
            i / row_splits / length(image_range), image_range.begin + i / row_splits % length(image_range), {0, taps});
        for (size_t remainder = i % row_splits; remainder < interleaved_rows; remainder += row_splits)
          summation.sum_interleaved_rows(remainder);
      });
    parallel_apply(subset_count * tap_splits, threads, [&](size_t i, size_t) {
      for (size_t image = image_range.begin; image < image_range.end; ++image) {
        const tap_summation summation =
            make_summation(i / tap_splits, image, even_chunk(taps, i % tap_splits, tap_splits));
        if (layer.is_large) summation.sum_last_rows_and_columns();
        else summation.sum_all_positions();
        summation.merge_sums(image > 0);
      }
    });
  });
}

}  // namespace velt
