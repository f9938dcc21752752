// Computes cumulative sums (prefix sums) along an axis.
#pragma once

#include "foundation/view.h"

namespace velt {

struct running_sum_args {
  size_t axis = 0;                 // axis of the sums; the last axis of a tensor is the innermost one
  bool exclusive = false;          // excludes element i from result i
  bool reverse = false;            // sums from the last element to the first
  size_t threads = 0;              // maximum number of threads; 0: all cores
};

// Stores the cumulative sums of `input` in `output`, which must have the same shape and type, and must not overlap the
// input. fp16 elements are summed in fp32, and long rows in double precision. int32 sums wrap. Returns false and writes
// nothing if the type isn't fp32, fp16 or int32.
bool compute_running_sum(const running_sum_args& args, const view& output, const view& input);

}  // namespace velt
