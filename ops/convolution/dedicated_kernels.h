// Convolution kernels that are dedicated to layers of particular sizes, and to a single thread. Serialized graphs
// contain the numbers of these kernels.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

#include <optional>

namespace velt {

// Returns the number of the dedicated kernel for a layer, or 0 if there is none, as for most layers.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch_size(uint32_t kernel_number);

// The order in which a kernel adds the products of an output element, and the value that the sum starts with.
struct accumulation_rules {
  accumulation_order order = accumulation_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_padding = false;
};
// Returns the order in which a dedicated kernel adds products, or the default order for kernel number 0. Returns
// nullopt if only devices have the kernel.
std::optional<accumulation_rules> find_accumulation_rules(uint32_t kernel_number);

}  // namespace velt
