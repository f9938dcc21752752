// Weight gradients with up to 32 groups in the SIMD lanes. Computes the gradients for the weights between some output
// channels and the input channels of each group. While a row of `dy`, the gradient of the output, is in L1, it is used
// for all rows of the window.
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

// The numbers of partial sums per weight gradient. Full groups of eight rows or columns are distributed to eight
// partial sums in turn. The remaining rows have one partial sum, and the remaining columns have one or three, from
// index first_remainder_sum on.
constexpr size_t max_row_sum_count = 9, max_column_sum_count = 11, first_remainder_sum = 8;

// Returns a view of the planes in which each channel of a group is a panel, from channel `first_channel` on. A panel
// has the planes of this channel in adjacent groups.
channel_planes group_planes_as_panels(channel_planes planes, size_t first_channel, size_t channels_per_group) {
  planes.data += first_channel * planes.channel_stride, planes.panel_stride = planes.channel_stride,
                                                        planes.channel_stride *= channels_per_group;
  return planes;
}

// The sums for the same weight in four adjacent groups.
using group_vector = float __attribute__((vector_size(16)));
group_vector load_groups(const float* in) { return group_vector{in[0], in[1], in[2], in[3]}; }

// Sums the weight gradients of some window columns and some output channels. Window columns are numbered across all
// input channels.
class group_summation {
 public:
  group_summation(const layer_planes& planes, const weight_subset& subset, range output_channels, range groups,
                  range window_columns)
      : planes_(planes), subset_(subset), output_channel_range_(output_channels), groups_(groups),
        channel_column_count_(length(window_columns)), first_channel_column_(window_columns.begin),
        window_width_(static_cast<size_t>(planes.shape.x_axis.window_size)),
        window_height_(static_cast<size_t>(planes.shape.y_axis.window_size)),
        tile_floats_(window_height_ * panel_width),
        input_channels_{window_columns.begin / window_width_, ceil_div(window_columns.end, window_width_)},
        strips_(split_into_strips(planes.shape, {0, planes.shape.images}, subset.order,
                                  max_cached_pixels / (length(output_channels) + length(input_channels_)))),
        row_sum_count_(subset.order == gradient_order::interleaved_8x8 ? max_row_sum_count : 1),
        sum_floats_((channel_column_count_ * max_column_sum_count + 1) * row_sum_count_ * tile_floats_),
        input_packer_(group_planes_as_panels(planes.input, input_channels_.begin, planes.shape.input_channels), groups,
                      panel_width,
                      max_strip_pixels(strips_, &pixel_strip::input_area, panel_width * length(input_channels_)),
                      length(input_channels_)),
        dy_packer_(group_planes_as_panels(planes.dy, output_channels.begin, planes.shape.output_channels), groups,
                   panel_width, max_strip_pixels(strips_, &pixel_strip::output_area, panel_width),
                   length(output_channels)) {
    for (size_t row = 0; row < window_height_; ++row)
      outputs_of_rows_.push_back(valid_outputs_for_tap(planes.shape.y_axis, row));
    buffer_ = platform::allocate_floats(length(output_channels) * (sum_floats_ + channel_column_count_ * tile_floats_) +
                                        input_packer_.required_floats() + dy_packer_.required_floats());
    std::fill(partial_sums(0), merged_sums(0), 0.0f);
    input_packer_.set_buffer(merged_sums(length(output_channels))),
        dy_packer_.set_buffer(merged_sums(length(output_channels)) + input_packer_.required_floats());
  }

  void sum_strips() {
    for (const pixel_strip& strip : strips_) {
      input_packer_.pack_area(strip.input_area), dy_packer_.pack_area(strip.output_area);
      for (size_t pass = 0; pass < pass_count(subset_.order); ++pass) {
        if (strip.pass != all_passes && strip.pass != pass) continue;
        list_taps(strip, pass);
        for (size_t output_channel = 0; output_channel < length(output_channel_range_); ++output_channel)
          for (size_t y = strip.output_area.rows.begin, end; y < strip.output_area.rows.end; y = end) {
            end = find_merged_rows_end(strip, y);
            sum_rows(strip, output_channel, {y, end});
          }
      }
      if (!strip.finishes_sums) continue;
      for (size_t output_channel = 0; output_channel < length(output_channel_range_); ++output_channel) {
        merge_sums(strip, output_channel);
        if (&strip != &strips_.back()) std::fill_n(partial_sums(output_channel), sum_floats_, 0.0f);
      }
    }
  }

  void write_gradient(float* result) const {
    const convolution_shape& shape = planes_.shape;
    const size_t group_weights = shape.output_channels * shape.input_channels * shape.tap_count();
    for (size_t output_channel = 0; output_channel < length(output_channel_range_); ++output_channel)
      for (size_t channel_column = 0; channel_column < channel_column_count_; ++channel_column)
        for (size_t window_row = 0; window_row < window_height_; ++window_row) {
          const float* const sums =
              merged_sums(output_channel) + (channel_column * window_height_ + window_row) * panel_width;
          const size_t kernel_index =
              (groups_.begin * shape.output_channels + output_channel_range_.begin + output_channel) *
                  shape.input_channels +
              input_channel(channel_column);
          float* out = result + (kernel_index * window_height_ + window_row) * window_width_ +
                       window_column(channel_column);
          for (size_t group = 0; group < length(groups_); ++group, out += group_weights) *out = sums[group];
        }
  }

 private:
  static constexpr size_t max_cached_pixels = 4096;    // maximum pixels of 32 groups that stay in L2

  // Return the address of the partial sums, and of the merged sums, of an output channel.
  float* partial_sums(size_t output_channel) const { return buffer_.get() + output_channel * sum_floats_; }
  float* merged_sums(size_t output_channel) const {
    return partial_sums(length(output_channel_range_)) + output_channel * channel_column_count_ * tile_floats_;
  }

  // `channel_column` numbers the window columns of all input channels, from `first_channel_column_` on.
  size_t input_channel(size_t channel_column) const {
    return (first_channel_column_ + channel_column) / window_width_;
  }
  size_t window_column(size_t channel_column) const {
    return (first_channel_column_ + channel_column) % window_width_;
  }
  // Returns the index of the tile in which a partial sum is stored. A tile has the sums of a window column, for each
  // row of the window.
  size_t tile_index(size_t channel_column, size_t column_sum_index, size_t row_sum_index) const {
    return (channel_column * max_column_sum_count + column_sum_index) * row_sum_count_ + row_sum_index;
  }
  // Returns the offset of an input element in its packed row. The element is the one that the window of an output has
  // in the given window column.
  size_t find_input_offset(const pixel_strip& strip, size_t output_column, size_t channel_column) const {
    return (input_index(planes_.shape.x_axis, output_column, window_column(channel_column)) -
            strip.input_area.columns.begin) *
               panel_width +
           static_cast<size_t>(input_packer_.panel_data(input_channel(channel_column) - input_channels_.begin) -
                               input_packer_.panel_data(0));
  }

  // Lists for each output of a row the input elements under the columns of its window, and the sums that their products
  // are added to. Products with padding are added to an unused tile.
  void list_taps(const pixel_strip& strip, size_t pass) {
    const range outputs = strip.output_area.columns;
    // If the rows are summed in a single pass, all strips have the same columns, so the list from the first strip stays
    // valid.
    if (!taps_.empty() && pass_count(subset_.order) == 1) return;
    const bool has_sum_per_remaining_column = subset_.order == gradient_order::blocks;
    taps_.resize(length(outputs) * channel_column_count_);
    range used_range{outputs.end, outputs.begin}, common_interleaved_range = outputs;
    for (size_t column = 0; column < channel_column_count_; ++column) {
      const range valid_outputs = valid_outputs_for_tap(planes_.shape.x_axis, window_column(column)),
                  interleaved_columns = subset_.interleaved_columns(length(valid_outputs), pass);
      const size_t first_input_offset = find_input_offset(strip, valid_outputs.begin, column),
                   input_step = static_cast<size_t>(planes_.shape.x_axis.step) * panel_width,
                   first_remaining_column =
                       pass == 0 ? subset_.columns_in_blocks(length(valid_outputs)) : length(valid_outputs);
      for (size_t x = 0; x < length(outputs); ++x) {
        const size_t index = outputs.begin + x - valid_outputs.begin;
        const bool is_interleaved = index >= interleaved_columns.begin && index < interleaved_columns.end,
                   is_used = is_interleaved || (index >= first_remaining_column && index < length(valid_outputs));
        const size_t sum_index = is_interleaved                 ? index % 8
                                 : has_sum_per_remaining_column ? first_remainder_sum + index - first_remaining_column
                                                                : first_remainder_sum;
        if (is_used)
          used_range = {std::min(used_range.begin, outputs.begin + x), std::max(used_range.end, outputs.begin + x + 1)};
        taps_[x * channel_column_count_ + column] = {
            static_cast<int32_t>(is_used ? first_input_offset + index * input_step : 0),
            static_cast<int32_t>(
                (is_used ? tile_index(column, sum_index, 0) : tile_index(channel_column_count_, 0, 0)) * tile_floats_)};
      }
      common_interleaved_range = {
          std::max(common_interleaved_range.begin, valid_outputs.begin + interleaved_columns.begin),
          std::min(common_interleaved_range.end, valid_outputs.begin + interleaved_columns.end)};
    }
    if (used_range.begin >= used_range.end) used_range = {outputs.begin, outputs.begin};
    if (common_interleaved_range.begin >= common_interleaved_range.end)
      common_interleaved_range = {used_range.begin, used_range.begin};
    used_outputs_ = {used_range.begin - outputs.begin, used_range.end - outputs.begin};
    interleaved_outputs_ = {common_interleaved_range.begin - outputs.begin,
                            common_interleaved_range.end - outputs.begin};
  }

  // Returns the index of the partial sum to which output row y is added for a window row, or max_row_sum_count if that
  // window row is in the padding. With gradient_order::interleaved_8x8, rows are numbered from the top of the image, so
  // that the index is the same for most window rows.
  size_t find_row_sum_index(size_t y, size_t window_row) const {
    const range valid_outputs = outputs_of_rows_[window_row];
    if (y < valid_outputs.begin || y >= valid_outputs.end) return max_row_sum_count;
    return subset_.order == gradient_order::interleaved_8x8 && y - valid_outputs.begin < length(valid_outputs) / 8 * 8
               ? y % 8
               : row_sum_count_ - 1;
  }

  const float* packed_dy_row(const pixel_strip& strip, size_t output_channel, size_t y) const {
    return dy_packer_.panel_data(output_channel) +
           (y - strip.output_area.rows.begin) * strip.output_area.row_stride() * panel_width;
  }
  const float* packed_input_row(const pixel_strip& strip, size_t y, size_t window_row) const {
    const size_t row = input_index(planes_.shape.y_axis, y, window_row);
    return input_packer_.panel_data(0) +
           (row - strip.input_area.rows.begin) * strip.input_area.row_stride() * panel_width;
  }

  // Returns the end of the output rows that can be summed together, from row y on. These are several rows of a single
  // image if each column has its own partial sum, and the same window rows are inside the input.
  size_t find_merged_rows_end(const pixel_strip& strip, size_t y) const {
    const bool can_merge_rows = subset_.order == gradient_order::blocks && length(strip.output_area.columns) < 16;
    if (!can_merge_rows || length(strip.output_area.images) > 1) return y + 1;
    size_t end = strip.output_area.rows.end;
    for (const range& valid_outputs : outputs_of_rows_)
      for (const size_t edge : {valid_outputs.begin, valid_outputs.end})
        if (edge > y) end = std::min(end, edge);
    return end;
  }

  void sum_rows(const pixel_strip& strip, size_t output_channel, range rows) const {
    const size_t y = rows.begin;
    for (size_t window_row = 0, end; window_row < window_height_; window_row = end) {
      const size_t row_sum_index = find_row_sum_index(y, window_row);
      for (end = window_row + 1; end < window_height_ && find_row_sum_index(y, end) == row_sum_index;) ++end;
      if (row_sum_index == max_row_sum_count) continue;
      const auto accumulate_outputs = [&](range outputs, size_t image_count, size_t dy_stride, size_t image_stride) {
        kernels_.accumulate_window_gradients(
            {.dy = packed_dy_row(strip, output_channel, y) + outputs.begin * panel_width,
             .input = packed_input_row(strip, y, window_row),
             .sums = partial_sums(output_channel) + row_sum_index * tile_floats_ + window_row * panel_width,
             .taps = taps_.data() + outputs.begin * channel_column_count_,
             .output_count = length(outputs),
             .window_rows = end - window_row,
             .window_columns = channel_column_count_,
             .image_count = image_count,
             .row_stride =
                 static_cast<size_t>(planes_.shape.y_axis.dilation) * strip.input_area.row_stride() * panel_width,
             .dy_stride = dy_stride * panel_width,
             .image_stride = image_stride * panel_width});
      };
      if (length(strip.output_area.images) > 1) {
        accumulate_outputs(used_outputs_, length(strip.output_area.images), strip.output_area.image_stride(),
                           strip.input_area.image_stride());
        continue;
      }
      if (length(rows) > 1) {
        accumulate_outputs(used_outputs_, length(rows), strip.output_area.row_stride(),
                           static_cast<size_t>(planes_.shape.y_axis.step) * strip.input_area.row_stride());
        continue;
      }
      // Outputs i, i + 8, i + 16, ... share a partial sum, so they are summed together.
      const size_t interleaved_count = length(interleaved_outputs_), blocks = interleaved_count / 8,
                   extra_outputs = interleaved_count % 8, first_interleaved = interleaved_outputs_.begin;
      const size_t input_stride = 8 * static_cast<size_t>(planes_.shape.x_axis.step);
      accumulate_outputs({used_outputs_.begin, first_interleaved}, 1, 0, 0);
      if (extra_outputs)
        accumulate_outputs({first_interleaved, first_interleaved + extra_outputs}, blocks + 1, 8, input_stride);
      if (blocks)
        accumulate_outputs({first_interleaved + extra_outputs, first_interleaved + 8}, blocks, 8, input_stride);
      accumulate_outputs({interleaved_outputs_.end, used_outputs_.end}, 1, 0, 0);
    }
  }

  // Merges the partial sums of each weight, and adds the total of the previous images.
  void merge_sums(const pixel_strip& strip, size_t output_channel) const {
    const float* const all_sums = partial_sums(output_channel);
    float* const all_totals = merged_sums(output_channel);
    const size_t column_sum_stride = row_sum_count_ * tile_floats_,
                 last_row_sum_offset = column_sum_stride - tile_floats_;
    for (size_t column = 0; column < channel_column_count_; ++column)
      for (size_t i = 0; i < tile_floats_; i += 4) {
        const size_t window_row = i / panel_width, lane = i % panel_width;
        const range rows = outputs_of_rows_[window_row];
        const float* const sums = all_sums + column * max_column_sum_count * column_sum_stride + i;
        const auto add_corner = [&](group_vector sum) {
          const range valid_outputs = valid_outputs_for_tap(planes_.shape.x_axis, window_column(column));
          for (size_t y = rows.begin + length(rows) / 8 * 8; y < rows.end; ++y)
            for (size_t x = valid_outputs.begin + length(valid_outputs) / 8 * 8; x < valid_outputs.end; ++x)
              sum += load_groups(packed_dy_row(strip, output_channel, y) +
                                 (x - strip.output_area.columns.begin) * panel_width + lane) *
                     load_groups(packed_input_row(strip, y, window_row) + find_input_offset(strip, x, column) + lane);
          return sum;
        };
        const auto get_column_sum = [&](size_t column_sum_index) {
          return load_groups(sums + column_sum_index * column_sum_stride + last_row_sum_offset);
        };
        const auto get_interleaved_rows_sum = [&](size_t column_sum_index) {
          return pairwise_sum([&](size_t row) {
            return load_groups(sums + column_sum_index * column_sum_stride + (row + rows.begin) % 8 * tile_floats_);
          });
        };
        group_vector sum = merge_partial_sums(subset_.order, get_column_sum, get_interleaved_rows_sum, add_corner);
        float* const total = all_totals + column * tile_floats_ + i;
        if (!strip.is_first) sum += load_groups(total);
        std::memcpy(total, &sum, sizeof(sum));
      }
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const layer_planes& planes_;
  const weight_subset& subset_;
  const range output_channel_range_, groups_;
  const size_t channel_column_count_, first_channel_column_;
  const size_t window_width_, window_height_, tile_floats_;  // tile_floats_: floats of the sums of a window column,
                                                             // which form a tile
  const range input_channels_;
  const std::vector<pixel_strip> strips_;
  // row_sum_count_: partial sums that rows are distributed to; sum_floats_: size of all partial sums
  const size_t row_sum_count_, sum_floats_;
  // For each window row, the output rows for which it is inside the input.
  std::vector<range> outputs_of_rows_;
  area_packer input_packer_, dy_packer_;
  platform::float_buffer buffer_;
  std::vector<window_tap> taps_;
  // used_outputs_: the output columns of a strip that contribute to the gradients. interleaved_outputs_: those of them
  // that are distributed to eight partial sums, for all window columns.
  range used_outputs_{}, interleaved_outputs_{};
};

}  // namespace

bool is_group_gradient_fast(const convolution_shape& shape) {
  // These conditions were found by measurements. With eight or more channels per group, the channels fill the SIMD
  // lanes themselves. With fewer channels, no layer has one of the orders interleaved_2 to interleaved_8.
  return std::max(shape.input_channels, shape.output_channels) < 8 &&
         ceil_div(shape.groups, panel_width) * shape.input_channels * shape.output_channels < 2 * shape.groups;
}

void compute_group_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result) {
  const std::vector<weight_subset> subsets = plan_gradient_orders(shape);
  // planes.shape is a copy of `shape`, in which steps may have become 1.
  const layer_planes planes(shape, subsets[0].order, input, dy);
  const size_t group_panel_count = ceil_div(planes.shape.groups, panel_width),
               height = static_cast<size_t>(planes.shape.y_axis.window_size), outputs = planes.shape.output_channels,
               columns = planes.shape.input_channels * static_cast<size_t>(planes.shape.x_axis.window_size);
  // Minimum multiply-accumulates that are worth another thread. Packing an element takes as long as four of them.
  constexpr size_t min_thread_macs = size_t{1} << 17;
  const size_t macs = planes.shape.groups * planes.shape.images * planes.shape.output_plane_size() *
                      (outputs * columns * height + 4 * (planes.shape.input_channels + outputs)),
               threads = std::min(resolve_thread_count(planes.shape.threads), ceil_div(macs, min_thread_macs));
  // packing_cost: time for packing an input or output channel, relative to the time for the products of a weight.
  // max_sums: maximum weights of a task.
  constexpr size_t packing_cost = 3, max_sums = 128;
  size_t output_splits = outputs, column_splits = columns, min_time = SIZE_MAX;
  for (size_t outputs_split = 1; outputs_split <= outputs; ++outputs_split)
    for (size_t columns_split = 1; columns_split <= columns; ++columns_split) {
      const size_t outputs_at_once = ceil_div(outputs, outputs_split),
                   columns_at_once = ceil_div(columns, columns_split),
                   inputs = ceil_div(columns_at_once * planes.shape.input_channels, columns),
                   sums = outputs_at_once * columns_at_once * height,
                   time = estimate_time_of_chunks(group_panel_count * outputs_split * columns_split, threads) *
                          (packing_cost * (outputs_at_once + inputs) + sums);
      if (time < min_time && (sums <= max_sums || (outputs_at_once == 1 && columns_at_once == 1)))
        min_time = time, output_splits = outputs_split, column_splits = columns_split;
    }
  parallel_apply(group_panel_count * subsets.size() * output_splits * column_splits, threads, [&](size_t i, size_t) {
    const size_t column_split = i % column_splits, output_split = i / column_splits % output_splits,
                 group_panel = i / column_splits / output_splits % group_panel_count;
    const weight_subset& subset = subsets[i / column_splits / output_splits / group_panel_count];
    const range outputs_range = even_chunk(length(subset.output_channels), output_split, output_splits);
    if (length(outputs_range) == 0) return;
    group_summation sums(
        planes, subset,
        {subset.output_channels.begin + outputs_range.begin, subset.output_channels.begin + outputs_range.end},
        {group_panel * panel_width, std::min((group_panel + 1) * panel_width, planes.shape.groups)},
        even_chunk(columns, column_split, column_splits));
    sums.sum_strips();
    sums.write_gradient(result);
  });
}

}  // namespace velt
