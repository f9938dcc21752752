// The best elements of tensors that callers describe.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// The bodies of VELTDirectApplyTopK, for the smallest elements as well, and of VELTDirectApplyInTopK. 0; -1 after a
// message for a descriptor that can't be used, and without memory; -2 or -3 for sizes that don't fit: of a top list,
// the former for its indices and the latter for its values.
int top_k_direct_apply(size_t k, size_t axis, bool ascending, size_t batch_size, const VELTNDArrayDescriptor* input,
                       size_t input_stride, const VELTNDArrayDescriptor* best_values, size_t values_stride,
                       const VELTNDArrayDescriptor* best_indices, size_t indices_stride);

int in_top_k_direct_apply(size_t k, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_stride, const VELTNDArrayDescriptor* test_indices, size_t test_indices_stride,
                          const VELTNDArrayDescriptor* output, size_t output_stride);

}  // namespace velt
