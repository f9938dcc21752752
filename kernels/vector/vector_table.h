// The kernels of every build.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Both kernels read x and write y, in this order. `scale` overwrites y, while `axpy` also reads it
// and adds a * x.
template <class T> struct vector_kernels {
  void (*scale)(const T* x, T* y, size_t n, T a);
  void (*axpy)(const T* x, T* y, size_t n, T a);
};
struct vector_table {
  vector_kernels<float> f32;
  vector_kernels<half> f16;
  vector_kernels<bf16> b16;
};

namespace sse { extern const vector_table vectors; }
namespace avx { extern const vector_table vectors; }
namespace avx512 { extern const vector_table vectors; }
// Lists the tables of the three builds, from sse to avx512.
inline constexpr builds vectors{sse::vectors, avx::vectors, avx512::vectors};

}  // namespace velt
