// Normalizes groups of elements: (x - mean) / sqrt(variance + epsilon) * gamma + beta, then an activation, and then an
// addend. The caller determines which dimensions a group covers, and along which ones gamma and beta vary.
//
// The order of additions doesn't depend on the number of threads. Nothing is allocated.
#pragma once

#include "foundation/work_split.h"
#include "kernels/normalization/groups.h"

#include <velt/functions.h>

namespace velt {

// The operands. All have the sizes of x, and stride 0 in dimensions where they don't vary. Missing operands have no
// data: gamma is 1 then, and beta and the addend are 0. The output may be x or the addend. The last three are read by
// `normalize_with_statistics`, and written when layers are trained.
enum norm_operand : size_t {
  norm_x, norm_out, norm_gamma, norm_beta, norm_addend, norm_mean, norm_inverse, norm_x_hat, norm_operands
};
using normalization_tensors = std::array<view, norm_operands>;
using normalization_data = std::array<void*, norm_operands>;

struct normalization {
  VELTDataType type = VELTDataTypeFloat32;     // of all operands: fp32 or fp16
  float epsilon = 0;
  bool unbiased = false;                       // divides the variance by n - 1
  bool adds_epsilon_to_deviation = false;      // 1 / (sqrt(variance) + epsilon)
  bool rounds_before_addend = false;           // fp16: rounds the result before and after adding the addend
  bool four_partial_sums = false;              // columns: every fourth element goes to the same partial sum
  VELTActivation activation{};                 // function 0: none
  size_t threads = 0;                          // 0: all
};

// `normalize` computes the mean and the variance of each group. Groups cover the dimensions whose bits are set in
// `covered`. `normalized_groups` only depends on the shapes, so callers can keep it for other tensors of the same
// shapes.
using normalized_groups = norm_groups<norm_operands>;
void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data);
void normalize(const normalization& settings, const normalization_tensors& tensors, uint32_t covered);

// Computes (x - mean) * inverse with given statistics, which have the type of x.
using normalization_plan = nest_plan<norm_operands>;
normalization_plan plan_with_statistics(const normalization_tensors& tensors, size_t threads);
void normalize_with_statistics(const normalization& settings, const normalization_plan& plan,
                               const normalization_data& data);

// Batch normalization of a part of an image, for callers that normalize each part while it is in the cache.
struct channel_normalization {
  VELTDataType type = VELTDataTypeFloat32;             // of all elements: fp32 or fp16
  const void *mean = nullptr, *inverse = nullptr;      // for every channel; inverse: 1 / deviation
  const void *gamma = nullptr, *beta = nullptr;        // for every channel, or null
  const void* addend = nullptr;                        // with the layout of the image, or null
  VELTActivation activation{};                         // of the sum; function 0: none

  // Normalizes n contiguous elements of a channel in place, and those of the next channels, which are `plane_stride`
  // elements apart. `offset` is the index of the first element in the image. One call for several small planes is
  // faster than one for each.
  void apply(size_t channel, void* x, size_t n, ptrdiff_t offset, size_t channel_count = 1,
             ptrdiff_t plane_stride = 0) const;
};

}  // namespace velt
