// Functions of the C interface that find the k largest or smallest elements of tensors ("top-k").
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Implementation of the C functions VELTDirectApplyTopK and VELTDirectApplyInTopK. With `ascending`,
// `top_k_direct_apply` finds the smallest elements instead. Both functions return 0 on success. Otherwise they log an
// error and return a code:
//
// - -1: a descriptor or the axis is invalid, a tensor has no data, a type isn't supported, or an allocation fails.
// - -2 or -3: a shape doesn't match the input. `top_k_direct_apply` returns -2 for the indices and -3 for the values.
int top_k_direct_apply(size_t k, size_t axis, bool ascending, size_t batch_size, const VELTNDArrayDescriptor* input,
                       size_t input_stride, const VELTNDArrayDescriptor* best_values, size_t values_stride,
                       const VELTNDArrayDescriptor* best_indices, size_t indices_stride);

int in_top_k_direct_apply(size_t k, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_stride, const VELTNDArrayDescriptor* test_indices, size_t test_indices_stride,
                          const VELTNDArrayDescriptor* output, size_t output_stride);

}  // namespace velt
