// How the gradient of the weights is cut: each piece is computed by one thread, from pixels that it arranges itself.
// Pixels that others have arranged would come from their caches, which takes longer.
#pragma once

#include "kernels/convolution/gradient/pixel_chains.h"
#include "platform/large_pages.h"

#include <vector>

namespace velt {

// The weights between some channels of a group, which have one order.
struct gradient_piece {
  gradient_order order;
  bool in_fours;
  size_t group;
  range wide, narrow, taps;              // channels in the lanes, and of the other side
  range images;                          // all of them, or a single one
};

struct gradient_pieces {
  bool are_outputs_wide = false;         // and inputs narrow, or the other way round
  size_t together = 0;                   // narrow channels that are summed at once
  size_t pixels = 0;                     // in a strip
  bool are_images_apart = false;         // then the sums of images are added in the end, in order
  std::vector<gradient_piece> all;
};
gradient_pieces cut_gradient(const convolution_shape& shape);

// What a piece works in: the thread's own memory, or some of its own where that would grow too large.
class piece_memory {
 public:
  float* take(size_t floats);                          // once; throws std::bad_alloc

 private:
  platform::call_floats own_;
};

// Sums of a weight that wait for the next pixels: of the images before; or of each chain, with room to join them image
// by image.
constexpr size_t kept_sums(gradient_order order, bool are_joined) {
  return are_joined ? 1 : chains_of(order) + (goes_by_image(order) ? most_waiting : 0);
}

}  // namespace velt
