// The innermost loop of weights' gradients: sums over pixels, whose input channels lie side by side, and so do their
// slopes in a few output channels.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

struct pixel_sums {
  const float* inputs;          // panel_width channels of a pixel at inputs + term.wide
  const float* slopes;          // `columns` channels of a pixel at slopes + term.one
  size_t columns;
  const term* terms;            // terms_read_ahead more can be read
  size_t count;
  const float* start;           // sums to go on from, [columns][panel_width]; null: 0
  float* sums;                  // the same
  size_t joined = 0;            // so many sums that lie before these are added, the nearest first: the result takes the
};                              // place of the first of them

struct pixel_kernels { void (*add)(const pixel_sums&); };

namespace sse { extern const pixel_kernels pixel_table; }
namespace avx { extern const pixel_kernels pixel_table; }
namespace avx512 { extern const pixel_kernels pixel_table; }
inline constexpr builds pixel_table{sse::pixel_table, avx::pixel_table, avx512::pixel_table};

}  // namespace velt
