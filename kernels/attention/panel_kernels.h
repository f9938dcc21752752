// Kernels of fused fp16 attention, which process panels. A panel holds 64 rows of a matrix, with element (row, column)
// at column * 64 + row. Elements are fp32, but all results are rounded to fp16.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t panel_rows = 64;

struct panel_kernels {
  void (*round_values)(float* x, size_t n);
  void (*add_values)(float* x, const float* y, size_t n);  // adds without rounding to fp16
  // Computes the softmax of each row of scores. A column has the scores for one key. The scores are multiplied by
  // `scale` first, unless it is null. The exponential function has an error of up to 0.24 percent, which is part of the
  // expected results.
  void (*softmax_rows)(float* panel, size_t keys, const float* scale);
  // Divides every row by its root mean square ("RMS normalization"), and multiplies column c by scale[c]. `epsilon` is
  // added to the sum of squares.
  void (*rms_normalize_rows)(float* panel, size_t columns, const half* scale, float epsilon);
  // Applies a rotary embedding to pairs of adjacent columns, and multiplies the result by `scale`. Only processes the
  // first `row_count` rows, rounded up to a multiple of 16. `cos` and `sin` consist of blocks of 32 rows: the value for
  // (row, column) is at row / 32 * 32 * columns + column * 32 + row % 32.
  void (*rotate_rows)(float* panel, size_t columns, const half* cos, const half* sin, size_t row_count,
                      float scale);
  // Multiplies each row by the sigmoid of its value in `gates`.
  void (*scale_rows_by_gates)(float* panel, size_t columns, const float* gates);
  // Stores softmax(scores * scale) for a single row in `weights`. Uses the same exponential function as `softmax_rows`,
  // except for the last n % 16 scores, whose exponentials are exact. Overwrites the scores. If all exponentials are 0,
  // returns false and doesn't write `weights`.
  bool (*softmax_row)(half* weights, float* scores, size_t n, float scale);
};

VELT_BUILDS(panel_kernels, panel_table);

}  // namespace velt
