// Convolutions with accumulation_order::by_position: the position of a result in the output determines in which of two
// orders its products are added. Each result is computed by a convolution with a single order.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Which results of an output row use accumulation_order::channel_row_column: the first `channel_major_outputs` output
// channels in the first `prefix_columns` columns, and the first `output_channels % 4` output channels in the columns
// after them. All other results use row_channel_column.
struct row_accumulation_orders {
  size_t prefix_columns, channel_major_outputs;
  bool operator==(const row_accumulation_orders&) const = default;
};

row_accumulation_orders find_accumulation_orders(const convolution& conv, size_t y) {
  const auto height = static_cast<size_t>(conv.y_axis.out_size), width = static_cast<size_t>(conv.x_axis.out_size);
  // Rows that are contiguous in the input and the output count as a single long row.
  const bool is_single_row =
      conv.input.row_stride == undilated_length(conv.x_axis, conv.input_column_dilation) * conv.input.column_stride &&
      (conv.output.type != VELTDataTypeFloat32 || conv.output.row_stride == conv.x_axis.out_size) &&
      conv.x_axis.window_size == 1 && conv.y_axis.step == 1 &&
      conv.x_axis.in_size == conv.x_axis.out_size * conv.x_axis.step;
  const size_t columns_mod_16 = (is_single_row ? height * width : width) % 16,
               prefix_columns = is_single_row ? columns_mod_16 - std::min(columns_mod_16, y * width) : columns_mod_16,
               channel_major_outputs =
                   is_single_row || y < height % 6 ? conv.output_channels : conv.output_channels % 16,
               outputs_mod_4 = conv.output_channels % 4;
  if (prefix_columns == 0 || channel_major_outputs == outputs_mod_4) return {width, outputs_mod_4};
  return {std::min(prefix_columns, width), channel_major_outputs};
}

// The number of parts into which the weight panels, output rows and images of a group are split, so that all threads
// finish at about the same time.
struct task_split { size_t panel_splits = 1, row_splits = 1, image_splits = 1; };
task_split plan_task_split(const convolution& conv) {
  constexpr float min_parallel_macs = 1 << 18;
  const layer_size size(conv);
  const bool is_parallel =
      size.images_times_groups * size.output_channels * size.output_positions * size.weights_per_output >=
      min_parallel_macs;
  const size_t panels = ceil_div(conv.output_channels, panel_width), height = static_cast<size_t>(conv.y_axis.out_size),
               // conv.images counts the slices of volumes as images
               batch_size = conv.images / static_cast<size_t>(conv.z_axis.out_size),
               threads = is_parallel ? available_threads(resolve_thread_count(conv.threads)) : 1;
  task_split best;
  size_t min_time = SIZE_MAX;
  for (size_t panel_splits = 1; panel_splits <= std::min(panels, threads); ++panel_splits)
    for (size_t image_splits = 1; image_splits <= std::min(batch_size, threads); ++image_splits) {
      const size_t tasks_per_row_split = conv.groups * panel_splits * image_splits,
                   row_splits = std::clamp<size_t>(threads / tasks_per_row_split, 1, height),
                   input_rows = ceil_div(height, row_splits) + static_cast<size_t>(conv.y_axis.window_size),
                   time = estimate_time_of_chunks(tasks_per_row_split * row_splits, threads) *
                          ceil_div(panels, panel_splits) * ceil_div(batch_size, image_splits) * input_rows;
      if (time < min_time) min_time = time, best = {panel_splits, row_splits, image_splits};
    }
  return best;
}

}  // namespace

accumulation_order find_uniform_order(const convolution& conv) {
  if (conv.accumulation != accumulation_order::by_position) return conv.accumulation;
  // With a single input channel or a single kernel row, both orders are the same.
  if (conv.input_channels == 1 || conv.y_axis.window_size == 1) return accumulation_order::row_channel_column;
  const row_accumulation_orders first_row_orders = find_accumulation_orders(conv, 0),
                                last_row_orders =
                                    find_accumulation_orders(conv, static_cast<size_t>(conv.y_axis.out_size) - 1);
  if (first_row_orders != last_row_orders ||
      first_row_orders.prefix_columns < static_cast<size_t>(conv.x_axis.out_size))
    return accumulation_order::by_position;
  return first_row_orders.channel_major_outputs == 0                      ? accumulation_order::row_channel_column
         : first_row_orders.channel_major_outputs == conv.output_channels ? accumulation_order::channel_row_column
                                                                          : accumulation_order::by_position;
}

void convolve_with_mixed_orders(const convolution& conv) {
  platform::float_buffer panel_buffer;
  const convolution packed_conv =
      conv.has_transposed_weights && !conv.has_weight_panels ? with_packed_weights(conv, panel_buffer) : conv;
  const task_split splits = plan_task_split(packed_conv);
  const auto output_slices = static_cast<size_t>(packed_conv.z_axis.out_size),
             width = static_cast<size_t>(packed_conv.x_axis.out_size);
  parallel_apply(
      packed_conv.groups * splits.panel_splits * splits.row_splits * splits.image_splits, packed_conv.threads,
      [&](size_t i, size_t) {
        const auto take_chunk = [&](size_t total, size_t count) {
          return even_chunk(total, std::exchange(i, i / count) % count, count);
        };
        const range rows = take_chunk(static_cast<size_t>(packed_conv.y_axis.out_size), splits.row_splits),
                    panels = take_chunk(ceil_div(packed_conv.output_channels, panel_width), splits.panel_splits),
                    images = take_chunk(packed_conv.images / output_slices, splits.image_splits);
        const size_t group = i, first_output = panels.begin * panel_width,
                     first_channel = group * packed_conv.output_channels + first_output;
        convolution chunk_conv = packed_conv;
        chunk_conv.groups = chunk_conv.threads = 1, chunk_conv.normalization = nullptr;
        chunk_conv.images = (images.end - images.begin) * output_slices;
        chunk_conv.output_channels = std::min(packed_conv.output_channels, panels.end * panel_width) - first_output;
        chunk_conv.input.data = packed_conv.input.element_ptr(
            images.begin, group * (packed_conv.input_channels / static_cast<size_t>(packed_conv.z_axis.window_size)), 0,
            0);
        chunk_conv.weights = group_weights(packed_conv, group) + first_output * packed_conv.weights_per_output();
        if (packed_conv.bias) chunk_conv.bias += first_channel;
        platform::float_buffer chunk_panels;
        if (!packed_conv.has_weight_panels && fastest_algorithm(chunk_conv).has_traits(uses_weight_panels))
          chunk_conv = with_packed_weights(chunk_conv, chunk_panels);

        const auto convolve_columns = [&](range row_range, range column_range, size_t channel_major_outputs) {
          if (column_range.begin == column_range.end) return;
          convolution part_conv = chunk_conv;
          const auto restrict_axis = [](window_axis& axis, range outputs) {
            axis.padding_before -= static_cast<int64_t>(outputs.begin) * axis.step;
            axis.out_size = static_cast<int64_t>(outputs.end - outputs.begin);
          };
          restrict_axis(part_conv.y_axis, row_range), restrict_axis(part_conv.x_axis, column_range);
          part_conv.output.data =
              packed_conv.output.element_ptr(images.begin, first_channel, row_range.begin, column_range.begin);
          channel_major_outputs =
              std::clamp(channel_major_outputs, first_output, first_output + chunk_conv.output_channels) - first_output;
          // If only some output channels need the order channel_row_column, the first convolution computes all channels
          // in the order row_channel_column, so that it begins with a full panel. The second convolution then
          // overwrites the results of the channels that need channel_row_column.
          part_conv.accumulation = accumulation_order::row_channel_column;
          if (channel_major_outputs < chunk_conv.output_channels)
            convolve_with(fastest_algorithm(part_conv), part_conv);
          part_conv.accumulation = accumulation_order::channel_row_column,
          part_conv.output_channels = channel_major_outputs;
          if (channel_major_outputs > 0) convolve_with(fastest_algorithm(part_conv), part_conv);
        };
        for (size_t y = rows.begin, end; y < rows.end; y = end) {
          const row_accumulation_orders row_orders = find_accumulation_orders(packed_conv, y);
          for (end = y + 1; end < rows.end && find_accumulation_orders(packed_conv, end) == row_orders;) ++end;
          convolve_columns({y, end}, {0, row_orders.prefix_columns}, row_orders.channel_major_outputs);
          convolve_columns({y, end}, {row_orders.prefix_columns, width}, packed_conv.output_channels % 4);
        }
      });
}

}  // namespace velt
