// Sorts a single row, and returns the positions of the elements instead of their values.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

constexpr bool can_sort_indices(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16 ||
         type == VELTDataTypeInt8 || type == VELTDataTypeInt16 || type == VELTDataTypeInt32;
}

// Stores the position of the i-th smallest element in indices[i * index_stride], or of the i-th largest one if
// `ascending` is false. There are n elements, less than 2^31. Strides are in elements. Equal elements keep their order
// in both directions, and NaNs come last. If the type isn't supported or memory is exhausted, nothing is written, and
// the function returns false.
bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending);

// Like `sort_indices`, but only the first `result_count` positions are valid. `indices` is contiguous, and must have
// space for n positions.
bool sort_first_indices(VELTDataType type, size_t n, size_t result_count, const void* values, ptrdiff_t stride,
                        int32_t* indices, bool ascending);

}  // namespace velt
