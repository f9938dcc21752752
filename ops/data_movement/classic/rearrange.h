// Implementation of the C functions VELTShuffle and VELTBandPart. Both functions return 0 on success. If the arguments
// are invalid, they log an error, return -1 and write nothing.
#pragma once

#include <velt/tensors.h>

namespace velt {

int shuffle_direct_apply(VELTShuffleType type, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);
int band_part_direct_apply(int lower, int upper, const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& out);

}  // namespace velt
