// Reads and writes single elements of a tensor, given by their index in memory; strides are ignored. These functions
// are slow, and meant for rare types and shapes; kernels/conversion/ converts contiguous elements.
//
// If the tensor has no data, reading returns 0 and writing does nothing. If its type isn't supported, the functions do
// the same and log a message.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether the elements of this tensor can be read. Palette indices can be read, but not written.
bool can_read_elements(const VELTNDArrayDescriptor& descriptor);

// Returns an element as a float. Integers are dequantized: data_scale * element + data_bias.
float ndarray_get_float(const VELTNDArrayDescriptor& descriptor, size_t index);

// Returns an element as an integer. Integers aren't dequantized, and floats are rounded to nearest even.
int64_t ndarray_get_int(const VELTNDArrayDescriptor& descriptor, size_t index);

// Stores a value. For integer types, the value is quantized, rounded to nearest even and saturated; a NaN becomes 0.
void ndarray_set_float(const VELTNDArrayDescriptor& descriptor, size_t index, float value);

}  // namespace velt
