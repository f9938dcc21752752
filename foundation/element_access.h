// Reads and writes single elements of a descriptor, which are numbered in order whatever the strides are. These
// functions are for rare types and shapes; kernels/conversion/ converts contiguous elements.
//
// If there is no data, reading returns 0 and writing does nothing. The same happens, after a message, for types without
// element access.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether single elements of this type can be accessed. Palette indices can be read, but not written.
bool has_element_access(const VELTNDArrayDescriptor& descriptor);

// Returns an element as a float. Integers stand for data_scale * stored value + data_bias.
float ndarray_get_float(const VELTNDArrayDescriptor& descriptor, size_t index);

// Returns an element as an integer: integers as they are stored, and floats rounded to nearest even.
int64_t ndarray_get_int(const VELTNDArrayDescriptor& descriptor, size_t index);

// Stores a value. Integer types round it to nearest even and saturate; a NaN becomes 0.
void ndarray_set_float(const VELTNDArrayDescriptor& descriptor, size_t index, float value);

}  // namespace velt
