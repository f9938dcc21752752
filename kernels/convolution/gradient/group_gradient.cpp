// Weight gradients with up to 32 groups in the SIMD lanes. Computes the gradients for the weights between some output
// channels and the input channels of each group. While a row of `dy`, the gradient of the output, is in L1, it is used
// for all rows of the window.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/convolution/gradient/gradient_algorithms.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// The partial sums of a weight gradient. Full groups of eight columns are distributed to eight partial sums in turn,
// and so are full groups of eight rows with gradient_order::interleaved_8x8. The remaining rows have one partial sum.
// The remaining columns have up to three, from index first_remainder_sum on.
constexpr size_t max_row_sum_count = 9, max_column_sum_count = 11, first_remainder_sum = 8;

// A task computes the gradients for the weights between some input and output channels, in up to 32 groups. Its input
// channels are split into columns of the window: channel column i is column i % width of input channel i / width, where
// `width` is the width of the window.
struct group_task {
  const weight_subset& subset;
  range output_channels, channel_columns, groups;
};

// Returns a view of the planes in which each channel of a group is a panel, from channel `first_channel` on. A panel
// has the planes of this channel in adjacent groups.
channel_planes group_planes_as_panels(channel_planes planes, size_t first_channel, size_t channels_per_group) {
  planes.data += first_channel * planes.channel_stride;
  planes.panel_stride = planes.channel_stride;
  planes.channel_stride *= channels_per_group;
  return planes;
}

bool contains(range elements, size_t index) { return index >= elements.begin && index < elements.end; }

// The sums for the same weight in four adjacent groups.
using group_vector = float __attribute__((vector_size(16)));
group_vector load_groups(const float* in) { return group_vector{in[0], in[1], in[2], in[3]}; }

// Sums the gradients of a task: sum_strips computes them, and write_gradient stores them.
class group_summation {
 public:
  // Allocates a single buffer for the sums and for the packed pixels of a strip.
  group_summation(const layer_planes& planes, const group_task& task) : planes_(planes), task_(task) {
    for (size_t row = 0; row < window_height_; ++row)
      outputs_of_rows_.push_back(valid_outputs_for_tap(planes.shape.y_axis, row));
    const size_t sum_floats = output_channel_count_ * (partial_sum_floats_ + column_count_ * tile_floats_);
    buffer_ =
        allocate_floats(sum_floats + input_packer_.required_floats() + dy_packer_.required_floats());
    std::fill_n(partial_sums(0), output_channel_count_ * partial_sum_floats_, 0.0f);
    float* const packed_pixels = buffer_.get() + sum_floats;
    input_packer_.set_buffer(packed_pixels);
    dy_packer_.set_buffer(packed_pixels + input_packer_.required_floats());
  }

  // Packs and sums the layer strip by strip (some rows or images, which stay in the caches). Partial sums continue from
  // one strip to the next, until a strip finishes them. They are then merged, and start again with 0 for the next
  // image.
  void sum_strips() {
    for (const pixel_strip& strip : strips_) {
      input_packer_.pack_area(strip.input_area);
      dy_packer_.pack_area(strip.output_area);
      for (size_t pass = 0; pass < pass_count(task_.subset.order); ++pass)
        if (strip.pass == all_passes || strip.pass == pass) sum_pass(strip, pass);
      if (!strip.finishes_sums) continue;
      for (size_t output_channel = 0; output_channel < output_channel_count_; ++output_channel) {
        merge_sums(strip, output_channel);
        const bool is_last = &strip == &strips_.back();
        if (!is_last) std::fill_n(partial_sums(output_channel), partial_sum_floats_, 0.0f);
      }
    }
  }

  // Stores the gradients of the task in `result`, which has those of all weights: [group][output channel][input
  // channel][row][column]. The merged sums are [output channel][channel column][window row][group], where a channel
  // column is a column of the window in one input channel.
  void write_gradient(float* result) const {
    const convolution_shape& shape = planes_.shape;
    const size_t group_stride = shape.output_channels * shape.input_channels * shape.tap_count();
    const size_t group_count = task_.groups.size();
    for (size_t output_channel = 0; output_channel < output_channel_count_; ++output_channel)
      for (size_t column = 0; column < column_count_; ++column) {
        const size_t kernel_index =
            (task_.output_channels.begin + output_channel) * shape.input_channels + input_channel(column);
        float* const kernel = result + task_.groups.begin * group_stride + kernel_index * shape.tap_count();
        const float* const sums = merged_sums(output_channel) + column * tile_floats_;
        for (size_t row = 0; row < window_height_; ++row) {
          float* weight = kernel + row * window_width_ + window_column(column);
          for (size_t group = 0; group < group_count; ++group) {
            *weight = sums[row * panel_width + group];
            weight += group_stride;
          }
        }
      }
  }

 private:
  static constexpr size_t max_cached_pixels = 4096;    // maximum pixels of 32 groups that stay in L2

  // Return the partial sums, and the merged sums, of an output channel. Sums are stored in tiles [window row][group].
  // - Partial sums have a tile for each channel column and pair of partial sums (see tile_index), and an unused tile.
  // - Merged sums have a tile for each channel column.
  float* partial_sums(size_t output_channel) const { return buffer_.get() + output_channel * partial_sum_floats_; }
  float* merged_sums(size_t output_channel) const {
    return partial_sums(output_channel_count_) + output_channel * column_count_ * tile_floats_;
  }
  size_t tile_index(size_t column, size_t column_sum_index, size_t row_sum_index) const {
    return (column * max_column_sum_count + column_sum_index) * row_sum_count_ + row_sum_index;
  }

  // `column` counts channel columns from the first one of the task.
  size_t input_channel(size_t column) const { return (task_.channel_columns.begin + column) / window_width_; }
  size_t window_column(size_t column) const { return (task_.channel_columns.begin + column) % window_width_; }

  // Returns the offset of an input element in its packed row. The element is the one that the window of an output has
  // in the given channel column.
  size_t find_input_offset(const pixel_strip& strip, size_t output_column, size_t column) const {
    const size_t input_column = input_index(planes_.shape.x_axis, output_column, window_column(column));
    const size_t panel = input_channel(column) - input_channels_.begin;
    const auto panel_offset = static_cast<size_t>(input_packer_.panel_data(panel) - input_packer_.panel_data(0));
    return panel_offset + (input_column - strip.input_area.columns.begin) * panel_width;
  }

  // The output columns whose products with a channel column are added in a pass. `interleaved` ones are distributed to
  // eight partial sums in turn.
  struct pass_outputs { range interleaved, remaining; };

  pass_outputs find_pass_outputs(size_t column, size_t pass) const {
    const range valid_outputs = valid_outputs_for_tap(planes_.shape.x_axis, window_column(column));
    const range interleaved = task_.subset.interleaved_columns(valid_outputs.size(), pass);
    const size_t end_of_blocks = valid_outputs.begin + task_.subset.columns_in_blocks(valid_outputs.size());
    return {.interleaved = {valid_outputs.begin + interleaved.begin, valid_outputs.begin + interleaved.end},
            .remaining = {pass == 0 ? end_of_blocks : valid_outputs.end, valid_outputs.end}};
  }

  // Returns the index of the partial sum that the product of output column x is added to, or nullopt if the pass
  // doesn't add it.
  std::optional<size_t> find_column_sum_index(const pass_outputs& outputs, size_t x) const {
    if (contains(outputs.interleaved, x)) return (x - outputs.interleaved.begin) % 8;
    if (!contains(outputs.remaining, x)) return std::nullopt;
    const bool has_sum_per_column = task_.subset.order == gradient_order::blocks;
    return has_sum_per_column ? first_remainder_sum + x - outputs.remaining.begin : first_remainder_sum;
  }

  // Lists for each output of a row the input elements that it is multiplied by, one for each channel column (a column
  // of the window, in one input channel), and the sums that these products are added to. Some orders of summation need
  // two passes over the rows, and each `pass` adds different output columns: see find_pass_outputs.
  //
  // Also finds two ranges of outputs. used_outputs_ has those that this pass adds for any channel column.
  // interleaved_outputs_ has those that it distributes to eight partial sums in turn for all channel columns: outputs
  // 0, 8 and 16 then share all their sums, so that sum_single_row can add them in one kernel call.
  void list_taps(const pixel_strip& strip, size_t pass) {
    const range outputs = strip.output_area.columns;
    taps_.resize(outputs.size() * column_count_);
    // used_outputs starts empty, with its end before its begin, and grows to include the outputs of each column.
    // interleaved_outputs starts with all outputs, and shrinks to those that all columns have in common.
    range used_outputs{outputs.end, outputs.begin}, interleaved_outputs = outputs;
    for (size_t column = 0; column < column_count_; ++column) {
      const pass_outputs column_outputs = find_pass_outputs(column, pass);
      const range used_by_column = list_column_taps(strip, column, column_outputs);
      used_outputs = {std::min(used_outputs.begin, used_by_column.begin),
                      std::max(used_outputs.end, used_by_column.end)};
      interleaved_outputs = {std::max(interleaved_outputs.begin, column_outputs.interleaved.begin),
                             std::min(interleaved_outputs.end, column_outputs.interleaved.end)};
    }
    // If no output is used, or interleaved in all channel columns, sets an empty range.
    if (used_outputs.begin >= used_outputs.end) used_outputs = {outputs.begin, outputs.begin};
    if (interleaved_outputs.begin >= interleaved_outputs.end)
      interleaved_outputs = {used_outputs.begin, used_outputs.begin};
    used_outputs_ = {used_outputs.begin - outputs.begin, used_outputs.end - outputs.begin};
    interleaved_outputs_ = {interleaved_outputs.begin - outputs.begin, interleaved_outputs.end - outputs.begin};
  }

  // Lists the taps of a channel column, a column of the window in one input channel. Returns the range of outputs whose
  // products with this column belong to the gradients. The other products, such as those with padding, are added to a
  // tile of sums that isn't used.
  range list_column_taps(const pixel_strip& strip, size_t column, const pass_outputs& column_outputs) {
    const range outputs = strip.output_area.columns;
    constexpr size_t first_row_sum = 0;                // sum_window_rows adds the offset of the other row sums
    const size_t unused_tile = tile_index(column_count_, 0, first_row_sum);
    range used_outputs{outputs.end, outputs.begin};
    for (size_t x = outputs.begin; x < outputs.end; ++x) {
      window_tap& tap = taps_[(x - outputs.begin) * column_count_ + column];
      const std::optional<size_t> sum_index = find_column_sum_index(column_outputs, x);
      if (!sum_index) {
        tap = {.input_offset = 0, .sum_offset = static_cast<int32_t>(unused_tile * tile_floats_)};
        continue;
      }
      tap = {.input_offset = static_cast<int32_t>(find_input_offset(strip, x, column)),
             .sum_offset = static_cast<int32_t>(tile_index(column, *sum_index, first_row_sum) * tile_floats_)};
      used_outputs = {std::min(used_outputs.begin, x), x + 1};
    }
    return used_outputs;
  }

  // Returns the index of the partial sum to which output row y is added for a window row, or nullopt if that window row
  // is in the padding. With gradient_order::interleaved_8x8, rows are numbered from the top of the image, so that the
  // index is the same for most window rows.
  std::optional<size_t> find_row_sum_index(size_t y, size_t window_row) const {
    const range valid_outputs = outputs_of_rows_[window_row];
    if (!contains(valid_outputs, y)) return std::nullopt;
    const size_t rows_rounded_to_8 = valid_outputs.size() / 8 * 8;
    const bool is_interleaved =
        task_.subset.order == gradient_order::interleaved_8x8 && y - valid_outputs.begin < rows_rounded_to_8;
    return is_interleaved ? y % 8 : row_sum_count_ - 1;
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
    const bool can_merge_rows = task_.subset.order == gradient_order::blocks && strip.output_area.columns.size() < 16;
    if (!can_merge_rows || strip.output_area.images.size() > 1) return y + 1;
    size_t end = strip.output_area.rows.end;
    for (const range& valid_outputs : outputs_of_rows_)
      for (const size_t edge : {valid_outputs.begin, valid_outputs.end})
        if (edge > y) end = std::min(end, edge);
    return end;
  }

  // Adds the products of a strip. Some orders of summation need two passes over the rows, each for other columns.
  void sum_pass(const pixel_strip& strip, size_t pass) {
    // With a single pass, all strips have the same columns, so the list from the first strip stays valid.
    if (taps_.empty() || pass_count(task_.subset.order) > 1) list_taps(strip, pass);
    for (size_t output_channel = 0; output_channel < output_channel_count_; ++output_channel) {
      size_t y = strip.output_area.rows.begin;
      while (y < strip.output_area.rows.end) {
        const size_t end = find_merged_rows_end(strip, y);
        sum_rows(strip, output_channel, {y, end});
        y = end;
      }
    }
  }

  // Adds the products of some output rows. Window rows that are added to the same partial sum are processed together.
  void sum_rows(const pixel_strip& strip, size_t output_channel, range rows) const {
    size_t window_row = 0;
    while (window_row < window_height_) {
      const std::optional<size_t> sum_index = find_row_sum_index(rows.begin, window_row);
      size_t end = window_row + 1;
      while (end < window_height_ && find_row_sum_index(rows.begin, end) == sum_index) ++end;
      if (sum_index) sum_window_rows(strip, output_channel, rows, {window_row, end}, *sum_index);
      window_row = end;
    }
  }

  // Adds the products of some output rows and window rows to the partial sums with the index `row_sum_index`, which
  // find_row_sum_index has returned for them. For each output column, taps_ lists the input elements in its window, and
  // the sums that their products are added to. Of each row, the kernel adds the columns used_outputs_.
  //
  // Pixels that are added to the same sums are processed by a single kernel call: those of several images, or of
  // several rows. With several images, there is only one row at a time.
  void sum_window_rows(const pixel_strip& strip, size_t output_channel, range rows, range window_rows,
                       size_t row_sum_index) const {
    const pixel_area& outputs = strip.output_area;
    const pixel_area& inputs = strip.input_area;
    const auto row_dilation = static_cast<size_t>(planes_.shape.y_axis.dilation);
    window_gradient_args args{
        .dy = packed_dy_row(strip, output_channel, rows.begin),
        .input = packed_input_row(strip, rows.begin, window_rows.begin),
        .sums = partial_sums(output_channel) + row_sum_index * tile_floats_ + window_rows.begin * panel_width,
        .taps = taps_.data(),
        .window_rows = window_rows.size(),
        .window_columns = column_count_,
        .row_stride = row_dilation * inputs.row_stride() * panel_width};
    if (outputs.images.size() > 1) {
      args.image_count = outputs.images.size();
      args.dy_stride = outputs.image_stride() * panel_width;
      args.image_stride = inputs.image_stride() * panel_width;
      accumulate_outputs(used_outputs_, args);
    } else if (rows.size() > 1) {                     // the kernel treats rows like images
      args.image_count = rows.size();
      args.dy_stride = outputs.row_stride() * panel_width;
      args.image_stride = static_cast<size_t>(planes_.shape.y_axis.step) * inputs.row_stride() * panel_width;
      accumulate_outputs(used_outputs_, args);
    } else {
      sum_single_row(args);
    }
  }

  // Adds the products of a single row. interleaved_outputs_ are distributed to eight partial sums in turn. Of these,
  // outputs i, i + 8, i + 16, ... share a sum, so the kernel adds them together, like the same output in several
  // images. With 20 interleaved outputs, for example, the first 4 sums have 3 outputs each (such as 0, 8 and 16), and
  // the other 4 sums have 2. The outputs before and after these are added one by one, to the sums in taps_.
  void sum_single_row(const window_gradient_args& row_args) const {
    const size_t full_groups = interleaved_outputs_.size() / 8, extra_outputs = interleaved_outputs_.size() % 8;
    const size_t first_interleaved = interleaved_outputs_.begin, end_of_extra = first_interleaved + extra_outputs;
    window_gradient_args args = row_args;
    args.dy_stride = 8 * panel_width;
    args.image_stride = 8 * static_cast<size_t>(planes_.shape.x_axis.step) * panel_width;
    accumulate_outputs({used_outputs_.begin, first_interleaved}, row_args);
    args.image_count = full_groups + 1;
    accumulate_outputs({first_interleaved, end_of_extra}, args);
    args.image_count = full_groups;
    if (full_groups > 0) accumulate_outputs({end_of_extra, first_interleaved + 8}, args);
    accumulate_outputs({interleaved_outputs_.end, used_outputs_.end}, row_args);
  }

  // Adds the products of some outputs. `args` are the arguments for the whole row.
  void accumulate_outputs(range outputs, window_gradient_args args) const {
    if (outputs.size() == 0) return;
    args.dy += outputs.begin * panel_width;
    args.taps += outputs.begin * column_count_;
    args.output_count = outputs.size();
    kernels_.accumulate_window_gradients(args);
  }

  // Merges the partial sums of each weight, and adds the total of the previous images.
  void merge_sums(const pixel_strip& strip, size_t output_channel) const {
    for (size_t column = 0; column < column_count_; ++column)
      for (size_t window_row = 0; window_row < window_height_; ++window_row)
        for (size_t group = 0; group < panel_width; group += 4) {
          float* const total =
              merged_sums(output_channel) + column * tile_floats_ + window_row * panel_width + group;
          group_vector sum = merge_sums_of_weight(strip, output_channel, column, window_row, group);
          if (strip.adds_to_total) sum += load_groups(total);
          std::memcpy(total, &sum, sizeof(sum));
        }
  }

  // Returns the gradient of the same weight in four adjacent groups, from `group` on: the total of its partial sums.
  // The weight is in row `window_row` of the window and in a channel column (a column of the window in one input
  // channel). A partial sum adds some of the output columns, which column_sum_index tells, and some of the output rows
  // (row_sum_index). merge_partial_sums defines the order, and calls the lambdas below to load the sums. The last row
  // sum has the rows after the full groups of eight, or all rows if these aren't distributed to several sums.
  group_vector merge_sums_of_weight(const pixel_strip& strip, size_t output_channel, size_t column, size_t window_row,
                                    size_t group) const {
    const float* const first_sum = partial_sums(output_channel) + tile_index(column, 0, 0) * tile_floats_ +
                                   window_row * panel_width + group;
    const size_t row_sum_stride = tile_floats_, column_sum_stride = row_sum_count_ * tile_floats_;
    const auto load_sum = [=](size_t column_sum_index, size_t row_sum_index) {
      return load_groups(first_sum + column_sum_index * column_sum_stride + row_sum_index * row_sum_stride);
    };
    const auto get_last_rows_sum = [&](size_t column_sum_index) {
      return load_sum(column_sum_index, row_sum_count_ - 1);
    };
    // Output row y is in row sum y % 8. pairwise_sum adds the eight row sums in pairs, beginning with that of the first
    // row that uses the weight.
    const size_t first_row = outputs_of_rows_[window_row].begin;
    const auto get_interleaved_rows_sum = [&](size_t column_sum_index) {
      return pairwise_sum([&](size_t row) { return load_sum(column_sum_index, (first_row + row) % 8); });
    };
    const auto add_corner = [&](group_vector sum) {
      return add_corner_products(strip, output_channel, column, window_row, group, sum);
    };
    return merge_partial_sums(task_.subset.order, get_last_rows_sum, get_interleaved_rows_sum, add_corner);
  }

  // Adds the products of a weight in the corner of the image to `sum`, for four adjacent groups from `group` on, and
  // returns the total. The corner has the last rows and columns, which are left after the full groups of eight rows and
  // of eight columns at which the weight is used. `column` is a channel column: a column of the window in one input
  // channel.
  group_vector add_corner_products(const pixel_strip& strip, size_t output_channel, size_t column, size_t window_row,
                                   size_t group, group_vector sum) const {
    const range rows = outputs_of_rows_[window_row];
    const range columns = valid_outputs_for_tap(planes_.shape.x_axis, window_column(column));
    for (size_t y = rows.begin + rows.size() / 8 * 8; y < rows.end; ++y) {
      const float* const dy_row = packed_dy_row(strip, output_channel, y) + group;
      const float* const input_row = packed_input_row(strip, y, window_row) + group;
      for (size_t x = columns.begin + columns.size() / 8 * 8; x < columns.end; ++x) {
        const size_t dy_offset = (x - strip.output_area.columns.begin) * panel_width;
        sum += load_groups(dy_row + dy_offset) * load_groups(input_row + find_input_offset(strip, x, column));
      }
    }
    return sum;
  }

  const pixel_kernels& kernels_ = select_kernels_for_cpu(pixel_table);
  const layer_planes& planes_;
  const group_task& task_;
  const size_t output_channel_count_ = task_.output_channels.size();
  const size_t column_count_ = task_.channel_columns.size();
  const size_t window_width_ = static_cast<size_t>(planes_.shape.x_axis.window_size);
  const size_t window_height_ = static_cast<size_t>(planes_.shape.y_axis.window_size);
  const range input_channels_ = {task_.channel_columns.begin / window_width_,
                                 ceil_div(task_.channel_columns.end, window_width_)};
  const call_vector<pixel_strip> strips_ =
      split_into_strips(planes_.shape, {0, planes_.shape.images}, task_.subset.order,
                        max_cached_pixels / (output_channel_count_ + input_channels_.size()));
  // Partial sums that rows are distributed to.
  const size_t row_sum_count_ = task_.subset.order == gradient_order::interleaved_8x8 ? max_row_sum_count : 1;
  const size_t tile_floats_ = window_height_ * panel_width;
  // Floats for the partial sums of an output channel. The additional column sum is for products that don't belong to
  // the gradients: see list_column_taps.
  const size_t partial_sum_floats_ = (column_count_ * max_column_sum_count + 1) * row_sum_count_ * tile_floats_;
  call_vector<range> outputs_of_rows_;   // for each window row, the output rows for which it is inside the input
  area_packer input_packer_{
      group_planes_as_panels(planes_.input, input_channels_.begin, planes_.shape.input_channels), task_.groups,
      panel_width, max_strip_pixels(strips_, &pixel_strip::input_area, panel_width * input_channels_.size()),
      input_channels_.size()};
  area_packer dy_packer_{
      group_planes_as_panels(planes_.dy, task_.output_channels.begin, planes_.shape.output_channels), task_.groups,
      panel_width, max_strip_pixels(strips_, &pixel_strip::output_area, panel_width), output_channel_count_};
  float_buffer buffer_;
  call_vector<window_tap> taps_;         // [output][channel column]
  // used_outputs_: the output columns of a strip that contribute to the gradients. interleaved_outputs_: those of them
  // that are distributed to eight partial sums, for all channel columns. Both count from the strip's first column.
  range used_outputs_{}, interleaved_outputs_{};
};

// Into how many tasks the output channels, and the channel columns, are split.
struct group_split { size_t outputs, columns; };

// Returns into how many parts the output channels and the channel columns (the columns of the window in all input
// channels) are split, so that the estimated time is shortest. A task has one part of each, in up to 32 groups. Larger
// tasks pack less, since each task packs the channels that it needs. But the sums of a task should stay in the caches,
// and all threads should get the same amount of work.
group_split find_fastest_split(const convolution_shape& shape, size_t group_panel_count, size_t threads) {
  // Time for packing an input or output channel, relative to the time for the products of a weight.
  constexpr size_t packing_cost = 3;
  constexpr size_t max_sums = 128;                     // maximum weights of a task
  const size_t outputs = shape.output_channels;
  const size_t columns = shape.input_channels * static_cast<size_t>(shape.x_axis.window_size);
  group_split fastest{.outputs = outputs, .columns = columns};
  size_t min_time = SIZE_MAX;
  for (size_t output_splits = 1; output_splits <= outputs; ++output_splits)
    for (size_t column_splits = 1; column_splits <= columns; ++column_splits) {
      const size_t task_outputs = ceil_div(outputs, output_splits), task_columns = ceil_div(columns, column_splits);
      const size_t task_inputs = ceil_div(task_columns * shape.input_channels, columns);
      const size_t sums = task_outputs * task_columns * static_cast<size_t>(shape.y_axis.window_size);
      const bool can_be_split = task_outputs > 1 || task_columns > 1;
      if (sums > max_sums && can_be_split) continue;
      const size_t task_time = packing_cost * (task_outputs + task_inputs) + sums;
      const size_t task_count = group_panel_count * output_splits * column_splits;
      const size_t time = estimate_time_of_chunks(task_count, threads) * task_time;
      if (time >= min_time) continue;
      min_time = time;
      fastest = {.outputs = output_splits, .columns = column_splits};
    }
  return fastest;
}

// Lists the tasks for all weights. A task has up to 32 groups (one in each SIMD lane), and some of their output
// channels and channel columns. Channel columns are the columns of the window in all input channels: with 3 x 3
// kernels, columns 0 to 2 belong to input channel 0, columns 3 to 5 to channel 1, and so on.
call_vector<group_task> list_group_tasks(const convolution_shape& shape, const call_vector<weight_subset>& subsets,
                                         const group_split& split) {
  const size_t column_count = shape.input_channels * static_cast<size_t>(shape.x_axis.window_size);
  call_vector<group_task> tasks;
  for (const weight_subset& subset : subsets)
    for (size_t group = 0; group < shape.groups; group += panel_width)
      for (size_t i = 0; i < split.outputs; ++i) {
        const range outputs = even_chunk(subset.output_channels.size(), i, split.outputs);
        if (outputs.size() == 0) continue;
        const size_t first_output = subset.output_channels.begin;
        for (size_t k = 0; k < split.columns; ++k)
          tasks.push_back({.subset = subset,
                           .output_channels = {first_output + outputs.begin, first_output + outputs.end},
                           .channel_columns = even_chunk(column_count, k, split.columns),
                           .groups = {group, std::min(group + panel_width, shape.groups)}});
      }
  return tasks;
}

// Returns the number of threads that are worth their overhead.
size_t count_useful_threads(const convolution_shape& shape) {
  constexpr size_t min_thread_macs = size_t{1} << 17;  // minimum multiply-accumulates (MACs) for another thread
  constexpr size_t macs_per_packed_element = 4;        // packing an element takes as long as four MACs
  const size_t packed_channels = shape.input_channels + shape.output_channels;
  const size_t macs_per_pixel =
      shape.output_channels * shape.input_channels * shape.tap_count() + macs_per_packed_element * packed_channels;
  const size_t macs = shape.groups * shape.images * shape.output_plane_size() * macs_per_pixel;
  return std::min(resolve_thread_count(shape.threads), ceil_div(macs, min_thread_macs));
}

}  // namespace

bool is_group_gradient_fast(const convolution_shape& shape) {
  // These conditions were found by measurements. With eight or more channels per group, the channels fill the SIMD
  // lanes themselves. With fewer channels, no layer has one of the orders interleaved_2 to interleaved_8.
  const size_t panel_products = ceil_div(shape.groups, panel_width) * shape.input_channels * shape.output_channels;
  return std::max(shape.input_channels, shape.output_channels) < 8 && panel_products < 2 * shape.groups;
}

// Splits the weights into tasks. Each task sums the gradients of its weights over all images.
void compute_group_gradient(const convolution_shape& original, const float* input, const float* dy, float* result) {
  const call_vector<weight_subset> subsets = plan_gradient_orders(original);
  // All subsets can use the same planes: either there is only one, or all of them have row-major orders.
  const layer_planes planes(original, subsets[0].order, input, dy);
  const convolution_shape& shape = planes.shape;       // differs from `original` in the sizes and steps of the axes
  const size_t threads = count_useful_threads(shape);
  const size_t group_panel_count = ceil_div(shape.groups, panel_width);  // a panel has a group in each SIMD lane
  const group_split split = find_fastest_split(shape, group_panel_count, threads);
  const call_vector<group_task> tasks = list_group_tasks(shape, subsets, split);
  parallel_apply(tasks.size(), threads, [&](size_t i, size_t) {
    group_summation sums(planes, tasks[i]);
    sums.sum_strips();
    sums.write_gradient(result);
  });
}

}  // namespace velt
