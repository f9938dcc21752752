// Steps of half-precision attention on panels: 64 rows of a matrix, of which (row, column) is at column * 64 + row.
// Numbers are fp32, but every result is rounded to fp16.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t panel_rows = 64;

struct panel_kernels {
  void (*round)(float* x, size_t n);
  void (*add)(float* x, const float* y, size_t n);       // the one sum that is not rounded
  // A column for each key: scores become weights. They are multiplied by `scale` before, unless it is null. The
  // exponential is a rough one, to 0.24 percent, and results depend on it.
  void (*softmax)(float* panel, size_t keys, const float* scale);
  // Every row is divided by the root of its mean square, and column c multiplied by scale[c]. `epsilon` is added to the
  // sum of the squares.
  void (*normalise)(float* panel, size_t columns, const half* scale, float epsilon);
  // Turns pairs of columns, and multiplies them by `scale`. The angle of (row, column) is in tables of 32 rows each, at
  // row / 32 * 32 * columns + column * 32 + row % 32. Only the first `rows` are read and turned, rounded up to 16.
  void (*rotate)(float* panel, size_t columns, const half* cos, const half* sin, size_t rows, float scale);
  // Every row times the sigmoid of its gate.
  void (*gate)(float* panel, size_t columns, const float* gates);
  // weights[i] = softmax of scores[i] * scale, with the same exponential; the scores are overwritten. False, with no
  // weight written, when all exponentials are 0.
  bool (*softmax_row)(half* weights, float* scores, size_t n, float scale);
};

VELT_BUILDS(panel_kernels, panel_table);

}  // namespace velt
