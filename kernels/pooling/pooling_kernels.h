// The loops behind `pooling.h`. Distances count elements; lines lie along the innermost dimension.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <vector>

namespace velt {

// What becomes of the elements of a window: the largest one is taken, or all are added.
struct pool_function {
  bool adds = false;
  bool divides = false;                  // sums, as `pool_divisor` says
  bool squares = false;                  // what is added, and takes the root at the end
  static const pool_function maximum, average, l2;
};
inline constexpr pool_function pool_function::maximum{}, pool_function::average{.adds = true, .divides = true},
    pool_function::l2{.adds = true, .squares = true};

// The order in which sums take the elements of a window: line by line, or column by column, each from the first line
// to the last and innermost through the depth.
enum class pool_order : uint8_t { lines, columns };

// Distances between neighbouring elements, and between images.
struct pool_strides { ptrdiff_t depth = 0, line = 0, column = 1, image = 0; };

struct pool_axes { window_axis depth, rows, columns; };

// What the windows of some outputs see, as floats and with the padding. Along each axis those elements come first that
// lie whole steps from the first one, then their neighbours, which are the next phase, and so on: 0 3 6, 1 4 7, 2 5 8
// at a step of 3. So whatever neighbouring windows have at one place lies side by side, from plane to plane, too.
// Results replace the first elements of windows.
struct pool_room {
  struct axis : window_axis {
    int64_t distance = 1, phase = 0;     // from one element of a phase to the next, and from phase to phase
    constexpr int64_t phases() const { return std::min(step, window_span(*this)); }
    constexpr int64_t places() const {
      return step == 1 ? out + window_span(*this) - 1 : out + (window_span(*this) - 1) / step;
    }
    constexpr int64_t place(int64_t i) const {
      return step == 1 ? i * distance : i % step * phase + i / step * distance;
    }
  };
  axis depth, rows, columns;
  float* data = nullptr;
};
inline constexpr int64_t pool_block = 16;                // floats that may be written behind a phase

// Sums are multiplied by the factor, divided by a number for each output along the axes if there are any, and replaced
// by their roots if this says so.
struct pool_scale {
  float factor = 1;
  bool roots = false;
  const float *depth = nullptr, *rows = nullptr, *columns = nullptr;
};

// The order in which four blocks of windows take their elements. They lie below one another or in one line. Where they
// share elements, each is read once.
struct pool_sums {
  struct run { int32_t count; uint8_t first, end; };     // so many elements for the blocks from `first` to `end`
  std::vector<run> runs;
  std::vector<int32_t> places;
  int64_t apart = 0;                     // blocks that share nothing lie so far apart, and have no runs
  bool goes_down = false;
  bool in_pairs = false;                 // four elements are summed as (0 + 1) + (2 + 3)
  int64_t divisors = 0;                  // where the room has memory for those of a line
};

// Where results go.
struct pool_results {
  void* out;
  pool_strides strides;
  pool_axes axes;                        // whose steps may be larger than those in the room
  pool_scale scale;
  bool narrows;                          // they are fp16, not fp32
};

// The windows of some images.
struct pool_call {
  const void* in;
  pool_strides strides;
  size_t images;
  pool_function function;
  pool_order order;                      // of sums
  bool leaves_out_nans;                  // of maxima
  pool_results results;                  // of the first image
};

// Which element of each window is the first of its largest ones, for one line of outputs.
struct pool_taps {
  const void* in;                        // the plane
  ptrdiff_t in_line, in_column;
  const window_axis &rows, &columns;
  int64_t row;                           // of outputs
  // The element, and its distance from the first one of a plane whose neighbours lie so far apart; -1 where none is
  // larger than -infinity.
  float* most;
  int64_t* places;
  ptrdiff_t line, column;
};

// Which windows a block of neighbouring elements lies in: the first one, and how many windows further on each element
// is. Elements that lie in any have a bit.
struct alignas(64) block_windows { int32_t further[pool_block], first; uint32_t seen; };

// Windows that don't overlap give a number each to all of their elements. The other elements get 0.
struct pool_repeats {
  const float* of_windows;               // line by line; up to `pool_block` more are read
  float* plane;
  ptrdiff_t line;
  const window_axis &rows, &columns;
  const block_windows* blocks;           // of the columns
  bool adds;                             // to what the plane holds
  float factor = 1;                      // of all numbers
};

// What reads elements of a type.
struct pool_functions {
  // Small windows in lines without gaps. The scale has factors for sums along each line, and then for sums of these.
  // If it has only one for all, sums take element after element, at steps of 2.
  void (*by_lines)(const pool_call&);
  void (*one_by_one)(const pool_call&);
  void (*lay_out)(const pool_room&, const void* in, const pool_strides&, pool_function);
  // to[i] = the largest element i of some lines, which lie `apart` elements from each other.
  void (*join_lines)(const void* first, int64_t lines, ptrdiff_t apart, float* to, int64_t n);
  float (*sum)(const void* elements, size_t n);
  float (*largest)(const void* elements, size_t n);
};
using pool_types = type_list<float, half, bf16>;
struct pool_table {
  pool_functions of[pool_types::size];
  void (*write)(const pool_room&, const pool_results&);
  void (*join_maxima)(const pool_room&, pool_order);
  // x[i] = the largest element of the window that begins at x[i * step], for n windows. Whole blocks are read and
  // written.
  void (*join_columns)(const window_axis&, float* x, int64_t n);
  void (*join_sums)(const pool_room&, const pool_sums&, const pool_scale&);
};
struct pool_gradient_table {
  void (*find_taps[pool_types::size])(const pool_taps&);
  // Adds from[i], from[i + 1], ... to each element of a row, `taps` of them one after another.
  void (*add_shares)(float* row, const float* from, size_t n, int64_t taps);
  void (*repeat)(const pool_repeats&);
};

VELT_BUILDS(pool_table, pool_kernels_of);
VELT_BUILDS(pool_gradient_table, pool_gradients_of);

}  // namespace velt
