// Converts the operand structs of the oldest functions in the C interface to tensor descriptors.
#pragma once

#include <velt/convolution.h>

namespace velt {

inline VELTNDArrayDescriptor image_stack_to_ndarray(const image_stack_descriptor& stack) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW, d.data_type = stack.data_type;
  d.size[0] = stack.width, d.size[1] = stack.height, d.size[2] = stack.channels;
  d.stride[0] = 1, d.stride[1] = stack.row_stride, d.stride[2] = stack.image_stride;
  d.data_scale = stack.data_scale, d.data_bias = stack.data_bias;
  return d;
}

// Returns a descriptor without sizes, which the caller has to set.
inline VELTNDArrayDescriptor legacy_data_to_ndarray(const legacy_layer_data& data, VELTDataLayout layout) {
  VELTNDArrayDescriptor d{};
  d.layout = layout, d.data_type = data.data_type;
  d.data = const_cast<void*>(data.data);
  d.data_scale = data.data_scale, d.data_bias = data.data_bias;
  d.table_data = const_cast<void*>(data.data_table), d.table_data_type = VELTDataTypeFloat32;
  return d;
}

}  // namespace velt
