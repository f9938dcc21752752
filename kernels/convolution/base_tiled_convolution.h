// Base class of the algorithms that have output channels in the SIMD lanes. The output is split into tiles. The input
// of a tile is staged: copied to a buffer of the thread as fp32, with contiguous channels, and with zeros for the
// padding.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <functional>

namespace velt {

inline constexpr size_t max_tile_input_floats = size_t{1} << 17;  // staged input that stays in L2
inline constexpr size_t max_tile_positions = 208;             // positions whose sums stay in L1
inline constexpr size_t min_task_macs = size_t{1} << 19;      // multiply-accumulates that are worth a separate task

// The size of the output tiles and of their staged input [image][row][column][channel]. A tile consists of whole
// images, of some rows of an image, or of some columns of a row if rows are long.
struct output_tiling {
  size_t images = 1, rows = 1, columns = 1;            // output size of a tile
  // Size of the staged input of a tile, and floats from one staged position to the next.
  size_t staged_rows = 0, staged_columns = 0, position_stride = 0;
  size_t channel_splits = 1;                           // tasks that share the output channels of a tile
  bool splits_panels = false;                          // whether the channels of a task may begin within a panel
  // Whether the staged input starts inside the input instead of with padding.
  bool skips_padding = false;

  size_t staged_floats() const { return images * staged_rows * staged_columns * position_stride; }
  size_t positions() const { return images * rows * columns; }
};

// The part of the output that a task computes. A panel consists of 32 output channels of a group.
struct output_tile {
  range images, rows, columns, panels;
  range channels;                                      // output channels in the group
  size_t group = 0;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
  size_t positions() const { return (images.end - images.begin) * height() * width(); }
};

class tiled_convolution {
 public:
  tiled_convolution(const convolution& conv, const output_tiling& plan) : conv_(conv), plan_(plan) {}

  // Calls compute(output_tile) for all tiles, in parallel if there is enough work. `macs_per_output` is the number of
  // multiply-accumulates per result.
  void parallel_tiles(size_t macs_per_output, const std::function<void(const output_tile&)>& compute) const;

  // Returns the axis with the padding that is part of the staged input of a tile.
  window_axis staged_axis(const window_axis& axis, size_t first_output) const {
    window_axis result = axis;
    if (plan_.skips_padding)
      result.padding_before = std::min(axis.padding_before, static_cast<int64_t>(first_output) * axis.step);
    return result;
  }
  // Stages the input of a tile for one of its images, as `staged_rows` x `staged_columns` positions.
  void stage_input(const output_tile& tile, size_t image, size_t staged_rows, size_t staged_columns,
                   float* staged) const;

  // Adds the bias to the sums [position][32] of a panel, applies the activation, converts the results to the type of
  // the output, and stores and normalizes them. Overwrites `sums`. `buffer` has the same size as `sums`.
  void write_position_major(const output_tile& tile, size_t panel, float* sums, float* buffer) const;
  // Does the same as write_position_major for sums [32][position]. `channel_stride` is the number of floats from one
  // channel to the next. has_epilogue: the sums already include the bias and the activation.
  void write_channel_major(const output_tile& tile, size_t panel, float* sums, size_t channel_stride,
                           bool has_epilogue = false) const;

 protected:
  const convolution& conv_;
  const output_tiling plan_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};

 private:
  void store_transposed(const output_tile& tile, size_t panel, float* sums) const;
  void stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* out) const;
};

}  // namespace velt
