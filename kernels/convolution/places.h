// Layers whose blocks begin at the end of rows, images and channels: what is left over at their start adds its terms in
// another order.
#pragma once

#include "kernels/convolution/convolution.h"

namespace velt {

class place_order {
 public:
  explicit constexpr place_order(const convolution& of)
      : outputs_(of.outputs), width_(static_cast<size_t>(of.columns.out)), height_(static_cast<size_t>(of.rows.out)) {
    // Where rows follow each other on both sides, they are one long row.
    const bool is_dense = of.input.row == of.columns.in * of.input.column &&
                          (of.output.type != VELTDataTypeFloat32 || of.output.row == of.columns.out);
    if (!is_dense || of.columns.window != 1 || of.rows.step != 1 || of.columns.in != of.columns.out * of.columns.step)
      return;
    row_ = width_;
    width_ *= height_;
    height_ = 1;
  }

  // So many output channels, from the first one on, add input channel by input channel, the others kernel row by kernel
  // row.
  constexpr size_t channels_at(size_t y, size_t x) const {
    if (x + y * row_ >= width_ % 16) return outputs_ % 4;
    return row_ || y < height_ % 6 ? outputs_ : outputs_ % 16;
  }

 private:
  size_t outputs_, width_, height_, row_ = 0;
};

}  // namespace velt
