// Multiplies a vector by a scalar, and optionally adds the result to another vector. T is float, half or bf16. The
// vectors needn't be aligned. x and y may be the same vector, but must not overlap otherwise.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Computes y[i] = a * x[i], rounded once.
template <class T> void vector_scale(const T* x, T* y, size_t n, T a);

// Computes y[i] = y[i] + a * x[i]. For float and bf16, the product and the sum are rounded to T. For half, only the sum
// is rounded.
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a);

}  // namespace velt
