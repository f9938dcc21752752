// Images sampled at any place: what the operators that move pixels about have in common.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/sampling/sampling_kernels.h"

#include <vector>

namespace velt {

// The planes of one image: dimensions channels, rows and columns of a view that lists the outermost first.
struct pixel_planes {
  std::byte* data;
  VELTDataType type;
  size_t channels;
  int64_t height, width;
  ptrdiff_t channel, row, column;        // distances in elements

  // `first` is the dimension of the channels; `offset` leads to the image.
  pixel_planes(const view& v, size_t first, ptrdiff_t offset)
      : data(element_ptr(v, offset)), type(v.data_type), channels(v.size[first]),
        height(static_cast<int64_t>(v.size[first + 1])), width(static_cast<int64_t>(v.size[first + 2])),
        channel(v.stride[first]), row(v.stride[first + 1]), column(v.stride[first + 2]) {}

  sampled_plane plane(pixel_padding padding, bool nearest = false) const {
    return {height, width, row, column, padding, nearest};
  }
};

// Places in an image, in blocks of eight.
class found_pixels {
 public:
  void find(const sampled_plane& plane, const std::vector<float>& xs, const std::vector<float>& ys,
            const place_rule& x_rule = {}, const place_rule& y_rule = {}) {
    blocks_.resize((xs.size() + 7) / 8);
    for_this_processor(sampling_kernels_of)
        .find_pixels(plane, xs.data(), x_rule, ys.data(), y_rule, xs.size(), blocks_.data());
  }
  const pixel_block* data() const { return blocks_.data(); }

 private:
  std::vector<pixel_block> blocks_;
};

// Neighbouring pixels of the output from `first` on, in every channel. Both images have the same type: fp32, fp16 or
// bf16.
struct pixel_method { pixel_blend blend; bool nearest; float padding; };
inline void sample_pixels(const pixel_planes& out, ptrdiff_t first, size_t count, const pixel_planes& in,
                          const pixel_block* pixels, const pixel_method& method) {
  const sampling_kernels& kernels = sampling_kernels_for(in.type);
  const auto sample = method.nearest ? kernels.copy : kernels.blend[static_cast<size_t>(method.blend)];
  const auto bytes = static_cast<ptrdiff_t>(element_bytes(in.type));
  for (size_t c = 0; c < out.channels; ++c) {
    const auto channel = static_cast<ptrdiff_t>(c);
    sample({pixels, count, in.data + channel * in.channel * bytes, in.row,
            out.data + (channel * out.channel + first) * bytes, out.column, method.padding});
  }
}

// The columns of a `crossed_plane`.
inline std::vector<crossed_columns> in_blocks(const std::vector<pixel_pair>& columns) {
  std::vector<crossed_columns> blocks((columns.size() + 15) / 16);
  for (size_t i = 0; i < 16 * blocks.size(); ++i) {
    const pixel_pair& from = columns[std::min(i, columns.size() - 1)];
    crossed_columns& to = blocks[i / 16];
    to.left[i % 16] = from.first, to.right[i % 16] = from.second;
    to.left_weight[i % 16] = from.first_weight, to.right_weight[i % 16] = from.second_weight;
  }
  return blocks;
}

}  // namespace velt
