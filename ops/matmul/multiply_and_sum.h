// Sums of products as einsum and the classic contraction run them.
#pragma once

#include "kernels/contraction/contraction.h"

namespace velt {

// As `contract`. Where nothing is summed, it is an elementwise product plus 0, with the same results.
int multiply_and_sum(const contraction_terms& terms, void* out, const void* a, const void* b, size_t threads);

}  // namespace velt
