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
constexpr size_t apart = 16;  // floats that keep places a power of two apart from sharing lines of the cache

band_plan plan_tiles(const convolution& of) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  const size_t across = pieces_of(width, winograd_tile), down = pieces_of(height, winograd_tile);
  const size_t wanted = std::clamp(of.images * across * down / thread_count_for(of.threads), least_tiles, most_tiles);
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
        channels_(round_up(of.inputs, 16)), weights_step_(of.inputs * panel_width + apart) {
    for (size_t c = 0; c < of.inputs; ++c)
      terms_.push_back({static_cast<int32_t>(c * panel_width), static_cast<int32_t>(c)});
    terms_.insert(terms_.end(), terms_read_ahead, terms_.back());
    transform_weights();
  }

  void run() const {
    for_each(2 * of_.inputs, [this](const band& b) { compute(b); });
  }

 private:
  float* weights_of(size_t panel) const { return weights_.get() + panel * winograd_places * weights_step_; }

  void transform_weights() {
    const size_t panels = of_.groups * panels_;
    weights_.reset(new float[panels * winograd_places * weights_step_ + panel_width]);
    parallel_apply(panels * of_.inputs, panels * of_.inputs < 64 ? 1 : of_.threads, [&](size_t i, size_t) {
      winograd_.transform_weights(of_.weights + i * 9 * panel_width,
                                  weights_of(i / of_.inputs) + i % of_.inputs * panel_width, weights_step_);
    });
  }

  void compute(const band& b) const {
    const size_t across = pieces_of(b.width(), winograd_tile), tiles = across * pieces_of(b.height(), winograd_tile);
    const size_t strip_size = round_up(plan_.strip(), 16), place = tiles * channels_ + apart,
                 sums_step = tiles * panel_width + apart, results = b.positions() * panel_width;
    float* const strip = static_cast<float*>(
        thread_memory((strip_size + winograd_places * (place + sums_step) + 2 * results) * sizeof(float) +
                      tiles * sizeof(float*)));
    float *const places = strip + strip_size, *const sums = places + winograd_places * place,
                 *const result = sums + winograd_places * sums_step, *const lines = result + results;
    const float** const starts = reinterpret_cast<const float**>(lines + results);

    stage(b, b.images.begin, strip);
    const size_t row = plan_.strip_columns * plan_.pitch;
    for (size_t t = 0; t < tiles; ++t)
      winograd_.transform_input(strip + winograd_tile * (t / across * row + t % across * plan_.pitch), row, plan_.pitch,
                                channels_, places + t * channels_, place);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      for (size_t p = 0; p < winograd_places; ++p) {
        for (size_t t = 0; t < tiles; ++t) starts[t] = places + p * place + t * channels_;
        kernels_.add_terms({.wide = weights_of(b.group * panels_ + panel) + p * weights_step_,
                            .one = starts,
                            .columns = tiles,
                            .terms = terms_.data(),
                            .count = of_.inputs,
                            .sums = sums + p * sums_step});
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
  const size_t panels_, channels_, weights_step_;      // panels of a group; input channels in sixteens
  std::vector<term> terms_;
  std::unique_ptr<float[]> weights_;                   // [panel][place][input channel][32]
};

}  // namespace

void convolve_by_winograd(const convolution& of) { winograd_convolution(of).run(); }

}  // namespace velt
