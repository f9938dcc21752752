// The kernels of both builds, by the positions of their types in `whole_byte_types`.
#pragma once

#include "kernels/conversion/conversion.h"

namespace velt {

template <class... T> struct type_list {
  static constexpr size_t size = sizeof...(T);
  // The position of a code, or `size` when it is not in the list.
  static constexpr size_t index(VELTDataType code) {
    constexpr VELTDataType codes[] = {code_of<T>...};
    size_t i = 0;
    while (i < size && codes[i] != code) ++i;
    return i;
  }
};

using whole_byte_types = type_list<half, float, bf16, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t,
                                   uint64_t, boolean>;

using transpose_kernel = void (*)(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                  std::byte* destination, size_t destination_stride, bool streaming);

struct conversion_table {
  convert_kernel convert[whole_byte_types::size][whole_byte_types::size];   // [source][destination]
  convert_kernel store_values[whole_byte_types::size];                      // from fp32, rounded and saturated
  update_kernel update[whole_byte_types::size];
};

struct transpose_table { transpose_kernel by_size[4]; };                    // 1, 2, 4 and 8 bytes

namespace sse { extern const conversion_table conversions; extern const transpose_table transposes; }
namespace avx { extern const conversion_table conversions; extern const transpose_table transposes; }

}  // namespace velt
