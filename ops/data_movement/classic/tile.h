// Implement VELTTile and VELTTileBackward. Return 0, or log an error and return -1. Then nothing is written.
#pragma once

#include <velt/tensors.h>

namespace velt {

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
// The gradient of an input element is the sum of the gradients of its copies. It is accumulated if the flags of
// `in_delta` say so.
int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta);

}  // namespace velt
