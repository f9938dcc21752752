// Normalization for classic layers, which are the layers of the C interface that run without a graph. They can be
// trained, and their tensors can have any type.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/normalization.h"

namespace velt {

// What classic layers need in addition to the operands of a normalization.
// - In training, `norm_x_hat` has data and receives the normalized input. Statistics are computed from x, and update
//   the moving statistics. `norm_inv_std` receives 1 / (standard deviation * number of elements in a group).
// - In inference, the moving statistics are used if there are any. They have the offsets of `norm_mean`.
struct normalization_layer {
  std::array<float_tensor, 4> values;          // x, out, gamma and beta, with their own types; results are computed in
                                               // fp32
  float *moving_mean = nullptr, *moving_variance = nullptr;
  float momentum = 0;                          // weight of the old moving statistics when they are updated

  bool needs_conversion() const {
    return std::ranges::any_of(values, [](const float_tensor& v) { return v && !v.is_fp32(); });
  }
};

void normalize(const normalization& settings, const normalized_groups& groups, const normalization_data& data,
               const normalization_layer& layer);

}  // namespace velt
