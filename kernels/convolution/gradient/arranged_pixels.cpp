/*
 * Copies channel planes so that the channels of a pixel lie side by side, padded to width_. take()
 * keeps the rows that the previous area already holds by moving them to the front of each set and
 * hands the others to arrange(), which cuts them into runs for turn() to transpose. use() has to
 * come before the first take(): the memory belongs to the caller, and the zeros for lacking
 * channels are written only there.
 */
#include "kernels/convolution/gradient/arranged_pixels.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"

#include <cstring>

namespace velt {
namespace {

constexpr size_t pixels_together = 256;                // turned at once, in the first cache

bool are_same(range a, range b) { return a.begin == b.begin && a.end == b.end; }

}  // namespace

arranged_pixels::arranged_pixels(const channel_planes& from, range channels, size_t width, size_t most, size_t sets)
    : from_(from), channels_(channels), width_(width), sets_(sets ? sets : ceil_div(length(channels), width)),
      set_size_(round_up(most * width, 16)) {}

void arranged_pixels::use(float* memory) {
  memory_ = memory;
  // turn() writes only channels that exist and take() moves whole pixels, so these zeros last for
  // all areas.
  for (size_t i = 0; i < sets_; ++i)
    if (length(channels(i)) < width_) std::fill_n(memory + i * set_size_, set_size_, 0.0f);
}

range arranged_pixels::channels(size_t i) const {
  // With an offset between sets, each set has all channels. Otherwise 20 channels in sets of 8
  // give 8, 8 and 4.
  if (from_.set) return channels_;
  const size_t first = channels_.begin + i * width_;
  return {first, std::min(first + width_, channels_.end)};
}

void arranged_pixels::take(const pixel_area& area) {
  const bool goes_on = are_same(area.images, area_.images) && are_same(area.columns, area_.columns) &&
                       area.rows.begin >= area_.rows.begin && area.rows.begin < area_.rows.end;
  // With rows 0 to 10 held and 8 to 18 wanted, `known` is 10: two rows move to the front, and
  // eight are arranged.
  const size_t known = goes_on ? std::min(area_.rows.end, area.rows.end) : area.rows.begin;
  for (size_t i = 0; i < sets_; ++i) {
    float* const set = memory_ + i * set_size_;
    // The difference wraps if the area begins further up, but then goes_on is false and it isn't
    // used. Source and target may overlap, hence memmove.
    if (const size_t passed = area.rows.begin - area_.rows.begin; goes_on && passed > 0)
      std::memmove(set, set + passed * area.row_step() * width_,
                   (known - area.rows.begin) * area.row_step() * width_ * sizeof(float));
    if (known < area.rows.end && length(area.columns) > 0) arrange(i, area, known);
  }
  area_ = area;
}

void arranged_pixels::arrange(size_t set, const pixel_area& area, size_t first_row) {
  // Rows that follow each other on both sides are one.
  const bool is_one_row =
      from_.column == 1 && from_.row == length(area.columns) && area.row_step() == length(area.columns);
  // As one row, `end` lies behind the last column, which pixel() allows because it is linear: 3
  // rows of 100 columns become runs of 256 and 44 pixels.
  const size_t rows = is_one_row ? area.rows.end - first_row : 1,
               end = area.columns.begin + rows * length(area.columns);
  float* const to = memory_ + set * set_size_;
  for (size_t image = area.images.begin; image < area.images.end; ++image)
    for (size_t row = first_row; row < area.rows.end; row += rows)
      for (size_t column = area.columns.begin; column < end; column += pixels_together)
        turn(set, {image, row, column, std::min(pixels_together, end - column)},
             to + area.pixel(image, row, column) * width_);
}

void arranged_pixels::turn(size_t set, const run& pixels, float* to) const {
  const size_t step = from_.column, all = length(channels(set)), count = pixels.count;
  const float* from = from_.data + pixels.image * from_.image + set * from_.set + channels(set).begin * from_.plane +
                      pixels.row * from_.row + pixels.column * step;
  if (step == 1) {
    transpose_2d(sizeof(float), count, all, from, from_.plane, to, width_);
  } else {
    // Gathered first: pixels are turned fast only where they are neighbours.
    alignas(64) float gathered[panel_width * pixels_together];
    // Moves `from` itself, so it can run only once. The buffer has room for panel_width channels,
    // which `all` mustn't exceed.
    const auto gather = [&](auto apart) {
      for (size_t channel = 0; channel < all; ++channel, from += from_.plane)
        for (size_t x = 0; x < count; ++x) gathered[channel * pixels_together + x] = from[x * apart];
    };
    if (step == 2) gather(std::integral_constant<size_t, 2>{});            // which the compiler does with registers
    else gather(step);
    transpose_2d(sizeof(float), count, all, gathered, pixels_together, to, width_);
  }
}

}  // namespace velt
