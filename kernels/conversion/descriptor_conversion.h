// Conversions between descriptors of any two types, and between storage layouts of a matrix, and copies of elements
// with less than 8 bits.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/types.h>

namespace velt {

// Returns a descriptor for unscaled elements of a type.
inline VELTNDArrayDescriptor type_descriptor(VELTDataType type) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.data_type = type;
  descriptor.data_scale = 1;
  return descriptor;
}

// Converts `count` contiguous elements, and returns 0. Uses only the types, scales, biases and lookup tables of the
// descriptors. Between floating-point types, and from an integer to a larger one with the same scale and bias, elements
// are converted as they are stored. Integers become floats through their scale and bias. For all other types, the value
// that `ndarray_get_float` reads is written by `ndarray_set_float`.
int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_descriptor,
                                const void* source, const VELTNDArrayDescriptor& source_descriptor, size_t count);

// Copies a matrix with `rows` rows of `columns` elements from one storage layout to another. Elements are fp32, fp16 or
// bf16.
using element_convert_copy = void (*)(size_t columns, size_t rows, const void* source, void* destination,
                                      const StorageInfo& source_storage, const StorageInfo& destination_storage);
// Returns the function that copies a matrix, or its transpose, from one storage layout to the other, or null if there
// is nothing to do. If it transposes, the source has `columns` rows.
element_convert_copy choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                                 const StorageInfo& destination);

// Copies elements of any width, which are packed without gaps: destination[r * destination_stride + c] = source[r *
// row_stride + c * column_stride]. Strides are in elements. Other bits of the destination keep their values, and no
// other bytes are accessed.
void copy_bit_packed_2d(void* destination, const void* source, VELTDataType type, size_t rows, size_t columns,
                        size_t row_stride, size_t column_stride, size_t destination_stride);

}  // namespace velt
