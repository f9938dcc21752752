// Implementation of VELTTile and VELTTileBackward. The functions return 0. If the arguments are invalid, they log an
// error, return -1 and write nothing.
#pragma once

#include <velt/tensors.h>

namespace velt {

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
// Computes the gradient of the input, where each element is the sum of the gradients of its copies. Accumulates if the
// flags of `in_delta` request it.
int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta);

}  // namespace velt
