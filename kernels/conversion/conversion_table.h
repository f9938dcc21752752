// The kernels of every build, by the positions of their types in `whole_byte_types`.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/conversion/conversion.h"

namespace velt {

using transpose_kernel = void (*)(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                  std::byte* destination, size_t destination_stride, bool streaming);

struct conversion_table {
  convert_kernel convert[whole_byte_types::size][whole_byte_types::size];   // [source][destination]
  convert_kernel store_values[whole_byte_types::size];                      // from fp32, rounded and saturated
  update_kernel update[whole_byte_types::size];
};

struct transpose_table { transpose_kernel by_size[4]; };                    // 1, 2, 4 and 8 bytes

VELT_BUILDS(conversion_table, conversions);
VELT_BUILDS(transpose_table, transposes);

}  // namespace velt
