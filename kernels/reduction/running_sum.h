// Sums of all elements up to each one, along a dimension.
#pragma once

#include "foundation/view.h"

namespace velt {

struct running_sum {
  size_t axis = 0;                 // the last dimension is the fastest
  bool exclusive = false;          // without the element itself
  bool reverse = false;            // from the last element on
  size_t threads = 0;              // at most; 0: all
};

// Both views hold their data, apart from each other, have one shape and the same type: fp32, fp16, whose sums are kept
// in fp32, or int32, whose sums wrap. Sums of long rows are kept in double precision. False, with nothing done, for any
// other type.
bool run_running_sum(const running_sum& work, const view& output, const view& input);

}  // namespace velt
