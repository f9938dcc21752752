// Declares the tables of kernels for conversions and transposes. Indices of types are positions in `whole_byte_types`.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/conversion/conversion.h"

#include <array>

namespace velt {

using transpose_kernel = void (*)(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                  std::byte* destination, size_t destination_stride, bool streaming);

template <class Kernel> using kernels_by_type = std::array<Kernel, whole_byte_types::size>;

struct conversion_kernels {
  kernels_by_type<kernels_by_type<convert_kernel>> convert;   // [source type][destination type]
  // convert fp32 elements to each type; results are rounded and saturated
  kernels_by_type<convert_kernel> quantize;
  kernels_by_type<scale_kernel> scale;
};

struct transpose_kernels { transpose_kernel by_size[4]; };  // index: log2 of the element size (1, 2, 4 or 8 bytes)

VELT_BUILDS(conversion_kernels, conversion_kernel_table);
VELT_BUILDS(transpose_kernels, transpose_kernel_table);

}  // namespace velt
