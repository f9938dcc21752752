// Floats to codes of 4 bits, with scales that the values of each block decide.
#pragma once

#include "foundation/view.h"

namespace velt {

// Blocks lie along one axis; its last one may be cut. Without a table, "zero" is a block's least value, and 15 scales
// reach to its greatest. With one, the scale is a block's greatest distance from 0, and codes are those of the entries
// next to in / scale. `scale` and `zero` have the type of `in` and an element for each block; rows of codes may be
// longer than those of `in`, and end with codes 0 then.
struct block_quantizer {
  view codes, scale, zero, in;
  view table;                      // 16 floats in ascending order, or without data
  size_t axis = 0;
  uint64_t block = 0;              // elements; 0: the whole axis
};

// 0; -1, and nothing written, without data, for other types, and for sizes that don't fit each other. Works on the
// calling thread.
int quantize_blocks(const block_quantizer& args);

}  // namespace velt
