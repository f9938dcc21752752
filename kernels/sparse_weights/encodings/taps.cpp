#include "kernels/sparse_weights/encodings/encodings.h"

#include <algorithm>
#include <numeric>

namespace velt {
void tap_lists::reset(size_t list_count, size_t max_taps, size_t offset_scale) {
  reset(call_vector<size_t>(list_count, max_taps), offset_scale);
}

void tap_lists::reset(std::span<const size_t> max_taps, size_t offset_scale) {
  offset_scale_ = offset_scale;
  const size_t total_taps = std::accumulate(max_taps.begin(), max_taps.end(), size_t{0});
  if (taps_.size() < total_taps) taps_.resize(total_taps);
  begins_.clear();
  tap* list_begin = taps_.data();
  for (const size_t max_list_size : max_taps) {
    begins_.push_back(list_begin);
    list_begin += max_list_size;
  }
  ends_ = begins_;
}

// Converts a panel of up to 8 outputs from blocks of weights to taps. A tap is a weight with the offset of its input:
// the index of the input, multiplied by `offset_scale`, which is the distance of successive inputs in elements.
//
// Each step has two blocks of 4 outputs x 4 inputs: one for outputs 0 to 3, and one for outputs 4 to 7. `window_starts`
// has the first inputs of both blocks. The weights are stored column by column: first the 8 weights of column 0 of both
// blocks, then those of column 1, and so on. Each output gets four lists of taps, one for each column of its blocks, so
// that it has four partial sums.
void convert_blocks_to_taps(weight_panel& panel, size_t offset_scale) {
  constexpr size_t block_columns = 4, block_rows = 4, lane_count = 2 * block_rows;
  const interleaved_weights& blocks = panel.interleaved_matrix;
  const size_t output_count = panel.outputs.size();
  panel.partial_sums_per_output = block_columns;     // one list for each column of a block
  panel.taps.reset(output_count * block_columns, blocks.step_count, offset_scale);
  const std::byte* column_weights = blocks.weights;
  for (size_t step = 0; step < blocks.step_count; ++step)
    for (size_t column = 0; column < block_columns; ++column) {
      for (size_t lane = 0; lane < output_count; ++lane) {
        const size_t first_input = blocks.window_starts[2 * step + lane / block_rows];
        panel.taps.add_tap(lane * block_columns + column, first_input + column, load_weight(column_weights, lane));
      }
      column_weights += lane_count * sizeof(half);
    }
}

}  // namespace velt
