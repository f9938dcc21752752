// Normalizations that divide by the root of a sum of squares, without subtracting the mean. Tensors are fp32, fp16 or
// bf16, and sums are fp32. The functions allocate no memory. The output must not overlap x. `threads` is the maximum
// number of threads, or 0 for all cores.
#pragma once

#include "kernels/normalization/groups.h"

#include <cstdint>

namespace velt {

// Settings for computing x / sqrt(sum of squares + epsilon) * scale, or x / sqrt(mean of squares + epsilon) * scale.
struct spatial_norm {
  float epsilon = 0;
  bool uses_mean = false;                      // divides by the root of the mean of squares, not of the sum
  // Computes x * (1 / sqrt((mean + epsilon) + root_epsilon)) * scale, and rounds after each step. This returns the same
  // results as the separate operations that models often contain.
  bool rounds_each_step = false;
  float root_epsilon = 0;
  bool norm_before_scale = true;               // whether x is multiplied by the inverse norm before the scale, which
                                               // affects the last bit
  size_t threads = 0;
};
// Creates a plan for `apply_l2_norm`, which depends only on the shapes. Bit k of `group_axes` is set if the squares are
// summed along dimension k. All tensors have the sizes of x. The scale has stride 0 in dimensions where it is constant.
using l2_norm_plan = norm_groups<3>;
inline l2_norm_plan plan_l2_norm(const view& x, const view& out, const view& scale, uint32_t group_axes) {
  return {{x, out, scale}, group_axes, {.allow_columns = false}};
}
// Stores the L2 normalization of x in `out`. If `scale` is null, the scale is 1.
void apply_l2_norm(const spatial_norm& settings, const l2_norm_plan& plan, VELTDataType type, const void* x,
                   void* out, const void* scale);

// Settings for computing x / (k + alpha * s / size) ^ beta, where s is the sum of squares over a window of channels:
// the channel itself, and up to size / 2 channels before and after it. Channels are dimension 1.
struct local_response_settings {
  int32_t size = 1;
  float alpha = 0, beta = 0, k = 0;
  size_t threads = 0;
};
void apply_local_response_norm(const local_response_settings& settings, const view& x, const view& out);

}  // namespace velt
