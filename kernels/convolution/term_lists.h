// Lists of terms for the kernels in term_kernels.h.
#pragma once

#include "kernels/convolution/bands.h"
#include "kernels/convolution/gaps.h"
#include "kernels/convolution/term_kernels.h"

#include <vector>

namespace velt {

// Results whose sums have the same terms: all of them, unless the input has gaps or terms outside are left out.
struct result_part {
  axis_part rows, columns;
  size_t terms = 0;                      // of a sum

  result_part(const convolution& of, const axis_part& y, const axis_part& x)
      : rows(y), columns(x), terms(of.inputs * static_cast<size_t>(y.axis.window * x.axis.window)) {}
};

std::vector<result_part> result_parts_of(const convolution& of, bool leaves_out = false);

// Writes the terms of a part's sums in their order, and `terms_read_ahead` more. Places count from the first weight of
// a panel (`wide`) and from the first element under a window in the strip (`one`).
void list_terms(const convolution& of, const result_part& part, term_order order, const band_plan& plan, term* next);

}  // namespace velt
