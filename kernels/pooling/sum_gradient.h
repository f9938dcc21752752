// Computes the gradient of pooling with sums or averages: each element of the input gets the sum of the gradients
// (`window_values`) of all windows that contain it.
//
//   const sum_gradient gradient(y_axis, x_axis);
//   gradient.distribute_window_values(window_values, plane, row_stride, {.factor = 0.25f});
#pragma once

#include "foundation/call_memory.h"
#include "kernels/pooling/pooling_kernels.h"

namespace velt {

class sum_gradient {
 public:
  // Windows must not be dilated. If windows overlap, `gap_value` is added to an element once for each position in a row
  // at which a window that contains the element could begin, but none does.
  sum_gradient(const window_axis& y_axis, const window_axis& x_axis, float gap_value = 0);

  struct options {
    float factor = 1;                    // multiplies all window values
    bool accumulates = false;            // adds to the old elements of the plane instead of 0
    bool rounds_to_bf16 = false;         // rounds to bf16 after each addition
  };
  // Adds the value of each window to all elements of the window, in the order of the windows. `window_values` is
  // row-major, and up to `floats_per_vector` more values are read.
  void distribute_window_values(const float* window_values, float* plane, ptrdiff_t row_stride,
                                const options& options) const;
  void distribute_window_values(const float* window_values, float* plane, ptrdiff_t row_stride) const {
    distribute_window_values(window_values, plane, row_stride, options{});
  }

 private:
  void add_overlapping_windows(const float* window_values, float* plane, ptrdiff_t row_stride,
                               const options& options) const;
  void add_windows_to_row(float* row, const float* dilated_values, bool rounds_to_bf16) const;

  const window_axis y_axis_, x_axis_;
  const float gap_value_;
  call_vector<block_windows> blocks_;                    // only for windows that don't overlap, and else empty
};

}  // namespace velt
