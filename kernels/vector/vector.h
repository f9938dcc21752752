// Multiplies a vector by a scalar, and optionally adds the result to another vector. T is float, half or bf16. The
// vectors needn't be aligned. x and y may be the same vector, but must not overlap otherwise.
#pragma once

#include "foundation/element.h"

#include <cstddef>

namespace velt {

// Sets y[i] to factor * x[i], rounded once.
template <class T> void scale_vector(const T* x, T* y, size_t n, T factor);

// Adds factor * x[i] to y[i]. For float and bf16, the product is rounded to T before it is added. For half, only the
// sum is rounded.
template <class T> void add_scaled_vector(const T* x, T* y, size_t n, T factor);

}  // namespace velt
