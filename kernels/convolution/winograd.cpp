// 3 x 3 kernels in tiles of 6 x 6 results: input, weights and results are transformed, and what lies between are 64
// products of matrices, each summed over the channels in order.
#include "kernels/convolution/bands.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/winograd_kernels.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace velt {
namespace {

constexpr size_t least_tiles = 5, most_tiles = 20;  // of a band: the more, the less often the weights are read
constexpr size_t channels_at_once = 32;             // whose transformed weights stay in the second cache
constexpr size_t apart = 16;  // floats that keep places a power of two apart from sharing lines of the cache

band_plan plan_tiles(const convolution& of) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  const size_t across = pieces_of(width, winograd_tile), down = pieces_of(height, winograd_tile);
  // Where a panel of weights is transformed for each band, there are as few bands as keep all threads busy.
  const size_t panels = pieces_of(of.outputs, panel_width), threads = thread_count_for(of.threads);
  const size_t wanted = std::clamp(pieces_of(of.images * across * down * panels, threads), least_tiles, most_tiles);
  band_plan plan;
  plan.pitch = round_up(of.inputs, 16) + (of.inputs % 256 ? 0 : 16);
  const size_t columns = std::min(across, wanted);
  const size_t rows = std::min(down, std::max<size_t>(1, wanted / columns));
  plan.rows = std::min(height, rows * winograd_tile);
  plan.columns = std::min(width, columns * winograd_tile);
  plan.strip_rows = rows * winograd_tile + 2;
  plan.strip_columns = columns * winograd_tile + 2;
  return plan;
}

class winograd_convolution : bands {
 public:
  explicit winograd_convolution(const convolution& of)
      : bands(of, plan_tiles(of)), panels_(pieces_of(of.outputs, panel_width)),
        channels_(round_up(of.inputs, 16)),
        shares_weights_(of.images * pieces_of(of.rows.out, plan_.rows) * pieces_of(of.columns.out, plan_.columns) > 2),
        weights_step_((shares_weights_ ? of.inputs : channels_at_once) * panel_width + apart) {
    for (size_t c = 0; c < of.inputs; ++c)
      terms_.push_back({static_cast<int32_t>(c * panel_width), static_cast<int32_t>(c)});
    terms_.insert(terms_.end(), terms_read_ahead, terms_.back());
    if (shares_weights_) transform_all_weights();
  }

  void run() const {
    for_each(2 * of_.inputs, [this](const band& b) { compute(b); });
  }

 private:
  float* weights_of(size_t panel) const { return weights_.get() + panel * winograd_places * weights_step_; }

  // Those of some input channels.
  void transform_weights(size_t panel, size_t first, size_t channels, float* to) const {
    const float* taps = of_.weights + (panel * of_.inputs + first) * 9 * panel_width;
    for (size_t c = 0; c < channels; ++c, taps += 9 * panel_width)
      winograd_.transform_weights(taps, to + c * panel_width, weights_step_);
  }

  void transform_all_weights() {
    const size_t panels = of_.groups * panels_, parts = pieces_of(of_.inputs, channels_at_once);
    weights_.reset(new float[panels * winograd_places * weights_step_ + panel_width]);
    parallel_apply(panels * parts, panels * of_.inputs < 64 ? 1 : of_.threads, [&](size_t i, size_t) {
      const size_t first = i % parts * channels_at_once;
      transform_weights(i / parts, first, std::min(channels_at_once, of_.inputs - first),
                        weights_of(i / parts) + first * panel_width);
    });
  }

  void compute(const band& b) const {
    const size_t across = pieces_of(b.width(), winograd_tile), tiles = across * pieces_of(b.height(), winograd_tile);
    // What is transformed should stay in the second cache: all channels only if several panels use them.
    const size_t per_pass = shares_weights_ ? of_.inputs : channels_at_once;
    const bool keeps_input = b.panels.end - b.panels.begin > 1;
    const size_t kept = keeps_input ? channels_ : round_up(per_pass, 16);
    const size_t strip_size = round_up(plan_.strip(), 16), place = tiles * kept + apart,
                 sums_step = tiles * panel_width + apart, results = b.positions() * panel_width,
                 own_weights = shares_weights_ ? 0 : winograd_places * weights_step_;
    float* const strip = static_cast<float*>(
        thread_memory((strip_size + winograd_places * (place + sums_step) + 2 * results + own_weights) * sizeof(float) +
                      tiles * sizeof(float*)));
    float *const places = strip + strip_size, *const sums = places + winograd_places * place,
                 *const result = sums + winograd_places * sums_step, *const lines = result + results,
                 *const weights = lines + results;
    const float** const starts = reinterpret_cast<const float**>(weights + own_weights);

    stage(b, b.images.begin, strip);
    const size_t row = plan_.strip_columns * plan_.pitch;
    const auto transform_input = [&](size_t first, size_t channels) {
      for (size_t t = 0; t < tiles; ++t)
        winograd_.transform_input(strip + winograd_tile * (t / across * row + t % across * plan_.pitch) + first, row,
                                  plan_.pitch, channels, places + t * kept, place);
    };
    if (keeps_input) transform_input(0, channels_);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      for (size_t first = 0; first < of_.inputs; first += per_pass) {
        const size_t channels = std::min(per_pass, of_.inputs - first);
        if (!keeps_input) transform_input(first, round_up(channels, 16));
        const float* const transformed = shares_weights_ ? weights_of(b.group * panels_ + panel) : weights;
        if (!shares_weights_) transform_weights(b.group * panels_ + panel, first, channels, weights);
        for (size_t p = 0; p < winograd_places; ++p) {
          for (size_t t = 0; t < tiles; ++t) starts[t] = places + p * place + t * kept + (keeps_input ? first : 0);
          kernels_.add_terms({.wide = transformed + p * weights_step_,
                              .one = starts,
                              .columns = tiles,
                              .terms = terms_.data(),
                              .count = channels,
                              .sums = sums + p * sums_step,
                              .keep = first > 0});
        }
      }
      for (size_t t = 0; t < tiles; ++t) {
        const size_t y = t / across * winograd_tile, x = t % across * winograd_tile;
        winograd_.transform_output(sums + t * panel_width, sums_step, result + (y * b.width() + x) * panel_width,
                                   b.width(), std::min(winograd_tile, b.height() - y),
                                   std::min(winograd_tile, b.width() - x));
      }
      finish(b, panel, result, lines);
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const winograd_kernels& winograd_ = for_this_processor(winograd_table);
  const size_t panels_, channels_;                     // panels of a group; input channels in sixteens
  const bool shares_weights_;                          // else who computes a panel transforms its weights, too
  const size_t weights_step_;
  std::vector<term> terms_;
  std::unique_ptr<float[]> weights_;                   // [panel][place][input channel][32]
};

}  // namespace

void convolve_by_winograd(const convolution& of) { winograd_convolution(of).run(); }

}  // namespace velt
