// Groups in the SIMD lanes. Computes the gradients between some output channels and the input channels of each group.
// While a row of deltas is in L1, it is used for all rows of the window.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Each partial sum has every eighth row or column, or remaining ones: either all of these, or a single column.
constexpr size_t row_part_count = 9, column_part_count = 11, left_over_part = 8;

// Returns a set for each channel, which has this channel of adjacent groups.
channel_planes sets_of_groups(channel_planes planes, size_t first, size_t channels) {
  planes.data += first * planes.channel_stride, planes.set_stride = planes.channel_stride,
                                                planes.channel_stride *= channels;
  return planes;
}

// Four adjacent groups.
using group_lanes = float __attribute__((vector_size(16)));
group_lanes load(const float* in) { return group_lanes{in[0], in[1], in[2], in[3]}; }

// Sums the gradients of some window columns, for some output channels. Columns are numbered across all input channels.
class group_summation {
 public:
  group_summation(const layer_planes& planes, const gradient_part& part, range outputs, range groups, range columns)
      : planes_(planes), part_(part), outputs_(outputs), groups_(groups), column_count_(length(columns)),
        first_column_(columns.begin), window_width_(static_cast<size_t>(planes.shape.columns.window)),
        window_height_(static_cast<size_t>(planes.shape.rows.window)), tile_floats_(window_height_ * panel_width),
        inputs_{columns.begin / window_width_, ceil_div(columns.end, window_width_)},
        strips_(split_into_strips(planes.shape, {0, planes.shape.images}, part.order,
                                  near_pixels / (length(outputs) + length(inputs_)))),
        row_parts_(part.order == gradient_order::large ? row_part_count : 1),
        sum_floats_((column_count_ * column_part_count + 1) * row_parts_ * tile_floats_),
        images_(sets_of_groups(planes.images, inputs_.begin, planes.shape.inputs), groups, panel_width,
                max_strip_pixels(strips_, &pixel_strip::inputs, panel_width * length(inputs_)), length(inputs_)),
        deltas_(sets_of_groups(planes.deltas, outputs.begin, planes.shape.outputs), groups, panel_width,
                max_strip_pixels(strips_, &pixel_strip::outputs, panel_width), length(outputs)) {
    for (size_t row = 0; row < window_height_; ++row)
      outputs_of_rows_.push_back(outputs_of_tap(planes.shape.rows, row));
    buffer_ = platform::allocate_floats(length(outputs) * (sum_floats_ + column_count_ * tile_floats_) +
                                        images_.required_floats() + deltas_.required_floats());
    std::fill(output_sums(0), output_totals(0), 0.0f);
    images_.set_buffer(output_totals(length(outputs))),
        deltas_.set_buffer(output_totals(length(outputs)) + images_.required_floats());
  }

  void sum_strips() {
    for (const pixel_strip& strip : strips_) {
      images_.pack(strip.inputs), deltas_.pack(strip.outputs);
      for (size_t pass = 0; pass < pass_count(part_.order); ++pass) {
        if (strip.pass != all_passes && strip.pass != pass) continue;
        list_taps(strip, pass);
        for (size_t i = 0; i < length(outputs_); ++i)
          for (size_t y = strip.outputs.rows.begin, end; y < strip.outputs.rows.end; y = end) {
            end = merged_rows_end(strip, y);
            sum_rows(strip, i, {y, end});
          }
      }
      if (!strip.finishes_sums) continue;
      for (size_t i = 0; i < length(outputs_); ++i) {
        merge_sums(strip, i);
        if (&strip != &strips_.back()) std::fill_n(output_sums(i), sum_floats_, 0.0f);
      }
    }
  }

  void write(float* result) const {
    const convolution_shape& shape = planes_.shape;
    const size_t group_weights = shape.outputs * shape.inputs * shape.taps();
    for (size_t i = 0; i < length(outputs_); ++i)
      for (size_t column = 0; column < column_count_; ++column)
        for (size_t y = 0; y < window_height_; ++y) {
          const float* const sums = output_totals(i) + (column * window_height_ + y) * panel_width;
          const size_t kernel =
              (groups_.begin * shape.outputs + outputs_.begin + i) * shape.inputs + input_channel(column);
          float* out = result + (kernel * window_height_ + y) * window_width_ + window_column(column);
          for (size_t g = 0; g < length(groups_); ++g, out += group_weights) *out = sums[g];
        }
  }

 private:
  static constexpr size_t near_pixels = 4096;          // of 32 groups, in L2

  // Return the tiles of an output channel: those of its partial sums, and those of the totals.
  float* output_sums(size_t output) const { return buffer_.get() + output * sum_floats_; }
  float* output_totals(size_t output) const {
    return output_sums(length(outputs_)) + output * column_count_ * tile_floats_;
  }

  size_t input_channel(size_t column) const { return (first_column_ + column) / window_width_; }
  size_t window_column(size_t column) const { return (first_column_ + column) % window_width_; }
  // Returns the index of a tile. It has a sum for each row of the window.
  size_t tile_index(size_t column, size_t column_part, size_t row_part) const {
    return (column * column_part_count + column_part) * row_parts_ + row_part;
  }
  // Returns the offset of the input element under a window column, from the start of the row.
  size_t image_offset(const pixel_strip& strip, size_t x, size_t column) const {
    return (input_index(planes_.shape.columns, x, window_column(column)) - strip.inputs.columns.begin) * panel_width +
           static_cast<size_t>(images_.set_data(input_channel(column) - inputs_.begin) - images_.set_data(0));
  }

  // For each output of a row, lists the input elements under the columns of its window, and the sums that they are
  // added to. Elements in the padding are added to an unused tile.
  void list_taps(const pixel_strip& strip, size_t pass) {
    const range outputs = strip.outputs.columns;
    if (!taps_.empty() && pass_count(part_.order) == 1) return;              // all strips have the same columns
    const bool has_sums_per_last_column = part_.order == gradient_order::blocks;
    taps_.resize(length(outputs) * column_count_);
    range used{outputs.end, outputs.begin}, interleaved_in_all = outputs;
    for (size_t column = 0; column < column_count_; ++column) {
      const range valid_outputs = outputs_of_tap(planes_.shape.columns, window_column(column)),
                  interleaved = part_.interleaved_columns(length(valid_outputs), pass);
      const size_t first = image_offset(strip, valid_outputs.begin, column),
                   step = static_cast<size_t>(planes_.shape.columns.step) * panel_width,
                   first_left_over = pass == 0 ? part_.columns_in_blocks(length(valid_outputs)) : length(valid_outputs);
      for (size_t x = 0; x < length(outputs); ++x) {
        const size_t index = outputs.begin + x - valid_outputs.begin;
        const bool is_interleaved = index >= interleaved.begin && index < interleaved.end,
                   is_used = is_interleaved || (index >= first_left_over && index < length(valid_outputs));
        const size_t part = is_interleaved             ? index % 8
                            : has_sums_per_last_column ? left_over_part + index - first_left_over
                                                       : left_over_part;
        if (is_used) used = {std::min(used.begin, outputs.begin + x), std::max(used.end, outputs.begin + x + 1)};
        taps_[x * column_count_ + column] = {
            static_cast<int32_t>(is_used ? first + index * step : 0),
            static_cast<int32_t>((is_used ? tile_index(column, part, 0) : tile_index(column_count_, 0, 0)) *
                                 tile_floats_)};
      }
      interleaved_in_all = {std::max(interleaved_in_all.begin, valid_outputs.begin + interleaved.begin),
                            std::min(interleaved_in_all.end, valid_outputs.begin + interleaved.end)};
    }
    if (used.begin >= used.end) used = {outputs.begin, outputs.begin};
    if (interleaved_in_all.begin >= interleaved_in_all.end) interleaved_in_all = {used.begin, used.begin};
    used_outputs_ = {used.begin - outputs.begin, used.end - outputs.begin};
    interleaved_outputs_ = {interleaved_in_all.begin - outputs.begin, interleaved_in_all.end - outputs.begin};
  }

  // Returns which partial sum of a window row an output row is added to; row_part_count if the window row is in the
  // padding. Rows are numbered from the top of the image, so that the result is the same for most window rows.
  size_t row_part(size_t y, size_t window_row) const {
    const range valid_outputs = outputs_of_rows_[window_row];
    if (y < valid_outputs.begin || y >= valid_outputs.end) return row_part_count;
    return part_.order == gradient_order::large && y - valid_outputs.begin < length(valid_outputs) / 8 * 8
               ? y % 8
               : row_parts_ - 1;
  }

  const float* deltas_ptr(const pixel_strip& strip, size_t output, size_t y) const {
    return deltas_.set_data(output) + (y - strip.outputs.rows.begin) * strip.outputs.row_stride() * panel_width;
  }
  const float* images_ptr(const pixel_strip& strip, size_t y, size_t window_row) const {
    const size_t row = input_index(planes_.shape.rows, y, window_row);
    return images_.set_data(0) + (row - strip.inputs.rows.begin) * strip.inputs.row_stride() * panel_width;
  }

  // Returns the end of the rows that can be added together with row y. These are rows of a single image, if each column
  // has its own sum, and the same window rows are inside the input.
  size_t merged_rows_end(const pixel_strip& strip, size_t y) const {
    const bool can_merge_rows = part_.order == gradient_order::blocks && length(strip.outputs.columns) < 16;
    if (!can_merge_rows || length(strip.outputs.images) > 1) return y + 1;
    size_t end = strip.outputs.rows.end;
    for (const range& valid_outputs : outputs_of_rows_)
      for (const size_t edge : {valid_outputs.begin, valid_outputs.end})
        if (edge > y) end = std::min(end, edge);
    return end;
  }

  void sum_rows(const pixel_strip& strip, size_t output, range rows) const {
    const size_t y = rows.begin;
    for (size_t window_row = 0, end; window_row < window_height_; window_row = end) {
      const size_t part_index = row_part(y, window_row);
      for (end = window_row + 1; end < window_height_ && row_part(y, end) == part_index;) ++end;
      if (part_index == row_part_count) continue;
      const auto accumulate = [&](range outputs, size_t image_count, size_t delta_stride, size_t image_stride) {
        kernels_.accumulate_windows(
            {.deltas = deltas_ptr(strip, output, y) + outputs.begin * panel_width,
             .images = images_ptr(strip, y, window_row),
             .sums = output_sums(output) + part_index * tile_floats_ + window_row * panel_width,
             .taps = taps_.data() + outputs.begin * column_count_,
             .outputs = length(outputs),
             .rows = end - window_row,
             .columns = column_count_,
             .image_count = image_count,
             .row_stride = static_cast<size_t>(planes_.shape.rows.dilation) * strip.inputs.row_stride() * panel_width,
             .delta_stride = delta_stride * panel_width,
             .image_stride = image_stride * panel_width});
      };
      if (length(strip.outputs.images) > 1) {
        accumulate(used_outputs_, length(strip.outputs.images), strip.outputs.image_stride(),
                   strip.inputs.image_stride());
        continue;
      }
      if (length(rows) > 1) {
        accumulate(used_outputs_, length(rows), strip.outputs.row_stride(),
                   static_cast<size_t>(planes_.shape.rows.step) * strip.inputs.row_stride());
        continue;
      }
      // Every eighth output is added to the same sums.
      const size_t interleaved_count = length(interleaved_outputs_), blocks = interleaved_count / 8,
                   remainder = interleaved_count % 8, first = interleaved_outputs_.begin;
      const size_t input_stride = 8 * static_cast<size_t>(planes_.shape.columns.step);
      accumulate({used_outputs_.begin, first}, 1, 0, 0);
      if (remainder) accumulate({first, first + remainder}, blocks + 1, 8, input_stride);
      if (blocks) accumulate({first + remainder, first + 8}, blocks, 8, input_stride);
      accumulate({interleaved_outputs_.end, used_outputs_.end}, 1, 0, 0);
    }
  }

  // Merges the partial sums of each weight, and adds the total of the previous images.
  void merge_sums(const pixel_strip& strip, size_t output) const {
    const float* const all_sums = output_sums(output);
    float* const all_totals = output_totals(output);
    const size_t column_part_stride = row_parts_ * tile_floats_, last_row_part = column_part_stride - tile_floats_;
    for (size_t column = 0; column < column_count_; ++column)
      for (size_t i = 0; i < tile_floats_; i += 4) {
        const size_t window_row = i / panel_width, lane = i % panel_width;
        const range rows = outputs_of_rows_[window_row];
        const float* const sums = all_sums + column * column_part_count * column_part_stride + i;
        const auto add_corner = [&](group_lanes sum) {
          const range valid_outputs = outputs_of_tap(planes_.shape.columns, window_column(column));
          for (size_t y = rows.begin + length(rows) / 8 * 8; y < rows.end; ++y)
            for (size_t x = valid_outputs.begin + length(valid_outputs) / 8 * 8; x < valid_outputs.end; ++x)
              sum += load(deltas_ptr(strip, output, y) + (x - strip.outputs.columns.begin) * panel_width + lane) *
                     load(images_ptr(strip, y, window_row) + image_offset(strip, x, column) + lane);
          return sum;
        };
        const auto column_sum = [&](size_t column_part) {
          return load(sums + column_part * column_part_stride + last_row_part);
        };
        const auto interleaved_rows_sum = [&](size_t column_part) {
          return pairwise_sum([&](size_t row) {
            return load(sums + column_part * column_part_stride + (row + rows.begin) % 8 * tile_floats_);
          });
        };
        group_lanes sum = merge_partial_sums(part_.order, column_sum, interleaved_rows_sum, add_corner);
        float* const total = all_totals + column * tile_floats_ + i;
        if (!strip.is_first) sum += load(total);
        std::memcpy(total, &sum, sizeof(sum));
      }
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& planes_;
  const gradient_part& part_;
  const range outputs_, groups_;
  const size_t column_count_, first_column_;
  const size_t window_width_, window_height_, tile_floats_;  // of a window; floats of the sums of all its rows
  const range inputs_;
  const std::vector<pixel_strip> strips_;
  const size_t row_parts_, sum_floats_;                // partial sums of rows; floats of all partial sums
  std::vector<range> outputs_of_rows_;                 // for each row of the window
  area_packer images_, deltas_;
  platform::float_buffer buffer_;
  std::vector<window_tap> taps_;
  range used_outputs_{}, interleaved_outputs_{};       // with input elements; in groups of eight for all columns
};

}  // namespace

bool is_group_gradient_fast(const convolution_shape& shape) {
  // Measured: with eight or more channels, these fill the lanes. (With fewer, no order has interleaved columns.)
  return std::max(shape.inputs, shape.outputs) < 8 &&
         ceil_div(shape.groups, panel_width) * shape.inputs * shape.outputs < 2 * shape.groups;
}

void compute_group_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  const std::vector<gradient_part> parts = plan_gradient_orders(shape);
  const layer_planes planes(shape, parts[0].order, images, deltas);          // its shape may have a step of 1 instead
  const size_t sets = ceil_div(planes.shape.groups, panel_width),
               height = static_cast<size_t>(planes.shape.rows.window), outputs = planes.shape.outputs,
               columns = planes.shape.inputs * static_cast<size_t>(planes.shape.columns.window);
  // An additional thread is worth it for this many multiply-accumulates. Packing an element takes as long as four of
  // them.
  constexpr size_t min_thread_macs = size_t{1} << 17;
  const size_t macs = planes.shape.groups * planes.shape.images * planes.shape.out_plane() *
                      (outputs * columns * height + 4 * (planes.shape.inputs + outputs)),
               threads = std::min(thread_count_for(planes.shape.threads), ceil_div(macs, min_thread_macs));
  // Each task packs its groups itself, which takes as long as the products of a few weights.
  constexpr size_t packing_cost = 3, max_sums = 128;    // weights of a task
  size_t output_splits = outputs, column_splits = columns, min_time = SIZE_MAX;
  for (size_t outputs_split = 1; outputs_split <= outputs; ++outputs_split)
    for (size_t columns_split = 1; columns_split <= columns; ++columns_split) {
      const size_t outputs_at_once = ceil_div(outputs, outputs_split),
                   columns_at_once = ceil_div(columns, columns_split),
                   inputs = ceil_div(columns_at_once * planes.shape.inputs, columns),
                   sums = outputs_at_once * columns_at_once * height,
                   time = time_of_chunks(sets * outputs_split * columns_split, threads) *
                          (packing_cost * (outputs_at_once + inputs) + sums);
      if (time < min_time && (sums <= max_sums || (outputs_at_once == 1 && columns_at_once == 1)))
        min_time = time, output_splits = outputs_split, column_splits = columns_split;
    }
  parallel_apply(sets * parts.size() * output_splits * column_splits, threads, [&](size_t i, size_t) {
    const size_t column_split = i % column_splits, output_split = i / column_splits % output_splits,
                 set = i / column_splits / output_splits % sets;
    const gradient_part& part = parts[i / column_splits / output_splits / sets];
    const range outputs_range = even_chunk(length(part.outputs), output_split, output_splits);
    if (length(outputs_range) == 0) return;
    group_summation sums(planes, part,
                         {part.outputs.begin + outputs_range.begin, part.outputs.begin + outputs_range.end},
                         {set * panel_width, std::min((set + 1) * panel_width, planes.shape.groups)},
                         even_chunk(columns, column_split, column_splits));
    sums.sum_strips();
    sums.write(result);
  });
}

}  // namespace velt
