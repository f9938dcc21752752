// Elements between descriptors of any two types, between two ways of storing a matrix, and below 8 bits.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/types.h>

namespace velt {

// What elements of a type mean without a scale or a table.
inline VELTNDArrayDescriptor elements_of_type(VELTDataType type) {
  VELTNDArrayDescriptor values{};
  values.data_type = type;
  values.data_scale = 1;
  return values;
}

// Converts `count` elements in a row. Of the descriptors, only types, scales, biases and lookup tables count. Between
// floats, and from a small integer to a larger one, elements are converted as they are stored; integers become floats
// through their scale and bias, and every other pair goes through the values as `ndarray_get_float` reads and
// `ndarray_set_float` writes them. Always 0.
int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_values,
                                const void* source, const VELTNDArrayDescriptor& source_values, size_t count);

// Copies a matrix of `rows` rows, each of `columns` elements, out of one storage into another: half and single floats.
using element_convert_copy = void (*)(size_t columns, size_t rows, const void* source, void* destination,
                                      const StorageInfo& source_storage, const StorageInfo& destination_storage);
// The copy that brings a matrix, or its transpose, from one storage into the other; null when there is nothing to do.
// The source of a transposing copy has `columns` rows.
element_convert_copy choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                                 const StorageInfo& destination);

// destination[r * destination_stride + c] = source[r * row_stride + c * column_stride], strides in elements of any
// width, which are packed. Other bits of the destination stay as they are, other bytes are not touched.
void copy_bit_packed_2d(void* destination, const void* source, VELTDataType type, size_t rows, size_t columns,
                        size_t row_stride, size_t column_stride, size_t destination_stride);

}  // namespace velt
