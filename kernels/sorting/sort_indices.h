// The order of a row's elements.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

constexpr bool can_sort_indices(VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBFloat16 ||
         type == VELTDataTypeInt8 || type == VELTDataTypeInt16 || type == VELTDataTypeInt32;
}

// indices[i * index_stride] becomes the position of the i-th of n elements (below 2^31) that lie `stride` apart. Equal
// elements keep the order of their positions in both directions; NaNs come last. False, with nothing written, for a
// type that can't be sorted and without memory.
bool sort_indices(VELTDataType type, size_t n, const void* values, ptrdiff_t stride, int32_t* indices,
                  ptrdiff_t index_stride, bool ascending);

}  // namespace velt
