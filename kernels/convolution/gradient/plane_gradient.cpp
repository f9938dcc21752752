#include "kernels/convolution/gradient/plane_gradient.h"

#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/gradient/plane_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

constexpr size_t together = 2;           // outputs
constexpr size_t few_weights = 32;       // between the channels of a group: lanes of channels would be idle
constexpr int64_t long_signal = 1 << 10;
constexpr size_t most_arranged = size_t{1} << 21;      // floats
constexpr size_t most_open = 256;        // tiles of sums, which stay in the second cache

// The sums of a weight's image, joined behind those of the images before.
class plane_gradient {
 public:
  plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result)
      : shape_(shape), images_(images), deltas_(deltas), result_(result),
        pairs_(pieces_of(shape.outputs, together)) {
    const std::array<size_t, 8> by_fours = {0, 4, 2, 6, 1, 5, 3, 7};
    for (size_t i = 0; i < 64; ++i) place_of_[i] = i % 8 * 8 + by_fours[i / 8];
    for (size_t i = 0; i < 8; ++i) column_of_[i] = by_fours[i];
  }
  size_t count() const { return shape_.groups * pairs_ * shape_.inputs * shape_.taps(); }

  void add_up(range tiles) const {
    std::vector<float> sums(length(tiles) * together * plane_sums);
    std::vector<tile> all;
    size_t blocks = 0;
    for (size_t i = tiles.begin; i < tiles.end; ++i) {
      all.push_back(tile_at(i));
      blocks = std::max(blocks, length(all.back().rows) / 8);
    }
    for (size_t image = 0; image < shape_.images; ++image) {
      std::ranges::fill(sums, 0.0f);
      for (size_t block = 0; block < blocks; ++block)
        for (size_t i = 0; i < all.size(); ++i)
          if ((block + 1) * 8 <= length(all[i].rows))
            for_this_processor(plane_table)
                .add_rows({image_at(all[i], image, block * 8), deltas_at(all[i], image, 0, block * 8), image_row(),
                           delta_row(), shape_.out_plane(), all[i].outputs, length(all[i].columns),
                           &sums[i * together * plane_sums]});
      for (size_t i = 0; i < all.size(); ++i)
        for (size_t o = 0; o < all[i].outputs; ++o) join(all[i], image, o, &sums[i * together * plane_sums]);
    }
  }

 private:
  struct tile {
    size_t group, output, outputs, input, tap;
    range rows, columns;                 // of the output, which the tap meets
  };

  tile tile_at(size_t i) const {
    tile t{};
    t.tap = i % shape_.taps(), i /= shape_.taps();
    t.input = i % shape_.inputs, i /= shape_.inputs;
    t.output = i % pairs_ * together, t.group = i / pairs_;
    t.outputs = std::min(together, shape_.outputs - t.output);
    const auto window = static_cast<size_t>(shape_.columns.window);
    t.rows = outputs_meeting(shape_.rows, t.tap / window), t.columns = outputs_meeting(shape_.columns, t.tap % window);
    return t;
  }
  size_t image_row() const { return static_cast<size_t>(shape_.columns.in); }
  size_t delta_row() const { return static_cast<size_t>(shape_.columns.out); }
  const float* image_at(const tile& t, size_t image, size_t row) const {
    const auto window = static_cast<size_t>(shape_.columns.window);
    const auto shift = [](const window_axis& axis, size_t first, size_t place) {
      return static_cast<int64_t>(first) - axis.before + static_cast<int64_t>(place) * axis.dilation;
    };
    return images_ + ((image * shape_.groups + t.group) * shape_.inputs + t.input) * shape_.in_plane() +
           shift(shape_.rows, t.rows.begin + row, t.tap / window) * shape_.columns.in +
           shift(shape_.columns, t.columns.begin, t.tap % window);
  }
  const float* deltas_at(const tile& t, size_t image, size_t output, size_t row) const {
    return deltas_ + ((image * shape_.groups + t.group) * shape_.outputs + t.output + output) * shape_.out_plane() +
           (t.rows.begin + row) * delta_row() + t.columns.begin;
  }

  // In the order of `gradient_order::large`.
  void join(const tile& t, size_t image, size_t output, const float* sums) const {
    const float *const blocks = sums + output * 64, *const last = sums + t.outputs * 64 + output * 8;
    const size_t rows = length(t.rows), columns = length(t.columns), low = rows / 8 * 8, left = columns / 8 * 8;
    const float *const x = image_at(t, image, 0), *const g = deltas_at(t, image, output, 0);
    const auto product = [&](size_t row, size_t column) {
      return g[row * delta_row() + column] * x[row * image_row() + column];
    };
    float below[8] = {};
    for (size_t row = low; row < rows; ++row)
      for (size_t column = 0; column < left; column += 8)
        for (size_t k = 0; k < 8; ++k) below[k] += product(row, column + k);

    const size_t channel = t.group * shape_.outputs + t.output + output;
    float& result = result_[(channel * shape_.inputs + t.input) * shape_.taps() + t.tap];
    float waiting[most_waiting + 1] = {result};
    size_t top = image > 0;
    for (size_t chain = 0; chain < chains_of(gradient_order::large); ++chain) {
      if (chain == corner) {
        for (size_t row = low; row < rows; ++row)
          for (size_t column = left; column < columns; ++column) waiting[top - 1] += product(row, column);
        continue;
      }
      float sum = chain < 64       ? blocks[place_of_[chain]]
                  : chain < corner ? last[chain - 64]
                                   : below[column_of_[chain - 73]];
      const size_t joined = joined_with(gradient_order::large, chain) + (image > 0 && chain == 80);
      for (size_t i = 0; i < joined; ++i) sum = waiting[--top] + sum;
      waiting[top++] = sum;
    }
    result = waiting[0];
  }

  const convolution_shape& shape_;
  const float *images_, *deltas_;
  float* result_;
  size_t pairs_;
  std::array<size_t, 64> place_of_{};
  std::array<size_t, 8> column_of_{};
};

}  // namespace

bool reads_planes(const convolution_shape& shape) {
  const window_axis &rows = shape.rows, &columns = shape.columns;
  // A long signal is a single row, which would be arranged whole, 32 floats for each pixel.
  const bool is_signal = rows.out == 1 && rows.window == 1 && columns.step == 1 && columns.out >= long_signal &&
                         shape.inputs * shape.outputs <= few_weights / 4;
  if (!is_signal && plan_gradient(shape).front().order != gradient_order::large) return false;
  return shape.inputs * shape.outputs <= few_weights &&
         (shape.groups < panel_width / 2 || shape.out_plane() * panel_width > most_arranged);
}

void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  const plane_gradient gradient(shape, images, deltas, result);
  const size_t all = gradient.count(), threads = thread_count_for(shape.threads),
               parts = std::max(pieces_of(all, most_open), std::min(all, threads));
  parallel_apply(parts, shape.threads, [&](size_t i, size_t) { gradient.add_up(even_share(all, i, parts)); });
}

}  // namespace velt
