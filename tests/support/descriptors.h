// Functions that make descriptors of vectors and of packed tensors.
#pragma once

#include <velt/types.h>

#include <algorithm>
#include <vector>

namespace velt::test {

// Fills descriptors that start out zeroed and only point to the caller's data, which must
// therefore outlive them; const is cast away because the field is not const.
inline VELTNDArrayDescriptor describe(VELTDataType type, const void* data, float scale = 1, float bias = 0) {
  VELTNDArrayDescriptor d = {};
  d.layout = VELTDataLayoutVector;
  d.data_type = type;
  d.data = const_cast<void*>(data);
  d.data_scale = scale;
  d.data_bias = bias;
  return d;
}

inline VELTNDArrayDescriptor shaped(VELTDataLayout layout, const std::vector<size_t>& sizes, VELTDataType type,
                                    const void* data = nullptr) {
  VELTNDArrayDescriptor d = {};
  d.layout = layout;
  d.data_type = type;
  d.data = const_cast<void*>(data);
  // Nothing checks the count, so `sizes` must fit into d.size. Sizes beyond it stay zero.
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}

}  // namespace velt::test
