// Helpers for the descriptors that callers of losses and optimizers pass.
#pragma once

#include <velt/types.h>

#include <cstddef>

namespace velt {

// Losses and optimizers read at least this number of sizes and strides, whatever the rank of the tensor is.
inline constexpr size_t min_descriptor_rank = 5;

// Sets missing sizes to 1 and missing strides to those of a packed tensor, for the first `min_descriptor_rank`
// dimensions. A size or stride is missing if it is 0.
inline void set_missing_sizes_and_strides(VELTNDArrayDescriptor& d) {
  size_t packed_stride = 1;
  for (size_t k = 0; k < min_descriptor_rank; ++k) {
    if (d.size[k] == 0) d.size[k] = 1;
    if (d.stride[k] == 0) d.stride[k] = packed_stride;
    packed_stride = d.size[k] * d.stride[k];
  }
}

}  // namespace velt
