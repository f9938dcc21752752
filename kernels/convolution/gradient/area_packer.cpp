#include "kernels/convolution/gradient/area_packer.h"

#include "foundation/checked.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"

#include <cstring>

namespace velt {
namespace {

// Maximum pixels that are transposed at a time, so that they stay in L1.
constexpr size_t max_run_pixels = 256;

bool are_equal(range a, range b) { return a.begin == b.begin && a.end == b.end; }

}  // namespace

area_packer::area_packer(const channel_planes& planes, range channels, size_t channels_per_panel,
                         size_t max_pixels, size_t panel_count)
    : planes_(planes), channels_(channels), channels_per_panel_(channels_per_panel),
      panel_count_(panel_count ? panel_count : ceil_div(channels.size(), channels_per_panel)),
      panel_floats_(round_up(max_pixels * channels_per_panel, 16)) {}

void area_packer::set_buffer(float* buffer) {
  buffer_ = buffer;
  for (size_t i = 0; i < panel_count_; ++i)
    if (panel_channels(i).size() < channels_per_panel_) std::fill_n(buffer + i * panel_floats_, panel_floats_, 0.0f);
}

range area_packer::panel_channels(size_t panel) const {
  if (planes_.panel_stride) return channels_;
  const size_t first = channels_.begin + panel * channels_per_panel_;
  return {first, std::min(first + channels_per_panel_, channels_.end)};
}

void area_packer::pack_area(const pixel_area& area) {
  const size_t first_new_row = reuse_packed_rows(area);
  if (first_new_row < area.rows.end && area.columns.size() > 0)
    for (size_t panel = 0; panel < panel_count_; ++panel) pack_rows(panel, area, first_new_row);
  packed_area_ = area;
}

// If `area` begins with rows that are packed already, as the last rows of the previous area, moves them to the start of
// each panel. Returns the first row that pack_area still has to pack. Two areas can only have packed rows in common if
// they have the same images and columns.
//
// The common rows have to be contiguous in a panel. So an area with only some of the rows must have a single image, or
// interleaved images.
size_t area_packer::reuse_packed_rows(const pixel_area& area) {
  const bool has_same_columns =
      are_equal(area.images, packed_area_.images) && are_equal(area.columns, packed_area_.columns);
  const bool starts_in_packed_rows =
      area.rows.begin >= packed_area_.rows.begin && area.rows.begin < packed_area_.rows.end;
  if (!has_same_columns || !starts_in_packed_rows) return area.rows.begin;
  const size_t end_of_common_rows = std::min(packed_area_.rows.end, area.rows.end);
  const size_t dropped_rows = area.rows.begin - packed_area_.rows.begin;
  if (dropped_rows == 0) return end_of_common_rows;
  const size_t row_floats = area.row_stride() * channels_per_panel_;
  const size_t common_row_count = end_of_common_rows - area.rows.begin;
  for (size_t panel = 0; panel < panel_count_; ++panel) {
    float* const panel_pixels = buffer_ + panel * panel_floats_;
    std::memmove(panel_pixels, panel_pixels + dropped_rows * row_floats, common_row_count * row_floats * sizeof(float));
  }
  return end_of_common_rows;
}

// Packs the rows of an area from `first_row` on, in runs of pixels that are contiguous in the planes and stay in L1.
void area_packer::pack_rows(size_t panel, const pixel_area& area, size_t first_row) {
  // If the rows are contiguous in the planes and in the packed area, they are packed like a single long row.
  const bool are_rows_contiguous = planes_.column_stride == 1 && planes_.row_stride == area.columns.size() &&
                                   area.row_stride() == area.columns.size();
  const size_t rows_at_once = are_rows_contiguous ? area.rows.end - first_row : 1;
  const size_t end_column = area.columns.begin + rows_at_once * area.columns.size();
  float* const panel_pixels = buffer_ + panel * panel_floats_;
  for (size_t image = area.images.begin; image < area.images.end; ++image)
    for (size_t row = first_row; row < area.rows.end; row += rows_at_once)
      for (size_t column = area.columns.begin; column < end_column; column += max_run_pixels) {
        const pixel_run pixels{.image = image,
                               .row = row,
                               .column = column,
                               .pixel_count = std::min(max_run_pixels, end_column - column)};
        pack_run(panel, pixels, panel_pixels + area.pixel_index(image, row, column) * channels_per_panel_);
      }
}

// Packs adjacent pixels for one panel: transposes the panel's channels from planes [channel][pixel] to `out`, as
// [pixel][channel], with channels_per_panel_ floats for each pixel.
void area_packer::pack_run(size_t panel, const pixel_run& pixels, float* out) const {
  const range channels = panel_channels(panel);
  const size_t channel_count = channels.size(), pixel_count = pixels.pixel_count;
  // Only one of two terms depends on the panel. If panel_stride is 0, this is channels.begin: with 32 channels per
  // panel, panel 1 begins 32 channels after panel 0. Otherwise, it is panel * panel_stride, and `channels` are the same
  // for all panels.
  const float* const first_pixel = planes_.data + pixels.image * planes_.image_stride + panel * planes_.panel_stride +
                                   channels.begin * planes_.channel_stride + pixels.row * planes_.row_stride +
                                   pixels.column * planes_.column_stride;
  if (planes_.column_stride == 1) {
    transpose_2d(sizeof(float), {.width = pixel_count, .height = channel_count}, {first_pixel, planes_.channel_stride},
                 {out, channels_per_panel_});
    return;
  }
  // Copies strided pixels to a contiguous buffer first, since only contiguous pixels are transposed fast.
  alignas(64) float contiguous_pixels[panel_width * max_run_pixels];
  const auto gather_pixels = [&](auto column_stride) {
    const float* channel_pixels = first_pixel;
    for (size_t channel = 0; channel < channel_count; ++channel) {
      for (size_t i = 0; i < pixel_count; ++i)
        contiguous_pixels[channel * max_run_pixels + i] = channel_pixels[i * column_stride];
      channel_pixels += planes_.channel_stride;
    }
  };
  // The constant stride lets the compiler vectorize the loop.
  if (planes_.column_stride == 2) gather_pixels(std::integral_constant<size_t, 2>{});
  else gather_pixels(planes_.column_stride);
  transpose_2d(sizeof(float), {.width = pixel_count, .height = channel_count}, {contiguous_pixels, max_run_pixels},
               {out, channels_per_panel_});
}

}  // namespace velt
