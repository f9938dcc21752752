// Norms of fp32 tensors, and functions that clip values or norms. They return 0, or -1 after logging an error if the
// tensors don't match. In this case, nothing is written.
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
