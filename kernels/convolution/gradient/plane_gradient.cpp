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

constexpr size_t cached_positions = 16384;             // used for all weights before the next ones

// Each output channel has blocks of eight sums. With gradient_order::large, these are a block for each of eight
// interleaved rows, one for the last rows, and one for the last columns. Otherwise, these are a block for most columns,
// and one for each of the last columns.
constexpr size_t interleaved_rows = 8, last_rows_block = 8, last_columns_block = 9;

// Each column is read in all images before the next one. Many planes whose distance is a multiple of 1024 bytes would
// evict each other from L1: batches of 32 x 32 pixels took up to eight times as long.
bool do_planes_conflict(const convolution_shape& shape) {
  constexpr size_t max_planes = 20;                    // of a group, for which L1 can hold a column
  return !is_pointwise(shape) && shape.images * (shape.inputs + shape.outputs) > max_planes &&
         (shape.in_plane() % 256 == 0 || shape.out_plane() % 256 == 0);
}

// The planes of a layer, in place or copied.
class layer_views {
 public:
  convolution_shape shape;
  const std::vector<gradient_part> parts;
  const bool is_large;
  const float *deltas, *images, *last_deltas = nullptr, *last_images = nullptr;
  float* const result;
  const size_t plane_padding;                          // floats after a copied plane
  const size_t step, phase_stride;                     // of columns; floats between elements that were adjacent
  const plane_offsets plane_strides, image_strides;    // in floats
  // in floats; last_columns_start: index of the first one
  plane_offsets row_strides, last_columns_start{}, last_columns_strides{};

  layer_views(const convolution_shape& original, const float* images_data, const float* deltas_data, float* out)
      : shape(original), parts(plan_gradient_orders(original)), is_large(parts[0].order == gradient_order::large),
        deltas(deltas_data), images(images_data), result(out),
        plane_padding(!is_large && do_planes_conflict(original) ? 16 : 0),
        step(static_cast<size_t>(original.columns.step)),
        phase_stride(ceil_div(original.in_plane(), step) + plane_padding),
        plane_strides{original.out_plane() + plane_padding, step * phase_stride},
        image_strides{original.groups * original.outputs * plane_strides.deltas,
                      original.groups * original.inputs * plane_strides.image},
        row_strides{static_cast<size_t>(original.columns.out),
                    static_cast<size_t>(original.rows.step * original.columns.in) / step} {
    if (step > 1 || plane_padding) copy_planes();
    if (is_large) copy_last_columns();
    shape = with_flattened_rows(original, parts[0].order);
    if (shape.images != original.images) row_strides = image_strides;
  }

  size_t block_count() const { return is_large ? last_columns_block + 1 : 4; }
  size_t block_size() const { return round_up(shape.outputs, 2) * 8; }
  size_t phased_index(size_t index) const { return index % step * phase_stride + index / step; }

 private:
  // Transposes some columns of each plane.
  void transpose_columns(const float* in, size_t planes, size_t plane_stride, size_t row_stride, size_t columns,
                         size_t rows, float* out, size_t out_plane_stride) const {
    parallel_apply(planes, shape.threads, [&](size_t i, size_t) {
      transpose_2d(sizeof(float), columns, rows, in + i * plane_stride, row_stride, out + i * out_plane_stride,
                   out_plane_stride / columns);
    });
  }

  // Copies the planes in phases: windows read every `step`-th element, and these become contiguous.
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

  // The columns after the groups of eight have a sum for each of eight interleaved rows. These rows are contiguous in a
  // transposed copy.
  void copy_last_columns() {
    const auto out = static_cast<size_t>(shape.columns.out), in = static_cast<size_t>(shape.columns.in),
               out_rows = static_cast<size_t>(shape.rows.out), in_rows = static_cast<size_t>(shape.rows.in);
    const range last_outputs{outputs_after_eights(shape.columns).begin, out},
        last_inputs = inputs_of_outputs(shape.columns, last_outputs);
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

  const size_t inputs_ = shape.images * shape.groups * shape.inputs,             // planes
               outputs_ = shape.images * shape.groups * shape.outputs;
  platform::float_buffer buffer_;
};

// Sums the gradients of some taps, between the input channels of a group and output channels with the same order, over
// one image or all of them.
class tap_summation {
 public:
  // Taps are numbered so that adjacent ones use the same columns, then the same rows.
  tap_summation(const layer_views& layer, size_t group, const gradient_part& part, size_t image, range tap_range,
                float* sums)
      : layer_(layer), part_(part), outputs_(length(part.outputs)), block_floats_(layer.block_size()) {
    const convolution_shape& shape = layer.shape;
    const auto height = static_cast<size_t>(shape.rows.window), width = static_cast<size_t>(shape.columns.window);
    const size_t first_output = group * shape.outputs + part.outputs.begin,
                 output = image * shape.groups * shape.outputs + first_output;
    taps_.reserve(length(tap_range));
    for (size_t i = tap_range.begin; i < tap_range.end; ++i) {
      const size_t input = i % shape.inputs, row = i / shape.inputs % height, column = i / shape.inputs / height,
                   plane = (image * shape.groups + group) * shape.inputs + input;
      tap_data t{outputs_of_tap(shape.rows, row), outputs_of_tap(shape.columns, column), {}, {},
            layer.result + ((first_output * shape.inputs + input) * height + row) * width + column};
      if (length(t.rows) == 0 || length(t.columns) == 0) t.rows = t.columns = {};
      const size_t in_row = length(t.rows) ? input_index(shape.rows, t.rows.begin, row) : 0,
                   in_column = length(t.rows) ? input_index(shape.columns, t.columns.begin, column) : 0;
      float* const tap_sums = sums + i * layer.block_count() * block_floats_;
      t.first = {layer.deltas + output * layer.plane_strides.deltas + t.rows.begin * layer.row_strides.deltas +
                     t.columns.begin,
                 layer.images + plane * layer.plane_strides.image +
                     layer.phased_index(in_row * static_cast<size_t>(shape.columns.in) + in_column),
                 tap_sums};
      if (layer.is_large && t.columns_in_eights() < length(t.columns))
        t.last = {layer.last_deltas + output * layer.last_columns_strides.deltas + t.rows.begin +
                      (t.columns.begin + t.columns_in_eights() - layer.last_columns_start.deltas) *
                          static_cast<size_t>(shape.rows.out),
                  layer.last_images + plane * layer.last_columns_strides.image + in_row +
                      (in_column + t.columns_in_eights() - layer.last_columns_start.image) *
                          static_cast<size_t>(shape.rows.in),
                  tap_sums + last_columns_block * block_floats_};
      taps_.push_back(t);
    }
  }

  // Sums every eighth output row. The remaining rows and columns have to wait for sum_last_rows_and_columns.
  void sum_interleaved_rows(size_t remainder) const {
    clear(remainder, 1);
    sum_rows(remainder, interleaved_rows, remainder,
             [](const tap_data& t) { return area{{0, t.rows_in_eights()}, {0, t.columns_in_eights()}}; });
  }
  void sum_last_rows_and_columns() const {
    clear(last_rows_block, 2);
    sum_rows(0, 1, last_rows_block,
             [](const tap_data& t) { return area{{t.rows_in_eights(), length(t.rows)}, {0, t.columns_in_eights()}}; });
    sum_taps({.outputs = outputs_,
              .output_stride = layer_.last_columns_strides.deltas,
              .is_interleaved = true,
              .image_strides = {static_cast<size_t>(layer_.shape.rows.out), static_cast<size_t>(layer_.shape.rows.in)}},
             [](const tap_data& t) {
               return tap_run{t.last, 1, t.rows_in_eights(), length(t.columns) - t.columns_in_eights()};
             });
  }

  // Sums all pixels of all images.
  void sum_all() const {
    clear(0, layer_.block_count());
    const auto sum_block = [&](size_t block, auto&& columns_to_sum) {
      sum_rows(0, 1, block,
               [&](const tap_data& t) { return area{{0, length(t.rows)}, columns_to_sum(length(t.columns))}; });
    };
    for (size_t pass = 0; pass < pass_count(part_.order); ++pass)
      sum_block(0, [&](size_t columns) { return part_.interleaved_columns(columns, pass); });
    const size_t last_sums = part_.order == gradient_order::blocks ? 3 : 1;    // of the remaining columns
    for (size_t i = 0; i < last_sums; ++i)
      sum_block(1 + i, [&](size_t columns) {
        const size_t first = part_.columns_in_blocks(columns) + i;
        return range{first, last_sums > 1 ? std::min(first + 1, columns) : columns};
      });
  }

  // With `adds_to_result`, adds the gradient of the previous images.
  void merge_sums(bool adds_to_result) const {
    for (const tap_data& t : taps_)
      for (size_t output = 0; output < outputs_; ++output) {
        const float* const sums = t.first.sums + output * 8;
        float* const out = t.result + output * layer_.shape.inputs * layer_.shape.taps();
        const auto column_sum = [&](size_t column) {
          if (layer_.is_large) return sums[last_rows_block * block_floats_ + column];
          return column < 8 ? sums[column] : sums[(column - 7) * block_floats_];
        };
        float interleaved_sums[9];                     // computed for eight columns at once
        if (layer_.is_large) {
          for (size_t i = 0; i < 8; ++i)
            interleaved_sums[i] = pairwise_sum(
                [&](size_t row) { return sums[(t.rows.begin + row) % interleaved_rows * block_floats_ + i]; });
          interleaved_sums[8] =
              pairwise_sum([&](size_t row) { return sums[last_columns_block * block_floats_ + row]; });
        }
        const auto add_corner = [&](float sum) {
          for (size_t row = t.rows_in_eights(); row < length(t.rows); ++row)
            for (size_t column = t.columns_in_eights(); column < length(t.columns); ++column) {
              const plane_pair pair = pair_at_position(t, row, column, 0);
              sum += pair.deltas[output * layer_.plane_strides.deltas] * *pair.image;
            }
          return sum;
        };
        const auto interleaved_rows_sum = [&](size_t column) { return interleaved_sums[column]; };
        *out = merge_partial_sums(part_.order, column_sum, interleaved_rows_sum, add_corner) +
               (adds_to_result ? *out : 0.0f);
      }
  }

 private:
  struct tap_data {
    range rows, columns;                               // outputs for which the tap is inside the input
    plane_pair first, last;                            // at the first of these outputs; at the last columns, in their
                                                       // copy
    float* result;

    size_t rows_in_eights() const { return length(rows) / 8 * 8; }
    size_t columns_in_eights() const { return length(columns) / 8 * 8; }
  };
  struct area { range rows, columns; };                // relative to the first output of a tap
  struct tap_run {                                     // what a kernel call adds for a tap
    plane_pair pair;
    size_t rows, columns, images;
  };

  void clear(size_t block, size_t count) const {
    for (const tap_data& t : taps_) std::fill_n(t.first.sums + block * block_floats_, count * block_floats_, 0.0f);
  }

  plane_pair pair_at_position(const tap_data& t, size_t row, size_t column, size_t block) const {
    return {t.first.deltas + row * layer_.row_strides.deltas + column,
            t.first.image + row * layer_.row_strides.image + column, t.first.sums + block * block_floats_};
  }

  // Adds every n-th row of each tap's area to a block of its sums, as many positions at a time as stay in the caches.
  template <class F> void sum_rows(size_t remainder, size_t n, size_t block, F&& area_of) const {
    const auto height = static_cast<size_t>(layer_.shape.rows.out),
               width = static_cast<size_t>(layer_.shape.columns.out);
    const size_t images = layer_.is_large ? 1 : layer_.shape.images,
                 rows = round_up(std::max<size_t>(cached_positions / (width * images), 1), n),
                 columns = std::max<size_t>(cached_positions / images / 8, 1) * 8;
    const plane_gradient_args args{.outputs = outputs_,
                                   .output_stride = layer_.plane_strides.deltas,
                                   .is_interleaved = layer_.is_large || block == 0,
                                   .row_strides = {n * layer_.row_strides.deltas, n * layer_.row_strides.image},
                                   .image_strides = layer_.image_strides};
    for_each_subrange({0, height}, rows, [&](range near_rows) {
      for_each_subrange({0, width}, columns, [&](range near_columns) {
        sum_taps(args, [&](const tap_data& t) {
          const area tap_area = area_of(t);
          const strided_range row_indices = every_nth(n, remainder,
                                                      {std::max(near_rows.begin, t.rows.begin + tap_area.rows.begin),
                                                       std::min(near_rows.end, t.rows.begin + tap_area.rows.end)});
          const size_t column = std::max(near_columns.begin, tap_area.columns.begin),
                       end = std::min(near_columns.end, tap_area.columns.end);
          if (row_indices.count == 0 || column >= end) return tap_run{};
          return tap_run{pair_at_position(t, row_indices.first - t.rows.begin, column, block), row_indices.count,
                         end - column, images};
        });
      });
    });
  }

  // Adds what run_of(tap) returns, for as many taps at a time as have the same size.
  template <class F> void sum_taps(plane_gradient_args args, F&& run_of) const {
    small_vector<plane_pair, 12> pairs;
    const auto flush_pairs = [&] {
      args.pairs = pairs.data(), args.pair_count = pairs.size();
      if (!pairs.empty()) kernels_.accumulate_planes(args);
      pairs.clear();
    };
    for (const tap_data& t : taps_) {
      const tap_run run = run_of(t);
      if (!run.rows || !run.columns || !run.images) continue;
      // Pairs with the same deltas are the fastest, if they have several sums.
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
  const layer_views& layer_;
  const gradient_part& part_;
  const size_t outputs_, block_floats_;
  std::vector<tap_data> taps_;
};

}  // namespace

bool is_plane_gradient_fast(const convolution_shape& shape) {
  const std::vector<gradient_part> parts = plan_gradient_orders(shape);
  const bool is_large = parts[0].order == gradient_order::large;
  if (!is_large && !std::ranges::all_of(parts, is_row_major, &gradient_part::order)) return false;
  if (shape.rows.out > 1 && shape.rows.step % shape.columns.step != 0) return false;
  // Measured. Each weight has a constant cost. With the other algorithms, all threads pack the same pixels. This is
  // fast for a single narrow image, and with a single thread for small planes with one kernel, or short rows of 16
  // channels. Without padding, all weights use the same number of pixels, which are loaded faster from planes.
  const size_t pairs = shape.groups * shape.inputs * shape.outputs, pixels = shape.images * shape.out_plane(),
               threads = thread_count_for(shape.threads);
  const bool is_narrow = shape.images == 1 && shape.columns.out <= 8,
             is_small = threads == 1 && shape.inputs * shape.outputs == 1 && shape.out_plane() <= 256,
             is_wide = threads == 1 && std::max(shape.inputs, shape.outputs) == 16 && shape.columns.out <= 28 &&
                       shape.columns.before > 0 && shape.columns.step == 1;
  const size_t max_pairs = is_narrow || is_small || is_wide ? 12 : 12 + 8 * threads;
  return shape.groups == 1 && (is_large || is_pointwise(shape)) ? pairs <= std::min(pixels / 40, 100 + 20 * threads)
                                                                : pairs <= std::min(3 + pixels / 128, max_pairs);
}

void compute_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  constexpr size_t min_thread_macs = size_t{1} << 17;
  constexpr size_t max_sums = size_t{1} << 20;          // in memory at a time, unless a single image has more
  const layer_views layer(shape, images, deltas, result);
  const size_t part_count = shape.groups * layer.parts.size(), taps = shape.inputs * shape.taps(),
               part_floats = taps * layer.block_count() * layer.block_size(),
               macs = shape.groups * shape.outputs * taps * shape.images * shape.out_plane(),
               threads = std::min(thread_count_for(shape.threads), ceil_div(macs, min_thread_macs)),
               separate_images = layer.is_large ? shape.images : 1,
               images_at_once = std::clamp<size_t>(max_sums / part_floats / part_count, 1, separate_images),
               row_splits = threads > 1 ? interleaved_rows : 1, tap_splits = std::min(taps, threads);
  const platform::float_buffer memory = platform::allocate_floats(part_count * images_at_once * part_floats);
  const auto make_summation = [&](size_t part, size_t image, range tap_range) {
    return tap_summation(layer, part / layer.parts.size(), layer.parts[part % layer.parts.size()], image, tap_range,
                         memory.get() + (part * images_at_once + image % images_at_once) * part_floats);
  };
  for_each_subrange({0, separate_images}, images_at_once, [&](range image_range) {
    if (layer.is_large)
      parallel_apply(part_count * length(image_range) * row_splits, threads, [&](size_t i, size_t) {
        const tap_summation summation = make_summation(
            i / row_splits / length(image_range), image_range.begin + i / row_splits % length(image_range), {0, taps});
        for (size_t remainder = i % row_splits; remainder < interleaved_rows; remainder += row_splits)
          summation.sum_interleaved_rows(remainder);
      });
    parallel_apply(part_count * tap_splits, threads, [&](size_t i, size_t) {
      for (size_t image = image_range.begin; image < image_range.end; ++image) {
        const tap_summation summation =
            make_summation(i / tap_splits, image, even_chunk(taps, i % tap_splits, tap_splits));
        if (layer.is_large) summation.sum_last_rows_and_columns();
        else summation.sum_all();
        summation.merge_sums(image > 0);
      }
    });
  });
}

}  // namespace velt
