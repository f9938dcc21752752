// Checks the data types of results that are indices along an axis, such as those of argmax.
#pragma once

#include <velt/types.h>

#include <cstdint>

namespace velt {

// Whether the type can hold all indices along an axis with `size` elements. A negative size is unknown and accepted.
// uint16 and fp32 are always accepted, even if large indices don't fit.
constexpr bool can_hold_indices(VELTDataType type, int64_t size) {
  if (type == VELTDataTypeInt32) return size <= int64_t{1} << 31;
  if (type == VELTDataTypeUInt32) return size <= int64_t{1} << 32;
  return size <= int64_t{1} << 62;
}
inline constexpr char index_type_too_small[] =
    "the axis has more elements than the type of their places can tell apart";

}  // namespace velt
