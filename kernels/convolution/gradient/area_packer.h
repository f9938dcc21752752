// Packs image planes in the order in which sums over pixels read them: pixel by pixel, with contiguous channels. Each
// thread packs what it sums into its own buffer, some rows or images at a time, so that it stays in the caches.
#pragma once

#include "foundation/loop_nest.h"

namespace velt {

constexpr size_t length(range r) { return r.end - r.begin; }

struct channel_planes {
  const float* data;
  size_t image_stride, channel_stride, row_stride, column_stride;  // in floats
  size_t set_stride = 0;                 // from one set of channels to the next, if the sets are interleaved
};

struct pixel_area {
  range images, rows, columns;
  bool are_images_interleaved;           // a row of each image, then the next row; otherwise image by image

  size_t count() const { return length(images) * length(rows) * length(columns); }
  size_t row_stride() const { return length(columns) * (are_images_interleaved ? length(images) : 1); }
  size_t image_stride() const { return length(columns) * (are_images_interleaved ? 1 : length(rows)); }
  // Returns the index of a position in the area, or of the one after its last position.
  size_t pixel_index(size_t image, size_t row, size_t column) const {
    return (image - images.begin) * image_stride() + (row - rows.begin) * row_stride() + column - columns.begin;
  }
};

// Packs areas in sets of channels. Each call of a kernel reads one set.
class area_packer {
 public:
  // Areas have at most `max_pixels` pixels. Sets have `width` channels, and missing channels are 0. With a set_count,
  // each set has all `channels`; otherwise these are split into sets.
  area_packer(const channel_planes& planes, range channels, size_t width, size_t max_pixels, size_t set_count = 0);

  size_t set_count() const { return set_count_; }
  size_t required_floats() const { return set_count_ * set_size_; }  // of the buffer
  void set_buffer(float* buffer);
  const float* set_data(size_t index) const { return buffer_ + index * set_size_; }
  range channels(size_t set) const;

  // Packs an area. Keeps the rows that the previous area has in common with it.
  void pack(const pixel_area& area);

 private:
  struct pixel_run { size_t image, row, column, count; };  // contiguous in the area and in the planes
  void pack_rows(size_t set, const pixel_area& area, size_t first_row);
  void pack_run(size_t set, const pixel_run& pixels, float* out) const;

  const channel_planes planes_;
  const range channels_;
  const size_t width_, set_count_, set_size_;
  float* buffer_ = nullptr;
  pixel_area area_ = {};
};

}  // namespace velt
