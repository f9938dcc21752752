#pragma once

#include "foundation/view.h"

#include <cstdint>

namespace velt {

// Copies a diagonal band of each matrix, and sets the other elements to 0. The band has `lower` diagonals below the
// main one, and `upper` above it; a negative number keeps all on that side. The matrices are the last two dimensions.
// Both tensors have equal types and sizes, and `out` may be `in`.
void copy_band(int32_t lower, int32_t upper, const view& out, const view& in, bool single_thread = true);

}  // namespace velt
