#include "kernels/convolution/base_tiled_convolution.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Channels that are transposed at a time, so that their rows stay in L1.
constexpr size_t staged_channels = 64;

void tiled_convolution::parallel_tiles(size_t macs_per_output,
                                       const std::function<void(const output_tile&)>& compute) const {
  const size_t images = ceil_div(conv_.images, plan_.images), splits = plan_.channel_splits;
  const auto height = static_cast<size_t>(conv_.rows.out), width = static_cast<size_t>(conv_.columns.out);
  const size_t rows = ceil_div(height, plan_.rows), columns = ceil_div(width, plan_.columns);
  const size_t tile_count = images * rows * columns * conv_.groups,
               tile_macs = plan_.positions() * macs_per_output * conv_.outputs,
               threads = tile_count * tile_macs < 2 * min_task_macs
                             ? 1
                             : available_threads(resolve_thread_count(conv_.threads));
  parallel_apply(tile_count * splits, threads, [&](size_t i, size_t) {
    const auto next_index = [&](size_t size) { return std::exchange(i, i / size) % size; };
    const auto chunk_range = [](size_t index, size_t size, size_t total) {
      return range{index * size, std::min(total, (index + 1) * size)};
    };
    output_tile tile;
    const size_t split = next_index(splits);
    const size_t channels_per_unit = plan_.splits_panels ? 1 : panel_width;
    const range units = even_chunk(ceil_div(conv_.outputs, channels_per_unit), split, splits);
    tile.channels = {units.begin * channels_per_unit, std::min(conv_.outputs, units.end * channels_per_unit)};
    tile.panels = {tile.channels.begin / panel_width, ceil_div(tile.channels.end, panel_width)};
    tile.columns = chunk_range(next_index(columns), plan_.columns, width);
    tile.rows = chunk_range(next_index(rows), plan_.rows, height);
    tile.group = next_index(conv_.groups);
    tile.images = chunk_range(i, plan_.images, conv_.images);
    compute(tile);
  });
}

void tiled_convolution::stage_input(const output_tile& tile, size_t image, size_t staged_rows, size_t staged_columns,
                                    float* staged) const {
  const auto [y, rows] =
      input_range(staged_axis(conv_.rows, tile.rows.begin), tile.rows.begin, staged_rows, conv_.input_row_dilation);
  const auto [x, columns] = input_range(staged_axis(conv_.columns, tile.columns.begin), tile.columns.begin,
                                        staged_columns, conv_.input_column_dilation);
  const size_t row_floats = staged_columns * plan_.position_stride;
  for (size_t r = 0; r < staged_rows; ++r, staged += row_floats) {
    if (r < rows.begin || r >= rows.end || columns.begin == columns.end) {
      std::fill_n(staged, row_floats, 0.0f);
      continue;
    }
    std::fill_n(staged, columns.begin * plan_.position_stride, 0.0f);
    std::fill(staged + columns.end * plan_.position_stride, staged + row_floats, 0.0f);
    stage_row(image, tile.group * conv_.inputs, y + r - rows.begin, x, columns.end - columns.begin,
              staged + columns.begin * plan_.position_stride);
  }
}

// Copies n positions of an input row to `out`, with contiguous channels. For a volume, the channels of the first slice
// under the window come first, then those of the next slice.
void tiled_convolution::stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* out) const {
  const auto slices = static_cast<size_t>(conv_.slices.window), channels = conv_.inputs / slices;
  for (size_t slice = 0; slice < slices; ++slice, out += channels) {
    const auto input_element = [&](size_t c, size_t i) {
      return input_ptr(conv_, image, channel + c * slices + slice, y, x + i);
    };
    if (!input_element(0, 0))
      for (size_t i = 0; i < n; ++i) std::fill_n(out + i * plan_.position_stride, channels, 0.0f);
    else if (conv_.input.column_stride == 1)
      for (size_t c = 0; c < channels; c += staged_channels)
        to_fp32_.convert_transposed(n, std::min(staged_channels, channels - c), input_element(c, 0),
                                    static_cast<size_t>(conv_.input.channel_stride), out + c, plan_.position_stride);
    else
      for (size_t i = 0; i < n; ++i)
        for (size_t c = 0; c < channels; ++c)
          to_fp32_.convert(1, input_element(c, i), out + i * plan_.position_stride + c);
  }
}

void tiled_convolution::write_position_major(const output_tile& tile, size_t panel, float* sums, float* buffer) const {
  if (conv_.output.column_stride == 1 && conv_.output.channel_stride >= 0) return store_transposed(tile, panel, sums);
  const size_t channels = std::min(panel_width, conv_.outputs - panel * panel_width), positions = tile.positions();
  transpose_2d(sizeof(float), channels, positions, sums, panel_width, buffer, positions);
  write_channel_major(tile, panel, buffer, positions);
}

// Returns the number of rows of a tile that are contiguous in the output and can be stored as one row: all or 1.
static size_t contiguous_rows(const convolution& conv, const output_tile& tile) {
  return conv.output.row_stride == static_cast<ptrdiff_t>(tile.width()) && conv.output.column_stride == 1
             ? tile.height()
             : 1;
}

// Writes the results of a panel by transposing its sums directly into the output.
void tiled_convolution::store_transposed(const output_tile& tile, size_t panel, float* sums) const {
  const size_t first_channel = tile.group * conv_.outputs + panel * panel_width,
               channels = std::min(panel_width, conv_.outputs - panel * panel_width),
               channel_stride = static_cast<size_t>(conv_.output.channel_stride), rows = contiguous_rows(conv_, tile),
               length = rows * tile.width();
  const kernel_activation activation = kernel_activation_of(conv_.activation);
  alignas(64) float bias[panel_width] = {};
  for (size_t c = 0; c < channels; ++c) {
    bias[c] = final_bias(conv_, first_channel + c);
    if (!activation.is_clamped && bias[c] == 0) bias[c] = -0.0f;
  }
  constexpr size_t chunk = 128;                          // positions whose sums stay in L1
  for (size_t i = 0; i < tile.positions(); i += chunk) {
    float* const chunk_sums = sums + i * panel_width;
    const size_t n = std::min(chunk, tile.positions() - i);
    for_this_processor(convolution_table)
        .apply_epilogue({chunk_sums, n, bias, activation.is_clamped, activation.max_value});
    if (!activation.is_supported)
      apply_bias_and_activation(VELTDataTypeFloat32, chunk_sums, chunk_sums, conv_.activation, n * panel_width, -0.0f);
  }
  const size_t element_size = from_fp32_.destination_size();
  if (!from_fp32_.is_plain_copy())
    convert_elements(tile.positions() * panel_width, VELTDataTypeFloat32, sums, conv_.output.type, sums);
  const auto* in = reinterpret_cast<const std::byte*>(sums);
  for (size_t i = tile.images.begin; i < tile.images.end; ++i)
    for (size_t y = tile.rows.begin; y < tile.rows.end; y += rows, in += length * panel_width * element_size) {
      auto* const out = static_cast<std::byte*>(output_ptr(conv_, i, first_channel, y, tile.columns.begin));
      for (size_t x = 0; x < length; x += chunk)
        transpose_2d(element_size, channels, std::min(chunk, length - x), in + x * panel_width * element_size,
                     panel_width, out + x * element_size, channel_stride);
      apply_normalization(conv_, first_channel, out, length, channels);
    }
}

void tiled_convolution::write_channel_major(const output_tile& tile, size_t panel, float* sums, size_t channel_stride,
                                            bool has_epilogue) const {
  const size_t first_channel = panel * panel_width, channels = std::min(panel_width, conv_.outputs - first_channel);
  const size_t rows = contiguous_rows(conv_, tile), length = rows * tile.width();
  for (size_t c = 0; c < channels; ++c) {
    const size_t channel = tile.group * conv_.outputs + first_channel + c;
    const float bias = final_bias(conv_, channel);
    float* values = sums + c * channel_stride;
    // If rows are long and the output is fp32, the activation function writes its results directly to the output.
    const VELTActivationFunction function = conv_.activation.function;
    const bool writes_directly =
        !has_epilogue && conv_.output.type == VELTDataTypeFloat32 && conv_.output.column_stride == 1 && length >= 32 &&
        (is_graph_activation(function) || (function == VELTActivationFunctionIdentity && bias != 0));
    if (!writes_directly && !has_epilogue)
      apply_bias_and_activation(VELTDataTypeFloat32, values, values, conv_.activation, tile.positions(), bias);
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      for (size_t y = tile.rows.begin; y < tile.rows.end; y += rows, values += length) {
        void* const out = output_ptr(conv_, i, channel, y, tile.columns.begin);
        if (writes_directly)
          apply_bias_and_activation(VELTDataTypeFloat32, out, values, conv_.activation, length, bias);
        else conv_.output.write_row(from_fp32_, values, length, out);
      }
  }
  const size_t channel = tile.group * conv_.outputs + first_channel;
  for (size_t i = tile.images.begin; i < tile.images.end; ++i)
    for (size_t y = tile.rows.begin; y < tile.rows.end; y += rows)
      apply_normalization(conv_, channel, output_ptr(conv_, i, channel, y, tile.columns.begin), length, channels);
}

}  // namespace velt
