// Output channels in the lanes: 32 of them times a few positions are summed at once. The input is staged channels last.
#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t most_strip = size_t{1} << 17;         // floats that stay in the second cache
constexpr size_t usual_positions = 96;                 // of a band: the rows between two bands are staged twice
constexpr size_t least_products = size_t{1} << 19;     // of a piece of work

// A band is what a thread computes at once: some rows of some images, cut into columns where rows are long. Its input
// is staged as a strip, [image][row][column][channel] with zeros for what lies outside.
struct band_plan {
  size_t images = 1, rows = 1, columns = 1;            // of output
  size_t strip_rows = 0, strip_columns = 0, pitch = 0; // pitch: floats from one position of the strip to the next

  size_t strip() const { return images * strip_rows * strip_columns * pitch; }
  size_t positions() const { return images * rows * columns; }
};

size_t input_span(const window_axis& axis, size_t outputs) {
  return (outputs - 1) * static_cast<size_t>(axis.step) + static_cast<size_t>(reach(axis));
}

band_plan plan_bands(const convolution& of) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  band_plan plan;
  // Positions that are a power of two apart would share their places in the cache.
  plan.pitch = of.inputs % 256 ? of.inputs : of.inputs + 16;
  const auto fit = [&](size_t rows, size_t columns) {
    plan.rows = rows;
    plan.columns = columns;
    plan.strip_rows = input_span(of.rows, rows);
    plan.strip_columns = input_span(of.columns, columns);
    return plan.strip() <= most_strip;
  };
  const size_t columns = width <= 2 * usual_positions ? width : pieces_of(width, pieces_of(width, usual_positions));
  size_t rows = std::min(height, pieces_of(usual_positions, columns));
  while (!fit(rows, columns) && rows > 1) rows = (rows + 1) / 2;
  for (size_t c = columns; !fit(rows, c) && c > 12;) c = (c + 1) / 2;
  if (plan.rows == height && plan.columns == width)
    while (plan.images < of.images && plan.positions() < usual_positions &&
           plan.strip() / plan.images * (plan.images + 1) <= most_strip)
      ++plan.images;
  return plan;
}

// The steps of a sum in its order, from the first weight of a panel and from the window's first element in the strip.
std::vector<term> list_terms(const convolution& of, const band_plan& plan) {
  const size_t height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
  std::vector<term> terms;
  terms.reserve(of.inputs * height * width + terms_read_ahead);
  for_each_term(of, [&](size_t c, size_t y, size_t x) {
    const size_t row = y * static_cast<size_t>(of.rows.dilation), column = x * static_cast<size_t>(of.columns.dilation);
    terms.push_back({static_cast<int32_t>(((c * height + y) * width + x) * panel_width),
                     static_cast<int32_t>((row * plan.strip_columns + column) * plan.pitch + c)});
  });
  terms.insert(terms.end(), terms_read_ahead, terms.back());
  return terms;
}

// Which part of the output a piece of work computes.
struct band {
  range images, rows, columns, panels;
  size_t group;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
  size_t positions() const { return (images.end - images.begin) * height() * width(); }
};

class panel_convolution {
 public:
  explicit panel_convolution(const convolution& of)
      : of_(of), plan_(plan_bands(of)), terms_(list_terms(of, plan_)),
        widen_(of.input.type, VELTDataTypeFloat32), narrow_(VELTDataTypeFloat32, of.output.type) {}

  void run() {
    const size_t images = pieces_of(of_.images, plan_.images), panels = pieces_of(of_.outputs, panel_width);
    const auto height = static_cast<size_t>(of_.rows.out), width = static_cast<size_t>(of_.columns.out);
    const size_t rows = pieces_of(height, plan_.rows), columns = pieces_of(width, plan_.columns);
    const size_t bands = images * rows * columns * of_.groups, threads = thread_count_for(of_.threads);
    const size_t products = plan_.positions() * (terms_.size() - terms_read_ahead) * of_.outputs;
    // Positions are cut first. Where they are few, channels are: then each piece stages the strip for itself.
    const size_t wanted = threads == 1 ? 1 : pieces_of(4 * threads, bands);
    const size_t parts =
        std::clamp<size_t>(wanted, 1, std::max<size_t>(1, std::min(panels, products / least_products)));
    const size_t limit = bands * products < 2 * least_products ? 1 : threads;
    parallel_apply(bands * parts, limit, [&](size_t i, size_t) {
      const auto take = [&](size_t count) { return std::exchange(i, i / count) % count; };
      const auto piece = [](size_t at, size_t size, size_t all) {
        return range{at * size, std::min(all, (at + 1) * size)};
      };
      band b;
      const size_t part = take(parts);
      b.panels = {panels * part / parts, panels * (part + 1) / parts};
      b.columns = piece(take(columns), plan_.columns, width);
      b.rows = piece(take(rows), plan_.rows, height);
      b.group = take(of_.groups);
      b.images = piece(i, plan_.images, of_.images);
      compute(b);
    });
  }

 private:
  struct memory {
    float *strip, *sums, *lines;
    const float** starts;
  };
  memory claim(const band& b) const {
    const size_t strip = round_up(plan_.strip(), 16), sums = b.positions() * panel_width;
    float* const all =
        static_cast<float*>(thread_memory((strip + 2 * sums) * sizeof(float) + b.positions() * sizeof(float*)));
    return {all, all + strip, all + strip + sums, reinterpret_cast<const float**>(all + strip + 2 * sums)};
  }

  void compute(const band& b) const {
    const memory m = claim(b);
    const float** start = m.starts;
    for (size_t i = b.images.begin; i < b.images.end; ++i) {
      float* const strip = m.strip + (i - b.images.begin) * plan_.strip() / plan_.images;
      stage(b, i, strip);
      for (size_t y = 0; y < b.height(); ++y)
        for (size_t x = 0; x < b.width(); ++x)
          *start++ = strip + (y * static_cast<size_t>(of_.rows.step) * plan_.strip_columns +
                              x * static_cast<size_t>(of_.columns.step)) * plan_.pitch;
    }
    const size_t count = terms_.size() - terms_read_ahead, panels = pieces_of(of_.outputs, panel_width);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      kernels_.add_terms({.wide = of_.weights + (b.group * panels + panel) * count * panel_width,
                          .one = m.starts,
                          .columns = b.positions(),
                          .terms = terms_.data(),
                          .count = count,
                          .sums = m.sums});
      finish(b, panel, m);
    }
  }

  // The input of an image's part of the band, channels last.
  void stage(const band& b, size_t image, float* strip) const {
    const auto [y, rows] = see_input(of_.rows, b.rows.begin, plan_.strip_rows);
    const auto [x, columns] = see_input(of_.columns, b.columns.begin, plan_.strip_columns);
    const size_t line = plan_.strip_columns * plan_.pitch;
    for (size_t r = 0; r < plan_.strip_rows; ++r, strip += line) {
      if (r < rows.begin || r >= rows.end || columns.begin == columns.end) {
        std::fill_n(strip, line, 0.0f);
        continue;
      }
      std::fill_n(strip, columns.begin * plan_.pitch, 0.0f);
      std::fill(strip + columns.end * plan_.pitch, strip + line, 0.0f);
      stage_row(image, b.group * of_.inputs, y + r - rows.begin, x, columns.end - columns.begin,
                strip + columns.begin * plan_.pitch);
    }
  }

  void stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* to) const {
    if (of_.input.column == 1)
      return widen_.tile(n, of_.inputs, of_.input.at(image, channel, y, x), static_cast<size_t>(of_.input.channel), to,
                         plan_.pitch);
    for (size_t i = 0; i < n; ++i)
      for (size_t c = 0; c < of_.inputs; ++c)
        widen_.run(1, of_.input.at(image, channel + c, y, x + i), to + i * plan_.pitch + c);
  }

  // Sums become results while they are in the cache: bias and activation, then the output's type.
  void finish(const band& b, size_t panel, const memory& m) const {
    const size_t first = panel * panel_width, channels = std::min(panel_width, of_.outputs - first);
    const size_t positions = b.positions();
    transpose_2d(sizeof(float), channels, positions, m.sums, panel_width, m.lines, positions);
    for (size_t c = 0; c < channels; ++c) {
      const size_t channel = b.group * of_.outputs + first + c;
      float* line = m.lines + c * positions;
      apply_bias_and_activation(VELTDataTypeFloat32, line, line, of_.activation, positions,
                                of_.bias ? of_.bias[channel] : 0);
      for (size_t i = b.images.begin; i < b.images.end; ++i)
        for (size_t y = b.rows.begin; y < b.rows.end; ++y, line += b.width())
          write_row(line, b.width(), i, channel, y, b.columns.begin);
    }
  }

  void write_row(const float* line, size_t n, size_t image, size_t channel, size_t y, size_t x) const {
    if (of_.output.column == 1) return narrow_.run(n, line, of_.output.at(image, channel, y, x));
    for (size_t i = 0; i < n; ++i) narrow_.run(1, line + i, of_.output.at(image, channel, y, x + i));
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const convolution& of_;
  const band_plan plan_;
  const std::vector<term> terms_;
  const element_conversion widen_, narrow_;
};

}  // namespace

void convolve_by_panels(const convolution& of) { panel_convolution(of).run(); }

}  // namespace velt
