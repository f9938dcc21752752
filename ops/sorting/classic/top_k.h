// Finds the k largest or smallest elements of tensors ("top-k") for the functions of the classic API.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Implement VELTDirectApplyTopK, with `ascending` also for the smallest elements, and VELTDirectApplyInTopK. Return 0
// on success. Otherwise log an error and return a code:
// - -1: a descriptor is invalid, a type isn't supported, or an allocation fails.
// - -2 or -3: a shape doesn't match the input. `top_k_direct_apply` returns -2 for the indices and -3 for the values.
int top_k_direct_apply(size_t k, size_t axis, bool ascending, size_t batch_size, const VELTNDArrayDescriptor* input,
                       size_t input_stride, const VELTNDArrayDescriptor* best_values, size_t values_stride,
                       const VELTNDArrayDescriptor* best_indices, size_t indices_stride);

int in_top_k_direct_apply(size_t k, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_stride, const VELTNDArrayDescriptor* test_indices, size_t test_indices_stride,
                          const VELTNDArrayDescriptor* output, size_t output_stride);

}  // namespace velt
