// Windows over a single channel: each vector of the input serves several rows of the output while it is in a register.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/loop_nest.h"
#include "foundation/window.h"

#include <cstddef>
#include <limits>

namespace velt {

// Some rows of the output. Zeros around the input take part in its sums; lines have no gaps on either side.
struct channel_sums {
  const float* in;
  const float* outside;                  // as many zeros as the input's lines have elements
  float* out;
  ptrdiff_t in_line, out_line;
  const window_axis &rows, &columns;
  range wanted;                          // of the output's rows
  const float* weights;                  // [row][column] of the window
  float start, last;                     // sums begin with the one; the other is added to them
  bool is_rectified = false;             // then results lie between 0, which replaces NaN, and `most`
  float most = std::numeric_limits<float>::infinity();
};

// Only for processors whose registers have masks: null in the other builds.
struct depthwise_kernels {
  void (*add[2][2])(const channel_sums&);              // [3 x 3, 5 x 5][step - 1], without dilation
};

namespace sse { extern const depthwise_kernels depthwise_table; }
namespace avx { extern const depthwise_kernels depthwise_table; }
namespace avx512 { extern const depthwise_kernels depthwise_table; }
inline constexpr builds depthwise_table{sse::depthwise_table, avx::depthwise_table, avx512::depthwise_table};

}  // namespace velt
