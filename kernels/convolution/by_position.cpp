// term_order::by_position: the position of a result decides which of two orders its sum has. So the layer is computed
// by several convolutions with a single order each.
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

// Which results of an output row are summed input channel by input channel: the first `channel_first_outputs` output
// channels in the first `first_columns` columns, and the first `outputs % 4` output channels in the other columns. All
// others are summed kernel row by kernel row.
struct row_order_split {
  size_t first_columns, channel_first_outputs;
  bool operator==(const row_order_split&) const = default;
};

row_order_split order_split(const convolution& conv, size_t y) {
  const auto height = static_cast<size_t>(conv.rows.out), width = static_cast<size_t>(conv.columns.out);
  // If the rows are contiguous in input and output, they count as one long row.
  const bool is_single_row =
      conv.input.row_stride == stored_elements(conv.columns, conv.input_column_dilation) * conv.input.column_stride &&
      (conv.output.type != VELTDataTypeFloat32 || conv.output.row_stride == conv.columns.out) &&
      conv.columns.window == 1 && conv.rows.step == 1 && conv.columns.in == conv.columns.out * conv.columns.step;
  const size_t remainder = (is_single_row ? height * width : width) % 16,
               prefix = is_single_row ? remainder - std::min(remainder, y * width) : remainder,
               channel_first_outputs = is_single_row || y < height % 6 ? conv.outputs : conv.outputs % 16,
               tail_outputs = conv.outputs % 4;
  if (prefix == 0 || channel_first_outputs == tail_outputs) return {width, tail_outputs};
  return {std::min(prefix, width), channel_first_outputs};
}

// How many parts the panels, rows and images of a group are split into, so that all threads finish at the same time.
struct group_split { size_t panels = 1, rows = 1, images = 1; };
group_split split_group(const convolution& conv) {
  constexpr float min_parallel_macs = 1 << 18;
  const layer_size size(conv);
  const bool is_parallel = size.image_groups * size.outputs * size.positions * size.weights >= min_parallel_macs;
  const size_t panels = ceil_div(conv.outputs, panel_width), height = static_cast<size_t>(conv.rows.out),
               batch_size = conv.images / static_cast<size_t>(conv.slices.out),        // `images` counts slices
               threads = is_parallel ? available_threads(thread_count_for(conv.threads)) : 1;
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

term_order single_order(const convolution& conv) {
  if (conv.order != term_order::by_position) return conv.order;
  // For a single input channel, and for kernels with one row, both orders are the same.
  if (conv.inputs == 1 || conv.rows.window == 1) return term_order::row_channel_column;
  const row_order_split first = order_split(conv, 0), last = order_split(conv, static_cast<size_t>(conv.rows.out) - 1);
  if (first != last || first.first_columns < static_cast<size_t>(conv.columns.out)) return term_order::by_position;
  return first.channel_first_outputs == 0            ? term_order::row_channel_column
         : first.channel_first_outputs == conv.outputs ? term_order::channel_row_column
                                                       : term_order::by_position;
}

void convolve_by_position(const convolution& conv) {
  platform::float_buffer panel_buffer;
  const convolution layer =
      conv.has_transposed_weights && !conv.has_weight_panels ? with_packed_weights(conv, panel_buffer) : conv;
  const group_split splits = split_group(layer);
  const auto slices = static_cast<size_t>(layer.slices.out), width = static_cast<size_t>(layer.columns.out);
  parallel_apply(layer.groups * splits.panels * splits.rows * splits.images, layer.threads, [&](size_t i, size_t) {
    const auto chunk = [&](size_t total, size_t count) {
      return even_chunk(total, std::exchange(i, i / count) % count, count);
    };
    const range rows = chunk(static_cast<size_t>(layer.rows.out), splits.rows),
                panels = chunk(ceil_div(layer.outputs, panel_width), splits.panels),
                images = chunk(layer.images / slices, splits.images);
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
        axis.before -= static_cast<int64_t>(outputs.begin) * axis.step;
        axis.out = static_cast<int64_t>(outputs.end - outputs.begin);
      };
      restrict_to(part.rows, y), restrict_to(part.columns, x);
      part.output.data = layer.output.element_ptr(images.begin, channel, y.begin, x.begin);
      channel_first_outputs =
          std::clamp(channel_first_outputs, first_output, first_output + chunk_conv.outputs) - first_output;
      // If only some channels are summed channel by channel, all are first summed in the other order, so that this
      // convolution begins with a full panel. Their results are overwritten afterwards.
      part.order = term_order::row_channel_column;
      if (channel_first_outputs < chunk_conv.outputs) convolve_with(fastest_algorithm(part), part);
      part.order = term_order::channel_row_column, part.outputs = channel_first_outputs;
      if (channel_first_outputs > 0) convolve_with(fastest_algorithm(part), part);
    };
    for (size_t y = rows.begin, end; y < rows.end; y = end) {
      const row_order_split orders = order_split(layer, y);
      for (end = y + 1; end < rows.end && order_split(layer, end) == orders;) ++end;
      convolve_part({y, end}, {0, orders.first_columns}, orders.channel_first_outputs);
      convolve_part({y, end}, {orders.first_columns, width}, layer.outputs % 4);
    }
  });
}

}  // namespace velt
