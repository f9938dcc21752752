// The order of terms called `by_place`: which of two orders a sum has depends on the place of its result. Most sums go
// kernel row by kernel row, and these go input channel by input channel:
//   - those of the first `outputs % 4` channels,
//   - in the first `width % 16` columns, those of the first `outputs % 16` channels,
//   - where these columns cross the first `height % 6` rows, those of all channels.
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

  // For a convolution whose output is every `row_step`th row and `column_step`th column of this one.
  constexpr place_order part(size_t first_row, size_t row_step, size_t first_column, size_t column_step) const {
    place_order result = *this;
    result.first_row_ = first_row, result.row_step_ = row_step;
    result.first_column_ = first_column, result.column_step_ = column_step;
    return result;
  }

  // So many output channels, from the first one on, go input channel by input channel at this place.
  constexpr size_t channels_at(size_t y, size_t x) const {
    y = first_row_ + y * row_step_, x = first_column_ + x * column_step_;
    if (x + y * row_ >= width_ % 16) return channels_everywhere();
    return row_ || y < height_ % 6 ? outputs_ : outputs_ % 16;
  }
  // Calls f(channels, rows, columns) for boxes that begin at the first of each, overlap, and together are all places
  // that go so. Not for parts, nor where rows are one long row.
  template <class F> constexpr void for_each_box(F&& f) const {
    f(outputs_ % 4, height_, width_);
    f(outputs_ % 16, height_, width_ % 16);
    f(outputs_, height_ % 6, width_ % 16);
  }
  // The least that `channels_at` answers anywhere, and the most that it answers in a row and those behind it.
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
