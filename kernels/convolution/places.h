// The order of terms called `by_place`. Blocks begin at the end of rows, images and channels: what is left over at
// their start adds input channel by input channel, all else kernel row by kernel row. Left over are the first
// `outputs % 4` channels and, in the first `width % 16` columns, the first `outputs % 16`, or all of them in the first
// `height % 6` rows.
#pragma once

#include "kernels/convolution/gaps.h"

#include <algorithm>

namespace velt {

class place_order {
 public:
  explicit constexpr place_order(const convolution& of)
      : outputs_(of.outputs), width_(static_cast<size_t>(of.columns.out)), height_(static_cast<size_t>(of.rows.out)) {
    // Where rows follow each other on both sides, they are one long row.
    const bool is_dense = of.input.row == elements_of(of.columns, of.column_gap) * of.input.column &&
                          (of.output.type != VELTDataTypeFloat32 || of.output.row == of.columns.out);
    if (!is_dense || of.columns.window != 1 || of.rows.step != 1 || of.columns.in != of.columns.out * of.columns.step)
      return;
    row_ = width_;
    width_ *= height_;
    height_ = 1;
  }

  // The same for every `row_step`th row and `column_step`th column of the output, seen as an output of their own.
  constexpr place_order part(size_t first_row, size_t row_step, size_t first_column, size_t column_step) const {
    place_order result = *this;
    result.first_row_ = first_row, result.row_step_ = row_step;
    result.first_column_ = first_column, result.column_step_ = column_step;
    return result;
  }

  // So many output channels, from the first one on, add input channel by input channel, the others kernel row by kernel
  // row.
  constexpr size_t channels_at(size_t y, size_t x) const {
    y = first_row_ + y * row_step_, x = first_column_ + x * column_step_;
    if (x + y * row_ >= width_ % 16) return channels_everywhere();
    return row_ || y < height_ % 6 ? outputs_ : outputs_ % 16;
  }
  // The same, told by boxes: f(channels, rows, columns) is called for as many from the first ones on. They overlap. Not
  // for long rows, nor for parts.
  template <class F> constexpr void for_each_box(F&& f) const {
    f(outputs_ % 4, height_, width_);
    f(outputs_ % 16, height_, width_ % 16);
    f(outputs_, height_ % 6, width_ % 16);
  }
  // The least that `channels_at` answers for any place, and the most from a row on.
  constexpr size_t channels_everywhere() const { return outputs_ % 4; }
  constexpr size_t channels_from(size_t y) const {
    y = first_row_ + y * row_step_;
    if (y * row_ >= width_ % 16) return channels_everywhere();
    return row_ || y < height_ % 6 ? outputs_ : outputs_ % 16;
  }

 private:
  size_t outputs_, width_, height_, row_ = 0;
  size_t first_row_ = 0, row_step_ = 1, first_column_ = 0, column_step_ = 1;
};

constexpr place_order places_of(const convolution& of) { return of.places ? *of.places : place_order(of); }

}  // namespace velt
