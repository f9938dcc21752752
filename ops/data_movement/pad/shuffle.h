// Rearranges the elements of images between channels, pixels and the batch.
#pragma once

#include "ops/data_movement/pad/grow.h"

namespace velt {

enum shuffle_kind : uint32_t {
  pixel_shuffle,       // moves channels to blocks of pixels: (c, i, j) to channel c at row i, column j
  pixel_unshuffle,     // the inverse
  depth_to_space,      // like pixel_shuffle, for channels in the order (i, j, c)
  space_to_depth,
  batch_to_space,      // interleaves images of a batch to larger ones, and crops their border
  space_to_batch       // the inverse, which pads with zeros
};

// Dimensions are listed outermost first. The last three are channels, rows and columns. Returns 0, or -1 if the sizes
// don't fit. Then nothing is written.
int shuffle_channels(uint32_t type, const view& out, const view& in, bool single_thread);

// Splits each dimension k from 2 on into blocks of factors[k - 2] elements. Its border is amounts[k]. Returns the same
// as `shuffle_channels`.
int shuffle_batch(uint32_t type, const view& out, const view& in, std::span<const uint64_t> factors,
                  std::span<const pad_amount> amounts, bool single_thread);

}  // namespace velt
