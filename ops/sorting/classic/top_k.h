// Top-k search for classic layers.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Implement VELTDirectApplyTopK, also for the smallest elements, and VELTDirectApplyInTopK. Return 0, or log an error
// and return
// - -1 for an invalid descriptor, an unsupported type, or if there is no memory,
// - -2 or -3 for shapes that don't fit the input. For the first function, -2 stands for the indices, and -3 for the
//   values.
int top_k_direct_apply(size_t k, size_t axis, bool ascending, size_t batch_size, const VELTNDArrayDescriptor* input,
                       size_t input_stride, const VELTNDArrayDescriptor* best_values, size_t values_stride,
                       const VELTNDArrayDescriptor* best_indices, size_t indices_stride);

int in_top_k_direct_apply(size_t k, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_stride, const VELTNDArrayDescriptor* test_indices, size_t test_indices_stride,
                          const VELTNDArrayDescriptor* output, size_t output_stride);

}  // namespace velt
