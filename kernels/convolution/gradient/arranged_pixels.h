// Copies of planes in the order in which sums over pixels read them: some channels of a pixel side by side, pixel after
// pixel. Each thread copies what it sums to memory of its own, some rows or images at a time, so that it stays in the
// nearer caches.
#pragma once

#include "foundation/loop_nest.h"

namespace velt {

constexpr size_t length(range r) { return r.end - r.begin; }

struct channel_planes {
  const float* data;
  size_t image, plane, row, column;      // floats from one image, channel, row and column to the next that is read
  size_t set = 0;                        // from one set of channels to the next, if these lie among each other
};

struct pixel_area {
  range images, rows, columns;
  bool images_inside;                    // a row of each image, then the next row; else image after image

  size_t count() const { return length(images) * length(rows) * length(columns); }
  size_t row_step() const { return length(columns) * (images_inside ? length(images) : 1); }
  size_t image_step() const { return length(columns) * (images_inside ? 1 : length(rows)); }
  // Of a place in the area, or behind its last one.
  size_t pixel(size_t image, size_t row, size_t column) const {
    return (image - images.begin) * image_step() + (row - rows.begin) * row_step() + column - columns.begin;
  }
};

// The copies, in sets of channels: one call of a kernel reads one set.
class arranged_pixels {
 public:
  // Areas have `most` pixels at the most, and sets `width` channels, with zeros for those that they lack. Either all
  // channels are cut into sets, or each of `sets` has so many.
  arranged_pixels(const channel_planes& from, range channels, size_t width, size_t most, size_t sets = 0);

  size_t sets() const { return sets_; }
  size_t size() const { return sets_ * set_size_; }      // floats of memory
  void use(float* memory);
  const float* set(size_t i) const { return memory_ + i * set_size_; }
  range channels(size_t i) const;

  // Copies an area. Rows that it shares with the one before are kept.
  void take(const pixel_area& area);

 private:
  struct run { size_t image, row, column, count; };      // of neighbours in the planes and in the area
  void arrange(size_t set, const pixel_area& area, size_t first_row);
  void turn(size_t set, const run& pixels, float* to) const;

  const channel_planes from_;
  const range channels_;
  const size_t width_, sets_, set_size_;
  float* memory_ = nullptr;
  pixel_area area_ = {};
};

}  // namespace velt
