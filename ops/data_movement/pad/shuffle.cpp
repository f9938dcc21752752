#include "ops/data_movement/pad/shuffle.h"

#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>
#include <optional>

namespace velt {
namespace {

// The operands of a shuffle. A small image has fewer pixels than a large image, and more channels or images.
struct shuffled_images { const view &large, &small; };

// Returns the side length of the blocks of pixels that `shuffle_channels` moves channels to or from. A block of n x n
// pixels of a large image becomes one pixel of the small image, which has n * n times as many channels. The last three
// dimensions are channels, rows and columns. Returns nullopt if the sizes of the images don't match.
std::optional<size_t> find_block_size(const shuffled_images& images) {
  const auto& [large, small] = images;
  const size_t channel_axis = large.rank - 3, row_axis = large.rank - 2, column_axis = large.rank - 1;
  if (small.size[column_axis] == 0) return std::nullopt;
  const size_t block_size = large.size[column_axis] / small.size[column_axis];
  const auto block_area = checked_mul(block_size, block_size);
  if (block_size == 0 || !block_area) return std::nullopt;
  const bool are_sizes_valid = checked_mul(small.size[column_axis], block_size) == large.size[column_axis] &&
                               checked_mul(small.size[row_axis], block_size) == large.size[row_axis] &&
                               checked_mul(large.size[channel_axis], *block_area) == small.size[channel_axis] &&
                               std::equal(large.size, large.size + channel_axis, small.size);
  if (!are_sizes_valid) return std::nullopt;
  return block_size;
}

// The pixel in row i and column j of a block, in channel c of a large image, is stored in the small image in channel
//
//   (c * block_size + i) * block_size + j        for `pixel_shuffle` and `pixel_unshuffle`,
//   (i * block_size + j) * channel_count + c     for `depth_to_space` and `space_to_depth`.
//
// These are the distances in the small image between pixels in adjacent columns j, rows i, and channels c.
struct block_strides { ptrdiff_t column, row, channel; };
block_strides find_block_strides(uint32_t kind, ptrdiff_t small_channel_stride, ptrdiff_t block_size,
                                 ptrdiff_t channel_count) {
  const bool is_channel_major = kind == pixel_shuffle || kind == pixel_unshuffle;
  const ptrdiff_t column_stride = is_channel_major ? small_channel_stride : small_channel_stride * channel_count;
  return {.column = column_stride,
          .row = column_stride * block_size,
          .channel = is_channel_major ? small_channel_stride * block_size * block_size : small_channel_stride};
}

}  // namespace

// Copies between large images with few channels, and small images with more channels. Each block of n x n pixels of a
// large image is a single pixel of a small image, with a channel for each channel and each position in the block. For
// example, 3 channels of 8 x 8 pixels correspond to 12 channels of 4 x 4 pixels. The elements are copied with a loop
// nest, whose strides in both images describe this order.
int shuffle_channels(uint32_t kind, const view& out, const view& in, bool single_thread) {
  constexpr size_t max_image_rank = loop_nest<2>::capacity - 2;        // rows and columns take two loops each
  if (out.rank < 3 || out.rank > max_image_rank || out.rank != in.rank) return -1;
  const bool to_large_images = kind == pixel_shuffle || kind == depth_to_space;
  const shuffled_images images = {.large = to_large_images ? out : in, .small = to_large_images ? in : out};
  const auto found_block_size = find_block_size(images);
  if (!found_block_size) return -1;

  const auto& [large, small] = images;
  const size_t channel_axis = out.rank - 3, row_axis = out.rank - 2, column_axis = out.rank - 1;
  const size_t block_size = *found_block_size;
  const auto signed_block_size = static_cast<ptrdiff_t>(block_size);
  // In the small images, the order of the channels of a block is (channel, row, column) for `pixel_shuffle` and its
  // inverse, and (row, column, channel) for `depth_to_space` and its inverse.
  const block_strides small_strides = find_block_strides(kind, small.stride[channel_axis], signed_block_size,
                                                         static_cast<ptrdiff_t>(large.size[channel_axis]));

  std::array<copy_axis, loop_nest<2>::capacity> axes;
  size_t axis_count = 0;
  const auto add_axis = [&](size_t size, ptrdiff_t large_stride, ptrdiff_t small_stride) {
    axes[axis_count] = {.size = size,
                        .out_stride = to_large_images ? large_stride : small_stride,
                        .in_stride = to_large_images ? small_stride : large_stride};
    ++axis_count;
  };
  // Loops over the channels of the large images, over rows and columns of blocks, and over the pixels of a block.
  for (size_t k = 0; k < channel_axis; ++k) add_axis(large.size[k], large.stride[k], small.stride[k]);
  add_axis(large.size[channel_axis], large.stride[channel_axis], small_strides.channel);
  add_axis(small.size[row_axis], large.stride[row_axis] * signed_block_size, small.stride[row_axis]);
  add_axis(block_size, large.stride[row_axis], small_strides.row);
  add_axis(small.size[column_axis], large.stride[column_axis] * signed_block_size, small.stride[column_axis]);
  add_axis(block_size, large.stride[column_axis], small_strides.column);
  return run_copy(plan_copy(std::span(axes).first(axis_count)), thread_limit(single_thread), out.data, out.data_type,
                  in.data, in.data_type);
}

namespace {

// Whether the sizes of the images match. The pixels at the same position in all blocks of a large image form a small
// image. For example, an image of 8 x 8 pixels with blocks of 2 x 2 consists of four small images of 4 x 4 pixels, so
// the batch of small images is four times as large. The blocks also cover a border of `amounts` pixels around the large
// image, which isn't stored.
bool is_valid_shuffle(const shuffled_images& images, std::span<const uint64_t> block_sizes,
                      std::span<const pad_amount> amounts) {
  const auto& [large, small] = images;
  if (large.rank < 2 || large.rank != small.rank || large.size[1] != small.size[1]) return false;
  if (block_sizes.size() + 2 < large.rank || amounts.size() < large.rank) return false;
  std::optional<uint64_t> small_image_count = large.size[0];
  for (size_t k = 2; k < large.rank; ++k) {
    const uint64_t block_size = block_sizes[k - 2];
    const auto border_size = checked_add(amounts[k].before, amounts[k].after);
    const auto padded_size = checked_add(border_size, uint64_t{large.size[k]});
    if (block_size == 0 || !padded_size) return false;
    if (checked_mul(uint64_t{small.size[k]}, block_size) != padded_size) return false;
    small_image_count = checked_mul(small_image_count, block_size);
  }
  return small_image_count == small.size[0];
}

// A small image consists of every `block_size`-th pixel of a large image that has a border, beginning with pixel
// `offset_in_block`. A `pixel_range` describes, along one dimension, which pixels of the small image are inside the
// border. `count` is their number. The first of them has the position `first_in_large_image` in the large image without
// border, and `first_in_small_image` in the small image.
//
// For example, if an image of 4 pixels has a border of one pixel on both sides and blocks of 2 pixels, the first pixels
// of the blocks are one of the border, pixel 1 and pixel 3. The result for `offset_in_block` 0 is then {1, 1, 2}.
struct pixel_range { uint64_t first_in_large_image, first_in_small_image, count; };
pixel_range find_pixel_range(uint64_t large_size, uint64_t small_size, uint64_t block_size, uint64_t offset_in_block,
                             uint64_t border_before) {
  const bool is_first_pixel_inside = border_before <= offset_in_block;
  const uint64_t border_pixels = is_first_pixel_inside ? 0 : (border_before - offset_in_block - 1) / block_size + 1;
  const uint64_t first_pixel = border_pixels * block_size + offset_in_block - border_before;
  if (first_pixel >= large_size)
    return {.first_in_large_image = 0, .first_in_small_image = border_pixels, .count = 0};
  const uint64_t max_count = (large_size - first_pixel - 1) / block_size + 1;
  const uint64_t count = std::min(max_count, small_size - border_pixels);
  return {.first_in_large_image = count == 0 ? 0 : first_pixel, .first_in_small_image = border_pixels, .count = count};
}

// Corresponding pixels of a batch of large images and of a batch of small images. There is a batch of small images for
// each position in a block of pixels.
struct pixel_selection {
  view large_pixels;                               // every `block_size`-th pixel of the large images
  view small_images;                               // the small images with these pixels
  std::array<pad_amount, max_rank> border{};       // the pixels of the small images that are in no large image
};

// Returns the pixels at one position in all blocks of the large images, and the small images that consist of these
// pixels. Positions in a block are numbered in row-major order: with blocks of 2 x 2, position 1 is the second pixel of
// the first row. `amounts` is the border of the large images, which isn't stored. Pixels of the small images that
// belong to it are returned as `border`.
pixel_selection select_pixels(const shuffled_images& images, size_t block_position,
                              std::span<const uint64_t> block_sizes, std::span<const pad_amount> amounts) {
  const auto& [large, small] = images;
  const size_t batch_size = large.size[0];
  pixel_selection selection = {.large_pixels = large, .small_images = small};
  selection.small_images.size[0] = batch_size;
  // The batch of small images begins with position 0 of all large images, followed by position 1 of all of them.
  advance_data(selection.small_images, static_cast<ptrdiff_t>(block_position * batch_size) * small.stride[0]);
  size_t remaining_position = block_position;
  for (size_t k = large.rank; k-- > 2;) {
    const uint64_t block_size = block_sizes[k - 2];
    const uint64_t offset_in_block = remaining_position % block_size;
    remaining_position /= block_size;
    // Which pixels at this position are inside the border, along dimension k.
    const pixel_range pixels =
        find_pixel_range(large.size[k], small.size[k], block_size, offset_in_block, amounts[k].before);
    advance_data(selection.large_pixels, static_cast<ptrdiff_t>(pixels.first_in_large_image) * large.stride[k]);
    selection.large_pixels.size[k] = pixels.count;
    selection.large_pixels.stride[k] *= static_cast<ptrdiff_t>(block_size);
    selection.border[k] = {.before = pixels.first_in_small_image,
                           .after = small.size[k] - pixels.first_in_small_image - pixels.count};
  }
  return selection;
}

}  // namespace

// Copies between a batch of large images, and a larger batch of small images. The pixels at the same position in all
// blocks of a large image form a small image. For example, blocks of 2 x 2 pixels lead to four small images. Pixels in
// the border of the large images aren't stored there: they are cropped, or become 0 in the small images.
int shuffle_batch(uint32_t kind, const view& out, const view& in, std::span<const uint64_t> block_sizes,
                  std::span<const pad_amount> amounts, bool single_thread) {
  const bool to_large_images = kind == batch_to_space;
  const shuffled_images images = {.large = to_large_images ? out : in, .small = to_large_images ? in : out};
  if (!is_valid_shuffle(images, block_sizes, amounts)) return -1;
  const size_t batch_size = images.large.size[0];
  const size_t position_count = batch_size == 0 ? 0 : images.small.size[0] / batch_size;
  // Copies the pixels at one position in all blocks at a time. They are a batch of small images. `border` is the part
  // of these small images that lies in the border of the large ones. Its size depends on the position.
  for (size_t position = 0; position < position_count; ++position) {
    const auto [large_pixels, small_images, border] = select_pixels(images, position, block_sizes, amounts);
    const auto border_amounts = std::span(border).first(out.rank);
    int status = 0;
    if (to_large_images) {
      const view small_pixels = remove_border(small_images, border_amounts);
      status = run_copy(plan_copy(large_pixels, small_pixels).value(), thread_limit(single_thread), large_pixels.data,
                        large_pixels.data_type, small_pixels.data, small_pixels.data_type);
    } else {
      constexpr uint64_t zero = 0;
      status = pad_tensor(small_images, large_pixels, border_amounts, pad_constant, &zero, single_thread);
    }
    if (status != 0) return status;
  }
  return 0;
}

}  // namespace velt
