// Convolutions with term_order::by_position: the position of a result in the output determines which of two orders of
// summation it has. Several convolutions with a single order compute the results.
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

// Which results of an output row have the order channel_row_column: the first `channel_first_outputs` output channels
// in the first `prefix_columns` columns, and the first `outputs % 4` output channels in the columns after them. All
// other results have the order row_channel_column.
struct row_order_split {
  size_t prefix_columns, channel_first_outputs;
  bool operator==(const row_order_split&) const = default;
};

row_order_split find_order_split(const convolution& conv, size_t y) {
  const auto height = static_cast<size_t>(conv.rows.out), width = static_cast<size_t>(conv.columns.out);
  // If the rows are contiguous in the input and the output, the order is determined as for a single long row.
  const bool is_single_row =
      conv.input.row_stride == undilated_length(conv.columns, conv.input_column_dilation) * conv.input.column_stride &&
      (conv.output.type != VELTDataTypeFloat32 || conv.output.row_stride == conv.columns.out) &&
      conv.columns.window == 1 && conv.rows.step == 1 && conv.columns.in == conv.columns.out * conv.columns.step;
  const size_t remainder = (is_single_row ? height * width : width) % 16,
               prefix = is_single_row ? remainder - std::min(remainder, y * width) : remainder,
               channel_first_outputs = is_single_row || y < height % 6 ? conv.outputs : conv.outputs % 16,
               tail_outputs = conv.outputs % 4;
  if (prefix == 0 || channel_first_outputs == tail_outputs) return {width, tail_outputs};
  return {std::min(prefix, width), channel_first_outputs};
}

// The numbers of parts that the panels, rows and images of a group are split into. Chosen so that all threads finish at
// the same time.
struct group_split { size_t panels = 1, rows = 1, images = 1; };
group_split plan_group_split(const convolution& conv) {
  constexpr float min_parallel_macs = 1 << 18;
  const layer_size size(conv);
  const bool is_parallel = size.image_groups * size.outputs * size.positions * size.weights >= min_parallel_macs;
  const size_t panels = ceil_div(conv.outputs, panel_width), height = static_cast<size_t>(conv.rows.out),
               // `images` includes the slices of volumes
               batch_size = conv.images / static_cast<size_t>(conv.slices.out),
               threads = is_parallel ? available_threads(resolve_thread_count(conv.threads)) : 1;
  group_split best;
  size_t min_time = SIZE_MAX;
  for (size_t p = 1; p <= std::min(panels, threads); ++p)
    for (size_t i = 1; i <= std::min(batch_size, threads); ++i) {
      const size_t splits = conv.groups * p * i, rows = std::clamp<size_t>(threads / splits, 1, height),
                   input_rows = ceil_div(height, rows) + static_cast<size_t>(conv.rows.window),
                   time = time_of_chunks(splits * rows, threads) * ceil_div(panels, p) * ceil_div(batch_size, i) *
                          input_rows;
      if (time < min_time) min_time = time, best = {p, rows, i};
    }
  return best;
}

}  // namespace

term_order find_uniform_order(const convolution& conv) {
  if (conv.order != term_order::by_position) return conv.order;
  // With a single input channel or a single kernel row, both orders are the same.
  if (conv.inputs == 1 || conv.rows.window == 1) return term_order::row_channel_column;
  const row_order_split first = find_order_split(conv, 0),
                        last = find_order_split(conv, static_cast<size_t>(conv.rows.out) - 1);
  if (first != last || first.prefix_columns < static_cast<size_t>(conv.columns.out)) return term_order::by_position;
  return first.channel_first_outputs == 0            ? term_order::row_channel_column
         : first.channel_first_outputs == conv.outputs ? term_order::channel_row_column
                                                       : term_order::by_position;
}

void convolve_by_position(const convolution& conv) {
  platform::float_buffer panel_buffer;
  const convolution layer =
      conv.has_transposed_weights && !conv.has_weight_panels ? with_packed_weights(conv, panel_buffer) : conv;
  const group_split splits = plan_group_split(layer);
  const auto slices = static_cast<size_t>(layer.slices.out), width = static_cast<size_t>(layer.columns.out);
  parallel_apply(layer.groups * splits.panels * splits.rows * splits.images, layer.threads, [&](size_t i, size_t) {
    const auto take_chunk = [&](size_t total, size_t count) {
      return even_chunk(total, std::exchange(i, i / count) % count, count);
    };
    const range rows = take_chunk(static_cast<size_t>(layer.rows.out), splits.rows),
                panels = take_chunk(ceil_div(layer.outputs, panel_width), splits.panels),
                images = take_chunk(layer.images / slices, splits.images);
    const size_t group = i, first_output = panels.begin * panel_width, channel = group * layer.outputs + first_output;
    convolution chunk_conv = layer;
    chunk_conv.groups = chunk_conv.threads = 1, chunk_conv.normalization = nullptr;
    chunk_conv.images = (images.end - images.begin) * slices;
    chunk_conv.outputs = std::min(layer.outputs, panels.end * panel_width) - first_output;
    chunk_conv.input.data =
        layer.input.element_ptr(images.begin, group * (layer.inputs / static_cast<size_t>(layer.slices.window)), 0, 0);
    chunk_conv.weights = group_weights(layer, group) + first_output * layer.weights_per_output();
    if (layer.bias) chunk_conv.bias += channel;
    platform::float_buffer chunk_panels;
    if (!layer.has_weight_panels && fastest_algorithm(chunk_conv).has_traits(uses_weight_panels))
      chunk_conv = with_packed_weights(chunk_conv, chunk_panels);

    const auto convolve_part = [&](range y, range x, size_t channel_first_outputs) {
      if (x.begin == x.end) return;
      convolution part = chunk_conv;
      const auto restrict_to = [](window_axis& axis, range outputs) {
        axis.padding_before -= static_cast<int64_t>(outputs.begin) * axis.step;
        axis.out = static_cast<int64_t>(outputs.end - outputs.begin);
      };
      restrict_to(part.rows, y), restrict_to(part.columns, x);
      part.output.data = layer.output.element_ptr(images.begin, channel, y.begin, x.begin);
      channel_first_outputs =
          std::clamp(channel_first_outputs, first_output, first_output + chunk_conv.outputs) - first_output;
      // If only some output channels have the order channel_row_column, computes all channels in the order
      // row_channel_column first, so that this convolution begins with a full panel. The second convolution overwrites
      // the results of those channels.
      part.order = term_order::row_channel_column;
      if (channel_first_outputs < chunk_conv.outputs) convolve_with(fastest_algorithm(part), part);
      part.order = term_order::channel_row_column, part.outputs = channel_first_outputs;
      if (channel_first_outputs > 0) convolve_with(fastest_algorithm(part), part);
    };
    for (size_t y = rows.begin, end; y < rows.end; y = end) {
      const row_order_split orders = find_order_split(layer, y);
      for (end = y + 1; end < rows.end && find_order_split(layer, end) == orders;) ++end;
      convolve_part({y, end}, {0, orders.prefix_columns}, orders.channel_first_outputs);
      convolve_part({y, end}, {orders.prefix_columns, width}, layer.outputs % 4);
    }
  });
}

}  // namespace velt
