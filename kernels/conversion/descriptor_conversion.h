// Converts elements between any two array descriptors, converts matrices between storage layouts, and copies elements
// that have fewer than 8 bits.
#pragma once

#include "foundation/striped_storage.h"

#include <velt/types.h>

namespace velt {

// Returns a descriptor for elements of this type, with scale 1 and bias 0.
inline VELTNDArrayDescriptor type_descriptor(VELTDataType type) {
  VELTNDArrayDescriptor descriptor{};
  descriptor.data_type = type;
  descriptor.data_scale = 1;
  return descriptor;
}

// Converts `count` contiguous elements, and returns 0. Of the descriptors, only the types, scales, biases and lookup
// tables are used.
// - Between floating-point types, and from an integer to a larger one with the same signedness, scale and bias, the
//   stored numbers are converted.
// - Otherwise, integers are dequantized and quantized with scale and bias, and elements of all other types are
//   converted by `ndarray_get_float` and `ndarray_set_float`.
int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_descriptor,
                                const void* source, const VELTNDArrayDescriptor& source_descriptor, size_t count);

// Copies a matrix of `rows` x `columns` elements from one storage layout to another. Elements are fp32, fp16 or bf16.
using layout_conversion = void (*)(size_t columns, size_t rows, const void* source, void* destination,
                                   const StorageInfo& source_storage, const StorageInfo& destination_storage);
// Returns the function that copies a matrix from one storage layout to the other. If `transposed`, the function
// transposes a source with `columns` rows. Returns null if no copy is necessary, because the layouts are equal.
layout_conversion choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                              const StorageInfo& destination);

// Copies elements of any bit width, which are packed without padding bits: destination[r * destination_stride + c] =
// source[r * row_stride + c * column_stride]. Strides are in elements. Bits of the destination outside of these
// elements stay unchanged, and no other bytes are accessed.
void copy_bit_packed_2d(void* destination, const void* source, VELTDataType type, size_t rows, size_t columns,
                        size_t row_stride, size_t column_stride, size_t destination_stride);

}  // namespace velt
