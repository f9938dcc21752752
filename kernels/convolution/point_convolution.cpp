// Kernels of one element, over images without gaps: positions in the lanes. Results go straight to their planes.
#include "kernels/activation/activation.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t most_positions = 512;               // of a band: activations are fast over long lines

// An image is a single line here.
convolution as_lines(const convolution& of) {
  convolution line = of;
  line.columns.in = line.columns.out = of.rows.out * of.columns.out;
  line.rows = {};
  return line;
}

band_plan plan_lines(const convolution& of) {
  band_plan plan;
  const size_t fitting = most_strip / 2 / of.inputs / panel_width * panel_width;
  plan.columns = std::min(static_cast<size_t>(of.columns.out), std::clamp(fitting, panel_width, most_positions));
  return plan;
}

class point_convolution : bands {
 public:
  explicit point_convolution(const convolution& of) : bands(of, plan_lines(of)) {
    for (size_t c = 0; c < of.inputs; ++c) {
      const auto at = static_cast<int32_t>(c * panel_width);
      terms_.push_back({at, at});
    }
    terms_.insert(terms_.end(), terms_read_ahead, terms_.back());
  }

  void run() const {
    for_each(of_.inputs, [this](const band& b) { compute(b); });
  }

 private:
  void compute(const band& b) const {
    const size_t tiles = pieces_of(b.width(), panel_width), line = tiles * panel_width;
    float* const strip = static_cast<float*>(thread_memory((of_.inputs + panel_width) * line * sizeof(float)));
    // Whole tiles of floats are summed where the results belong.
    const bool in_place = line == b.width() && of_.output.type == VELTDataTypeFloat32;
    stage_tiles(b, tiles, strip);
    const size_t panels = pieces_of(of_.outputs, panel_width);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      const float* const weights = of_.weights + (b.group * panels + panel) * of_.inputs * panel_width;
      const float* one[panel_width];
      for (size_t k = 0; k < panel_width; ++k) one[k] = weights + k;
      const size_t channels = std::min(panel_width, of_.outputs - panel * panel_width),
                   first = b.group * of_.outputs + panel * panel_width;
      const auto result = [&](size_t k) { return output_at(of_, b.images.begin, first + k, 0, b.columns.begin); };
      float* const sums = in_place ? static_cast<float*>(result(0)) : strip + of_.inputs * line;
      const size_t column = in_place ? static_cast<size_t>(of_.output.channel) : line;
      for (size_t t = 0; t < tiles; ++t)
        kernels_.add_terms({.wide = strip + t * of_.inputs * panel_width,
                            .one = one,
                            .columns = channels,
                            .terms = terms_.data(),
                            .count = of_.inputs,
                            .sums = sums + t * panel_width,
                            .column = column});
      for (size_t k = 0; k < channels; ++k) {
        float* const results = sums + k * column;
        apply_bias_and_activation(VELTDataTypeFloat32, results, results, of_.activation, b.width(),
                                  last_value(of_, first + k));
        if (!in_place) narrow_.run(b.width(), results, result(k));
      }
    }
  }

  // [tile][input channel][position]; what is missing in the last tile is 0.
  void stage_tiles(const band& b, size_t tiles, float* strip) const {
    const size_t tile = of_.inputs * panel_width;
    for (size_t c = 0; c < of_.inputs; ++c) {
      const void* const line = input_at(of_, b.images.begin, b.group * of_.inputs + c, 0, b.columns.begin);
      for (size_t t = 0; t < tiles; ++t) {
        float* const to = strip + t * tile + c * panel_width;
        const size_t first = t * panel_width, n = std::min(panel_width, b.width() - first);
        widen_.run(n, static_cast<const std::byte*>(line) + first * widen_.source_size(), to);
        std::fill(to + n, to + panel_width, 0.0f);
      }
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  std::vector<term> terms_;
};

}  // namespace

void convolve_points(const convolution& of) { point_convolution(as_lines(of)).run(); }

}  // namespace velt
