/*
 * Divides the work on a weight gradient into pieces that threads can take. `cut_gradient` sets up
 * two `cutting` objects, one with the input channels on the wide side and one with the output
 * channels there. Each offers candidate sizes through `for_each_size`, which keeps to the memory
 * limits, and estimates their time with `time_of`. The quickest pair of side and size is then
 * turned into the list of pieces by `cut`. Both objects refer to the caller's shape and parts
 * without copying them.
 */
#include "ops/convolution/classic/gradient_pieces.h"

#include "foundation/config.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/convolution/classic/arranged_pixels.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr size_t most_columns = 12;                    // narrow channels at once
constexpr size_t near_pixels = 2048;                   // of 32 channels, in the second cache
constexpr size_t most_floats = size_t{1} << 21;        // of pixels, where an order needs more of them at once,
constexpr size_t most_sums = size_t{1} << 20;          // and of sums that wait

struct piece_size { size_t panels, narrow, taps; };

class cutting {
 public:
  cutting(const convolution_shape& shape, bool is_point, const std::vector<gradient_part>& parts, bool are_outputs_wide)
      : shape_(shape), parts_(parts), are_outputs_wide_(are_outputs_wide),
        inputs_(static_cast<double>(std::max<size_t>(shape.in_plane(), 1)) / static_cast<double>(shape.out_plane())) {
    for (const gradient_part& part : parts) {
      chains_ = std::max(chains_, kept_sums(part.order));
      const bool of_rows = walks_rows(part.order) && !is_point;
      // Orders that walk rows need at least one row of all images at once, the others one whole
      // image. The largest need among the parts counts, since all parts share one size.
      pixels_ = std::max(pixels_, of_rows ? shape.images * static_cast<size_t>(shape.columns.out) : shape.out_plane());
    }
  }

  // Calls f(size) for halves of halves that take no more memory than they may.
  template <class F> void for_each_size(F&& f) const {
    const size_t wide = are_outputs_wide_ ? shape_.outputs : shape_.inputs,
                 narrow = are_outputs_wide_ ? shape_.inputs : shape_.outputs;
    // Halves are rounded up, and 0 ends the loop: 10 narrow channels give 10, 5 and 3, and 9 taps
    // give 9, 5, 3, 2 and 1.
    const auto halved = [](size_t n, size_t least) { return n > least ? (n + 1) / 2 : 0; };
    for (size_t panels = pieces_of(wide, panel_width); panels > 0; panels = halved(panels, 1))
      for (size_t columns = narrow; columns > 0; columns = halved(columns, 4))
        for (size_t taps = shape_.taps(); taps > 0; taps = halved(taps, 1)) {
          const size_t channels = panels * panel_width, sums = channels * columns * taps * chains_;
          // The least size is passed on whatever the limits say, so `f` is called at least once if
          // there are channels and taps. As for the limit on sums, 512 x 512 channels with 1 chain
          // allow 3 taps, which make 786432 sums, but not 5, which make 1310720.
          const bool is_least = panels == 1 && columns <= most_columns && taps == 1;
          if (is_least || (sums <= most_sums && pixels_ * (channels + columns) <= most_floats))
            f(piece_size{panels, columns, taps});
        }
  }

  // Threads may be held up: then the last piece is waited for.
  double time_of(const piece_size& size) const {
    size_t count = 0;
    for (const gradient_part& part : parts_)
      count += pieces_of(length(wide_of(part)), size.panels * panel_width) *
               pieces_of(length(narrow_of(part)), size.narrow);
    const size_t threads = thread_count_for(shape_.threads),
                 rounds = pieces_of(count * shape_.groups * pieces_of(shape_.taps(), size.taps), threads);
    // Pieces are taken to last equally long: 9 of them on 4 threads need 3 rounds, which count as
    // 3.5.
    return (static_cast<double>(rounds) + (threads > 1 ? 0.5 : 0)) * time_of_piece(size);
  }

  gradient_pieces cut(const piece_size& size) const {
    // Evens out the runs of narrow channels: 20 of them make 2 runs of 10, not 12 and 8.
    gradient_pieces pieces{are_outputs_wide_, pieces_of(size.narrow, pieces_of(size.narrow, most_columns)), 0, {}};
    // With the inputs wide, `near_pixels` is shared among the input pixels behind each output
    // pixel: about 4 with steps of 2 on both axes, which leaves 512.
    const size_t near = are_outputs_wide_ ? near_pixels : static_cast<size_t>(near_pixels / std::max(inputs_, 1.0));
    pieces.pixels = std::max<size_t>(std::min(near, most_floats / (size.panels * panel_width + size.narrow)), 1);
    const auto for_each_part = [](range all, size_t each, auto&& f) {
      for (size_t first = all.begin; first < all.end; first += each) f(range{first, std::min(all.end, first + each)});
    };
    for_each_part({0, shape_.taps()}, size.taps, [&](range taps) {
      for (size_t group = 0; group < shape_.groups; ++group)
        for (const gradient_part& part : parts_)
          for_each_part(wide_of(part), size.panels * panel_width, [&](range wide) {
            for_each_part(narrow_of(part), size.narrow, [&](range narrow) {
              pieces.all.push_back({part.order, part.in_fours, group, wide, narrow, taps});
            });
          });
    });
    return pieces;
  }

 private:
  range wide_of(const gradient_part& part) const { return are_outputs_wide_ ? part.outputs : part.inputs; }
  range narrow_of(const gradient_part& part) const { return are_outputs_wide_ ? part.inputs : part.outputs; }

  // For an output pixel. A unit is what a panel times one channel takes, and what a float takes that is arranged.
  double time_of_piece(const piece_size& size) const {
    // Each run of up to 12 narrow channels costs as much as one more channel: 24 channels count as
    // 26.
    const auto sums = static_cast<double>(size.taps * size.panels *
                                          (size.narrow + pieces_of(size.narrow, most_columns))),
               wide = static_cast<double>(size.panels * panel_width), narrow = static_cast<double>(size.narrow);
    return sums + wide * (are_outputs_wide_ ? 1 : inputs_) + narrow * (are_outputs_wide_ ? inputs_ : 1);
  }

  const convolution_shape& shape_;
  const std::vector<gradient_part>& parts_;
  const bool are_outputs_wide_;
  const double inputs_;                                // pixels for each one of the output
  size_t chains_ = 1, pixels_ = 1;                     // whose sums wait; that are arranged together in any case
};

}  // namespace

gradient_pieces cut_gradient(const convolution_shape& shape, bool is_point, const std::vector<gradient_part>& parts) {
  gradient_pieces best;
  const cutting inputs_wide(shape, is_point, parts, false), outputs_wide(shape, is_point, parts, true);
  piece_size size{};
  const cutting* side = nullptr;
  double least = std::numeric_limits<double>::max();
  for (const cutting* each : {&inputs_wide, &outputs_wide})
    each->for_each_size([&](const piece_size& next) {
      // On a tie the earlier size stays, and the larger sizes and the wide inputs come first.
      if (const double time = each->time_of(next); time < least) least = time, size = next, side = each;
    });
  return side->cut(size);
}

}  // namespace velt
