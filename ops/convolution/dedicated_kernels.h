// Kernels that are written for one exact layer each, for single threads. Their numbers stand in stored graphs.
#pragma once

#include "kernels/convolution/convolution.h"
#include "ops/convolution/layer.h"

namespace velt {

// The number of the kernel for exactly this layer; 0 for nearly all.
uint32_t choose_dedicated_kernel(int32_t target, const conv_layer_parameters& layer, uint64_t thread_count);
uint64_t dedicated_kernel_scratch(uint32_t number);

// What the kernels of a number have in common: each of these adds in an order of its own. `absent` ones exist only on
// devices.
enum class dedicated_kernels : uint8_t { none, tall_column, strided_row, dilated_taps, absent };
dedicated_kernels family_of_kernel(uint32_t number);

// How a layer's terms are added.
struct sum_rules {
  term_order order = term_order::row_column_channel;
  sum_start start = sum_start::zero;
  bool skips_outside = false;
};
sum_rules rules_of(dedicated_kernels kernels);

}  // namespace velt
