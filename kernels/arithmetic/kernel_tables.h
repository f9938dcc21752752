// Declares the tables of arithmetic kernels.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>
#include <span>

namespace velt {

template <class Kernel> struct function_entry {
  uint32_t code;
  Kernel kernel;
};
template <class Kernel> using function_entries = std::span<const function_entry<Kernel>>;

// Indices of `arithmetic_kernels` by element type. Each type has a list of functions.
enum kernel_type : size_t {
  fp32_kernels,
  fp16_kernels,
  bf16_kernels,
  int32_kernels,
  boolean_kernels,
  kernel_type_count
};
using arithmetic_kernels = std::array<function_entries<arithmetic_kernel>, kernel_type_count>;
using arithmetic_backward_kernels = std::array<function_entries<arithmetic_backward_kernel>, kernel_type_count>;

VELT_BUILDS(arithmetic_kernels, unary_kernels);
VELT_BUILDS(arithmetic_kernels, binary_kernels);
VELT_BUILDS(arithmetic_kernels, ternary_kernels);
VELT_BUILDS(arithmetic_kernels, constant_kernels);
VELT_BUILDS(arithmetic_kernels, comparison_kernels);
VELT_BUILDS(arithmetic_kernel, select_kernels, [3]);  // one kernel each for elements of 1, 2 and 4 bytes
// Kernels that add fp32 and fp16 elements. The index is a bit mask: bit 0 is set if the output is fp16 instead of fp32,
// bit 1 if input a is fp16, and bit 2 if input b is.
VELT_BUILDS(arithmetic_kernel, mixed_add_kernels, [8]);
// Kernels for the gradients of functions with one input. Index 0 has the kernels that read the forward input, and index
// 1 those that read the forward output.
VELT_BUILDS(arithmetic_backward_kernels, unary_backward_kernels, [2]);
VELT_BUILDS(arithmetic_backward_kernels, binary_backward_kernels);

}  // namespace velt
