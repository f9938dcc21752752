// Normalizations that divide by a sum of squares, without subtracting the mean. Tensors are fp32, fp16 or bf16; sums
// are fp32. Nothing is allocated. The output must not overlap x. `threads` = 0 uses all threads.
#pragma once

#include "kernels/normalization/groups.h"

#include <cstdint>

namespace velt {

// Computes x / sqrt(sum of squares + epsilon) or x / sqrt(mean of squares + epsilon), multiplied by the scale.
struct spatial_norm {
  float epsilon = 0;
  bool uses_mean = false;                      // of squares, instead of the sum
  // Computes x * (1 / sqrt((mean + epsilon) + root_epsilon)) * scale and rounds each step, like the separate operations
  // that models consist of.
  bool rounds_each_step = false;
  float root_epsilon = 0;
  bool factor_first = true;                    // order of the multiplications, which affects the last bit
  size_t threads = 0;
};
// The plan only depends on the shapes. Groups cover the dimensions whose bits are set in `covered`. All tensors have
// the sizes of x; strides of the scale are 0 in dimensions where it doesn't vary.
using l2_norm_plan = norm_groups<3>;
inline l2_norm_plan plan_l2_norm(const view& x, const view& out, const view& scale, uint32_t covered) {
  return {{x, out, scale}, covered, false, false};
}
// `scale` may be null, which stands for 1.
void apply_l2_norm(const spatial_norm& settings, const l2_norm_plan& plan, VELTDataType type, const void* x,
                   void* out, const void* scale);

// Computes x / (k + alpha * s / size) ^ beta, where s is the sum of squares over the channel itself and up to `size` /
// 2 channels on both sides. Channels are dimension 1.
struct local_response {
  int32_t size = 1;
  float alpha = 0, beta = 0, k = 0;
  size_t threads = 0;
};
void apply_local_response_norm(const local_response& settings, const view& x, const view& out);

}  // namespace velt
