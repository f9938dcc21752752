// Quantizes floating-point values to 4-bit codes. The scale of each block of values is computed from the values.
#pragma once

#include "foundation/view.h"

namespace velt {

// Arguments of `quantize_blocks`. A scale block consists of `block_size` elements along `axis`, which share a scale.
// The last block may be shorter. `scale` and `zero_point` have the type of `in`, and one element for each scale block.
// - Without a table, `zero_point` is the minimum of the block, and `scale` is (maximum - minimum) / 15.
// - With a table, `scale` is the largest absolute value of the block. The code is the index of the table entry nearest
//   to in / scale.
//
// Rows of `codes` may be longer than rows of `in`, and are then padded with 0.
struct block_quantizer {
  view codes, scale, zero_point, in;
  view table;                      // the values that the codes 0 to 15 stand for: 16 floats in ascending order, or no
                                   // data
  size_t axis = 0;
  uint64_t block_size = 0;         // 0: a block has all elements along the axis
};

// Quantizes `in`. Returns 0 on success. Returns -1 and writes nothing if data is missing, a type isn't supported or
// sizes don't match. Runs on the calling thread only.
int quantize_blocks(const block_quantizer& args);

}  // namespace velt
