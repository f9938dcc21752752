// Normalization of any groups of elements: (x - mean) / sqrt(variance + epsilon) * gamma + beta, then an activation,
// then an addend. Whoever calls says which dimensions a group covers, and along which ones gamma and beta vary.
//
// Sums keep one order whatever the number of threads. Nothing is allocated.
#pragma once

#include "foundation/work_split.h"
#include "kernels/normalization/groups.h"

#include <velt/functions.h>

namespace velt {

// All have the sizes of x; strides are 0 where one does not vary. Without data gamma is 1, beta and the addend are 0.
// The output may be x, or the addend, element for element. The last ones are given to `normalize_by`, and written by
// layers that learn.
enum norm_operand : size_t {
  at_x, at_out, at_gamma, at_beta, at_addend, at_mean, at_inverse, at_normal, norm_operands
};
using normalization_tensors = std::array<view, norm_operands>;
using normalization_data = std::array<void*, norm_operands>;

struct normalization {
  VELTDataType type = VELTDataTypeFloat32;     // of all tensors: fp32 or fp16
  float epsilon = 0;
  bool unbiased = false;                       // the variance divides by n - 1
  bool adds_epsilon_to_deviation = false;      // 1 / (sqrt(variance) + epsilon)
  bool rounds_before_addend = false;           // fp16: the result is rounded, then its sum with the addend
  bool sums_in_four_parts = false;             // columns: every fourth element goes to the same sum
  VELTActivation activation{};                 // code 0: none
  size_t threads = 0;                          // 0: all
};

// What follows from the shapes: who normalizes tensors of the same shapes again and again finds it once. Bit k of
// `covered`: a group covers dimension k. Mean and variance are computed.
using normalized_groups = norm_groups<norm_operands>;
void normalize(const normalization& how, const normalized_groups& groups, const normalization_data& data);
void normalize(const normalization& how, const normalization_tensors& tensors, uint32_t covered);

// (x - mean) * inverse with given values of the same type, which vary where their strides say.
using normalized_lines = nest_plan<norm_operands>;
normalized_lines plan_normalization_by(const normalization_tensors& tensors, size_t threads);
void normalize_by(const normalization& how, const normalized_lines& lines, const normalization_data& data);

// The same for whoever computes an image piece by piece, and normalizes each while it is in the caches.
struct channel_normalization {
  VELTDataType type = VELTDataTypeFloat32;             // of all elements: fp32 or fp16
  const void *mean = nullptr, *inverse = nullptr;      // of every channel
  const void *gamma = nullptr, *beta = nullptr;        // the same; both may be missing
  const void* addend = nullptr;                        // laid out like the image; or null
  VELTActivation activation{};                         // of the sum; code 0: none

  // Neighbouring elements of a channel, in place, and those of the channels behind it, `plane` elements apart; `first`
  // is the place of the first one in the image. Small planes take less time together than one by one.
  void apply(size_t channel, void* x, size_t n, ptrdiff_t first, size_t channels = 1, ptrdiff_t plane = 0) const;
};

}  // namespace velt
