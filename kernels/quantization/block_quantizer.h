// Quantizes floating-point values to 4 bits, with scales that are computed for each scale block.
#pragma once

#include "foundation/view.h"

namespace velt {

// A scale block has `block_size` elements along the axis; the last one may be shorter. `scale` and `zero` have the type
// of `in`, and an element for each scale block. Rows of `codes` may be longer than those of `in`: they are padded with
// 0.
// - Without a table, `zero` is the minimum of a block, and `scale` is (maximum - minimum) / 15.
// - With a table, `scale` is the largest absolute value, and a code is the index of the entry nearest to in / scale.
struct block_quantizer {
  view codes, scale, zero, in;
  view table;                      // 16 floats in ascending order; may have no data
  size_t axis = 0;
  uint64_t block_size = 0;         // 0: the whole axis
};

// Returns 0, or -1 without writing anything if data is missing, a type isn't supported or sizes don't match. Uses only
// the calling thread.
int quantize_blocks(const block_quantizer& args);

}  // namespace velt
