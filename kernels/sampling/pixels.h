// Samples images at arbitrary positions, for the operators resample and affine, and for crops.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/sampling/sampling_kernels.h"

namespace velt {

// An image as a pointer and strides.
struct sampled_image {
  std::byte* data;
  VELTDataType type;
  size_t channels;
  int64_t height, width;
  ptrdiff_t channel_stride, row_stride, column_stride;  // strides are in elements

  // The last three dimensions of `image` are channels, rows and columns. Only the first image of a batch is used.
  explicit sampled_image(const view& image)
      : data(element_ptr(image, 0)), type(image.data_type), channels(image.size[image.rank - 3]),
        height(static_cast<int64_t>(image.size[image.rank - 2])),
        width(static_cast<int64_t>(image.size[image.rank - 1])), channel_stride(image.stride[image.rank - 3]),
        row_stride(image.stride[image.rank - 2]), column_stride(image.stride[image.rank - 1]) {}

  view to_view() const {
    return {.rank = 3,
            .size = {channels, static_cast<size_t>(height), static_cast<size_t>(width)},
            .stride = {channel_stride, row_stride, column_stride},
            .data = data,
            .data_type = type};
  }
  std::byte* element_at(ptrdiff_t offset) const { return element_ptr(data, type, offset); }
  // Returns the image of the same batch that begins `offset` elements after this one.
  sampled_image image_at(ptrdiff_t offset) const {
    sampled_image image = *this;
    image.data = element_at(offset);
    return image;
  }
  sampled_plane make_sampled_plane(pixel_padding padding, bool is_nearest = false) const {
    return {.height = height,
            .width = width,
            .row_stride = row_stride,
            .column_stride = column_stride,
            .padding = padding,
            .is_nearest = is_nearest};
  }
};

// Computes and stores the positions of some pixels in an image, in blocks of eight for the kernels.
class pixel_positions {
 public:
  void locate(const sampled_plane& plane, const call_vector<float>& xs, const call_vector<float>& ys,
              const coordinate_transform& x_transform = {}, const coordinate_transform& y_transform = {}) {
    blocks_.resize((xs.size() + pixels_per_block - 1) / pixels_per_block);
    select_kernels_for_cpu(sampling_table)
        .locate_pixels(plane, xs.data(), x_transform, ys.data(), y_transform, xs.size(), blocks_.data());
  }
  const pixel_block* data() const { return blocks_.data(); }

 private:
  call_vector<pixel_block> blocks_;
};

struct pixel_interpolation { pixel_blend blend; bool is_nearest; float padding_value; };

// Computes a row of `out`, in every channel, by sampling `in`. `pixels` has the position in `in` of each pixel of the
// row. `interpolation` tells whether to copy the nearest element or to interpolate between four, and by which formula.
// Both images must have the same type: fp32, fp16 or bf16.
inline void sample_row(const sampled_image& out, size_t row, const sampled_image& in, const pixel_positions& pixels,
                       const pixel_interpolation& interpolation) {
  const sampling_type_kernels& kernels = get_sampling_kernels(in.type);
  const auto blend_pixels = kernels.blend[static_cast<size_t>(interpolation.blend)];
  const auto sample_plane = interpolation.is_nearest ? kernels.copy_nearest : blend_pixels;
  sampled_pixels plane{.pixel_blocks = pixels.data(),
                       .pixel_count = static_cast<size_t>(out.width),
                       .in_plane = nullptr,            // set for each channel, like `out`
                       .row_stride = in.row_stride,
                       .out = nullptr,
                       .out_stride = out.column_stride,
                       .padding_value = interpolation.padding_value};
  const auto element_size = static_cast<ptrdiff_t>(element_bytes(in.type));
  const std::byte* in_plane = in.data;
  std::byte* out_row = out.element_at(static_cast<ptrdiff_t>(row) * out.row_stride);
  for (size_t channel = 0; channel < out.channels; ++channel) {
    plane.in_plane = in_plane;
    plane.out = out_row;
    sample_plane(plane);
    in_plane += in.channel_stride * element_size;
    out_row += out.channel_stride * element_size;
  }
}

// Groups the interpolation parameters of columns into blocks of sixteen, as `sampled_grid` needs them. Each column is
// interpolated between a left and a right element, of which `columns` has the offsets and weights.
inline call_vector<column_tap_block> make_column_blocks(const call_vector<tap_pair>& columns) {
  call_vector<column_tap_block> blocks((columns.size() + taps_per_block - 1) / taps_per_block);
  for (size_t i = 0; i < taps_per_block * blocks.size(); ++i) {
    const tap_pair& taps = columns[std::min(i, columns.size() - 1)];   // the last block repeats the last column
    column_tap_block& block = blocks[i / taps_per_block];
    const size_t lane = i % taps_per_block;
    block.left_offsets[lane] = taps.first_offset;
    block.right_offsets[lane] = taps.second_offset;
    block.left_weights[lane] = taps.first_weight;
    block.right_weights[lane] = taps.second_weight;
  }
  return blocks;
}

}  // namespace velt
