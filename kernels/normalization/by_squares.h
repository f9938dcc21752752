// Normalizations by sums of squares, whose mean is taken for 0. Types are fp32, fp16 and bf16, sums are fp32, and
// nothing is allocated. The output lies apart from x. 0 threads are all of them.
#pragma once

#include "kernels/normalization/groups.h"

#include <cstdint>

namespace velt {

// x / sqrt(sum of squares + epsilon), or x / sqrt(mean of squares + epsilon); times the scale.
struct spatial_norm {
  float epsilon = 0;
  bool divides_by_count = false;               // the mean, not the sum
  // As models write it out: x * (1 / sqrt((mean + epsilon) + root_epsilon)) * scale, each step rounded.
  bool rounds_each_step = false;
  float root_epsilon = 0;
  bool is_packed = true;                       // tells the order of the factors, and so the last bit
  size_t threads = 0;
};
// What follows from the shapes. Bit k of `covered`: a group covers dimension k. All have the sizes of x; strides of the
// scale are 0 where it does not vary.
using squares_plan = norm_groups<3>;
inline squares_plan plan_squares(const view& x, const view& out, const view& scale, uint32_t covered) {
  return {{x, out, scale}, covered, false, false};
}
// Without data, the scale is 1.
void normalize_by_squares(const spatial_norm& how, const squares_plan& plan, VELTDataType type, const void* x,
                          void* out, const void* scale);

// x / (k + alpha * s / size) ^ beta, where s sums the squares of up to `size` / 2 channels on both sides and of the
// channel itself. Channels are dimension 1.
struct local_response {
  int32_t size = 1;
  float alpha = 0, beta = 0, k = 0;
  size_t threads = 0;
};
void normalize_by_neighbours(const local_response& how, const view& x, const view& out);

}  // namespace velt
