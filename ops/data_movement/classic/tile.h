// The bodies of VELTTile and VELTTileBackward. 0, or -1 after a message, with nothing written.
#pragma once

#include <velt/tensors.h>

namespace velt {

int tile_direct_apply(const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
// Every element of the input's gradient is the sum of its copies' ones, added to what is there if its flags say so.
int tile_backward_direct_apply(const VELTNDArrayDescriptor& in_delta, const VELTNDArrayDescriptor& out_delta);

}  // namespace velt
