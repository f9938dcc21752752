#include "ops/data_movement/pad/shuffle.h"

#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>

namespace velt {

int shuffle_channels(uint32_t kind, const view& out, const view& in, bool single_thread) {
  const bool to_large_images = kind == pixel_shuffle || kind == depth_to_space;
  const view &large_images = to_large_images ? out : in, &small_images = to_large_images ? in : out;
  if (out.rank < 3 || out.rank != in.rank) return -1;
  const size_t channel_axis = out.rank - 3, row_axis = channel_axis + 1, column_axis = channel_axis + 2;
  const size_t block_size =
      small_images.size[column_axis] == 0 ? 0 : large_images.size[column_axis] / small_images.size[column_axis];
  const auto block_area = checked_mul(block_size, block_size);
  if (block_size == 0 || !block_area ||
      checked_mul(small_images.size[column_axis], block_size) != large_images.size[column_axis] ||
      checked_mul(small_images.size[row_axis], block_size) != large_images.size[row_axis] ||
      checked_mul(large_images.size[channel_axis], *block_area) != small_images.size[channel_axis] ||
      !std::equal(out.size, out.size + channel_axis, in.size))
    return -1;

  const auto signed_block_size = static_cast<ptrdiff_t>(block_size),
             channel_count = static_cast<ptrdiff_t>(large_images.size[channel_axis]);
  const bool is_channel_major = kind == pixel_shuffle || kind == pixel_unshuffle;
  // Adjacent pixels of a large image are different channels of one pixel of a small image. This is the distance between
  // these channels.
  const ptrdiff_t pixel_stride = small_images.stride[channel_axis] * (is_channel_major ? 1 : channel_count);
  std::array<copy_axis, max_rank + 2> axes;
  size_t axis_count = 0;
  const auto add_axis = [&](size_t size, ptrdiff_t large_image_stride, ptrdiff_t small_image_stride) {
    axes[axis_count++] = to_large_images ? copy_axis{size, large_image_stride, small_image_stride}
                                         : copy_axis{size, small_image_stride, large_image_stride};
  };
  for (size_t k = 0; k < channel_axis; ++k) add_axis(out.size[k], large_images.stride[k], small_images.stride[k]);
  add_axis(large_images.size[channel_axis], large_images.stride[channel_axis],
           small_images.stride[channel_axis] * (is_channel_major ? signed_block_size * signed_block_size : 1));
  add_axis(small_images.size[row_axis], large_images.stride[row_axis] * signed_block_size,
           small_images.stride[row_axis]);
  add_axis(block_size, large_images.stride[row_axis], pixel_stride * signed_block_size);
  add_axis(small_images.size[column_axis], large_images.stride[column_axis] * signed_block_size,
           small_images.stride[column_axis]);
  add_axis(block_size, large_images.stride[column_axis], pixel_stride);
  return run_copy(plan_copy(std::span(axes).first(axis_count)), single_thread, out.data, out.data_type, in.data,
                  in.data_type);
}

namespace {

// A small image consists of every `block_size`-th pixel of a large image that has a border, beginning with pixel
// `offset_in_block`. A `pixel_range` describes, along one dimension, which pixels of the small image are inside the
// border. `count` is their number. The first of them has the position `first_in_large_image` in the large image without
// border, and `first_in_small_image` in the small image.
struct pixel_range { uint64_t first_in_large_image, first_in_small_image, count; };
pixel_range find_pixel_range(uint64_t large_size, uint64_t small_size, uint64_t block_size, uint64_t offset_in_block,
                             uint64_t border_before) {
  const uint64_t border_pixels =
      border_before <= offset_in_block ? 0 : (border_before - offset_in_block - 1) / block_size + 1;
  const uint64_t first_pixel = border_pixels * block_size + offset_in_block - border_before;
  const uint64_t count = first_pixel < large_size
                             ? std::min((large_size - first_pixel - 1) / block_size + 1, small_size - border_pixels)
                             : 0;
  return {count ? first_pixel : 0, border_pixels, count};
}

bool is_valid_shuffle(const view& large_images, const view& small_images, std::span<const uint64_t> block_sizes,
                      std::span<const pad_amount> amounts) {
  std::optional<uint64_t> batch_size = large_images.size[0];
  bool is_valid = large_images.rank >= 2 && large_images.rank == small_images.rank &&
                  large_images.size[1] == small_images.size[1] && block_sizes.size() + 2 >= large_images.rank &&
                  amounts.size() >= large_images.rank;
  for (size_t k = 2; is_valid && k < large_images.rank; ++k) {
    const uint64_t block_size = block_sizes[k - 2];
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = checked_add(border, uint64_t{large_images.size[k]});
    batch_size = checked_mul(batch_size, block_size);
    is_valid = block_size != 0 && size && checked_mul(uint64_t{small_images.size[k]}, block_size) == size;
  }
  return is_valid && batch_size == small_images.size[0];
}

}  // namespace

int shuffle_batch(uint32_t kind, const view& out, const view& in, std::span<const uint64_t> block_sizes,
                  std::span<const pad_amount> amounts, bool single_thread) {
  const bool to_large_images = kind == batch_to_space;
  const view &large_images = to_large_images ? out : in, &small_images = to_large_images ? in : out;
  if (!is_valid_shuffle(large_images, small_images, block_sizes, amounts)) return -1;
  const size_t rank = large_images.rank,
               block_count = large_images.size[0] == 0 ? 0 : small_images.size[0] / large_images.size[0];
  for (size_t block_index = 0; block_index < block_count; ++block_index) {
    view large_slice = large_images, small_slice = small_images;
    small_slice.size[0] = large_images.size[0];
    advance_data(small_slice, static_cast<ptrdiff_t>(block_index * large_images.size[0]) * small_images.stride[0]);
    std::array<pad_amount, max_rank> border{};         // zeros before and after the pixels of the small image
    size_t remaining_index = block_index;
    for (size_t k = rank; k-- > 2;) {
      const uint64_t block_size = block_sizes[k - 2];
      const auto [first_pixel, border_pixels, count] = find_pixel_range(
          large_images.size[k], small_images.size[k], block_size, remaining_index % block_size, amounts[k].before);
      remaining_index /= block_size;
      advance_data(large_slice, static_cast<ptrdiff_t>(first_pixel) * large_images.stride[k]);
      large_slice.size[k] = count;
      large_slice.stride[k] *= static_cast<ptrdiff_t>(block_size);
      border[k] = {border_pixels, small_images.size[k] - border_pixels - count};
      if (!to_large_images) continue;
      advance_data(small_slice, static_cast<ptrdiff_t>(border_pixels) * small_images.stride[k]);
      small_slice.size[k] = count;
    }
    const uint64_t zero = 0;
    const auto crop = to_large_images ? plan_copy(large_slice, small_slice) : std::nullopt;
    const int status = to_large_images ? run_copy(*crop, single_thread, large_slice.data, large_slice.data_type,
                                                  small_slice.data, small_slice.data_type)
                                       : pad_tensor(small_slice, large_slice, std::span(border).first(rank),
                                                    pad_constant, &zero, single_thread);
    if (status != 0) return status;
  }
  return 0;
}

}  // namespace velt
