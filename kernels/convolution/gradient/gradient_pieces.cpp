#include "kernels/convolution/gradient/gradient_pieces.h"

#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr size_t most_columns = 12;                    // narrow channels at once
constexpr size_t near_pixels = 2048;                   // of 32 channels, in the second cache
constexpr size_t most_floats = size_t{1} << 21;        // of pixels, where an order needs more of them at once,
constexpr size_t most_open_sums = size_t{1} << 20;     // and of sums that wait

struct piece_size { size_t panels, narrow, taps, images; };

class cutting {
 public:
  cutting(const convolution_shape& shape, const std::vector<gradient_part>& parts, bool are_outputs_wide)
      : shape_(shape), parts_(parts), are_outputs_wide_(are_outputs_wide),
        inputs_(static_cast<size_t>((shape.rows.window == 1 ? 1 : shape.rows.step) *
                                    (shape.columns.window == 1 ? 1 : shape.columns.step))) {
    for (const gradient_part& part : parts) {
      const bool of_rows = walks_rows(part.order) && !is_pointwise(shape), cuts = cuts_images(shape, part.order);
      if (cuts || !goes_by_image(part.order)) chains_ = std::max(chains_, kept_chains(part.order));
      pixels_ = std::max(pixels_, of_rows ? shape.images * static_cast<size_t>(shape.columns.out)
                                  : cuts  ? 2 * cut_pixels
                                          : shape.out_plane());
    }
  }

  // Calls f(size) for halves of halves that take no more memory than they may.
  template <class F> void for_each_size(F&& f) const {
    const size_t wide = are_outputs_wide_ ? shape_.outputs : shape_.inputs,
                 narrow = are_outputs_wide_ ? shape_.inputs : shape_.outputs;
    const auto halved = [](size_t n, size_t least) { return n > least ? (n + 1) / 2 : 0; };
    for (size_t panels = ceil_div(wide, panel_width); panels > 0; panels = halved(panels, 1))
      for (size_t columns = narrow; columns > 0; columns = halved(columns, 4))
        for (size_t taps = shape_.taps(); taps > 0; taps = halved(taps, 1)) {
          const size_t channels = panels * panel_width, sums = channels * columns * taps * kept_for(channels, columns);
          const bool is_narrow = panels == 1 && columns <= most_columns;
          if (!(is_narrow && taps == 1) && sums > most_open_sums) continue;
          if (!is_narrow && pixels_ * (channels + columns) > most_floats) continue;
          f(piece_size{panels, columns, taps, shape_.images});
          if (can_part_images()) f(piece_size{panels, columns, taps, 1});
        }
  }

  double time_of(const piece_size& size) const {
    size_t count = 0;
    for (const gradient_part& part : parts_)
      count += ceil_div(length(wide_of(part)), size.panels * panel_width) *
               ceil_div(length(narrow_of(part)), size.narrow);
    const size_t threads = thread_count_for(shape_.threads), parts = shape_.images / size.images,
                 rounds = time_of_chunks(count * shape_.groups * ceil_div(shape_.taps(), size.taps) * parts, threads);
    return static_cast<double>(rounds) * time_of_piece(size) / static_cast<double>(parts);
  }

  gradient_pieces cut(const piece_size& size) const {
    gradient_pieces pieces{are_outputs_wide_, ceil_div(size.narrow, ceil_div(size.narrow, most_columns)),
                           strip_of(size.panels * panel_width, size.narrow), {}};
    for_each_subrange({0, shape_.images}, size.images, [&](range images) {
      for_each_subrange({0, shape_.taps()}, size.taps, [&](range taps) {
        for (size_t group = 0; group < shape_.groups; ++group)
          for (const gradient_part& part : parts_)
            for_each_subrange(wide_of(part), size.panels * panel_width, [&](range wide) {
              for_each_subrange(narrow_of(part), size.narrow, [&](range narrow) {
                pieces.all.push_back({part, group, wide, narrow, taps, images});
              });
            });
      });
    });
    return pieces;
  }

 private:
  // Sums of a weight that wait from strip to strip: of the images before, and of each chain that goes on.
  size_t kept_for(size_t wide, size_t narrow) const {
    return 1 + (shape_.images * shape_.out_plane() <= strip_of(wide, narrow) ? 0 : chains_);
  }

  // The pixels of a strip, whose channels all stay in the second cache, if not near.
  size_t strip_of(size_t wide, size_t narrow) const {
    const size_t near = are_outputs_wide_ ? near_pixels : near_pixels / inputs_;
    return std::max<size_t>(std::min(near, most_floats / (wide + narrow)), 1);
  }

  // Orders that go image by image need not wait for the images before.
  bool can_part_images() const {
    return goes_by_image(parts_.front().order) && shape_.images > 1 && thread_count_for(shape_.threads) > 1 &&
           shape_.images * shape_.groups * shape_.outputs * shape_.inputs * shape_.taps() <= most_floats;
  }

  range wide_of(const gradient_part& part) const { return are_outputs_wide_ ? part.outputs : part.inputs; }
  range narrow_of(const gradient_part& part) const { return are_outputs_wide_ ? part.inputs : part.outputs; }

  // For an output pixel. A unit is what a panel times one channel takes, and what a float takes that is arranged;
  // others that lie between them in memory are read, too.
  double time_of_piece(const piece_size& size) const {
    const auto sums = static_cast<double>(size.taps * size.panels *
                                          (size.narrow + ceil_div(size.narrow, most_columns))),
               wide = static_cast<double>(size.panels * panel_width), narrow = static_cast<double>(size.narrow);
    const auto input =
        static_cast<double>(inputs_ * static_cast<size_t>(shape_.columns.window == 1 ? shape_.columns.step : 1));
    // Weights of single elements are written in runs only if inputs are wide.
    const double writing = are_outputs_wide_ && shape_.taps() == 1
                               ? 2 * wide * narrow / static_cast<double>(shape_.images * shape_.out_plane())
                               : 0;
    const double waiting = sums * static_cast<double>(kept_for(size.panels * panel_width, size.narrow) - 1) / 100;
    return sums + waiting + writing + wide * (are_outputs_wide_ ? 1 : input) + narrow * (are_outputs_wide_ ? input : 1);
  }

  const convolution_shape& shape_;
  const std::vector<gradient_part>& parts_;
  const bool are_outputs_wide_;
  const size_t inputs_;                                // arranged for each output: all but those between single windows
  size_t chains_ = 0, pixels_ = 1;                     // whose sums wait; that are arranged together in any case
};

}  // namespace

gradient_pieces cut_gradient(const convolution_shape& shape) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const cutting inputs_wide(shape, parts, false), outputs_wide(shape, parts, true);
  piece_size size{};
  const cutting* side = nullptr;
  double least = std::numeric_limits<double>::max();
  for (const cutting* each : {&inputs_wide, &outputs_wide})
    each->for_each_size([&](const piece_size& next) {
      if (const double time = each->time_of(next); time < least) least = time, size = next, side = each;
    });
  return side->cut(size);
}

}  // namespace velt
