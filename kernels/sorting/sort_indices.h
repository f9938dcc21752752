// Argsort of a single row.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

constexpr bool can_sort_indices(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16 ||
         type == VELTDataTypeInt8 || type == VELTDataTypeInt16 || type == VELTDataTypeInt32;
}

// Stores the position of the i-th smallest (or largest) of n elements in indices[i * index_stride]. n is less than
// 2^31. Strides are in elements. Equal elements keep their order in both directions, and NaNs come last. Returns false
// if the type isn't supported or there is no memory. Then nothing is written.
bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending);

}  // namespace velt
