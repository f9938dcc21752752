// Packs image planes for sums over pixels: pixel by pixel, with contiguous channels. Each thread packs the pixels that
// it sums into its own buffer. It packs some rows or images at a time, so that they stay in the caches.
#pragma once

#include "foundation/loop_nest.h"

namespace velt {

struct channel_planes {
  const float* data;
  size_t image_stride, channel_stride, row_stride, column_stride;  // in floats
  // If not 0, the channels of different panels alternate in the planes. panel_stride is then the number of floats from
  // a channel of one panel to the same channel of the next panel.
  size_t panel_stride = 0;
};

struct pixel_area {
  range images, rows, columns;
  // whether packed rows are in the order [row][image] instead of [image][row]
  bool are_images_interleaved;

  // Returns the size of the packed area, including the padding between images.
  size_t pixel_count() const {
    return are_images_interleaved ? rows.size() * row_stride() : images.size() * image_stride();
  }
  size_t row_stride() const { return are_images_interleaved ? images.size() * image_stride() : columns.size(); }
  // A column is often read in all images before the next one. So the distance between images isn't a multiple of 16
  // pixels, or they would evict each other from L1.
  size_t image_stride() const {
    const size_t pixels = columns.size() * (are_images_interleaved ? 1 : rows.size());
    return images.size() > 1 && pixels % 16 == 0 ? pixels + 1 : pixels;
  }
  // Returns the index of a pixel in the packed area. Also accepts the position after the last pixel.
  size_t pixel_index(size_t image, size_t row, size_t column) const {
    return (image - images.begin) * image_stride() + (row - rows.begin) * row_stride() + column - columns.begin;
  }
};

// Packs areas of image planes into panels of `channels_per_panel` channels. A kernel call reads one panel.
class area_packer {
 public:
  // `max_pixels` is the maximum size of an area. With panel_count 0, the channels are split into panels, and missing
  // channels of the last panel are 0. Otherwise, each of the `panel_count` panels has all `channels`: see panel_stride.
  area_packer(const channel_planes& planes, range channels, size_t channels_per_panel, size_t max_pixels,
              size_t panel_count = 0);

  size_t panel_count() const { return panel_count_; }
  // number of floats in the buffer for set_buffer
  size_t required_floats() const { return panel_count_ * panel_floats_; }
  void set_buffer(float* buffer);
  const float* panel_data(size_t index) const { return buffer_ + index * panel_floats_; }
  range panel_channels(size_t panel) const;

  // Packs an area into all panels. Rows that are also in the previous area aren't packed again.
  void pack_area(const pixel_area& area);

 private:
  // Pixels that are contiguous in the area and in the planes.
  struct pixel_run { size_t image, row, column, pixel_count; };

  // Moves the packed rows that are also in `area` to the start of their panels. Returns the first row of `area` that
  // isn't packed yet.
  size_t reuse_packed_rows(const pixel_area& area);
  void pack_rows(size_t panel, const pixel_area& area, size_t first_row);
  void pack_run(size_t panel, const pixel_run& pixels, float* out) const;

  const channel_planes planes_;
  const range channels_;
  const size_t channels_per_panel_, panel_count_, panel_floats_;
  float* buffer_ = nullptr;
  pixel_area packed_area_ = {};
};

}  // namespace velt
