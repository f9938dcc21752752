#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace velt {
namespace {

// Tiles of slots, with two places in a byte.
void add_pairs(const lane_steps& s, size_t outputs, tap_lists& taps) {
  const std::byte *codes = s.codes, *weights = s.weights;
  for (size_t i = 0; i < s.count; ++i, codes += s.code_step, weights += s.weight_step)
    for (size_t lane = 0; lane < outputs; ++lane)
      taps.add(lane, s.starts[i] + (static_cast<size_t>(codes[lane / 2]) >> lane % 2 * 4 & 15),
               weight_at(weights, lane));
}

// Four lists for each output: one for each column of the blocks.
void add_blocks(const lane_steps& s, size_t outputs, tap_lists& taps) {
  const std::byte* weights = s.weights;
  for (size_t i = 0; i < s.count; ++i)
    for (size_t column = 0; column < 4; ++column, weights += 8 * sizeof(half))
      for (size_t lane = 0; lane < outputs; ++lane)
        taps.add(lane * 4 + column, s.starts[2 * i + lane / 4] + column, weight_at(weights, lane));
}

}  // namespace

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
  const size_t outputs = part.outputs.end - part.outputs.begin;
  part.lists = part.content == weights_part::in_blocks ? 4 : 1;
  part.taps.begin(outputs * part.lists, part.steps.count, scale);
  if (part.content == weights_part::in_blocks) add_blocks(part.steps, outputs, part.taps);
  else add_pairs(part.steps, outputs, part.taps);
}

}  // namespace velt
