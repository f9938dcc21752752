// The bodies of VELTShuffle and VELTBandPart. 0, or -1 after a message, with nothing written.
#pragma once

#include <velt/tensors.h>

namespace velt {

int shuffle_direct_apply(VELTShuffleType type, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
int band_part_direct_apply(int lower, int upper, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);

}  // namespace velt
