#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace velt {
void tap_lists::reset(size_t list_count, size_t max_taps, size_t offset_scale) {
  reset(std::vector<size_t>(list_count, max_taps), offset_scale);
}

void tap_lists::reset(std::span<const size_t> max_taps, size_t offset_scale) {
  offset_scale_ = offset_scale;
  const size_t total_taps = std::accumulate(max_taps.begin(), max_taps.end(), size_t{0});
  if (taps_.size() < total_taps) taps_.resize(total_taps);
  begins_.clear();
  for (tap* next = taps_.data(); const size_t list_size : max_taps)
    begins_.push_back(std::exchange(next, next + list_size));
  ends_ = begins_;
}

void convert_blocks_to_taps(weight_panel& panel, size_t offset_scale) {
  const interleaved_weights& blocks = panel.interleaved_matrix;
  const size_t output_count = panel.outputs.size();
  panel.partial_sums_per_output = 4;                 // one list for each column of a block
  panel.taps.reset(output_count * panel.partial_sums_per_output, blocks.step_count, offset_scale);
  const std::byte* weights = blocks.weights;
  for (size_t i = 0; i < blocks.step_count; ++i)
    for (size_t column = 0; column < 4; ++column, weights += 8 * sizeof(half))
      for (size_t lane = 0; lane < output_count; ++lane)
        panel.taps.add_tap(lane * 4 + column, blocks.window_starts[2 * i + lane / 4] + column,
                           load_weight(weights, lane));
}

}  // namespace velt
