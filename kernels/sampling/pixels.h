// Images sampled at any place: what the operators that move pixels about have in common.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/sampling/sampling_kernels.h"

#include <algorithm>
#include <cmath>

namespace velt {

// What stands for elements outside an image; the codes stand in records.
enum class pixel_padding : int32_t { constant, border, reflection, symmetric };

// The element of an axis of n that stands for place i; -1 when none does.
constexpr int64_t pad_index(pixel_padding padding, int64_t n, int64_t i) {
  if (n <= 0) return -1;
  if (i >= 0 && i < n) return i;
  const auto size = [](int64_t x) { return x < 0 ? -x : x; };
  switch (padding) {
    case pixel_padding::border: return std::clamp<int64_t>(i, 0, n - 1);
    case pixel_padding::reflection: {
      if (n == 1) return 0;
      const int64_t rest = size(i) % (2 * n - 2);
      return std::min(rest, 2 * n - 2 - rest);
    }
    case pixel_padding::symmetric: {
      const int64_t rest = size(i < 0 ? i + 1 : i) % (2 * n);
      return std::min(rest, 2 * n - 1 - rest);
    }
    default: return -1;
  }
}

// The planes of one image: dimensions channels, rows and columns of a view that lists the outermost first.
struct image_planes {
  std::byte* data;
  VELTDataType type;
  size_t channels;
  int64_t height, width;
  ptrdiff_t channel, row, column;        // distances in elements

  // `first` is the dimension of the channels; `offset` leads to the image.
  image_planes(const view& v, size_t first, ptrdiff_t offset)
      : data(static_cast<std::byte*>(v.data) + offset * static_cast<ptrdiff_t>(element_bytes(v.data_type))),
        type(v.data_type), channels(v.size[first]), height(static_cast<int64_t>(v.size[first + 1])),
        width(static_cast<int64_t>(v.size[first + 2])), channel(v.stride[first]), row(v.stride[first + 1]),
        column(v.stride[first + 2]) {}

  int64_t place(int64_t y, int64_t x) const { return y < 0 || x < 0 ? -1 : y * row + x * column; }
};

// The neighbours of the place (x, y), or the element next to it. A NaN lies outside, and remains in the fraction.
inline sample_pixel pixel_at(const image_planes& image, pixel_padding padding, bool nearest, float x, float y) {
  const auto bounded = [](float v) { return v >= -0x1p30f ? std::min(v, 0x1p30f) : -0x1p30f; };
  if (nearest) {
    const auto next = [&](int64_t n, float v) { return pad_index(padding, n, std::lround(bounded(v))); };
    return {image.place(next(image.height, y), next(image.width, x)), -1, -1, -1, 0, 0};
  }
  const float left = std::floor(bounded(x)), top = std::floor(bounded(y));
  const auto place = [&](int64_t n, float v, int64_t more) {
    return pad_index(padding, n, static_cast<int64_t>(v) + more);
  };
  const int64_t x0 = place(image.width, left, 0), x1 = place(image.width, left, 1), y0 = place(image.height, top, 0),
                y1 = place(image.height, top, 1);
  return {image.place(y0, x0), image.place(y0, x1), image.place(y1, x0), image.place(y1, x1), x - left, y - top};
}

// One row of the output in every channel. Both images have the same type: fp32, fp16 or bf16.
struct pixel_method { pixel_blend blend; bool nearest; float padding; };
inline void sample_row_of(const image_planes& out, int64_t row, const image_planes& in, const sample_pixel* pixels,
                          const pixel_method& method) {
  const size_t type = in.type == VELTDataTypeFloat32 ? 0 : in.type == VELTDataTypeFloat16 ? 1 : 2;
  const sampling_kernels& kernels = for_this_processor(sampling_kernels_of).types[type];
  const auto sample = method.nearest ? kernels.copy : kernels.blend[static_cast<size_t>(method.blend)];
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(in.type));
  for (size_t c = 0; c < out.channels; ++c) {
    const auto channel = static_cast<ptrdiff_t>(c);
    sample({pixels, static_cast<size_t>(out.width), in.data + channel * in.channel * bytes,
            out.data + (channel * out.channel + row * out.row) * bytes, out.column, method.padding});
  }
}

}  // namespace velt
