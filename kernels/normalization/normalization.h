// Normalizes groups of elements: computes (x - mean) / sqrt(variance + epsilon) * gamma + beta, applies an activation
// function, and adds an addend. The caller chooses the dimensions of a group, and the dimensions along which gamma and
// beta vary.
//
// The order of additions doesn't depend on the number of threads. The functions allocate no memory.
#pragma once

#include "foundation/work_split.h"
#include "kernels/normalization/groups.h"

#include <velt/functions.h>

namespace velt {

// The operands of a normalization. All operands have the sizes of x, and stride 0 in dimensions where they are
// constant.
// - Gamma, beta and the addend are optional. Without data, gamma is 1, and beta and the addend are 0.
// - The output may be x or, without an activation, the addend.
// - `normalize_with_statistics` reads `norm_mean` and `norm_inv_std` (1 / standard deviation). Training writes
//   `norm_x_hat`, the normalized input, and `norm_inv_std`, which is also divided by the group size then.
enum norm_operand : size_t {
  norm_x, norm_out, norm_gamma, norm_beta, norm_addend, norm_mean, norm_inv_std, norm_x_hat, norm_operands
};
using normalization_tensors = std::array<view, norm_operands>;
using normalization_data = std::array<void*, norm_operands>;

struct normalization {
  VELTDataType type = VELTDataTypeFloat32;     // type of all operands: fp32 or fp16
  float epsilon = 0;
  bool unbiased = false;                       // divides the variance by n - 1 instead of n
  bool adds_epsilon_to_deviation = false;      // divides by sqrt(variance) + epsilon, not sqrt(variance + epsilon)
  bool rounds_before_addend = false;           // for fp16: rounds the result before and after adding the addend
  bool four_partial_sums = false;              // if the elements of groups are interleaved, adds element i of each
                                               // group to partial sum i % 4
  VELTActivation activation{};                 // function 0: no activation
  size_t threads = 0;                          // maximum number of threads; 0: all cores
};

// `normalize` computes the mean and the variance of each group, and normalizes the group. Bit k of `group_axes` is set
// if groups extend along dimension k. `normalized_groups` depends only on the shapes, so callers can reuse it for other
// tensors of the same shapes.
using normalized_groups = norm_groups<norm_operands>;
void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data);
void normalize(const normalization& settings, const normalization_tensors& tensors, uint32_t group_axes);

// Computes (x - mean) * inv_std * gamma + beta with statistics that the caller provides. They must have the type of x.
using normalization_plan = nest_plan<norm_operands>;
normalization_plan plan_with_statistics(const normalization_tensors& tensors, size_t threads);
void normalize_with_statistics(const normalization& settings, const normalization_plan& plan,
                               const normalization_data& data);

// Applies a batch normalization to parts of an image. Callers normalize each part while it is in the cache.
struct channel_normalization {
  VELTDataType type = VELTDataTypeFloat32;             // type of all operands: fp32 or fp16
  const void *mean = nullptr, *inv_std = nullptr;      // one value per channel; `inv_std` is 1 / standard deviation
  const void *gamma = nullptr, *beta = nullptr;        // one value per channel, or null
  const void* addend = nullptr;                        // has the layout of the image, or is null
  VELTActivation activation{};                         // applied after the addend was added; function 0: no activation

  // Normalizes n contiguous elements of a channel in place, and then the same part of the next channels, up to
  // `channel_count` in total. `plane_stride` is the stride of the channels in elements. `offset` is the index of the
  // first element in the image. Passing several small planes in one call is faster than separate calls.
  void apply(size_t channel, void* x, size_t n, ptrdiff_t offset, size_t channel_count = 1,
             ptrdiff_t plane_stride = 0) const;
};

}  // namespace velt
