// The kernels of both builds, as the selectors find them.
#pragma once

#include "kernels/arithmetic/arithmetic.h"

#include <array>
#include <span>

namespace velt {

template <class Kernel> struct kernel_row {
  uint32_t code;
  Kernel kernel;
};
template <class Kernel> using kernel_rows = std::span<const kernel_row<Kernel>>;

// One list per element type: fp32, fp16, bf16, int32.
enum kernel_type : size_t { fp32_kernels, fp16_kernels, bf16_kernels, int32_kernels, kernel_types };
using arithmetic_kernels = std::array<kernel_rows<arithmetic_kernel>, kernel_types>;

#define VELT_KERNEL_TABLES(isa)                       \
  namespace isa {                                     \
  extern const arithmetic_kernels unary_kernels;      \
  extern const arithmetic_kernels binary_kernels;     \
  }
VELT_KERNEL_TABLES(sse)
VELT_KERNEL_TABLES(avx)
#undef VELT_KERNEL_TABLES

}  // namespace velt
