// Converts the operand structs of the oldest functions in the C interface to tensor descriptors.
#pragma once

#include <velt/convolution.h>

namespace velt {

// Converts the description of a stack of images, one for each channel, to the general descriptor of a tensor. Sizes and
// strides begin with the innermost dimension: columns, rows, channels.
inline VELTNDArrayDescriptor image_stack_to_ndarray(const image_stack_descriptor& stack) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.layout = VELTDataLayoutImageCHW;
  descriptor.data_type = stack.data_type;
  descriptor.size[0] = stack.width;
  descriptor.size[1] = stack.height;
  descriptor.size[2] = stack.channels;
  descriptor.stride[0] = 1;
  descriptor.stride[1] = stack.row_stride;
  descriptor.stride[2] = stack.image_stride;
  descriptor.data_scale = stack.data_scale;
  descriptor.data_bias = stack.data_bias;
  return descriptor;
}

// Returns a descriptor without sizes, which the caller has to set.
inline VELTNDArrayDescriptor legacy_data_to_ndarray(const legacy_layer_data& data, VELTDataLayout layout) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.layout = layout;
  descriptor.data_type = data.data_type;
  descriptor.data = const_cast<void*>(data.data);
  descriptor.data_scale = data.data_scale;
  descriptor.data_bias = data.data_bias;
  descriptor.table_data = const_cast<void*>(data.data_table);
  descriptor.table_data_type = VELTDataTypeFloat32;
  return descriptor;
}

}  // namespace velt
