// Normalization for layers that learn, whose tensors may have any types.
#pragma once

#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/normalization.h"

namespace velt {

// What a layer has beside the tensors of a normalization. It learns where these have a place for the normalized input,
// `at_normal`: then x has its own statistics, which move the others on, and 1 / (deviation * members) is kept
// `at_inverse`. Otherwise it takes the statistics that there are, each where `at_mean` says.
struct normalization_layer {
  std::array<float_tensor, 4> values;          // x, out, gamma and beta in their own types: computing is in fp32
  float *moving_mean = nullptr, *moving_variance = nullptr;
  float momentum = 0;                          // the weight of their old values

  bool converts() const {
    return std::ranges::any_of(values, [](const float_tensor& v) { return v && !v.is_fp32(); });
  }
};

void normalize(const normalization& how, const normalized_groups& groups, const normalization_data& data,
               const normalization_layer& layer);

}  // namespace velt
