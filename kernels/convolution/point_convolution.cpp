// Kernels of one element: products of two matrices, which are read where they lie. Output channels are in the lanes, or
// positions, whichever leaves less of them empty.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/point_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

constexpr size_t half_panel = panel_width / 2;           // the last lanes take half a tile where they are no more

// What so many lanes take: half a tile reads as many single factors as a whole one, and takes more than half as long.
size_t lanes_in_tiles(size_t n) {
  constexpr size_t half_tile = 20;
  const size_t last = n % panel_width;
  return n - last + (last == 0 ? 0 : last <= half_panel ? half_tile : panel_width);
}

bool is_line(const image_planes& planes, int64_t width) { return planes.column == 1 && planes.row == width; }

// Whether the rows of each image follow each other.
bool has_lines(const convolution& of) {
  return of.rows.step == 1 && of.columns.step == 1 && is_line(of.input, of.columns.out) &&
         is_line(of.output, of.columns.out);
}
// Then they are a single line each.
convolution as_lines(const convolution& of) {
  if (!has_lines(of)) return of;
  convolution line = of;
  line.columns.in = line.columns.out = of.rows.out * of.columns.out;
  line.rows = {};
  return line;
}

bool reads_in_place(const convolution& of) {
  return of.input.type == VELTDataTypeFloat32 && of.input.column == 1 && of.columns.step == 1 && of.rows.out == 1;
}

size_t threads_for_points(const convolution& of) {
  const auto positions = static_cast<size_t>(of.rows.out * of.columns.out);
  const bool is_shared = of.images * of.groups * positions * of.inputs * of.outputs >= 2 * least_products;
  return is_shared ? thread_count_for(of.threads) : 1;
}

struct point_plan {
  band_plan bands;
  bool has_positions_in_lanes = false;
};

// The plan whose slowest thread has the least to do.
class point_planner {
 public:
  explicit point_planner(const convolution& of)
      : of_(of), height_(static_cast<size_t>(of.rows.out)), width_(static_cast<size_t>(of.columns.out)),
        panels_(ceil_div(of.outputs, panel_width)), threads_(available_threads(threads_for_points(of))) {
    const size_t most = std::clamp(most_strip / of.inputs / panel_width * panel_width, panel_width, most_positions);
    const size_t pieces =
        height_ == 1 ? ceil_div(width_, most) : ceil_div(height_, std::max<size_t>(1, most / width_));
    for (const bool positions_in_lanes : {true, false}) {
      consider(positions_in_lanes, pieces, most);
      for (size_t unit = threads_; threads_ > 1 && unit <= 2 * threads_; unit += threads_)
        consider(positions_in_lanes, round_up(pieces, unit), most);
    }
  }
  const point_plan& best() const { return best_; }

 private:
  static constexpr size_t most_positions = 448;

  void consider(bool positions_in_lanes, size_t pieces, size_t most) {
    point_plan plan{.bands = {}, .has_positions_in_lanes = positions_in_lanes};
    band_plan& bands = plan.bands;
    if (height_ == 1) {
      bands.columns = std::min(width_, round_up(ceil_div(width_, pieces), positions_in_lanes ? panel_width : 1));
    } else {
      bands.columns = std::min(width_, most);
      bands.rows = ceil_div(height_, pieces);
    }
    if (bands.positions() == height_ * width_ && !reads_in_place(of_))
      bands.images = std::clamp<size_t>(most / bands.positions(), 1, of_.images);
    const size_t all = ceil_div(of_.images, bands.images) * ceil_div(height_, bands.rows) *
                       ceil_div(width_, bands.columns) * of_.groups;
    // Small images that grow more channels are cut into these alone: every thread reads the whole input.
    bands.cuts_panels = positions_in_lanes && of_.outputs > of_.inputs && height_ == 1 && bands.columns == width_ &&
                        width_ >= panel_width && bands.images == 1 && has_simple_floats(of_);
    const size_t most_parts =
        threads_ == 1 ? 1 : bands.cuts_panels ? std::max(panels_, std::min(threads_, of_.outputs / 8)) : panels_;
    for (size_t parts = 1, last = 0; parts > last; last = parts, parts = std::min(2 * parts, most_parts)) {
      const size_t outputs =
          bands.cuts_panels ? ceil_div(of_.outputs, parts) : ceil_div(panels_, parts) * panel_width;
      const size_t work = time_of_chunks(all * parts, threads_) * work_of(plan, outputs);
      if (work < least_) least_ = work, best_ = plan, best_.bands.parts = parts;
    }
  }

  // Products of a piece with so many output channels, and those in empty lanes.
  size_t work_of(const point_plan& plan, size_t outputs) const {
    // Turning results takes as long as so many input channels, fetching or staging input as so many output channels,
    // beginning a staged line as so many products, and fetching weights as so many positions.
    constexpr size_t turning = 10, fetching = 4, staging = 16, beginning = 600, weights = 3;
    const size_t lines = plan.bands.images * plan.bands.rows;
    // A single thread gains by a last piece that is shorter.
    const size_t columns = threads_ > 1 ? plan.bands.columns : ceil_div(width_, ceil_div(width_, plan.bands.columns)),
                 positions = lines * columns;
    const size_t input = reads_in_place(of_) ? positions * fetching : positions * staging + lines * beginning;
    const size_t channels = std::min(outputs, of_.outputs), lanes = std::max(panel_width, lanes_in_tiles(positions));
    // Planes lie apart, which takes a sixteenth more.
    const size_t products = plan.has_positions_in_lanes
                                ? (lanes + weights) * channels * (of_.inputs + of_.inputs / 16)
                                : (positions + weights) * lanes_in_tiles(channels) * (of_.inputs + turning);
    // Where bands end within a cache line of the output, two threads write it.
    constexpr size_t sharing = 3000;                 // such a line takes as long as so many products
    const bool ends_in_lines = threads_ > 1 && positions < height_ * width_ &&
                               (positions % 16 != 0 || of_.output.channel % 16 != 0);
    return products + input * of_.inputs + (ends_in_lines ? outputs * sharing : 0);
  }

  const convolution& of_;
  const size_t height_, width_, panels_, threads_;
  point_plan best_;
  size_t least_ = SIZE_MAX;
};

class point_convolution : bands {
 public:
  point_convolution(const convolution& of, const point_plan& plan)
      : bands(of, plan.bands), has_positions_in_lanes_(plan.has_positions_in_lanes) {}

  void run() const {
    for_each(of_.inputs, [this](const band& b) { compute(b); });
  }

 private:
  void compute(const band& b) const {
    // Only lanes read beyond the last position.
    const size_t positions = b.positions(), line = round_up(positions, panel_width) + 16,
                 staged = has_positions_in_lanes_ || positions % panel_width == 0 ? line : positions,
                 results = line * panel_width;
    const bool in_place = reads_in_place_ && (!has_positions_in_lanes_ || positions >= panel_width);
    float* const sums = static_cast<float*>(
        thread_scratch((2 * results + line + panel_floats(of_) + (in_place ? 0 : of_.inputs * staged)) *
                       sizeof(float)));
    float *const lines = sums + results, *const ones = lines + results, *const panel_memory = ones + line,
                 *const strip = panel_memory + panel_floats(of_);
    std::fill_n(ones, line, 1.0f);
    if (!in_place) stage(b, strip, staged);
    const point_factors image = {
        in_place ? static_cast<const float*>(
                       input_at(of_, b.images.begin, b.group * of_.inputs, b.rows.begin, b.columns.begin))
                 : strip,
        in_place ? of_.input.channel : static_cast<ptrdiff_t>(staged), ones};
    float* const result = results_of(b);
    // Neighbouring bands share cache lines of the output: they begin with different panels.
    const size_t count = b.panels.end - b.panels.begin,
                 turn = b.rows.begin / plan_.rows + b.columns.begin / plan_.columns;
    for (size_t i = 0; i < count; ++i) {
      const size_t panel = b.panels.begin + (i + turn) % count;
      const float* const weights = panel_of(of_, b.group, panel, panel_memory);
      const range channels = {std::max(b.channels.begin, panel * panel_width),
                              std::min(b.channels.end, (panel + 1) * panel_width)};
      if (result) {
        const auto plane = static_cast<size_t>(of_.output.channel);
        add_channels(b, channels, weights, image, of_.bias, of_.activation.function, sums,
                     result + channels.begin * plane, plane);
        finish_results(of_, b.group * of_.outputs + channels.begin, result + channels.begin * plane, positions,
                       channels.end - channels.begin);
      } else {
        const bool is_simple = has_simple_results(of_);
        add_channels(b, channels, weights, image, is_simple ? of_.bias : nullptr,
                     is_simple ? of_.activation.function : VELTActivationFunctionIdentity, sums, lines, line);
        write_lines(b, panel, lines, line, is_simple);
      }
    }
  }

  // Results [output channel][position] of some channels of a panel, `plane` floats from one channel to the next.
  void add_channels(const band& b, range wanted, const float* panel, const point_factors& image, const float* bias,
                    VELTActivationFunction function, float* sums, float* results, size_t plane) const {
    const size_t channels = wanted.end - wanted.begin, positions = b.positions();
    float biases[panel_width] = {};
    if (bias) std::copy_n(bias + b.group * of_.outputs + wanted.begin, channels, biases);
    const point_factors weights = {panel + wanted.begin % panel_width, panel_width, biases};
    if (!has_positions_in_lanes_) {
      // Many positions take so long that asking for the next panel gains nothing.
      const bool fetches = of_.are_panels && wanted.end != b.channels.end && positions <= 64;
      add_({weights, image, positions, of_.inputs, sums, panel_width, function, channels,
            fetches ? panel + of_.inputs * panel_width : nullptr});
      constexpr size_t together = 128;                   // so few that no line is driven from the cache half written
      for (size_t x = 0; x < positions; x += together)
        transpose_2d(sizeof(float), channels, std::min(together, positions - x), sums + x * panel_width, panel_width,
                     results + x, plane);
      return;
    }
    // The last tile begins earlier, so that it is whole, or half of one.
    const size_t end = std::max(positions, panel_width);
    for (size_t x = 0; x < end; x += panel_width) {
      const size_t lanes = end - x <= half_panel ? half_panel : panel_width, at = std::min(x, end - lanes);
      add_({{image.data + at, image.step, image.last}, weights, channels, of_.inputs, results + at, plane, function,
            lanes});
    }
  }

  // Where the band's results can go at once, from the group's first channel on; or null.
  float* results_of(const band& b) const {
    const bool is_run = b.images.end - b.images.begin == 1 &&
                        (b.height() == 1 || of_.output.row == static_cast<ptrdiff_t>(b.width()));
    if (!is_run || !has_simple_floats(of_) || (has_positions_in_lanes_ && b.positions() < panel_width)) return nullptr;
    return static_cast<float*>(
        output_at(of_, b.images.begin, b.group * of_.outputs, b.rows.begin, b.columns.begin));
  }

  // [input channel][position]
  void stage(const band& b, float* strip, size_t line) const {
    const size_t n = b.width(), x = b.columns.begin * static_cast<size_t>(of_.columns.step);
    const ptrdiff_t step = of_.columns.step * of_.input.column;
    float* to = strip;
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      for (size_t y = b.rows.begin; y < b.rows.end; ++y, to += n) {
        const void* const from =
            input_at(of_, i, b.group * of_.inputs, y * static_cast<size_t>(of_.rows.step), x);
        read_rows(widen_, {const_cast<void*>(from), of_.input.channel, step, of_.inputs, n}, to, line);
      }
    for (size_t c = 0; c < of_.inputs; ++c, strip += line) std::fill(strip + b.positions(), strip + line, 0.0f);
  }

  const point_kernel add_ = for_this_processor(add_points);
  const bool reads_in_place_ = reads_in_place(of_), has_positions_in_lanes_;
};

float time_of_points(const convolution& of, const layer_size& size) {
  constexpr float most_near = 1 << 16;                   // results, which the second cache holds
  const auto in_tiles = [](float n) { return static_cast<float>(lanes_in_tiles(static_cast<size_t>(n))); };
  const float across = std::ceil(size.positions / panel_width),
              outputs = size.outputs > 1 ? size.outputs : 8,           // sums of a single one wait for each other
              positions_in_lanes = 1.06f * (std::max<float>(panel_width, in_tiles(size.positions)) + 3) * outputs,
              outputs_in_lanes = (size.positions + 3) * in_tiles(size.outputs) * (1 + 10 / size.inputs);
  const bool are_lines = positions_in_lanes < outputs_in_lanes, are_halves = of.input.type != VELTDataTypeFloat32,
             are_apart = of.columns.step > 1 || (of.rows.out > 1 && !has_lines(of)),
             are_few = size.positions < panel_width;
  const float tiles = are_lines ? across * std::ceil(size.outputs / 12) : std::ceil(size.positions / 12) * size.panels,
              sums = 0.0072f * size.inputs * std::min(positions_in_lanes, outputs_in_lanes) + 31 * tiles,
              rows = are_apart ? size.rows : 1,
              copying = time_to_copy(of, rows, size.inputs * rows, size.inputs * size.positions),
              written = of.rows.out > 1 && !is_line(of.output, of.columns.out)
                            ? size.outputs * (16 * size.rows + 0.05f * size.positions)
                            : 0,
              lines = are_halves || (are_few && (are_lines || of.images > 1)) ? 27 * size.outputs : written,
              far = std::max(0.0f, size.planes * size.outputs * size.positions - most_near),
              time = size.planes * (sums + (are_apart || are_halves ? copying : 0) + lines) + 0.06f * far;
  constexpr float gained = 0.75f;                        // several threads share points more evenly than rows
  return threads_for_points(of) > 1 ? gained * time : time;
}

void convolve_points(const convolution& of) {
  const convolution lines = as_lines(of);
  point_convolution(lines, point_planner(lines).best()).run();
}

}  // namespace

constexpr convolution_way points{"points", convolve_points, takes_volumes | reads_panels | normalizes, time_of_points,
                                 is_pointwise};

}  // namespace velt
