// Gives the elements of a plane their shares of what belongs to the windows over it: the gradients of sums.
//
//   const sum_gradient gradient(rows, columns);
//   gradient.give(of_windows, factor, plane, line, adds, rounds);
#pragma once

#include "kernels/pooling/pooling_kernels.h"

#include <vector>

namespace velt {

class sum_gradient {
 public:
  // Without dilation. Where windows overlap, a line of elements also takes `nothing` from those that don't see them.
  sum_gradient(const window_axis& rows, const window_axis& columns, float nothing = 0);

  // `of_windows` has a number for each window, line by line, which the factor multiplies; up to `pool_block` more are
  // read. Lines of the plane lie `line` elements apart. Its elements sum their shares in the order of the windows, from
  // 0 on, or from what they hold if this `adds`. `rounds`: to bf16, after each share.
  void give(const float* of_windows, float factor, float* plane, ptrdiff_t line, bool adds, bool rounds) const;

 private:
  void add_to_row(float* row, const float* spread, bool rounds) const;

  const window_axis rows_, columns_;
  const float nothing_;
  std::vector<block_windows> blocks_;                    // where no element lies in two windows
};

}  // namespace velt
