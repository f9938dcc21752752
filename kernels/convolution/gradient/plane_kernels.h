// Sums of products over the blocks of 8 x 8 pixels in eight rows of two planes, where they lie.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

struct plane_rows_sums {
  const float *image, *deltas;           // the first pixels
  size_t image_row, delta_row, delta_plane;
  size_t outputs;                        // 1 or 2 planes of deltas
  size_t columns;
  float* sums;                           // [output][row][column] of a block, then [output][row] of the last columns
};
inline constexpr size_t plane_sums = 72; // for each output

struct plane_kernels { void (*add_rows)(const plane_rows_sums&); };

namespace sse { extern const plane_kernels plane_table; }
namespace avx { extern const plane_kernels plane_table; }
namespace avx512 { extern const plane_kernels plane_table; }
inline constexpr builds plane_table{sse::plane_table, avx::plane_table, avx512::plane_table};

}  // namespace velt
