// Convolutions with accumulation_order::by_position: the position of a result in the output determines in which of two
// orders its products are added. Each result is computed by a convolution with a single order.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Which results of an output row use accumulation_order::channel_row_column: those of the first output channels of a
// group. Their number is channel_major_in_prefix in the first `prefix_columns` columns, and channel_major_after_prefix
// in the columns after them. All other results use row_channel_column.
struct row_accumulation_orders {
  size_t prefix_columns, channel_major_in_prefix, channel_major_after_prefix;
  bool operator==(const row_accumulation_orders&) const = default;
};

// Whether the rows of an image count as a single long row. They have to be contiguous in the input and the output, and
// each result has to use only inputs of its own column.
bool counts_as_single_row(const convolution& conv) {
  const window_axis& x_axis = conv.x_axis;
  const int64_t input_row_length = undilated_length(x_axis, conv.input_column_dilation);
  const bool has_contiguous_input = conv.input.row_stride == input_row_length * conv.input.column_stride;
  const bool has_contiguous_output =
      conv.output.type != VELTDataTypeFloat32 || conv.output.row_stride == x_axis.out_size;
  const bool has_equal_steps =
      x_axis.window_size == 1 && conv.y_axis.step == 1 && x_axis.in_size == x_axis.out_size * x_axis.step;
  return has_contiguous_input && has_contiguous_output && has_equal_steps;
}

// Returns how many output channels are channel-major in output row y: in its first columns (the prefix), and in the
// columns after them. The products of channel-major results are added in the order channel_row_column, and those of all
// other results in the order row_channel_column. The block sizes below define which results these are, and so their
// last bits. They have nothing to do with how the results are computed.
//
// Columns, rows and output channels are divided into blocks that end with the last one, so only the first block can be
// incomplete. The incomplete block of columns is the prefix of a row: columns 0 to 3 of 20. Channel-major results are:
// - in all columns, those in the incomplete block of 4 output channels
// - in the prefix, also those in the incomplete block of 16 output channels, or in the incomplete block of 6 rows
// With kernels of a single column, all rows can count as a single long one: see counts_as_single_row. Then all output
// channels in its prefix are channel-major. With 3 rows of 7 columns, for example, the prefix has 21 % 16 = 5 results,
// all of them in row 0.
row_accumulation_orders find_accumulation_orders(const convolution& conv, size_t y) {
  constexpr size_t columns_per_block = 16, rows_per_block = 6, outputs_per_block = 16, outputs_per_small_block = 4;
  const size_t height = conv.output_height(), width = conv.output_width(), outputs = conv.output_channels;
  const size_t channel_major_after_prefix = outputs % outputs_per_small_block;
  size_t prefix_columns, channel_major_in_prefix;
  if (counts_as_single_row(conv)) {
    const size_t long_row_prefix = height * width % columns_per_block, positions_before_row = y * width;
    // The part of the prefix that the rows before this one leave. It can extend over several rows.
    prefix_columns = long_row_prefix - std::min(long_row_prefix, positions_before_row);
    channel_major_in_prefix = outputs;
  } else {
    const bool is_in_incomplete_row_block = y < height % rows_per_block;
    prefix_columns = width % columns_per_block;
    channel_major_in_prefix = is_in_incomplete_row_block ? outputs : outputs % outputs_per_block;
  }
  // The whole row counts as prefix if all its columns have the same orders.
  if (prefix_columns == 0 || channel_major_in_prefix == channel_major_after_prefix)
    return {.prefix_columns = width,
            .channel_major_in_prefix = channel_major_after_prefix,
            .channel_major_after_prefix = channel_major_after_prefix};
  return {.prefix_columns = std::min(prefix_columns, width),
          .channel_major_in_prefix = channel_major_in_prefix,
          .channel_major_after_prefix = channel_major_after_prefix};
}

// The number of parts into which the weight panels, output rows and images of a group are split, so that all threads
// finish at about the same time.
struct task_split { size_t panel_splits = 1, row_splits = 1, image_splits = 1; };
// Returns the split with the shortest estimated time, which is that of the thread with the most work. A task takes as
// long as the product of its weight panels, images and input rows.
task_split plan_task_split(const convolution& conv) {
  constexpr float min_parallel_macs = 1 << 18;
  const layer_size size(conv);
  const float macs =
      size.images_times_groups * size.output_channels * size.output_positions * size.weights_per_output;
  const size_t threads = macs >= min_parallel_macs ? available_threads(resolve_thread_count(conv.threads)) : 1;
  const size_t panels = ceil_div(conv.output_channels, panel_width), height = conv.output_height();
  // conv.images counts the slices of volumes as images.
  const size_t batch_size = conv.images / static_cast<size_t>(conv.z_axis.out_size);
  task_split best;
  size_t min_time = SIZE_MAX;
  for (size_t panel_splits = 1; panel_splits <= std::min(panels, threads); ++panel_splits)
    for (size_t image_splits = 1; image_splits <= std::min(batch_size, threads); ++image_splits) {
      const size_t tasks_per_row_split = conv.groups * panel_splits * image_splits;
      const size_t row_splits = std::clamp<size_t>(threads / tasks_per_row_split, 1, height);
      const size_t input_rows = ceil_div(height, row_splits) + conv.kernel_height();
      const size_t task_time = ceil_div(panels, panel_splits) * ceil_div(batch_size, image_splits) * input_rows;
      const size_t time = estimate_time_of_chunks(tasks_per_row_split * row_splits, threads) * task_time;
      if (time < min_time) {
        min_time = time;
        best = {.panel_splits = panel_splits, .row_splits = row_splits, .image_splits = image_splits};
      }
    }
  return best;
}

// The part of a layer that a thread computes at a time. A volume counts as one image.
struct mixed_order_task {
  size_t group;
  range images, panels, rows;
};

mixed_order_task find_mixed_order_task(const convolution& conv, const task_split& splits, size_t task) {
  const auto [group, image_split, panel_split, row_split] =
      unravel_index(task, {conv.groups, splits.image_splits, splits.panel_splits, splits.row_splits});
  const size_t batch_size = conv.images / static_cast<size_t>(conv.z_axis.out_size);
  return {.group = group,
          .images = even_chunk(batch_size, image_split, splits.image_splits),
          .panels = even_chunk(ceil_div(conv.output_channels, panel_width), panel_split, splits.panel_splits),
          .rows = even_chunk(conv.output_height(), row_split, splits.row_splits)};
}

// Returns the convolution that computes all rows for the images and output channels of a task.
convolution extract_task_channels(const convolution& conv, const mixed_order_task& task) {
  const size_t first_output = task.panels.begin * panel_width;
  const size_t end_output = std::min(conv.output_channels, task.panels.end * panel_width);
  const size_t first_output_channel = task.group * conv.output_channels + first_output;
  // conv.input_channels counts the slices of a window as channels.
  const size_t first_input_channel = task.group * (conv.input_channels / static_cast<size_t>(conv.z_axis.window_size));
  convolution task_conv = conv;
  task_conv.images = task.images.size() * static_cast<size_t>(conv.z_axis.out_size);
  task_conv.groups = 1;
  task_conv.output_channels = end_output - first_output;
  task_conv.input.data = conv.input.element_ptr(task.images.begin, first_input_channel);
  task_conv.output.data = conv.output.element_ptr(task.images.begin, first_output_channel);
  // The weights of an output channel, or of a panel, are contiguous: convolve_with_mixed_orders packs transposed ones.
  task_conv.weights = group_weights(conv, task.group) + first_output * conv.weights_per_output();
  if (conv.bias) task_conv.bias = conv.bias + first_output_channel;
  task_conv.normalization = nullptr;                     // convolve_with normalizes the results of all tasks
  task_conv.threads = 1;
  return task_conv;
}

// Computes some rows and columns of the output. The first `channel_major_outputs` output channels use the order
// channel_row_column, and the others row_channel_column.
void convolve_output_area(const convolution& conv, range rows, range columns, size_t channel_major_outputs) {
  if (columns.begin == columns.end) return;
  convolution area_conv = conv;
  restrict_outputs(area_conv.y_axis, rows);
  restrict_outputs(area_conv.x_axis, columns);
  area_conv.output.data = conv.output.element_ptr(0, 0, rows.begin, columns.begin);
  // If only some output channels need the order channel_row_column, the first convolution computes all channels in the
  // order row_channel_column, so that it begins with a full panel. The second convolution then overwrites the results
  // of the channels that need channel_row_column.
  if (channel_major_outputs < conv.output_channels) {
    area_conv.accumulation = accumulation_order::row_channel_column;
    convolve_with(fastest_algorithm(area_conv), area_conv);
  }
  if (channel_major_outputs > 0) {
    area_conv.accumulation = accumulation_order::channel_row_column;
    area_conv.output_channels = channel_major_outputs;
    convolve_with(fastest_algorithm(area_conv), area_conv);
  }
}

// Computes a task. Computes adjacent rows together if their results have the same orders of addition: first the columns
// at the start of the rows (the prefix), and then the other columns. In both, the first output channels use
// channel_row_column (`orders` has their number), and the others row_channel_column.
void convolve_mixed_order_task(const convolution& conv, const mixed_order_task& task) {
  convolution task_conv = extract_task_channels(conv, task);
  float_buffer panels;
  if (!conv.has_weight_panels && fastest_algorithm(task_conv).has_traits(uses_weight_panels))
    task_conv = with_packed_weights(task_conv, panels);

  // Returns how many of the group's first `output_count` output channels belong to the task.
  const auto count_task_outputs = [&](size_t output_count) {
    const size_t first_output = task.panels.begin * panel_width;
    return std::clamp(output_count, first_output, first_output + task_conv.output_channels) - first_output;
  };
  size_t y = task.rows.begin;
  while (y < task.rows.end) {
    const row_accumulation_orders orders = find_accumulation_orders(conv, y);
    size_t end_row = y + 1;
    while (end_row < task.rows.end && find_accumulation_orders(conv, end_row) == orders) ++end_row;
    const range rows{y, end_row}, prefix{0, orders.prefix_columns}, others{orders.prefix_columns, conv.output_width()};
    convolve_output_area(task_conv, rows, prefix, count_task_outputs(orders.channel_major_in_prefix));
    convolve_output_area(task_conv, rows, others, count_task_outputs(orders.channel_major_after_prefix));
    y = end_row;
  }
}

}  // namespace

accumulation_order find_uniform_order(const convolution& conv) {
  if (conv.accumulation != accumulation_order::by_position) return conv.accumulation;
  // With a single input channel or a single kernel row, both orders are the same.
  if (conv.input_channels == 1 || conv.y_axis.window_size == 1) return accumulation_order::row_channel_column;
  // Only rows at the beginning can have other orders than the last row. So if the first and the last row have the same
  // orders, all rows do.
  const row_accumulation_orders first_row_orders = find_accumulation_orders(conv, 0);
  const row_accumulation_orders last_row_orders = find_accumulation_orders(conv, conv.output_height() - 1);
  if (first_row_orders != last_row_orders) return accumulation_order::by_position;
  if (first_row_orders.prefix_columns < conv.output_width()) return accumulation_order::by_position;
  if (first_row_orders.channel_major_in_prefix == 0) return accumulation_order::row_channel_column;
  if (first_row_orders.channel_major_in_prefix == conv.output_channels) return accumulation_order::channel_row_column;
  return accumulation_order::by_position;
}

void convolve_with_mixed_orders(const convolution& conv) {
  float_buffer panels;
  const bool needs_packing = conv.has_transposed_weights && !conv.has_weight_panels;
  const convolution packed_conv = needs_packing ? with_packed_weights(conv, panels) : conv;
  const task_split splits = plan_task_split(packed_conv);
  const size_t task_count = packed_conv.groups * splits.panel_splits * splits.row_splits * splits.image_splits;
  parallel_apply(task_count, packed_conv.threads, [&](size_t task, size_t) {
    convolve_mixed_order_task(packed_conv, find_mixed_order_task(packed_conv, splits, task));
  });
}

}  // namespace velt
