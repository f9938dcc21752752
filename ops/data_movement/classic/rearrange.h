// Implement VELTShuffle and VELTBandPart. Return 0, or log an error and return -1. Then nothing is written.
#pragma once

#include <velt/tensors.h>

namespace velt {

int shuffle_direct_apply(VELTShuffleType type, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
int band_part_direct_apply(int lower, int upper, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);

}  // namespace velt
