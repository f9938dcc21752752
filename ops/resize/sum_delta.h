#pragma once

#include "ops/convolution/packed_floats.h"
#include "ops/data_movement/arrange.h"

namespace velt {

// Calls f with a view of packed fp32 sums, which a delta of 16 bits takes rounded once.
template <class F> void sum_delta(const view& delta, F&& f) {
  if (delta.data_type == VELTDataTypeFloat32) return f(delta);
  const packed_floats sums(delta, 0, true);
  f(sums.tensor());
  run_copy(*plan_copy(delta, sums.tensor()), true, delta.data, delta.data_type, sums.data(), VELTDataTypeFloat32);
}

}  // namespace velt
