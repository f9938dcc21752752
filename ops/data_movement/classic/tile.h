// Implementation of the C functions VELTTile and VELTTileBackward. Both functions return 0 on success. If the arguments
// are invalid, they log an error, return -1 and write nothing.
#pragma once

#include <velt/tensors.h>

namespace velt {

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
// Computes the gradient of the tensor that VELTTile repeats. The gradient of an element is the sum of the gradients of
// its copies. If the flags of `in_delta` request it, the result is added to the old contents of `in_delta`.
int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta);

}  // namespace velt
