// Descriptors of elements in a row.
#pragma once

#include <velt/types.h>

namespace velt::test {

inline VELTNDArrayDescriptor describe(VELTDataType type, const void* data, float scale = 1, float bias = 0) {
  VELTNDArrayDescriptor d = {};
  d.layout = VELTDataLayoutVector;
  d.data_type = type;
  d.data = const_cast<void*>(data);
  d.data_scale = scale;
  d.data_bias = bias;
  return d;
}

}  // namespace velt::test
