#pragma once

#include "foundation/view.h"

#include <cstdint>

namespace velt {

// Copies a diagonal band of each matrix, and sets the elements outside the band to 0. The band consists of the main
// diagonal, `lower_bandwidth` diagonals below and `upper_bandwidth` diagonals above. A negative bandwidth keeps all
// elements on that side. The last two dimensions of the tensors are the matrices. Both tensors must have the same type
// and sizes, and `out` may be `in`.
void copy_band(int32_t lower_bandwidth, int32_t upper_bandwidth, const view& out, const view& in,
               bool single_thread = true);

}  // namespace velt
