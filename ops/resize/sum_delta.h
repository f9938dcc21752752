// Gradients that several results add to.
#pragma once

#include "ops/data_movement/arrange.h"
#include "ops/data_movement/packed_floats.h"

namespace velt {

// Calls f with a view that it can add to in fp32: `delta` itself, or packed sums that are rounded to it in the end.
template <class F> void sum_delta(const view& delta, F&& f) {
  if (delta.data_type == VELTDataTypeFloat32) return f(delta);
  const packed_floats sums(delta, 0, true);
  f(sums.tensor());
  run_copy(*plan_copy(delta, sums.tensor()), true, delta.data, delta.data_type, sums.data(), VELTDataTypeFloat32);
}

}  // namespace velt
