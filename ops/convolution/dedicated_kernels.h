// Kernels that are written for one exact layer each, for single threads. Their numbers stand in stored graphs.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

#include <optional>

namespace velt {

// The number of the kernel for exactly this layer; 0 for nearly all.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch(uint32_t number);

// How a layer's terms are added.
struct sum_rules {
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_outside = false;
};
// Those of a kernel, which adds in an order of its own; nothing for one that only devices have. 0: the usual ones.
std::optional<sum_rules> rules_of(uint32_t number);

}  // namespace velt
