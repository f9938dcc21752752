// Sums as the kernels of terms take them: lists that say where the factors lie.
#pragma once

#include "kernels/convolution/bands.h"
#include "kernels/convolution/gaps.h"
#include "kernels/convolution/term_kernels.h"

#include <vector>

namespace velt {

// The results that take the same terms: all of them, unless the input has gaps.
struct result_part {
  axis_part rows, columns;
  size_t terms = 0;                      // of a sum

  result_part(const convolution& of, const axis_part& y, const axis_part& x)
      : rows(y), columns(x), terms(of.inputs * static_cast<size_t>(y.axis.window * x.axis.window)) {}
};

std::vector<result_part> result_parts_of(const convolution& of);

// The steps of a part's sums in their order, from the first weight of a panel and from the window's first element in
// the strip, and `terms_read_ahead` more.
void list_terms(const convolution& of, const result_part& part, term_order order, const band_plan& plan, term* next);

}  // namespace velt
