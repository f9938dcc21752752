// How the gradient of the weights is cut into pieces. The thread that computes a piece copies the pixels that it reads
// for itself: copies made by other threads would have to come from their caches, which takes longer.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

#include <vector>

namespace velt {

// Some weights of a part, in one group.
struct gradient_piece {
  gradient_part part;
  size_t group;
  range wide, narrow;                    // channels in the lanes, and those of the other side of the layer
  range taps, images;                    // places of the kernel; all images, or one, whose sums are added in the end
};

struct gradient_pieces {
  bool are_outputs_wide = false;         // else inputs are
  size_t together = 0;                   // narrow channels of a call of the kernel
  size_t pixels = 0;                     // of a strip
  std::vector<gradient_piece> all;
};
gradient_pieces cut_gradient(const convolution_shape& shape);

}  // namespace velt
