// Results that tell where along an axis an element stands.
#pragma once

#include <velt/types.h>

#include <cstdint>

namespace velt {

// Whether a type can tell all places along an axis; an unknown size is negative. uint16 and fp32 keep what fits.
constexpr bool can_hold_indices(VELTDataType type, int64_t size) {
  return size <= int64_t{1} << (type == VELTDataTypeInt32 ? 31 : type == VELTDataTypeUInt32 ? 32 : 62);
}
inline constexpr char index_type_too_small[] =
    "the axis has more elements than the type of their places can tell apart";

}  // namespace velt
