#include "kernels/convolution/gradient/area_packer.h"

#include "foundation/thread_scratch.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/term_kernels.h"

#include <cstring>

namespace velt {
namespace {

constexpr size_t pixels_at_once = 256;                 // transposed at a time, in L1

bool are_equal(range a, range b) { return a.begin == b.begin && a.end == b.end; }

}  // namespace

area_packer::area_packer(const channel_planes& planes, range channels, size_t width, size_t max_pixels,
                         size_t set_count)
    : planes_(planes), channels_(channels), width_(width),
      set_count_(set_count ? set_count : ceil_div(length(channels), width)),
      set_size_(round_up(max_pixels * width, 16)) {}

void area_packer::set_buffer(float* buffer) {
  buffer_ = buffer;
  for (size_t i = 0; i < set_count_; ++i)
    if (length(channels(i)) < width_) std::fill_n(buffer + i * set_size_, set_size_, 0.0f);
}

range area_packer::channels(size_t set) const {
  if (planes_.set_stride) return channels_;
  const size_t first = channels_.begin + set * width_;
  return {first, std::min(first + width_, channels_.end)};
}

void area_packer::pack(const pixel_area& area) {
  const bool is_continued = are_equal(area.images, area_.images) && are_equal(area.columns, area_.columns) &&
                            area.rows.begin >= area_.rows.begin && area.rows.begin < area_.rows.end;
  const size_t packed_end = is_continued ? std::min(area_.rows.end, area.rows.end) : area.rows.begin;
  for (size_t i = 0; i < set_count_; ++i) {
    float* const data = buffer_ + i * set_size_;
    if (const size_t dropped_rows = area.rows.begin - area_.rows.begin; is_continued && dropped_rows > 0)
      std::memmove(data, data + dropped_rows * area.row_stride() * width_,
                   (packed_end - area.rows.begin) * area.row_stride() * width_ * sizeof(float));
    if (packed_end < area.rows.end && length(area.columns) > 0) pack_rows(i, area, packed_end);
  }
  area_ = area;
}

void area_packer::pack_rows(size_t set, const pixel_area& area, size_t first_row) {
  // Rows that are contiguous in the planes and in the area are copied as one.
  const bool are_rows_contiguous = planes_.column_stride == 1 && planes_.row_stride == length(area.columns) &&
                                   area.row_stride() == length(area.columns);
  const size_t rows = are_rows_contiguous ? area.rows.end - first_row : 1,
               end = area.columns.begin + rows * length(area.columns);
  float* const out = buffer_ + set * set_size_;
  for (size_t image = area.images.begin; image < area.images.end; ++image)
    for (size_t row = first_row; row < area.rows.end; row += rows)
      for (size_t column = area.columns.begin; column < end; column += pixels_at_once)
        pack_run(set, {image, row, column, std::min(pixels_at_once, end - column)},
                 out + area.pixel_index(image, row, column) * width_);
}

void area_packer::pack_run(size_t set, const pixel_run& pixels, float* out) const {
  const size_t column_stride = planes_.column_stride, channel_count = length(channels(set)), count = pixels.count;
  const float* in = planes_.data + pixels.image * planes_.image_stride + set * planes_.set_stride +
                    channels(set).begin * planes_.channel_stride + pixels.row * planes_.row_stride +
                    pixels.column * column_stride;
  if (column_stride == 1) {
    transpose_2d(sizeof(float), count, channel_count, in, planes_.channel_stride, out, width_);
  } else {
    // Gathers the pixels first: only contiguous ones are transposed fast.
    alignas(64) float gathered[panel_width * pixels_at_once];
    const auto gather = [&](auto stride) {
      for (size_t channel = 0; channel < channel_count; ++channel, in += planes_.channel_stride)
        for (size_t x = 0; x < count; ++x) gathered[channel * pixels_at_once + x] = in[x * stride];
    };
    if (column_stride == 2) gather(std::integral_constant<size_t, 2>{});   // vectorized by the compiler
    else gather(column_stride);
    transpose_2d(sizeof(float), count, channel_count, gathered, pixels_at_once, out, width_);
  }
}

}  // namespace velt
