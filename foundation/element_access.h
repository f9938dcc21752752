// Single elements of a descriptor's data, numbered in a row whatever the strides are. These serve the rare types and
// shapes; runs of elements are converted by kernels/conversion/.
//
// Without data, reading gives 0 and writing does nothing; so it is, with a message, for a type that has no such access.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// Whether a tensor's type has it. Indices can be read, but not written.
bool has_element_access(const VELTNDArrayDescriptor& descriptor);

// Integers stand for data_scale * raw + data_bias.
float ndarray_get_float(const VELTNDArrayDescriptor& descriptor, size_t index);

// Integers as they are stored, floats rounded to the nearest even one.
int64_t ndarray_get_int(const VELTNDArrayDescriptor& descriptor, size_t index);

// Integers are rounded to nearest even and kept within their type's range; a NaN gives 0.
void ndarray_set_float(const VELTNDArrayDescriptor& descriptor, size_t index, float value);

}  // namespace velt
