#include "kernels/convolution/gradient/area_packer.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"

#include <cstring>

namespace velt {
namespace {

constexpr size_t max_run_pixels = 256;                 // maximum pixels that are transposed at a time, so that they
                                                       // stay in L1

bool are_equal(range a, range b) { return a.begin == b.begin && a.end == b.end; }

}  // namespace

area_packer::area_packer(const channel_planes& planes, range channels, size_t channels_per_panel,
                         size_t max_pixels, size_t panel_count)
    : planes_(planes), channels_(channels), channels_per_panel_(channels_per_panel),
      panel_count_(panel_count ? panel_count : ceil_div(length(channels), channels_per_panel)),
      panel_floats_(round_up(max_pixels * channels_per_panel, 16)) {}

void area_packer::set_buffer(float* buffer) {
  buffer_ = buffer;
  for (size_t i = 0; i < panel_count_; ++i)
    if (length(panel_channels(i)) < channels_per_panel_) std::fill_n(buffer + i * panel_floats_, panel_floats_, 0.0f);
}

range area_packer::panel_channels(size_t panel) const {
  if (planes_.panel_stride) return channels_;
  const size_t first = channels_.begin + panel * channels_per_panel_;
  return {first, std::min(first + channels_per_panel_, channels_.end)};
}

void area_packer::pack_area(const pixel_area& area) {
  const bool extends_previous_area =
      are_equal(area.images, packed_area_.images) && are_equal(area.columns, packed_area_.columns) &&
      area.rows.begin >= packed_area_.rows.begin && area.rows.begin < packed_area_.rows.end;
  const size_t packed_rows_end =
      extends_previous_area ? std::min(packed_area_.rows.end, area.rows.end) : area.rows.begin;
  for (size_t i = 0; i < panel_count_; ++i) {
    float* const panel_pixels = buffer_ + i * panel_floats_;
    if (const size_t dropped_rows = area.rows.begin - packed_area_.rows.begin;
        extends_previous_area && dropped_rows > 0)
      std::memmove(panel_pixels, panel_pixels + dropped_rows * area.row_stride() * channels_per_panel_,
                   (packed_rows_end - area.rows.begin) * area.row_stride() * channels_per_panel_ * sizeof(float));
    if (packed_rows_end < area.rows.end && length(area.columns) > 0) pack_rows(i, area, packed_rows_end);
  }
  packed_area_ = area;
}

void area_packer::pack_rows(size_t panel, const pixel_area& area, size_t first_row) {
  // Copies all rows of an area as one if they are contiguous in the planes and in the area.
  const bool are_rows_contiguous = planes_.column_stride == 1 && planes_.row_stride == length(area.columns) &&
                                   area.row_stride() == length(area.columns);
  const size_t rows_per_run = are_rows_contiguous ? area.rows.end - first_row : 1,
               end = area.columns.begin + rows_per_run * length(area.columns);
  float* const out = buffer_ + panel * panel_floats_;
  for (size_t image = area.images.begin; image < area.images.end; ++image)
    for (size_t row = first_row; row < area.rows.end; row += rows_per_run)
      for (size_t column = area.columns.begin; column < end; column += max_run_pixels)
        pack_run(panel, {image, row, column, std::min(max_run_pixels, end - column)},
                 out + area.pixel_index(image, row, column) * channels_per_panel_);
}

void area_packer::pack_run(size_t panel, const pixel_run& pixels, float* out) const {
  const size_t column_stride = planes_.column_stride, channel_count = length(panel_channels(panel)),
               pixel_count = pixels.pixel_count;
  const float* pixel_data = planes_.data + pixels.image * planes_.image_stride + panel * planes_.panel_stride +
                            panel_channels(panel).begin * planes_.channel_stride + pixels.row * planes_.row_stride +
                            pixels.column * column_stride;
  if (column_stride == 1) {
    transpose_2d(sizeof(float), pixel_count, channel_count, pixel_data, planes_.channel_stride, out,
                 channels_per_panel_);
  } else {
    // Copies strided pixels to a contiguous buffer first, since only contiguous pixels are transposed fast.
    alignas(64) float contiguous_pixels[panel_width * max_run_pixels];
    const auto gather_pixels = [&](auto stride) {
      for (size_t channel = 0; channel < channel_count; ++channel, pixel_data += planes_.channel_stride)
        for (size_t pixel = 0; pixel < pixel_count; ++pixel)
          contiguous_pixels[channel * max_run_pixels + pixel] = pixel_data[pixel * stride];
    };
    // The constant stride lets the compiler vectorize the loop.
    if (column_stride == 2) gather_pixels(std::integral_constant<size_t, 2>{});
    else gather_pixels(column_stride);
    transpose_2d(sizeof(float), pixel_count, channel_count, contiguous_pixels, max_run_pixels, out,
                 channels_per_panel_);
  }
}

}  // namespace velt
