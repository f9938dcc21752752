// Normalization for layers that learn, whose tensors may have any types.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/normalization.h"

namespace velt {

// What a layer has beside the tensors of a normalization. Views have the sizes of x.
struct normalization_layer {
  std::array<float_tensor, 4> values;          // x, out, gamma and beta in their own types: computing is in fp32
  view channels{};                             // places in the moving statistics; channels are summed one by one
  float *moving_mean = nullptr, *moving_variance = nullptr;
  float momentum = 0;                          // the weight of their old values

  // fp32. With data, the layer learns: x has its own statistics, which move the others on. Without, it takes those that
  // there are.
  view x_hat{}, inverse{};                     // the normalized input, and 1 / (deviation * members)

  bool learns() const { return x_hat.data; }
  bool converts() const {
    return std::ranges::any_of(values, [](const float_tensor& v) { return v && !v.is_fp32(); });
  }
};

void normalize(const normalization& how, const normalization_tensors& tensors, uint32_t covered,
               const normalization_layer& layer);

}  // namespace velt
