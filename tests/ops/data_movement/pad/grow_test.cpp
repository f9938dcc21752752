#include "ops/data_movement/pad/grow.h"

#include "foundation/element.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

using index = std::array<size_t, max_rank>;

// A tensor of bytes, its dimensions in any order in memory, packed or with gaps.
struct any_tensor {
  view shape;
  std::vector<uint8_t> bytes;

  any_tensor(std::mt19937& random, const std::vector<size_t>& sizes, VELTDataType type) {
    shape.rank = sizes.size();
    shape.data_type = type;
    std::vector<size_t> order(sizes.size());
    std::iota(order.rbegin(), order.rend(), 0);
    if (random() % 3 == 0) std::ranges::shuffle(order, random);
    size_t extent = 1;
    for (const size_t k : order) {
      shape.size[k] = sizes[k];
      shape.stride[k] = static_cast<ptrdiff_t>(extent);
      extent = extent * sizes[k] + (random() % 4 ? 0 : 2);
    }
    bytes.resize(extent * element_bytes(type));
    std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random()); });
    shape.data = bytes.data();
  }
  uint8_t* at(const index& i) {
    ptrdiff_t offset = 0;
    for (size_t k = 0; k < shape.rank; ++k) offset += static_cast<ptrdiff_t>(i[k]) * shape.stride[k];
    return bytes.data() + offset * static_cast<ptrdiff_t>(element_bytes(shape.data_type));
  }
};

void for_each_index(const view& tensor, auto&& f) {
  for (size_t n = 0; n < element_count(tensor); ++n) {
    index i{};
    size_t rest = n;
    for (size_t k = tensor.rank; k-- > 0; rest /= tensor.size[k]) i[k] = rest % tensor.size[k];
    f(i);
  }
}

std::vector<size_t> any_sizes(std::mt19937& random) {
  std::vector<size_t> sizes(random() % 5);
  for (size_t& size : sizes) size = random() % 10 ? 1 + random() % 6 : random() % 40;
  return sizes;
}
VELTDataType any_type(std::mt19937& random) {
  return std::array{code_of<uint8_t>, code_of<half>, code_of<float>, code_of<int64_t>}[random() % 4];
}

// The element of a row of `size` that stands at a position of its border; none where the constant belongs.
std::optional<size_t> source_of(uint32_t mode, int64_t position, int64_t size) {
  if (position >= 0 && position < size) return position;
  if (mode == pad_constant) return {};
  if (mode == pad_replicate) return position < 0 ? 0 : size - 1;
  const int64_t edge = mode == pad_reflect ? 0 : 1;
  return position < 0 ? -position - edge : 2 * (size - 1) + edge - position;
}

TEST(Grow, BordersHoldWhatTheirModeSays) {
  std::mt19937 random(1);
  for (int run = 0; run < 4000; ++run) {
    const std::vector<size_t> sizes = any_sizes(random);
    const VELTDataType type = any_type(random);
    const uint32_t mode = std::array{pad_constant, pad_reflect, pad_symmetric, pad_replicate}[random() % 4];
    std::vector<pad_amount> amounts;
    std::vector<size_t> grown = sizes;
    for (size_t& size : grown) {
      const size_t limit = mode == pad_constant ? 6 : mode != pad_reflect ? size + 1 : std::max<size_t>(size, 1);
      amounts.push_back(random() % 2 ? pad_amount{} : pad_amount{random() % limit, random() % limit});
      size += amounts.back().before + amounts.back().after;
    }
    any_tensor from(random, sizes, type), to(random, grown, type);
    const uint64_t value = random() * uint64_t{0x100000001};
    any_tensor expected = to;
    for_each_index(to.shape, [&](const index& i) {
      index source{};
      bool is_constant = false;
      for (size_t k = 0; k < sizes.size(); ++k) {
        const auto found = source_of(mode, int64_t(i[k]) - int64_t(amounts[k].before), int64_t(sizes[k]));
        is_constant |= !found;
        source[k] = found.value_or(0);
      }
      std::memcpy(expected.at(i), is_constant ? reinterpret_cast<const uint8_t*>(&value) : from.at(source),
                  element_bytes(type));
    });
    ASSERT_EQ(pad_tensor(to.shape, from.shape, amounts, mode, &value), 0);
    ASSERT_EQ(to.bytes, expected.bytes) << "mode " << mode << ", sizes " << testing::PrintToString(sizes);
  }
}

TEST(Grow, RepeatsAlongEveryDimension) {
  std::mt19937 random(1);
  for (int run = 0; run < 4000; ++run) {
    const std::vector<size_t> sizes = any_sizes(random);
    const VELTDataType type = any_type(random);
    std::vector<int64_t> reps;
    std::vector<size_t> grown = sizes;
    for (size_t& size : grown) size *= reps.emplace_back(random() % 2 ? 1 : random() % 5);
    any_tensor from(random, sizes, type), to(random, grown, type);
    any_tensor expected = to;
    for_each_index(to.shape, [&](index i) {
      uint8_t* place = expected.at(i);
      for (size_t k = 0; k < sizes.size(); ++k) i[k] %= sizes[k];
      std::memcpy(place, from.at(i), element_bytes(type));
    });
    ASSERT_EQ(tile_tensor(to.shape, from.shape, reps), 0);
    ASSERT_EQ(to.bytes, expected.bytes) << testing::PrintToString(sizes) << " x " << testing::PrintToString(reps);
  }
}

TEST(Grow, RefusesWhatDoesNotFit) {
  std::mt19937 random(1);
  any_tensor from(random, {3}, code_of<float>);
  const uint64_t value = 0;
  const struct { uint32_t mode; pad_amount amount; size_t size; int answer;
  } borders[] = {{pad_constant, {4, 5}, 12, 0},  {pad_constant, {4, 5}, 11, -1}, {pad_constant, {~0ull, 1}, 3, -1},
                 {pad_reflect, {2, 2}, 7, 0},    {pad_reflect, {0, 3}, 6, -1},   {pad_symmetric, {3, 3}, 9, 0},
                 {pad_symmetric, {4, 0}, 7, -1}, {pad_replicate, {3, 0}, 6, 0},  {pad_replicate, {0, 4}, 7, -1}};
  for (const auto& [mode, amount, size, answer] : borders) {
    any_tensor to(random, {size}, code_of<float>);
    EXPECT_EQ(pad_tensor(to.shape, from.shape, {&amount, 1}, mode, &value), answer) << mode << " to " << size;
  }
  const struct { int64_t reps; size_t size; int answer;
  } repetitions[] = {{2, 6, 0}, {0, 0, 0}, {2, 7, -1}, {-1, 3, -1}};
  for (const auto& [reps, size, answer] : repetitions) {
    any_tensor to(random, {size}, code_of<float>);
    EXPECT_EQ(tile_tensor(to.shape, from.shape, {&reps, 1}), answer) << reps << " times to " << size;
  }
}

}  // namespace
}  // namespace velt
