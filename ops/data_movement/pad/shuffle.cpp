#include "ops/data_movement/pad/shuffle.h"

#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <array>

namespace velt {

int shuffle_channels(uint32_t type, const view& to, const view& from, bool single_thread) {
  const bool to_space = type == pixel_shuffle || type == depth_to_space;
  const view &space = to_space ? to : from, &depth = to_space ? from : to;
  if (to.rank < 3 || to.rank != from.rank) return -1;
  const size_t c = to.rank - 3, h = c + 1, w = c + 2;
  const size_t block = depth.size[w] == 0 ? 0 : space.size[w] / depth.size[w];
  const auto area = checked_mul(block, block);
  if (block == 0 || !area || checked_mul(depth.size[w], block) != space.size[w] ||
      checked_mul(depth.size[h], block) != space.size[h] || checked_mul(space.size[c], *area) != depth.size[c] ||
      !std::equal(to.size, to.size + c, from.size))
    return -1;

  const auto b = static_cast<ptrdiff_t>(block), channels = static_cast<ptrdiff_t>(space.size[c]);
  const bool pixels_last = type == pixel_shuffle || type == pixel_unshuffle;
  const ptrdiff_t pixel = depth.stride[c] * (pixels_last ? 1 : channels);      // from one of a block to the next
  std::array<axis, max_rank + 2> axes;
  size_t count = 0;
  const auto add = [&](size_t size, ptrdiff_t in_space, ptrdiff_t in_depth) {
    axes[count++] = to_space ? axis{size, in_space, in_depth} : axis{size, in_depth, in_space};
  };
  for (size_t k = 0; k < c; ++k) add(to.size[k], space.stride[k], depth.stride[k]);
  add(space.size[c], space.stride[c], depth.stride[c] * (pixels_last ? b * b : 1));
  add(depth.size[h], space.stride[h] * b, depth.stride[h]);
  add(block, space.stride[h], pixel * b);
  add(depth.size[w], space.stride[w] * b, depth.stride[w]);
  add(block, space.stride[w], pixel);
  return run_copy(plan_copy(std::span(axes).first(count)), single_thread, to.data, to.data_type, from.data,
                  from.data_type);
}

namespace {

// Of all elements whose distance from the border's outer edge leaves the same remainder: where the first one inside the
// image is, there and among its like, and how many there are.
struct inner_elements { uint64_t in_space, in_blocks, count; };
inner_elements find_inner(uint64_t size, uint64_t blocks, uint64_t factor, uint64_t remainder, uint64_t before) {
  const uint64_t skipped = before <= remainder ? 0 : (before - remainder - 1) / factor + 1;
  const uint64_t first = skipped * factor + remainder - before;
  const uint64_t count = first < size ? std::min((size - first - 1) / factor + 1, blocks - skipped) : 0;
  return {count ? first : 0, skipped, count};
}

bool fits(const view& space, const view& batches, std::span<const uint64_t> factors,
          std::span<const pad_amount> amounts) {
  std::optional<uint64_t> images = space.size[0];
  bool same = space.rank >= 2 && space.rank == batches.rank && space.size[1] == batches.size[1] &&
              factors.size() + 2 >= space.rank && amounts.size() >= space.rank;
  for (size_t k = 2; same && k < space.rank; ++k) {
    const uint64_t factor = factors[k - 2];
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = checked_add(border, uint64_t{space.size[k]});
    images = checked_mul(images, factor);
    same = factor != 0 && size && checked_mul(uint64_t{batches.size[k]}, factor) == size;
  }
  return same && images == batches.size[0];
}

}  // namespace

int shuffle_batch(uint32_t type, const view& to, const view& from, std::span<const uint64_t> factors,
                  std::span<const pad_amount> amounts, bool single_thread) {
  const bool to_space = type == batch_to_space;
  const view &space = to_space ? to : from, &batches = to_space ? from : to;
  if (!fits(space, batches, factors, amounts)) return -1;
  const size_t rank = space.rank, blocks = space.size[0] == 0 ? 0 : batches.size[0] / space.size[0];
  for (size_t block = 0; block < blocks; ++block) {
    view pixels = space, image = batches;
    image.size[0] = space.size[0];
    advance(image, static_cast<ptrdiff_t>(block * space.size[0]) * batches.stride[0]);
    std::array<pad_amount, max_rank> border{};         // of the images without the pixels that exist
    size_t rest = block;
    for (size_t k = rank; k-- > 2;) {
      const uint64_t factor = factors[k - 2];
      const auto [first, skipped, count] =
          find_inner(space.size[k], batches.size[k], factor, rest % factor, amounts[k].before);
      rest /= factor;
      advance(pixels, static_cast<ptrdiff_t>(first) * space.stride[k]);
      pixels.size[k] = count;
      pixels.stride[k] *= static_cast<ptrdiff_t>(factor);
      border[k] = {skipped, batches.size[k] - skipped - count};
      if (!to_space) continue;
      advance(image, static_cast<ptrdiff_t>(skipped) * batches.stride[k]);
      image.size[k] = count;
    }
    const uint64_t zero = 0;
    const auto crop = to_space ? plan_copy(pixels, image) : std::nullopt;
    const int result =
        to_space ? run_copy(*crop, single_thread, pixels.data, pixels.data_type, image.data, image.data_type)
                 : pad_tensor(image, pixels, std::span(border).first(rank), pad_constant, &zero, single_thread);
    if (result != 0) return result;
  }
  return 0;
}

}  // namespace velt
