// The kernels that pooling.h uses, for each instruction set, and their arguments. Strides are in elements. A row has
// the elements along the innermost dimension.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>

namespace velt {

// How the elements of a window are reduced: to their maximum or to a sum.
struct pool_reduction {
  bool is_sum = false;
  bool has_divisor = false;              // sums are divided by the number that `pool_divisor` specifies
  bool uses_squares = false;             // sums the squares of the elements, and returns the square root
  static const pool_reduction maximum, average, l2;
};
inline constexpr pool_reduction pool_reduction::maximum{}, pool_reduction::average{.is_sum = true, .has_divisor = true},
    pool_reduction::l2{.is_sum = true, .uses_squares = true};

// The order in which the elements of a window are added. In volumes, the depth is the innermost loop in both orders.
enum class pool_order : uint8_t { row_by_row, column_by_column };

// Strides of depth, rows and columns, and the distance between images.
struct pool_strides { ptrdiff_t depth = 0, row = 0, column = 1, image = 0; };

struct pool_axes { window_axis z_axis, y_axis, x_axis; };
struct pool_position { int64_t z = 0, y = 0, x = 0; };  // index of an output along each axis

// The elements of the windows of some outputs, converted to fp32 and with padding.
//
// Along each axis, elements are grouped into phases by their position modulo the step. At a step of 3, the order is 0 3
// 6 ..., 1 4 7 ..., 2 5 8 ... This makes element k of adjacent windows contiguous, even across planes. Results
// overwrite the first elements of the windows.
//
// From the outermost to the innermost dimension, the buffer has: phase of x, phase of y, phase of z, row, plane,
// column. So a row is followed by the same row of the next plane.
struct packed_windows {
  struct axis : window_axis {
    int64_t stride = 1, phase_stride = 0;  // distance between elements of a phase, and between phases
    constexpr int64_t phase_count() const { return std::min(step, window_span(*this)); }
    constexpr int64_t phase_length() const {
      return step == 1 ? out_size + window_span(*this) - 1 : out_size + (window_span(*this) - 1) / step;
    }
    // Returns the offset of position i in the buffer. Positions count from the start of the first window.
    constexpr int64_t position_offset(int64_t i) const {
      return step == 1 ? i * stride : i % step * phase_stride + i / step * stride;
    }
  };
  axis z_axis, y_axis, x_axis;
  float* data = nullptr;
};
// The number of floats in the vectors (blocks) that kernels process. Kernels may write as many floats after the end of
// a phase in `packed_windows`.
inline constexpr int64_t floats_per_vector = 16;

// How sums are scaled before they are stored. A sum is multiplied by `factor`. If there are scales, it is then divided
// by those of the output's depth, row and column. With `takes_roots`, the result is the square root.
struct pool_scale {
  float factor = 1;
  bool takes_roots = false;
  // Kernels read up to `floats_per_vector` more column scales than there are columns.
  const float *depth_scales = nullptr, *row_scales = nullptr, *column_scales = nullptr;
};

// How sums of packed windows are computed, for four vectors (blocks) of windows at a time. These blocks are below each
// other (`are_blocks_vertical`) or in one row. If blocks have elements in common, each element is loaded once, and
// added to all blocks that contain it.
struct pool_sum_plan {
  // adds the next `count` elements to blocks first_block to end_block - 1
  struct tap_range { int32_t count; uint8_t first_block, end_block; };
  call_vector<tap_range> tap_ranges;     // successive parts of tap_offsets, if blocks have elements in common
  // Offsets of the elements from the start of the first window, in the order in which the elements are added. This
  // order determines the last bits of the sums.
  call_vector<int32_t> tap_offsets;
  int64_t block_stride = 0;              // distance between blocks that have no elements in common; 0 if they have
  bool are_blocks_vertical = false;
  bool adds_pairs = false;               // sums of four elements are (0 + 1) + (2 + 3)
  int64_t divisors_offset = 0;           // offset in packed_windows::data of memory for the divisors of a row
};

// The output tensor, and how results are converted before they are stored.
struct pool_output {
  void* data;
  pool_strides strides;
  pool_axes axes;                        // axes of the output; steps may be larger than those of the packed windows
  pool_scale scale;
  bool is_fp16;                          // fp16 output instead of fp32
};

// The arguments of kernels that read windows directly from the input, without packing them.
struct pool_arguments {
  const void* in;
  pool_strides in_strides;
  size_t image_count;
  pool_reduction reduction;
  pool_order order;                      // order of additions; only for sums
  bool ignores_nans;                     // only for maxima
  pool_output output;                    // output of the first image
};

// The arguments of `find_argmax`, which finds the maximum of each window and its offset, for some rows of outputs.
struct pool_argmax {
  const void* in;                        // the first element of a plane
  ptrdiff_t in_row_stride, in_column_stride;
  window_axis y_axis, x_axis;
  int64_t first_output_row, row_count;   // which rows of outputs to compute
  // The results: the maximum of each window, and the offset of its first occurrence in a plane with strides
  // `row_stride` and `column_stride`. The offset is -1 if no element is larger than -infinity. Rows of offsets are
  // contiguous. If the caller doesn't need the maxima, all rows can be written to the same memory (row stride 0).
  float* maxima;
  ptrdiff_t maxima_row_stride;
  int64_t* max_offsets;
  ptrdiff_t row_stride, column_stride;
};

// The arguments for the gradient of the maxima of a plane. Windows have two adjacent columns at a step of 2, don't
// overlap, and are inside the image.
struct pool_max_gradient {
  const void* in;                        // rows are contiguous
  ptrdiff_t in_row_stride;
  const float* out_delta;                // row-major; kernels read up to `floats_per_vector` more values
  float* in_delta;
  ptrdiff_t in_delta_row_stride;
  int64_t window_row_count, windows_per_row, rows_per_window;
  int64_t row_step;                      // distance between windows, in rows
};

// Which window contains each element of a vector, for windows that don't overlap. Element k belongs to window
// first_window + window_offsets[k] if bit k of `covered_mask` is set, and else to no window.
struct alignas(64) block_windows { int32_t window_offsets[floats_per_vector], first_window; uint32_t covered_mask; };

// The arguments for writing the value of each window to all elements of the window. Windows must not overlap. Elements
// that are in no window get 0.
struct pool_window_broadcast {
  const float* window_values;            // row-major; kernels read up to `floats_per_vector` more values
  float* out_plane;
  ptrdiff_t row_stride;
  const window_axis &y_axis, &x_axis;
  const block_windows* windows_by_block;  // one for each vector of a row
  bool accumulates;                      // adds the values to the plane instead of overwriting it
  float factor = 1;                      // multiplies all values
};

// Pooling kernels for one element type of the input.
struct pool_type_kernels {
  // Pools windows of 2 to 4 elements in each dimension. Rows must be contiguous. For sums, the sum of each row of a
  // window is multiplied by a column scale, and the sum of the whole window by a row scale. Sums without scales are
  // only supported at a step of 2: they are added element by element and multiplied by `factor`.
  void (*pool_small_windows)(const pool_arguments&);
  void (*pool_unpacked)(const pool_arguments&);
  void (*pack_windows)(const packed_windows&, const void* in, const pool_strides&, pool_reduction);
  // Computes the maximum of several rows for each column: out[i] = max(rows[0][i], rows[1][i], ...).
  void (*elementwise_max)(const void* rows, int64_t row_count, ptrdiff_t row_stride, float* out, int64_t n);
  float (*sum)(const void* elements, size_t n);
  float (*find_maximum)(const void* elements, size_t n);
};
using pool_types = type_list<float, half, bf16>;
struct pool_kernels {
  pool_type_kernels for_type[pool_types::size];
  void (*store_output)(const packed_windows&, const pool_output&);
  void (*compute_window_maxima)(const packed_windows&, pool_order);
  // Computes window_count maxima in place: values[i] gets the maximum of the window that begins at values[i * step].
  // Reads and writes whole vectors.
  void (*sliding_max_in_row)(const window_axis&, float* values, int64_t window_count);
  void (*compute_window_sums)(const packed_windows&, const pool_sum_plan&, const pool_scale&);
};
struct pool_gradient_kernels {
  void (*find_argmax[pool_types::size])(const pool_argmax&);
  // Writes the gradient of each output to the first maximum of its window, and 0 to the other elements of the window.
  void (*assign_to_maxima[pool_types::size])(const pool_max_gradient&);
  // Adds to row[i] the values of all windows that contain element i, one by one: window_values[i] to window_values[i +
  // windows_per_element - 1].
  void (*add_window_sums)(float* row, const float* window_values, size_t n, int64_t windows_per_element);
  void (*broadcast_window_values)(const pool_window_broadcast&);
};

VELT_BUILDS(pool_kernels, pool_table);
VELT_BUILDS(pool_gradient_kernels, pool_gradient_table);

}  // namespace velt
