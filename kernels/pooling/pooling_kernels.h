// The loops behind `pooling.h`. Distances count elements; lines lie along the innermost dimension.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>

namespace velt {

enum class pool_function : uint8_t { maximum, average, l2 };       // the order of the tables

// The order in which sums take the elements of a window: line by line; column by column, each from the first line to
// the last and innermost through the depth; or (0 + 1) + (2 + 3) for windows of four elements in a line.
enum class pool_order : uint8_t { lines, columns, pairs };

// One line of outputs.
struct pool_line {
  struct part { int64_t count = 1; ptrdiff_t distance = 0; };
  const void* in;                        // the first line of the input that the windows reach
  part depth, lines;                     // all that they reach
  void* out;
  ptrdiff_t in_column, out_column;       // distances along a line
  const window_axis& columns;
  // Sums are multiplied by the factor, then divided by the divisor and by one of these numbers for each output, if there
  // are any.
  float factor, divisor;
  const float* column_divisors;
  pool_order order;
};

// A plane whose windows are reduced along each line first. Windows are those of the kernel, in both directions; lines
// have no gaps.
struct pool_plane {
  const void* in;
  void* out;
  ptrdiff_t in_line, out_line;
  const window_axis &rows, &columns;
  // What sums along a line, and then sums of these, are multiplied by: a number for each column and row of outputs.
  const float *column_factors, *row_factors;
  // For `narrow` these are divisors, and there may be none; all sums are multiplied by one factor before.
  float factor = 1;
  pool_order order = pool_order::lines;
};

// Maxima of large windows. The largest elements of 2, 4... neighbours are found from those of half as many, for the
// whole plane at once, so that a window of n elements in a line takes log2(n) steps.
struct pool_maxima {
  const void* in;
  void* out;
  ptrdiff_t in_line, out_line, out_column;
  const window_axis &rows, &columns;
  bool lines_first;                      // of equal elements, that in the first line is the maximum
  float* room;                           // for `maxima_room` floats
};
// All that the windows reach, and what vectors read behind it.
constexpr int64_t span(const window_axis& axis) { return (axis.out - 1) * axis.step + reach(axis); }
constexpr int64_t maxima_room(const window_axis& rows, const window_axis& columns) {
  return (span(rows) + reach(rows)) * span(columns) + reach(columns) + 16;
}

// Which element of each window is the first of its largest ones, for one line of outputs.
struct pool_taps {
  const void* in;                        // the plane
  ptrdiff_t in_line, in_column;
  const window_axis &rows, &columns;
  int64_t row;                           // of outputs
  // The element, and its number in the window, line by line; -1 where none is larger than -infinity.
  float *most, *taps;
};

// Adds from[i], from[i + distance], ... to each element of a row, `taps` of them one after another.
struct pool_shares {
  float* row;
  const float* from;
  size_t n;
  int64_t taps, distance;
};

inline constexpr int64_t narrow_columns = 8;             // of outputs

struct pool_kernels {
  void (*scan)(const pool_line&);
  using of_planes = void (*)(const pool_plane&);
  of_planes by_lines[3][2], narrow[3][2];              // [window - 2][step - 1]; narrow: up to `narrow_columns`
};
struct pool_functions {
  pool_kernels of[3];                                  // [function]
  void (*maxima)(const pool_maxima&);
  void (*find_taps)(const pool_taps&);
  float (*sum)(const void* elements, size_t n);
};
// From fp32 and from fp16 to the same type, from fp16 and from bf16 to fp32.
struct pool_table {
  pool_functions types[4];
  void (*add_shares)(const pool_shares&), (*add_shares_bf16)(const pool_shares&);      // whose sums are rounded to bf16
};

namespace sse { extern const pool_table pool_kernels_of; }
namespace avx { extern const pool_table pool_kernels_of; }
namespace avx512 { extern const pool_table pool_kernels_of; }
inline constexpr builds pool_kernels_of{sse::pool_kernels_of, avx::pool_kernels_of, avx512::pool_kernels_of};

}  // namespace velt
