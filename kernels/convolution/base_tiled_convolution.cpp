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

// input channels that are transposed at a time, so that their rows stay in L1
constexpr size_t staged_channels = 64;

void tiled_convolution::parallel_tiles(size_t macs_per_output,
                                       const std::function<void(const output_tile&)>& compute_tile) const {
  const size_t image_tiles = ceil_div(conv_.images, tiling_.tile_images), channel_splits = tiling_.channel_splits;
  const auto height = static_cast<size_t>(conv_.y_axis.out_size), width = static_cast<size_t>(conv_.x_axis.out_size);
  const size_t row_tiles = ceil_div(height, tiling_.tile_rows), column_tiles = ceil_div(width, tiling_.tile_columns);
  const size_t tile_count = image_tiles * row_tiles * column_tiles * conv_.groups,
               tile_macs = tiling_.position_count() * macs_per_output * conv_.output_channels,
               threads = tile_count * tile_macs < 2 * min_task_macs
                             ? 1
                             : available_threads(resolve_thread_count(conv_.threads));
  parallel_apply(tile_count * channel_splits, threads, [&](size_t task_index, size_t) {
    const auto extract_next_index = [&](size_t index_count) {
      return std::exchange(task_index, task_index / index_count) % index_count;
    };
    const auto chunk_range = [](size_t index, size_t tile_size, size_t element_count) {
      return range{index * tile_size, std::min(element_count, (index + 1) * tile_size)};
    };
    output_tile tile;
    const size_t split = extract_next_index(channel_splits);
    const size_t channels_per_unit = tiling_.splits_panels ? 1 : panel_width;
    const range split_units = even_chunk(ceil_div(conv_.output_channels, channels_per_unit), split, channel_splits);
    tile.channels = {split_units.begin * channels_per_unit,
                     std::min(conv_.output_channels, split_units.end * channels_per_unit)};
    tile.panels = {tile.channels.begin / panel_width, ceil_div(tile.channels.end, panel_width)};
    tile.columns = chunk_range(extract_next_index(column_tiles), tiling_.tile_columns, width);
    tile.rows = chunk_range(extract_next_index(row_tiles), tiling_.tile_rows, height);
    tile.group = extract_next_index(conv_.groups);
    tile.images = chunk_range(task_index, tiling_.tile_images, conv_.images);
    compute_tile(tile);
  });
}

void tiled_convolution::stage_input(const output_tile& tile, size_t image, size_t staged_rows, size_t staged_columns,
                                    float* staged) const {
  const auto [first_input_row, non_padding_rows] =
      input_range(staged_axis(conv_.y_axis, tile.rows.begin), tile.rows.begin, staged_rows, conv_.input_row_dilation);
  const auto [first_input_column, non_padding_columns] = input_range(
      staged_axis(conv_.x_axis, tile.columns.begin), tile.columns.begin, staged_columns, conv_.input_column_dilation);
  const size_t row_floats = staged_columns * tiling_.position_stride;
  for (size_t staged_row = 0; staged_row < staged_rows; ++staged_row, staged += row_floats) {
    if (staged_row < non_padding_rows.begin || staged_row >= non_padding_rows.end ||
        non_padding_columns.begin == non_padding_columns.end) {
      std::fill_n(staged, row_floats, 0.0f);
      continue;
    }
    std::fill_n(staged, non_padding_columns.begin * tiling_.position_stride, 0.0f);
    std::fill(staged + non_padding_columns.end * tiling_.position_stride, staged + row_floats, 0.0f);
    stage_row(image, tile.group * conv_.input_channels, first_input_row + staged_row - non_padding_rows.begin,
              first_input_column, non_padding_columns.end - non_padding_columns.begin,
              staged + non_padding_columns.begin * tiling_.position_stride);
  }
}

// Copies `column_count` positions of an input row to `out`, with contiguous channels. For a volume, the channels of the
// first slice under the window come first, then those of the next slice.
void tiled_convolution::stage_row(size_t image, size_t channel, size_t row, size_t first_column, size_t column_count,
                                  float* out) const {
  const auto window_slices = static_cast<size_t>(conv_.z_axis.window_size),
             channels_per_slice = conv_.input_channels / window_slices;
  for (size_t slice = 0; slice < window_slices; ++slice, out += channels_per_slice) {
    const auto input_element_ptr = [&](size_t c, size_t i) {
      return input_ptr(conv_, image, channel + c * window_slices + slice, row, first_column + i);
    };
    if (!input_element_ptr(0, 0))
      for (size_t i = 0; i < column_count; ++i)
        std::fill_n(out + i * tiling_.position_stride, channels_per_slice, 0.0f);
    else if (conv_.input.column_stride == 1)
      for (size_t c = 0; c < channels_per_slice; c += staged_channels)
        to_fp32_.convert_transposed(column_count, std::min(staged_channels, channels_per_slice - c),
                                    input_element_ptr(c, 0), static_cast<size_t>(conv_.input.channel_stride), out + c,
                                    tiling_.position_stride);
    else
      for (size_t i = 0; i < column_count; ++i)
        for (size_t c = 0; c < channels_per_slice; ++c)
          to_fp32_.convert(1, input_element_ptr(c, i), out + i * tiling_.position_stride + c);
  }
}

void tiled_convolution::write_position_major_sums(const output_tile& tile, size_t panel, float* sums,
                                                  float* transposed_sums) const {
  if (conv_.output.column_stride == 1 && conv_.output.channel_stride >= 0) return store_transposed(tile, panel, sums);
  const size_t channels = std::min(panel_width, conv_.output_channels - panel * panel_width),
               position_count = tile.position_count();
  transpose_2d(sizeof(float), channels, position_count, sums, panel_width, transposed_sums, position_count);
  write_channel_major_sums(tile, panel, transposed_sums, position_count);
}

// Returns the number of tile rows that can be stored as one row, because they are contiguous in the output: all rows or
// 1.
static size_t mergeable_row_count(const convolution& conv, const output_tile& tile) {
  return conv.output.row_stride == static_cast<ptrdiff_t>(tile.width()) && conv.output.column_stride == 1
             ? tile.height()
             : 1;
}

// Applies bias and activation to the sums of the output channels in a weight panel, and transposes them directly into
// the output.
void tiled_convolution::store_transposed(const output_tile& tile, size_t panel, float* sums) const {
  const size_t first_channel = tile.group * conv_.output_channels + panel * panel_width,
               channels = std::min(panel_width, conv_.output_channels - panel * panel_width),
               channel_stride = static_cast<size_t>(conv_.output.channel_stride),
               merged_rows = mergeable_row_count(conv_, tile), run_length = merged_rows * tile.width();
  const kernel_activation activation = kernel_activation_of(conv_.activation);
  alignas(64) float bias[panel_width] = {};
  for (size_t c = 0; c < channels; ++c) {
    bias[c] = final_bias(conv_, first_channel + c);
    if (!activation.is_clamped && bias[c] == 0) bias[c] = -0.0f;
  }
  constexpr size_t positions_at_once = 128;              // positions whose sums stay in L1
  for (size_t i = 0; i < tile.position_count(); i += positions_at_once) {
    float* const chunk_sums = sums + i * panel_width;
    const size_t n = std::min(positions_at_once, tile.position_count() - i);
    select_kernels_for_cpu(convolution_table)
        .apply_epilogue({chunk_sums, n, bias, activation.is_clamped, activation.max_value});
    if (!activation.is_supported)
      apply_bias_and_activation(VELTDataTypeFloat32, chunk_sums, chunk_sums, conv_.activation, n * panel_width, -0.0f);
  }
  const size_t element_size = from_fp32_.destination_size();
  if (!from_fp32_.is_plain_copy())
    convert_elements(tile.position_count() * panel_width, VELTDataTypeFloat32, sums, conv_.output.type, sums);
  const auto* in = reinterpret_cast<const std::byte*>(sums);
  for (size_t i = tile.images.begin; i < tile.images.end; ++i)
    for (size_t y = tile.rows.begin; y < tile.rows.end;
         y += merged_rows, in += run_length * panel_width * element_size) {
      auto* const out = static_cast<std::byte*>(output_ptr(conv_, i, first_channel, y, tile.columns.begin));
      for (size_t x = 0; x < run_length; x += positions_at_once)
        transpose_2d(element_size, channels, std::min(positions_at_once, run_length - x),
                     in + x * panel_width * element_size, panel_width, out + x * element_size, channel_stride);
      apply_normalization(conv_, first_channel, out, run_length, channels);
    }
}

void tiled_convolution::write_channel_major_sums(const output_tile& tile, size_t panel, float* sums,
                                                 size_t channel_stride, bool is_activated) const {
  const size_t first_channel = panel * panel_width,
               channels = std::min(panel_width, conv_.output_channels - first_channel);
  const size_t merged_rows = mergeable_row_count(conv_, tile), run_length = merged_rows * tile.width();
  for (size_t c = 0; c < channels; ++c) {
    const size_t channel = tile.group * conv_.output_channels + first_channel + c;
    const float bias = final_bias(conv_, channel);
    float* channel_sums = sums + c * channel_stride;
    // The activation function writes its results directly to the output if the output is fp32 and its rows are long.
    const VELTActivationFunction function = conv_.activation.function;
    const bool writes_directly =
        !is_activated && conv_.output.type == VELTDataTypeFloat32 && conv_.output.column_stride == 1 &&
        run_length >= 32 &&
        (is_graph_activation(function) || (function == VELTActivationFunctionIdentity && bias != 0));
    if (!writes_directly && !is_activated)
      apply_bias_and_activation(VELTDataTypeFloat32, channel_sums, channel_sums, conv_.activation,
                                tile.position_count(), bias);
    for (size_t i = tile.images.begin; i < tile.images.end; ++i)
      for (size_t y = tile.rows.begin; y < tile.rows.end; y += merged_rows, channel_sums += run_length) {
        void* const out = output_ptr(conv_, i, channel, y, tile.columns.begin);
        if (writes_directly)
          apply_bias_and_activation(VELTDataTypeFloat32, out, channel_sums, conv_.activation, run_length, bias);
        else conv_.output.write_row(from_fp32_, channel_sums, run_length, out);
      }
  }
  const size_t channel = tile.group * conv_.output_channels + first_channel;
  for (size_t i = tile.images.begin; i < tile.images.end; ++i)
    for (size_t y = tile.rows.begin; y < tile.rows.end; y += merged_rows)
      apply_normalization(conv_, channel, output_ptr(conv_, i, channel, y, tile.columns.begin), run_length, channels);
}

}  // namespace velt
