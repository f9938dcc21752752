// Partitions convolutions for algorithms that have output channels in the SIMD lanes. The output is split into bands,
// whose input is copied with contiguous channels.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <functional>

namespace velt {

inline constexpr size_t max_strip_floats = size_t{1} << 17;   // stays in L2
inline constexpr size_t max_positions = 208;                  // summed at a time: their sums stay in L1
inline constexpr size_t min_task_macs = size_t{1} << 19;      // worth a task of its own

// A band is the part of the output that is computed at a time: some rows of some images, or some columns of these if
// rows are long. Its input is staged as a strip, [image][row][column][channel], with zeros for the padding.
struct band_plan {
  size_t images = 1, rows = 1, columns = 1;            // of the output
  size_t strip_rows = 0, strip_columns = 0, position_stride = 0;  // position_stride: floats from one position of the
                                                                  // strip to the next

  size_t channel_splits = 1;                           // tasks that share the output channels of a band
  bool splits_panels = false;                          // whether a task may begin within a panel
  bool skips_padding = false;                          // then strips begin inside the input, not with padding

  size_t strip_floats() const { return images * strip_rows * strip_columns * position_stride; }
  size_t positions() const { return images * rows * columns; }
};

// The part of the output that a task computes. A panel has 32 output channels of the group.
struct band {
  range images, rows, columns, panels;
  range channels;                                      // output channels of the group
  size_t group = 0;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
  size_t positions() const { return (images.end - images.begin) * height() * width(); }
};

class band_convolution {
 public:
  band_convolution(const convolution& conv, const band_plan& plan) : conv_(conv), plan_(plan) {}

  // Calls compute(band) for all bands, on several threads if there is enough work. `macs` is the number of
  // multiply-accumulates for each position and output channel.
  void parallel_bands(size_t macs, const std::function<void(const band&)>& compute) const;

  // Returns an axis with the padding that the strip of a band includes.
  window_axis staged_axis(const window_axis& axis, size_t first_output) const {
    window_axis result = axis;
    if (plan_.skips_padding) result.before = std::min(axis.before, static_cast<int64_t>(first_output) * axis.step);
    return result;
  }
  // Copies the input of one image of the band to a strip with the given number of rows and columns.
  void stage_input(const band& b, size_t image, size_t strip_rows, size_t strip_columns, float* strip) const;

  // Computes the results of a panel from its sums [position][32]: adds the bias, applies the activation, converts them
  // to the output's type, stores and normalizes them. Overwrites the sums. `buffer` has the size of `sums`.
  void finish_position_major(const band& b, size_t panel, float* sums, float* buffer) const;
  // Does the same for sums [32][position], with `channel_stride` floats from one channel to the next. With
  // `has_epilogue`, the bias and the activation have already been applied.
  void finish_channel_major(const band& b, size_t panel, float* sums, size_t channel_stride,
                            bool has_epilogue = false) const;

 protected:
  const convolution& conv_;
  const band_plan plan_;
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};

 private:
  void store_transposed(const band& b, size_t panel, float* sums) const;
  void stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* out) const;
};

}  // namespace velt
