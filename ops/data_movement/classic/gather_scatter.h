// The bodies of VELTGather, VELTScatter, VELTGatherND and VELTScatterND.
#pragma once

#include <velt/tensors.h>

namespace velt {

// 0; -1001 for a mode other than add and update, -1002 for a descriptor that is no tensor, -1003 for shapes that don't
// fit, -1004 for a type that isn't taken, each after a message; -1005 for an index outside of the tensor, when all
// before it are done.
int gather_direct_apply(size_t axis, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                        const VELTNDArrayDescriptor& out);
int scatter_direct_apply(size_t axis, VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                         const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out);
int gather_nd_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& indices,
                           const VELTNDArrayDescriptor& out);
int scatter_nd_direct_apply(VELTScatterMode mode, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& out);

}  // namespace velt
