#include "ops/data_movement/pad/shuffle.h"

#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>

namespace velt {

int shuffle_channels(uint32_t type, const view& out, const view& in, bool single_thread) {
  const bool to_space = type == pixel_shuffle || type == depth_to_space;
  const view &space = to_space ? out : in, &depth = to_space ? in : out;
  if (out.rank < 3 || out.rank != in.rank) return -1;
  const size_t c = out.rank - 3, h = c + 1, w = c + 2;
  const size_t block_size = depth.size[w] == 0 ? 0 : space.size[w] / depth.size[w];
  const auto block_area = checked_mul(block_size, block_size);
  if (block_size == 0 || !block_area || checked_mul(depth.size[w], block_size) != space.size[w] ||
      checked_mul(depth.size[h], block_size) != space.size[h] ||
      checked_mul(space.size[c], *block_area) != depth.size[c] || !std::equal(out.size, out.size + c, in.size))
    return -1;

  const auto signed_block_size = static_cast<ptrdiff_t>(block_size), channels = static_cast<ptrdiff_t>(space.size[c]);
  const bool is_channel_major = type == pixel_shuffle || type == pixel_unshuffle;
  // Adjacent pixels of a block come from different channels of `depth`. This is the distance between these channels.
  const ptrdiff_t pixel_stride = depth.stride[c] * (is_channel_major ? 1 : channels);
  std::array<copy_axis, max_rank + 2> axes;
  size_t axis_count = 0;
  const auto add_axis = [&](size_t size, ptrdiff_t space_stride, ptrdiff_t depth_stride) {
    axes[axis_count++] =
        to_space ? copy_axis{size, space_stride, depth_stride} : copy_axis{size, depth_stride, space_stride};
  };
  for (size_t k = 0; k < c; ++k) add_axis(out.size[k], space.stride[k], depth.stride[k]);
  add_axis(space.size[c], space.stride[c],
           depth.stride[c] * (is_channel_major ? signed_block_size * signed_block_size : 1));
  add_axis(depth.size[h], space.stride[h] * signed_block_size, depth.stride[h]);
  add_axis(block_size, space.stride[h], pixel_stride * signed_block_size);
  add_axis(depth.size[w], space.stride[w] * signed_block_size, depth.stride[w]);
  add_axis(block_size, space.stride[w], pixel_stride);
  return run_copy(plan_copy(std::span(axes).first(axis_count)), single_thread, out.data, out.data_type, in.data,
                  in.data_type);
}

namespace {

// Every `factor`-th position of a padded image along one dimension, from position `remainder` on. These positions
// belong to one image of the batch. `count` of them are inside the border. The first of these has the position
// `first_in_space` in the image without border, and `first_in_batch` in the image of the batch.
struct pixel_range { uint64_t first_in_space, first_in_batch, count; };
pixel_range find_pixel_range(uint64_t size, uint64_t blocks, uint64_t factor, uint64_t remainder, uint64_t before) {
  const uint64_t skipped = before <= remainder ? 0 : (before - remainder - 1) / factor + 1;
  const uint64_t first = skipped * factor + remainder - before;
  const uint64_t count = first < size ? std::min((size - first - 1) / factor + 1, blocks - skipped) : 0;
  return {count ? first : 0, skipped, count};
}

bool is_valid_shuffle(const view& space, const view& batches, std::span<const uint64_t> factors,
                      std::span<const pad_amount> amounts) {
  std::optional<uint64_t> batch_size = space.size[0];
  bool is_valid = space.rank >= 2 && space.rank == batches.rank && space.size[1] == batches.size[1] &&
                  factors.size() + 2 >= space.rank && amounts.size() >= space.rank;
  for (size_t k = 2; is_valid && k < space.rank; ++k) {
    const uint64_t factor = factors[k - 2];
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = checked_add(border, uint64_t{space.size[k]});
    batch_size = checked_mul(batch_size, factor);
    is_valid = factor != 0 && size && checked_mul(uint64_t{batches.size[k]}, factor) == size;
  }
  return is_valid && batch_size == batches.size[0];
}

}  // namespace

int shuffle_batch(uint32_t type, const view& out, const view& in, std::span<const uint64_t> factors,
                  std::span<const pad_amount> amounts, bool single_thread) {
  const bool to_space = type == batch_to_space;
  const view &space = to_space ? out : in, &batches = to_space ? in : out;
  if (!is_valid_shuffle(space, batches, factors, amounts)) return -1;
  const size_t rank = space.rank, block_count = space.size[0] == 0 ? 0 : batches.size[0] / space.size[0];
  for (size_t block_index = 0; block_index < block_count; ++block_index) {
    view space_slice = space, batch_slice = batches;
    batch_slice.size[0] = space.size[0];
    advance(batch_slice, static_cast<ptrdiff_t>(block_index * space.size[0]) * batches.stride[0]);
    std::array<pad_amount, max_rank> border{};         // zeros around the pixels in an image of the batch
    size_t remaining_index = block_index;
    for (size_t k = rank; k-- > 2;) {
      const uint64_t factor = factors[k - 2];
      const auto [first, skipped, count] =
          find_pixel_range(space.size[k], batches.size[k], factor, remaining_index % factor, amounts[k].before);
      remaining_index /= factor;
      advance(space_slice, static_cast<ptrdiff_t>(first) * space.stride[k]);
      space_slice.size[k] = count;
      space_slice.stride[k] *= static_cast<ptrdiff_t>(factor);
      border[k] = {skipped, batches.size[k] - skipped - count};
      if (!to_space) continue;
      advance(batch_slice, static_cast<ptrdiff_t>(skipped) * batches.stride[k]);
      batch_slice.size[k] = count;
    }
    const uint64_t zero = 0;
    const auto crop = to_space ? plan_copy(space_slice, batch_slice) : std::nullopt;
    const int result = to_space ? run_copy(*crop, single_thread, space_slice.data, space_slice.data_type,
                                           batch_slice.data, batch_slice.data_type)
                                : pad_tensor(batch_slice, space_slice, std::span(border).first(rank), pad_constant,
                                             &zero, single_thread);
    if (result != 0) return result;
  }
  return 0;
}

}  // namespace velt
