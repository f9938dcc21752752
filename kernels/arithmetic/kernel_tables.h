// The kernels of every build, as the selectors find them.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/arithmetic/arithmetic.h"

#include <array>
#include <span>

namespace velt {

template <class Kernel> struct function_row {
  uint32_t code;
  Kernel kernel;
};
template <class Kernel> using function_rows = std::span<const function_row<Kernel>>;

// One list per element type.
enum kernel_type : size_t { fp32_kernels, fp16_kernels, bf16_kernels, int32_kernels, boolean_kernels, kernel_types };
using arithmetic_kernels = std::array<function_rows<arithmetic_kernel>, kernel_types>;
using arithmetic_backward_kernels = std::array<function_rows<arithmetic_backward_kernel>, kernel_types>;

#define VELT_KERNEL_TABLES(isa)                       \
  namespace isa {                                     \
  extern const arithmetic_kernels unary_kernels;      \
  extern const arithmetic_kernels binary_kernels;     \
  extern const arithmetic_kernels ternary_kernels;    \
  extern const arithmetic_kernels constant_kernels;   \
  extern const arithmetic_kernels comparison_kernels; \
  /* For elements of 1, 2 and 4 bytes. */             \
  extern const arithmetic_kernel select_kernels[3];   \
  /* fp16 instead of fp32: bit 0 the output, bits 1 and 2 the inputs. */ \
  extern const arithmetic_kernel mixed_add_kernels[8]; \
  /* From the forward input, and from the forward output. */ \
  extern const arithmetic_backward_kernels unary_backward_kernels[2]; \
  extern const arithmetic_backward_kernels binary_backward_kernels; \
  }
VELT_KERNEL_TABLES(sse)
VELT_KERNEL_TABLES(avx)
VELT_KERNEL_TABLES(avx512)
#undef VELT_KERNEL_TABLES

inline constexpr builds unary_kernels{sse::unary_kernels, avx::unary_kernels, avx512::unary_kernels};
inline constexpr builds binary_kernels{sse::binary_kernels, avx::binary_kernels, avx512::binary_kernels};
inline constexpr builds ternary_kernels{sse::ternary_kernels, avx::ternary_kernels, avx512::ternary_kernels};
inline constexpr builds constant_kernels{sse::constant_kernels, avx::constant_kernels, avx512::constant_kernels};
inline constexpr builds comparison_kernels{sse::comparison_kernels, avx::comparison_kernels,
                                           avx512::comparison_kernels};
inline constexpr builds select_kernels{sse::select_kernels, avx::select_kernels, avx512::select_kernels};
inline constexpr builds mixed_add_kernels{sse::mixed_add_kernels, avx::mixed_add_kernels, avx512::mixed_add_kernels};
inline constexpr builds unary_backward_kernels{sse::unary_backward_kernels, avx::unary_backward_kernels,
                                               avx512::unary_backward_kernels};
inline constexpr builds binary_backward_kernels{sse::binary_backward_kernels, avx::binary_backward_kernels,
                                                avx512::binary_backward_kernels};

}  // namespace velt
