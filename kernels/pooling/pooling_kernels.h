// Kernels for pooling.h. Strides are in elements. Rows lie along the innermost dimension.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <vector>

namespace velt {

// How the elements of a window are reduced: to their maximum, or to their sum.
struct pool_function {
  bool is_sum = false;
  bool has_divisor = false;              // sums are divided as `pool_divisor` says
  bool uses_squares = false;             // adds the squares of the elements, and returns the root of the sum
  static const pool_function maximum, average, l2;
};
inline constexpr pool_function pool_function::maximum{}, pool_function::average{.is_sum = true, .has_divisor = true},
    pool_function::l2{.is_sum = true, .uses_squares = true};

// The order in which the elements of a window are added: row by row, or column by column from the first row to the
// last. In both, the depth is the innermost loop.
enum class pool_order : uint8_t { rows, columns };

// Strides of the dimensions, and the distance between images.
struct pool_strides { ptrdiff_t depth = 0, row = 0, column = 1, image = 0; };

struct pool_axes { window_axis depth, rows, columns; };

// The input of the windows of some outputs, as fp32 and with padding.
//
// Along each axis, elements are grouped by phases. The first phase has the elements 0, step, 2 * step and so on, the
// next one the elements that follow them: 0 3 6, 1 4 7, 2 5 8 at a step of 3. So the elements that adjacent windows
// read for the same tap are contiguous, even across planes. Results overwrite the first elements of the windows.
struct packed_windows {
  struct axis : window_axis {
    int64_t stride = 1, phase_stride = 0;  // between the elements of a phase; between phases
    constexpr int64_t phase_count() const { return std::min(step, window_span(*this)); }
    constexpr int64_t phase_length() const {
      return step == 1 ? out + window_span(*this) - 1 : out + (window_span(*this) - 1) / step;
    }
    constexpr int64_t offset(int64_t i) const {
      return step == 1 ? i * stride : i % step * phase_stride + i / step * stride;
    }
  };
  axis depth, rows, columns;
  float* data = nullptr;
};
inline constexpr int64_t pool_block = 16;                // floats in a block, which is also how many may be written
                                                         // after the end of a phase

// The epilogue of sums. They are multiplied by `factor`. If there are scales, sums are then divided by the scale of
// their position along each axis. With `takes_roots`, the result is the square root.
struct pool_scale {
  float factor = 1;
  bool takes_roots = false;
  const float *depth_scales = nullptr, *row_scales = nullptr, *column_scales = nullptr;
};

// How the sums of four blocks of windows are computed at a time. The blocks are one below the other or in one row. If
// blocks share elements, each element is loaded once.
struct pool_sum_plan {
  // adds the next `count` taps to the blocks from `first_block` to `end_block` - 1
  struct tap_range { int32_t count; uint8_t first_block, end_block; };
  std::vector<tap_range> tap_ranges;
  std::vector<int32_t> offsets;
  int64_t block_stride = 0;              // distance of blocks that share no elements; these have no tap ranges
  bool is_vertical = false;
  bool adds_pairs = false;               // four taps are added as (0 + 1) + (2 + 3)
  int64_t divisors_offset = 0;           // where packed_windows::data has capacity for the divisors of a row
};

// Where results are stored.
struct pool_output {
  void* data;
  pool_strides strides;
  pool_axes axes;                        // their steps may be larger than those of the packed windows
  pool_scale scale;
  bool is_fp16;                          // the output is fp16, not fp32
};

// The arguments of kernels that read images in place.
struct pool_arguments {
  const void* in;
  pool_strides in_strides;
  size_t image_count;
  pool_function function;
  pool_order order;                      // of sums
  bool ignores_nans;                     // of maxima
  pool_output output;                    // of the first image
};

// The arguments for finding the first maximum of each window, for one row of outputs.
struct pool_argmax {
  const void* in;                        // a plane
  ptrdiff_t in_row_stride, in_column_stride;
  const window_axis &rows, &columns;
  int64_t output_row;                    // index of the row of outputs
  // The results: the maximum of each window, and its offset in a plane with the strides `row_stride` and
  // `column_stride`. The offset is -1 if no element is larger than -infinity.
  float* maxima;
  int64_t* offsets;
  ptrdiff_t row_stride, column_stride;
};

// Which windows a block of adjacent elements belongs to. Element k belongs to window `first_window` + window_offset[k]
// if bit k of `covered` is set, and otherwise to none.
struct alignas(64) block_windows { int32_t window_offset[pool_block], first_window; uint32_t covered; };

// The arguments for writing the value of each window to all of its elements. Windows don't overlap. Elements outside of
// all windows get 0.
struct pool_window_broadcast {
  const float* window_values;            // row-major; up to `pool_block` more values are read
  float* plane;
  ptrdiff_t row_stride;
  const window_axis &rows, &columns;
  const block_windows* blocks;           // for the columns
  bool accumulates;                      // adds to the values in the plane
  float factor = 1;                      // of all values
};

// Kernels for one type of input elements.
struct pool_type_kernels {
  // Pools windows of 2 to 4 elements in contiguous rows. The scale has factors for the sums along each row, and factors
  // for the sums of rows. If it has only `factor`, sums are added element by element, and the step is 2.
  void (*pool_small_windows)(const pool_arguments&);
  void (*pool_directly)(const pool_arguments&);
  void (*pack_windows)(const packed_windows&, const void* in, const pool_strides&, pool_function);
  // out[i] = the maximum of element i of all rows.
  void (*elementwise_max)(const void* rows, int64_t row_count, ptrdiff_t row_stride, float* out, int64_t n);
  float (*sum)(const void* elements, size_t n);
  float (*find_maximum)(const void* elements, size_t n);
};
using pool_types = type_list<float, half, bf16>;
struct pool_kernels {
  pool_type_kernels for_type[pool_types::size];
  void (*store_output)(const packed_windows&, const pool_output&);
  void (*reduce_maxima)(const packed_windows&, pool_order);
  // x[i] = the maximum of the window that begins at x[i * step], for n windows. Reads and writes whole blocks.
  void (*max_over_columns)(const window_axis&, float* x, int64_t n);
  void (*reduce_sums)(const packed_windows&, const pool_sum_plan&, const pool_scale&);
};
struct pool_gradient_kernels {
  void (*find_argmax[pool_types::size])(const pool_argmax&);
  // Adds values[i], values[i + 1] and so on to element i of the row: `taps` values, one by one.
  void (*add_window_sums)(float* row, const float* values, size_t n, int64_t taps);
  void (*broadcast_to_windows)(const pool_window_broadcast&);
};

VELT_BUILDS(pool_kernels, pool_table);
VELT_BUILDS(pool_gradient_kernels, pool_gradient_table);

}  // namespace velt
