// Implementation of the C functions VELTGather, VELTScatter, VELTGatherND and VELTScatterND.
#pragma once

#include <velt/tensors.h>

namespace velt {

// These functions return 0, or log an error and return
//
// - -1001 for a mode other than add and update,
// - -1002 for an invalid descriptor,
// - -1003 for shapes that don't match,
// - -1004 for an unsupported type,
// - -1005 for an index that is out of range. This error isn't logged, and the elements of all indices before it have
//   been processed.
int gather_direct_apply(size_t axis, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                        const VELTNDArrayDescriptor& out);
int scatter_direct_apply(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                         const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out);
int gather_nd_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                           const VELTNDArrayDescriptor& out);
int scatter_nd_direct_apply(VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out);

}  // namespace velt
