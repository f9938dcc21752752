// The loops behind `pooling.h`. Distances count elements; lines lie along the innermost dimension.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <vector>

namespace velt {

enum class pool_function : uint8_t { maximum, average, l2 };       // the order of the tables

// The order in which sums take the elements of a window: line by line, or column by column, each from the first line
// to the last and innermost through the depth.
enum class pool_order : uint8_t { lines, columns };

// Distances between neighbouring elements.
struct pool_strides { ptrdiff_t depth = 0, line = 0, column = 1; };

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

// Windows whose elements are laid out in a room first, as floats and with the padding. Along each axis those come first
// that lie whole steps from the first one, then their neighbours, which are the next phase, and so on. So whatever
// neighbouring windows have at one place lies side by side. Four blocks of them are joined at a time, below one another
// or in one line. They share most elements, and each is read once.
struct pool_windows {
  // `count` elements that the blocks from `first` to `end` join.
  struct run { int32_t count; uint8_t first, end; };
  const void* in;
  void* out;
  pool_strides in_strides, out_strides;
  const window_axis &depth, &rows, &columns;
  const std::vector<run>& runs;
  const int32_t* taps;                   // where the elements lie for the first blocks of the room, in order
  // Distances in the room: from line to line, from plane to plane, and from one phase to the next.
  struct room_distances { int64_t line, plane, column_phase, row_phase, depth_phase; } distances;
  float factor;                          // as for `pool_line`; divisors are given for all or for none
  const float *depth_divisors, *row_divisors, *column_divisors;
  bool in_pairs;                         // windows have four elements, summed as (0 + 1) + (2 + 3)
  bool goes_down;                        // the four blocks lie below one another
  float* room;
};
constexpr int64_t phases_of(const window_axis& axis) { return std::min(axis.step, reach(axis)); }
constexpr int64_t places_of(const window_axis& axis) { return axis.out + (reach(axis) - 1) / axis.step; }

// Maxima of large windows. The largest elements of 2, 4... neighbours are found from those of half as many, for
// whole planes at once, so that a window of n elements in a line takes log2(n) steps.
struct pool_maxima {
  const void* in;
  void* out;
  pool_strides in_strides, out_strides;  // columns of the input are neighbours
  const window_axis &depth, &rows, &columns;
  bool lines_first;                      // of equal elements, that in the first line is the maximum
  float* room;                           // for `maxima_room` floats
};
// All that the windows reach, and what vectors read behind it.
constexpr int64_t span(const window_axis& axis) { return (axis.out - 1) * axis.step + reach(axis); }
constexpr int64_t maxima_plane(const window_axis& rows, const window_axis& columns) {
  return span(rows) * span(columns) + 16;
}
constexpr int64_t maxima_room(const window_axis& depth, const window_axis& rows, const window_axis& columns) {
  return span(depth) * maxima_plane(rows, columns) + reach(rows) * span(columns) + reach(columns);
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
  void (*join_taps)(const pool_windows&);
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
