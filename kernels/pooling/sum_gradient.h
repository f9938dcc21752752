// Gradients of sums and averages: each element of a plane gets the sum of the values of all windows that contain it.
//
//   const sum_gradient gradient(rows, columns);
//   gradient.distribute(window_values, factor, plane, row_stride, accumulates, rounds_to_bf16);
#pragma once

#include "kernels/pooling/pooling_kernels.h"

#include <vector>

namespace velt {

class sum_gradient {
 public:
  // Dilation isn't supported. If windows overlap, an element adds a value for each position where a window that
  // contains the element could begin. Where no window begins, it adds `gap_value`.
  sum_gradient(const window_axis& rows, const window_axis& columns, float gap_value = 0);

  // Adds the value of each window, multiplied by `factor`, to the elements of the window. `window_values` is row-major;
  // up to `pool_block` more values are read. Values are added in the order of the windows: to the old value of the
  // element if `accumulates` is set, and otherwise to 0. With `rounds_to_bf16`, the sum is rounded to bf16 after each
  // addition.
  void distribute(const float* window_values, float factor, float* plane, ptrdiff_t row_stride, bool accumulates,
                  bool rounds_to_bf16) const;

 private:
  void add_to_row(float* row, const float* shifted, bool rounds_to_bf16) const;

  const window_axis rows_, columns_;
  const float gap_value_;
  std::vector<block_windows> blocks_;                    // empty if windows overlap
};

}  // namespace velt
