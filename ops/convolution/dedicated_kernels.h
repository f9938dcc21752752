// Dedicated kernels: each is for layers with particular sizes, and for a single thread. Serialized graphs contain their
// numbers.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

#include <optional>

namespace velt {

// Returns the number of the dedicated kernel for a layer, or 0 if there is none, as for most layers.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch_size(uint32_t number);

// The order in which the products of a sum are added.
struct sum_rules {
  accumulation_order order = accumulation_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_padding = false;
};
// Returns the order of additions that a dedicated kernel uses, or the default for number 0. Returns nullopt if only
// devices have the kernel.
std::optional<sum_rules> sum_rules_of_kernel(uint32_t kernel_number);

}  // namespace velt
