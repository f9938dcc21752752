// Base class of the algorithms that have output channels in the SIMD lanes. The output is split into tiles. The input
// of a tile is staged: copied to a buffer of the thread as fp32, with contiguous channels, and with zeros for the
// padding.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <functional>

namespace velt {

inline constexpr size_t max_tile_input_floats = size_t{1} << 17;  // maximum input floats that are copied for a tile, so
                                                                  // that they stay in L2
inline constexpr size_t max_tile_positions = 208;             // maximum positions of a tile, whose sums then stay in L1
inline constexpr size_t min_task_macs = size_t{1} << 19;      // minimum multiply-accumulates that are worth a separate
                                                              // task
inline constexpr size_t narrow_tile_columns = 12;             // Tiles with at most this many columns aren't split into
                                                              // narrower ones.

// Returns the number of floats from one copied position to the next. Adds padding if the distance would be a multiple
// of 1024 bytes, which would map all positions to the same cache sets.
inline constexpr size_t position_padding = 16;
constexpr size_t padded_position_stride(size_t channels) {
  return channels % 256 == 0 ? channels + position_padding : channels;
}

// The size of the output tiles, and of the buffer [image][row][column][channel] that the input of a tile is copied to
// (staged). A tile consists of whole images, or of some rows of an image. Long rows are split into several tiles.
struct output_tiling {
  size_t tile_images = 1, tile_rows = 1, tile_columns = 1;  // the part of the output that a tile covers
  // staged_rows, staged_columns: size of the input that is copied for an image of a tile. position_stride: floats from
  // one copied position to the next.
  size_t staged_rows = 0, staged_columns = 0, position_stride = 0;
  size_t channel_splits = 1;                           // number of tasks for the channels of a tile
  bool splits_panels = false;                          // whether a task may compute only some of the 32 channels of a
                                                       // panel
  bool skips_padding = false;                          // whether the padding before the first row and column isn't
                                                       // copied

  size_t staged_floats() const { return tile_images * staged_rows * staged_columns * position_stride; }
  size_t position_count() const { return tile_images * tile_rows * tile_columns; }
};

// The part of the output that a task computes. A panel consists of 32 output channels of a group.
struct output_tile {
  range images, rows, columns, panels;
  range channels;                                      // output channels, counted from the first channel of the group
  size_t group = 0;

  size_t height() const { return rows.size(); }
  size_t width() const { return columns.size(); }
  size_t position_count() const { return images.size() * height() * width(); }
};

class tiled_convolution {
 public:
  tiled_convolution(const convolution& conv, const output_tiling& tiling) : conv_(conv), tiling_(tiling) {}

  // Calls compute_tile(output_tile) for all tiles, in parallel if there is enough work. `macs_per_output` is the number
  // of multiply-accumulates per result.
  void parallel_tiles(size_t macs_per_output, const std::function<void(const output_tile&)>& compute_tile) const;

  // If the tiling skips padding, the copied input of a tile starts with an input element instead of the padding before
  // it. Returns the axis without this padding, for a tile that begins with `first_output`.
  window_axis without_skipped_padding(const window_axis& axis, size_t first_output) const {
    window_axis result = axis;
    if (tiling_.skips_padding)
      result.padding_before = std::min(axis.padding_before, static_cast<int64_t>(first_output) * axis.step);
    return result;
  }
  // Copies the input of a tile to `staged`, for one of its images, as `staged_rows` x `staged_columns` positions.
  void stage_input(const output_tile& tile, size_t image, size_t staged_rows, size_t staged_columns,
                   float* staged) const;

  // Computes results from the sums [position][32] of the 32 output channels in a weight panel: adds the bias, applies
  // the activation, converts the results to the type of the output, stores and normalizes them. Overwrites `sums`.
  // `transposed_sums` is a scratch buffer of the same size.
  void write_position_major_sums(const output_tile& tile, size_t panel, float* sums, float* transposed_sums) const;
  // Computes results from sums like write_position_major_sums, but for the layout [32][position]. `channel_stride` is
  // the number of floats from one channel to the next. is_activated: the sums already include the bias and the
  // activation.
  void write_channel_major_sums(const output_tile& tile, size_t panel, float* sums, size_t channel_stride,
                                bool is_activated = false) const;

 protected:
  // The last panel may have fewer than 32 output channels.
  size_t channels_in_panel(size_t panel) const {
    return std::min(panel_width, conv_.output_channels - panel * panel_width);
  }

  const convolution& conv_;
  const output_tiling tiling_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};

 private:
  output_tile tile_of_task(size_t task) const;
  void stage_row(size_t image, size_t channel, size_t row, size_t first_column, size_t column_count, float* out) const;
  void stage_slice(const void* in, size_t channels, size_t column_count, float* out) const;
  void store_transposed(const output_tile& tile, size_t panel, float* sums) const;
  void apply_epilogue(size_t first_channel, size_t channels, size_t position_count, float* sums) const;
  void activate_and_write(const output_tile& tile, size_t channel, float* sums) const;
  void write_results(const output_tile& tile, size_t channel, const float* results) const;
};

}  // namespace velt
