// How work is cut where output channels are in the lanes: into bands of the output, whose input is copied with its
// channels side by side.
#pragma once

#include "foundation/loop_nest.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>
#include <functional>

namespace velt {

inline constexpr size_t most_strip = size_t{1} << 17;         // floats of a strip, which stays in the second cache
inline constexpr size_t most_positions = 208;                 // summed at once: their sums stay in the first cache
inline constexpr size_t least_products = size_t{1} << 19;     // of a piece of work

// A band is what a thread computes at once: some rows of some images, cut into columns where rows are long. Its input
// is staged as a strip, [image][row][column][channel] with zeros for what lies outside.
struct band_plan {
  size_t images = 1, rows = 1, columns = 1;            // of output
  size_t strip_rows = 0, strip_columns = 0, pitch = 0; // pitch: floats from one position of the strip to the next

  size_t parts = 1;                                    // of the output channels
  bool cuts_panels = false;                            // a part may begin within a panel
  bool leaves_out = false;                             // what lies outside of the input: strips begin inside

  size_t strip() const { return images * strip_rows * strip_columns * pitch; }
  size_t positions() const { return images * rows * columns; }
};

// Which part of the output a piece of work computes. Panels are 32 output channels of the group.
struct band {
  range images, rows, columns, panels;
  range channels;                                      // of the group's output, where they are cut into parts
  size_t group = 0;

  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
  size_t positions() const { return (images.end - images.begin) * height() * width(); }
};

class bands {
 public:
  bands(const convolution& of, const band_plan& plan) : of_(of), plan_(plan) {}

  // compute(band) for all of them, on several threads where that pays. `products` are those of a position and an output
  // channel.
  void for_each(size_t products, const std::function<void(const band&)>& compute) const;

  // The rows or columns under a band, from the first one of its strip on.
  window_axis staged(const window_axis& axis, size_t first_output) const {
    window_axis seen = axis;
    if (plan_.leaves_out) seen.before = std::min(axis.before, static_cast<int64_t>(first_output) * axis.step);
    return seen;
  }
  // Copies the input under an image's part of the band into a strip of so many rows and columns.
  void stage(const band& b, size_t image, size_t strip_rows, size_t strip_columns, float* strip) const;

  // Turns the sums [position][32] of a panel into results: adds the bias, applies the activation, and writes them in
  // the output's type. The sums are overwritten; `lines` is memory for as many floats.
  void finish(const band& b, size_t panel, float* sums, float* lines) const;
  // The same for sums [32][position], whose lines are `pitch` floats apart. `are_finished`: they have their bias and
  // activation.
  void write_lines(const band& b, size_t panel, float* lines, size_t pitch, bool are_finished = false) const;

 protected:
  const convolution& of_;
  const band_plan plan_;
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};

 private:
  void write_sums(const band& b, size_t panel, float* sums) const;
  void stage_row(size_t image, size_t channel, size_t y, size_t x, size_t n, float* to) const;
};

}  // namespace velt
