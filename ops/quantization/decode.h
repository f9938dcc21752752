// Decodes tensors whose sizes fit each other; codes are integers of 1 to 32 bits.
#pragma once

#include "foundation/view.h"

#include <optional>

namespace velt {

// (codes - zero) * scale. A factor has one element, one for each place on `axis`, or the codes' rank with one element
// for each block of equal size. `zero` may have no data. False for a type that cannot be decoded, and for other sizes.
bool decode_scaled(const view& out, const view& codes, const view& scale, const view& zero,
                   std::optional<uint64_t> axis);

// The other way round, into 8 bits: x / scale + zero, rounded to the nearest even number and kept in range.
bool encode_scaled(const view& codes, const view& in, const view& scale, const view& zero,
                   std::optional<uint64_t> axis);

// Entries of a table [blocks of each dimension..., entries, elements of an entry], or of one table for all. The
// elements of an entry lie along `axis`.
bool decode_looked_up(const view& out, const view& codes, const view& table, std::optional<uint64_t> axis);

// The values in their order, wherever a bit is set, and 0 elsewhere. `mask_bytes` limits how many bits there are.
bool decode_scattered(const view& out, const view& values, const view& mask, size_t mask_bytes);

}  // namespace velt
