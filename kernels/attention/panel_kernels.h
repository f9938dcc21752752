// Steps of fp16 attention on panels. A panel has 64 rows of a matrix, with element (row, column) at column * 64 + row.
// Elements are fp32, but every result is rounded to fp16.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t panel_rows = 64;

struct panel_kernels {
  void (*round)(float* x, size_t n);
  void (*add)(float* x, const float* y, size_t n);       // doesn't round the sum
  // Replaces scores by their softmax, with a column for each key. Multiplies them by `scale` first, unless it is null.
  // The exponential function has an error of up to 0.24 percent, which is part of the expected results.
  void (*softmax)(float* panel, size_t keys, const float* scale);
  // RMS normalization: divides every row by its root mean square, and multiplies column c by scale[c]. `epsilon` is
  // added to the sum of squares.
  void (*normalise)(float* panel, size_t columns, const half* scale, float epsilon);
  // Applies a rotary embedding to pairs of adjacent columns, and multiplies the result by `scale`. Only the first
  // `row_count` rows, rounded up to 16, are processed. The tables have blocks of 32 rows: the angle of (row, column) is
  // at row / 32 * 32 * columns + column * 32 + row % 32.
  void (*rotate)(float* panel, size_t columns, const half* cos, const half* sin, size_t row_count, float scale);
  // Multiplies each row by the sigmoid of its gate.
  void (*gate)(float* panel, size_t columns, const float* gates);
  // Stores softmax(scores * scale) in `weights`, with the same exponential function, and overwrites the scores. Returns
  // false, without writing weights, if all exponentials are 0.
  bool (*softmax_row)(half* weights, float* scores, size_t n, float scale);
};

VELT_BUILDS(panel_kernels, panel_table);

}  // namespace velt
