// Multiplies a vector by a number, and may add the product to another vector. T is float, half or bf16. No alignment is
// needed. x and y are the same vector or don't overlap.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Computes y[i] = a * x[i], rounded once.
template <class T> void vector_scale(const T* x, T* y, size_t n, T a);

// Computes y[i] = y[i] + a * x[i]. For float and bf16 the product is rounded to T before it is added. For half only the
// sum is rounded.
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a);

}  // namespace velt
