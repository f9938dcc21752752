// Samples images at arbitrary positions, for the operators resample and affine, and for crops.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/sampling/sampling_kernels.h"

#include <vector>

namespace velt {

// One image of a batch, as a pointer and strides.
struct sampled_image {
  std::byte* data;
  VELTDataType type;
  size_t channels;
  int64_t height, width;
  ptrdiff_t channel_stride, row_stride, column_stride;  // strides are in elements

  // The constructor takes one image of a batch. The dimensions of the batch, from `channel_dimension` on, are channels,
  // rows and columns. `offset` is the offset of the image's first element.
  sampled_image(const view& image, size_t channel_dimension, ptrdiff_t offset)
      : data(element_ptr(image, offset)), type(image.data_type), channels(image.size[channel_dimension]),
        height(static_cast<int64_t>(image.size[channel_dimension + 1])),
        width(static_cast<int64_t>(image.size[channel_dimension + 2])), channel_stride(image.stride[channel_dimension]),
        row_stride(image.stride[channel_dimension + 1]), column_stride(image.stride[channel_dimension + 2]) {}

  sampled_plane make_sampled_plane(pixel_padding padding, bool is_nearest = false) const {
    return {height, width, row_stride, column_stride, padding, is_nearest};
  }
};

// Computes and stores the positions of some pixels in an image, in blocks of eight for the kernels.
class pixel_positions {
 public:
  void locate(const sampled_plane& plane, const std::vector<float>& xs, const std::vector<float>& ys,
              const coordinate_transform& x_transform = {}, const coordinate_transform& y_transform = {}) {
    blocks_.resize((xs.size() + 7) / 8);
    select_kernels_for_cpu(sampling_table)
        .locate_pixels(plane, xs.data(), x_transform, ys.data(), y_transform, xs.size(), blocks_.data());
  }
  const pixel_block* data() const { return blocks_.data(); }

 private:
  std::vector<pixel_block> blocks_;
};

// sample_pixels computes `count` adjacent pixels in a row of `out`, in every channel, by sampling `in` at the positions
// `pixels`. `offset` is the offset of the first output pixel in its plane. Both images must have the same type: fp32,
// fp16 or bf16.
struct pixel_interpolation { pixel_blend blend; bool is_nearest; float padding_value; };
inline void sample_pixels(const sampled_image& out, ptrdiff_t offset, size_t count, const sampled_image& in,
                          const pixel_block* pixels, const pixel_interpolation& interpolation) {
  const sampling_type_kernels& kernels = get_sampling_kernels(in.type);
  const auto sample_plane =
      interpolation.is_nearest ? kernels.copy_nearest : kernels.blend[static_cast<size_t>(interpolation.blend)];
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(in.type));
  for (size_t c = 0; c < out.channels; ++c) {
    const auto channel = static_cast<ptrdiff_t>(c);
    sample_plane({pixels, count, in.data + channel * in.channel_stride * element_size, in.row_stride,
                  out.data + (channel * out.channel_stride + offset) * element_size, out.column_stride,
                  interpolation.padding_value});
  }
}

// Converts the interpolation parameters of columns to blocks of sixteen columns, as `sampled_grid` needs them.
inline std::vector<column_tap_block> make_column_blocks(const std::vector<tap_pair>& columns) {
  std::vector<column_tap_block> blocks((columns.size() + 15) / 16);
  for (size_t i = 0; i < 16 * blocks.size(); ++i) {
    const tap_pair& taps = columns[std::min(i, columns.size() - 1)];
    column_tap_block& block = blocks[i / 16];
    block.left_offsets[i % 16] = taps.first_offset, block.right_offsets[i % 16] = taps.second_offset;
    block.left_weights[i % 16] = taps.first_weight, block.right_weights[i % 16] = taps.second_weight;
  }
  return blocks;
}

}  // namespace velt
