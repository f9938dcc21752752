#pragma once

#include "foundation/view.h"

#include <cstdint>

namespace velt {

// Copies what lies at most `lower` rows below and `upper` columns beside the diagonal of every matrix, which are the
// last two dimensions, and clears the rest; a negative count keeps that whole side. Both tensors have one type and the
// same sizes; they may be one.
void keep_band(int32_t lower, int32_t upper, const view& to, const view& from, bool single_thread = true);

}  // namespace velt
