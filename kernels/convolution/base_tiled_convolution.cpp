#include "kernels/convolution/base_tiled_convolution.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

void tiled_convolution::parallel_tiles(size_t macs_per_output,
                                       const std::function<void(const output_tile&)>& compute_tile) const {
  const size_t tile_count = ceil_div(conv_.images, tiling_.tile_images) * conv_.groups *
                            ceil_div(conv_.output_height(), tiling_.tile_rows) *
                            ceil_div(conv_.output_width(), tiling_.tile_columns);
  const size_t tile_macs = tiling_.position_count() * macs_per_output * conv_.output_channels;
  const bool is_parallel = tile_count * tile_macs >= 2 * min_task_macs;
  const size_t threads = is_parallel ? available_threads(resolve_thread_count(conv_.threads)) : 1;
  // tile_of_task splits the index of a task by the same counts.
  parallel_apply(tile_count * tiling_.channel_splits, threads,
                 [&](size_t task, size_t) { compute_tile(tile_of_task(task)); });
}

// Returns the tile that a task computes, with the output channels of the task. Successive tasks compute the channels of
// the same tile, and then the next tile of a row.
output_tile tiled_convolution::tile_of_task(size_t task) const {
  const size_t height = conv_.output_height(), width = conv_.output_width();
  const size_t image_tiles = ceil_div(conv_.images, tiling_.tile_images);
  const size_t row_tiles = ceil_div(height, tiling_.tile_rows), column_tiles = ceil_div(width, tiling_.tile_columns);
  const auto [image_tile, group, row_tile, column_tile, channel_split] =
      unravel_index(task, {image_tiles, conv_.groups, row_tiles, column_tiles, tiling_.channel_splits});

  output_tile tile;
  tile.images = fixed_size_chunk(conv_.images, image_tile, tiling_.tile_images);
  tile.rows = fixed_size_chunk(height, row_tile, tiling_.tile_rows);
  tile.columns = fixed_size_chunk(width, column_tile, tiling_.tile_columns);
  tile.group = group;

  // Splits the channels into tasks by whole weight panels, or by single channels.
  const size_t channels_per_unit = tiling_.splits_panels ? 1 : panel_width;
  const range units = even_chunk(ceil_div(conv_.output_channels, channels_per_unit), channel_split,
                                 tiling_.channel_splits);
  tile.channels = {units.begin * channels_per_unit, std::min(conv_.output_channels, units.end * channels_per_unit)};
  tile.panels = {tile.channels.begin / panel_width, ceil_div(tile.channels.end, panel_width)};
  return tile;
}

// Copies the input under the windows of a tile row by row, as [row][column][channel]. input_range returns which of the
// copied rows or columns are inside the input (non_padding), and the input row or column that these begin with. The
// others are in the padding, and become 0. Padding before the first input row and column isn't copied if the tiling
// skips it.
void tiled_convolution::stage_input(const output_tile& tile, size_t image, size_t staged_rows, size_t staged_columns,
                                    float* staged) const {
  const size_t first_row = tile.rows.begin, first_column = tile.columns.begin;
  const padded_range rows = input_range(without_skipped_padding(conv_.y_axis, first_row), first_row, staged_rows,
                                        conv_.input_row_dilation);
  const padded_range columns = input_range(without_skipped_padding(conv_.x_axis, first_column), first_column,
                                           staged_columns, conv_.input_column_dilation);
  const size_t column_count = columns.non_padding.size();
  const size_t row_floats = staged_columns * tiling_.position_stride;
  for (size_t staged_row = 0; staged_row < staged_rows; ++staged_row) {
    float* const row_begin = staged + staged_row * row_floats;
    float* const row_end = row_begin + row_floats;
    const bool is_padding = staged_row < rows.non_padding.begin || staged_row >= rows.non_padding.end;
    if (is_padding || column_count == 0) {
      std::fill(row_begin, row_end, 0.0f);
      continue;
    }
    float* const non_padding_begin = row_begin + columns.non_padding.begin * tiling_.position_stride;
    float* const non_padding_end = row_begin + columns.non_padding.end * tiling_.position_stride;
    std::fill(row_begin, non_padding_begin, 0.0f);
    std::fill(non_padding_end, row_end, 0.0f);
    const size_t input_row = rows.first_input + staged_row - rows.non_padding.begin;
    stage_row(image, tile.group * conv_.input_channels, input_row, columns.first_input, column_count,
              non_padding_begin);
  }
}

// Copies `column_count` positions of an input row to `out`, with contiguous channels. For a volume, the channels of the
// first slice under the window come first, then those of the next slice. build_mac_list in many_outputs.cpp has to use
// the same order.
void tiled_convolution::stage_row(size_t image, size_t channel, size_t row, size_t first_column, size_t column_count,
                                  float* out) const {
  const auto window_slices = static_cast<size_t>(conv_.z_axis.window_size);
  const size_t channels_per_slice = conv_.input_channels / window_slices;
  for (size_t slice = 0; slice < window_slices; ++slice)
    stage_slice(input_ptr(conv_, image, channel + slice, row, first_column), channels_per_slice, column_count,
                out + slice * channels_per_slice);
}

// Copies `column_count` adjacent positions of an input row to `out`, for all channels of a slice (the whole image,
// unless it is a volume). The channels of a position are contiguous in `out`, with position_stride floats from one
// position to the next. `in` points to the first channel of the first position, or is null if the slice is padding.
void tiled_convolution::stage_slice(const void* in, size_t channels, size_t column_count, float* out) const {
  const size_t out_stride = tiling_.position_stride;
  if (!in) {
    for (size_t i = 0; i < column_count; ++i) std::fill_n(out + i * out_stride, channels, 0.0f);
    return;
  }
  const auto element_size = static_cast<ptrdiff_t>(to_fp32_.source_size());
  const auto element = [&](size_t channel, size_t column) {
    const ptrdiff_t offset = static_cast<ptrdiff_t>(channel) * conv_.input.channel_stride +
                             static_cast<ptrdiff_t>(column) * conv_.input.column_stride;
    return static_cast<const std::byte*>(in) + offset * element_size;
  };
  if (conv_.input.column_stride == 1) {
    constexpr size_t channels_at_once = 64;              // so that the rows of these channels stay in L1
    for (size_t c = 0; c < channels; c += channels_at_once)
      to_fp32_.convert_transposed({.width = column_count, .height = std::min(channels_at_once, channels - c)},
                                  {element(c, 0), static_cast<size_t>(conv_.input.channel_stride)},
                                  {out + c, out_stride});
    return;
  }
  for (size_t i = 0; i < column_count; ++i)
    for (size_t c = 0; c < channels; ++c) to_fp32_.convert(1, element(c, i), out + i * out_stride + c);
}

void tiled_convolution::write_position_major_sums(const output_tile& tile, size_t panel, float* sums,
                                                  float* transposed_sums) const {
  if (conv_.output.column_stride == 1 && conv_.output.channel_stride >= 0) return store_transposed(tile, panel, sums);
  const size_t position_count = tile.position_count();
  transpose_2d(sizeof(float), {.width = channels_in_panel(panel), .height = position_count}, {sums, panel_width},
               {transposed_sums, position_count});
  write_channel_major_sums(tile, panel, transposed_sums, position_count);
}

// Returns the number of tile rows that can be stored as one row, because they are contiguous in the output: all rows or
// 1.
static size_t mergeable_row_count(const convolution& conv, const output_tile& tile) {
  const bool is_contiguous =
      conv.output.column_stride == 1 && conv.output.row_stride == static_cast<ptrdiff_t>(tile.width());
  return is_contiguous ? tile.height() : 1;
}

// Calls write_run(address in the output, index of the first position, number of positions) for each row of a tile, or
// for all rows of an image together if they are contiguous. `channel` is the output channel of the address.
template <class F>
static void for_each_output_run(const convolution& conv, const output_tile& tile, size_t channel, F&& write_run) {
  const size_t rows_per_run = mergeable_row_count(conv, tile), run_length = rows_per_run * tile.width();
  size_t first_position = 0;
  for (size_t image = tile.images.begin; image < tile.images.end; ++image)
    for (size_t y = tile.rows.begin; y < tile.rows.end; y += rows_per_run) {
      write_run(output_ptr(conv, image, channel, y, tile.columns.begin), first_position, run_length);
      first_position += run_length;
    }
}

// Positions that are processed at a time, so that their sums stay in L1.
constexpr size_t stored_positions_at_once = 128;

// Applies bias and activation to the sums [position][32] of the output channels in a weight panel, and transposes them
// directly into the output. for_each_output_run calls the lambda for each run of positions that are contiguous in the
// output: for a row of the tile, or for all its rows.
void tiled_convolution::store_transposed(const output_tile& tile, size_t panel, float* sums) const {
  const size_t first_channel = tile.group * conv_.output_channels + panel * panel_width;
  const size_t channels = channels_in_panel(panel), position_count = tile.position_count();
  apply_epilogue(first_channel, channels, position_count, sums);
  if (!from_fp32_.is_plain_copy())
    convert_elements(position_count * panel_width, VELTDataTypeFloat32, sums, conv_.output.type, sums);

  const size_t element_size = from_fp32_.destination_size(), position_size = panel_width * element_size;
  const auto* const results = reinterpret_cast<const std::byte*>(sums);
  for_each_output_run(conv_, tile, first_channel, [&](void* out, size_t first_position, size_t run_length) {
    const std::byte* const run_results = results + first_position * position_size;
    for (size_t x = 0; x < run_length; x += stored_positions_at_once)
      transpose_2d(element_size, {.width = channels, .height = std::min(stored_positions_at_once, run_length - x)},
                   {run_results + x * position_size, panel_width},
                   {static_cast<std::byte*>(out) + x * element_size, static_cast<size_t>(conv_.output.channel_stride)});
    apply_normalization(conv_, first_channel, out, run_length, channels);
  });
}

// Applies bias and activation to sums [position][panel_width].
void tiled_convolution::apply_epilogue(size_t first_channel, size_t channels, size_t position_count,
                                       float* sums) const {
  const kernel_activation activation = kernel_activation_of(conv_.activation);
  alignas(64) float bias[panel_width] = {};
  for (size_t c = 0; c < channels; ++c) {
    bias[c] = final_bias(conv_, first_channel + c);
    // Adding a bias of 0 would turn a sum of -0 into 0. So no_bias, which is -0, replaces it if sums aren't clamped.
    if (!activation.is_clamped && bias[c] == 0) bias[c] = no_bias;
  }
  for (size_t i = 0; i < position_count; i += stored_positions_at_once) {
    float* const chunk_sums = sums + i * panel_width;
    const size_t chunk_positions = std::min(stored_positions_at_once, position_count - i);
    select_kernels_for_cpu(convolution_table)
        .apply_epilogue({.sums = chunk_sums,
                         .column_count = chunk_positions,
                         .bias = bias,
                         .is_clamped = activation.is_clamped,
                         .max_value = activation.max_value});
    // The kernel has added the bias, but can't apply this activation.
    if (!activation.is_supported)
      apply_bias_and_activation(chunk_sums, conv_.activation, chunk_positions * panel_width, no_bias);
  }
}

// Computes results from the sums [output channel][position] of a weight panel, with `channel_stride` floats from one
// channel to the next. is_activated: the sums already include the bias and the activation. Stores one output channel
// after another, and then normalizes all of them together. for_each_output_run calls the lambda for each run of
// positions that are adjacent in the output: for a row of the tile, or for several rows.
void tiled_convolution::write_channel_major_sums(const output_tile& tile, size_t panel, float* sums,
                                                 size_t channel_stride, bool is_activated) const {
  const size_t first_channel = tile.group * conv_.output_channels + panel * panel_width;
  const size_t channels = channels_in_panel(panel);
  for (size_t c = 0; c < channels; ++c) {
    float* const channel_sums = sums + c * channel_stride;
    if (is_activated) write_results(tile, first_channel + c, channel_sums);
    else activate_and_write(tile, first_channel + c, channel_sums);
  }
  for_each_output_run(conv_, tile, first_channel, [&](void* results, size_t, size_t run_length) {
    apply_normalization(conv_, first_channel, results, run_length, channels);
  });
}

// Applies bias and activation to the sums of an output channel, and stores the results. If the output is fp32 and has
// long runs of contiguous positions (rows of the tile, or several rows), the activation function writes directly to the
// output, instead of to `sums`.
void tiled_convolution::activate_and_write(const output_tile& tile, size_t channel, float* sums) const {
  const float bias = final_bias(conv_, channel);
  const VELTActivationFunction function = conv_.activation.function;
  // apply_bias_and_activation writes nothing for the identity without a bias, and for a few functions that models can't
  // use, such as Gumbel. The sums then already are the results, without a bias. So functions that may write nothing
  // work in place, and write_results copies the sums to the output.
  const bool always_writes =
      is_graph_activation(function) || (function == VELTActivationFunctionIdentity && bias != 0);
  constexpr size_t min_run_length = 32;                  // shorter runs are activated together, and then stored
  const bool has_long_runs = mergeable_row_count(conv_, tile) * tile.width() >= min_run_length;
  const bool is_contiguous_fp32 = conv_.output.type == VELTDataTypeFloat32 && conv_.output.column_stride == 1;
  if (!always_writes || !has_long_runs || !is_contiguous_fp32) {
    apply_bias_and_activation(sums, conv_.activation, tile.position_count(), bias);
    return write_results(tile, channel, sums);
  }
  for_each_output_run(conv_, tile, channel, [&](void* out, size_t first_position, size_t run_length) {
    apply_bias_and_activation(VELTDataTypeFloat32, out, sums + first_position, conv_.activation, run_length, bias);
  });
}

void tiled_convolution::write_results(const output_tile& tile, size_t channel, const float* results) const {
  for_each_output_run(conv_, tile, channel, [&](void* out, size_t first_position, size_t run_length) {
    conv_.output.write_row(from_fp32_, results + first_position, run_length, out);
  });
}

}  // namespace velt
