// Functions that compute norms of fp32 tensors, or clip the values or norms of such tensors. They return 0 on success.
// If the tensors don't match, the functions log an error, return -1 and write nothing.
#pragma once

#include <velt/training.h>

namespace velt {

int clip_by_value(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, float low, float high);
int clip_by_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, uint32_t axes, float max_norm);
int clip_by_global_norm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count, float max_norm,
                        float global_norm);
int compute_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, int norm_type, uint32_t axes);
int compute_norm_backward(const void* in, const VELTNDArrayDescriptor& in_delta, const void* out,
                          const VELTNDArrayDescriptor& out_delta, int norm_type, uint32_t axes);

}  // namespace velt
