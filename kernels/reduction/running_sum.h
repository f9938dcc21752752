// Cumulative sums (prefix sums) along an axis.
#pragma once

#include "foundation/view.h"

namespace velt {

struct running_sum_args {
  size_t axis = 0;                 // the last axis is the innermost one
  bool exclusive = false;          // the sum of an element doesn't include it
  bool reverse = false;            // sums from the last element to the first
  size_t threads = 0;              // maximum; 0: all cores
};

// Stores the cumulative sums of `input` in `output`. Both have the same shape and type, and don't overlap. Sums of fp16
// elements are computed in fp32, int32 sums wrap, and sums of long rows are computed in double precision. Returns false
// and writes nothing for other types than fp32, fp16 and int32.
bool compute_running_sum(const running_sum_args& args, const view& output, const view& input);

}  // namespace velt
