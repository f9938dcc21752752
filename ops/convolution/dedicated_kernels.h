// Kernels for a single thread, each of which is for a layer with exactly given sizes. Serialized graphs contain their
// numbers.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

#include <optional>

namespace velt {

// Returns the number of the kernel for exactly this layer. Most layers have none: 0.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch_size(uint32_t number);

// How the terms of a layer are added.
struct sum_rules {
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_padding = false;
};
// Returns the rules of a kernel, or nullopt if only devices have it. Kernel 0 has the usual rules.
std::optional<sum_rules> sum_rules_of_kernel(uint32_t kernel_number);

}  // namespace velt
