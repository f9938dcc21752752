// A vector times a number, alone or added to another vector. T is float, half or bf16. No alignment is needed; x and y
// are one vector or lie apart.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// y[i] = a * x[i], rounded once.
template <class T> void vector_scale(const T* x, T* y, size_t n, T a);

// y[i] = y[i] + a * x[i]. The product is rounded to T before the sum, but with fp16 elements only the sum is.
template <class T> void vector_axpy(const T* x, T* y, size_t n, T a);

}  // namespace velt
