// Functions that move elements of images between channels, pixels and the batch.
#pragma once

#include "ops/data_movement/pad/grow.h"

namespace velt {

// Saved graphs contain these values, so they must not change. The first four are also those of `VELTShuffleType`.
enum shuffle_kind : uint32_t {
  // Moves channels to blocks of pixels: channel (c, i, j) becomes row i and column j of the block in channel c.
  pixel_shuffle,
  pixel_unshuffle,     // the inverse of `pixel_shuffle`
  depth_to_space,      // like `pixel_shuffle`, but channels are ordered (i, j, c)
  space_to_depth,
  batch_to_space,      // interleaves the pixels of several images to a larger image, and crops its border
  space_to_batch       // the inverse of `batch_to_space`, which pads images with zeros first
};

// Whether a `shuffle_kind` moves elements between channels and pixels. The others move them between batch and pixels.
constexpr bool moves_channels(uint32_t kind) { return kind <= space_to_depth; }

// Moves elements between channels and pixels. `kind` is one of the first four values of `shuffle_kind`. Dimensions are
// listed outermost first, and the last three are channels, rows and columns. Returns 0 on success. Returns -1 and
// writes nothing if the sizes don't match, or if the images have more than 7 dimensions.
int shuffle_channels(uint32_t kind, const view& out, const view& in, bool single_thread);

// Moves elements between the batch and pixels. `kind` is `batch_to_space` or `space_to_batch`. Dimension k of the
// image, from 2 on, is divided into blocks of block_sizes[k - 2] pixels. amounts[k] is the size of the border that is
// cropped from the image or added to it. Returns 0 on success. Returns -1 and writes nothing if the sizes don't match.
int shuffle_batch(uint32_t kind, const view& out, const view& in, std::span<const uint64_t> block_sizes,
                  std::span<const pad_amount> amounts, bool single_thread);

}  // namespace velt
