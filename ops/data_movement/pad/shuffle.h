// Elements that move between the channels, the rows and columns, and the batch of images.
#pragma once

#include "ops/data_movement/pad/grow.h"

namespace velt {

enum shuffle_kind : uint32_t {
  pixel_shuffle,       // channels become blocks of pixels: (c, i, j) to c at row i, column j
  pixel_unshuffle,     // and back
  depth_to_space,      // the same for channels in the order (i, j, c)
  space_to_depth,
  batch_to_space,      // images of a batch become blocks of larger ones, whose border is cropped
  space_to_batch       // and back, with a border of zeros
};

// Dimensions come outermost first; the last three are channels, rows and columns.
// Answers 0; -1, with nothing written, when the sizes don't fit.
int shuffle_channels(uint32_t type, const view& to, const view& from, bool single_thread);

// All dimensions behind the first two are cut into blocks of factors[k - 2] elements, and have the border amounts[k].
// Answers as `shuffle_channels`.
int shuffle_batch(uint32_t type, const view& to, const view& from, std::span<const uint64_t> factors,
                  std::span<const pad_amount> amounts, bool single_thread);

}  // namespace velt
