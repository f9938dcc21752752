#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace velt {
void tap_lists::begin(size_t lists, size_t most, size_t scale) { begin(std::vector<size_t>(lists, most), scale); }

void tap_lists::begin(std::span<const size_t> room, size_t scale) {
  scale_ = scale;
  const size_t all = std::accumulate(room.begin(), room.end(), size_t{0});
  if (taps_.size() < all) taps_.resize(all);
  begins_.clear();
  for (tap* next = taps_.data(); const size_t most : room) begins_.push_back(std::exchange(next, next + most));
  ends_ = begins_;
}

void spell_out(weights_part& part, size_t scale) {
  const lane_steps& s = part.steps;
  const size_t outputs = part.outputs.end - part.outputs.begin;
  part.lists = 4;                                    // one for each column of the blocks
  part.taps.begin(outputs * part.lists, s.count, scale);
  const std::byte* weights = s.weights;
  for (size_t i = 0; i < s.count; ++i)
    for (size_t column = 0; column < 4; ++column, weights += 8 * sizeof(half))
      for (size_t lane = 0; lane < outputs; ++lane)
        part.taps.add(lane * 4 + column, s.starts[2 * i + lane / 4] + column, weight_at(weights, lane));
}

}  // namespace velt
