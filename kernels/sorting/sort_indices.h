// Argsort: finds the order of the elements in a row.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

constexpr bool can_sort_indices(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16 ||
         type == VELTDataTypeInt8 || type == VELTDataTypeInt16 || type == VELTDataTypeInt32;
}

// Stores the position of the i-th smallest (or largest) element in indices[i * index_stride]. Equal elements keep their
// order in both directions, and NaNs come last.
//
// The row has n < 2^31 elements. Strides are in elements. Returns false, and writes nothing, if the type isn't
// supported or the allocation fails.
bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending);

}  // namespace velt
