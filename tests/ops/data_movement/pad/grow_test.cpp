#include "ops/data_movement/pad/grow.h"

#include "ops/data_movement/pad/band_part.h"
#include "tests/support/any_tensor.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace velt {
namespace {

using test::any_tensor, test::for_each_index;
using index = test::tensor_index;

std::vector<size_t> any_sizes(std::mt19937& random) {
  std::vector<size_t> sizes(random() % 5);
  for (size_t& size : sizes) size = random() % 10 ? 1 + random() % 6 : random() % 40;
  return sizes;
}
// The element of a row of `size` that stands at a position of its border; none where the constant belongs.
std::optional<size_t> source_of(uint32_t mode, int64_t position, int64_t size) {
  if (position >= 0 && position < size) return position;
  if (mode == pad_constant) return {};
  if (mode == pad_replicate) return position < 0 ? 0 : size - 1;
  const int64_t edge = mode == pad_reflect ? 0 : 1;
  return position < 0 ? -position - edge : 2 * (size - 1) + edge - position;
}

template <class T>
void expect_padded(std::mt19937& random, const std::vector<size_t>& sizes, bool single_thread = true) {
  const uint32_t mode = std::array{pad_constant, pad_reflect, pad_symmetric, pad_replicate}[random() % 4];
  std::vector<pad_amount> amounts;
  std::vector<size_t> grown = sizes;
  for (size_t& size : grown) {
    const size_t limit = mode == pad_constant ? 6 : mode != pad_reflect ? size + 1 : std::max<size_t>(size, 1);
    amounts.push_back(random() % 2 ? pad_amount{} : pad_amount{random() % limit, random() % limit});
    size += amounts.back().before + amounts.back().after;
  }
  any_tensor<T> from(random, sizes), to(random, grown), expected = to;
  const T value = T(200);
  for_each_index(to.shape, [&](const index& i) {
    index source{};
    bool is_constant = false;
    for (size_t k = 0; k < sizes.size(); ++k) {
      const auto found = source_of(mode, int64_t(i[k]) - int64_t(amounts[k].before), int64_t(sizes[k]));
      is_constant |= !found;
      source[k] = found.value_or(0);
    }
    expected.at(i) = is_constant ? value : from.at(source);
  });
  ASSERT_EQ(pad_tensor(to.shape, from.shape, amounts, mode, &value, single_thread), 0);
  ASSERT_EQ(to.data, expected.data) << "mode " << mode << ", sizes " << testing::PrintToString(sizes);
}

template <class T>
void expect_tiled(std::mt19937& random, const std::vector<size_t>& sizes, bool single_thread = true) {
  std::vector<int64_t> reps;
  std::vector<size_t> grown = sizes;
  for (size_t& size : grown) size *= static_cast<size_t>(reps.emplace_back(random() % 2 ? 1 : random() % 5));
  any_tensor<T> from(random, sizes), to(random, grown), expected = to;
  for_each_index(to.shape, [&](index i) {
    T& element = expected.at(i);
    for (size_t k = 0; k < sizes.size(); ++k) i[k] %= sizes[k];
    element = from.at(i);
  });
  ASSERT_EQ(tile_tensor(to.shape, from.shape, reps, single_thread), 0);
  ASSERT_EQ(to.data, expected.data) << testing::PrintToString(sizes) << " x " << testing::PrintToString(reps);
}

TEST(Grow, BordersHoldWhatTheirModeSays) {
  std::mt19937 random(1);
  for (int run = 0; run < 1000 && !HasFatalFailure(); ++run)
    expect_padded<uint8_t>(random, any_sizes(random)), expect_padded<uint16_t>(random, any_sizes(random)),
        expect_padded<float>(random, any_sizes(random)), expect_padded<int64_t>(random, any_sizes(random));
}

TEST(Grow, RepeatsAlongEveryDimension) {
  std::mt19937 random(1);
  for (int run = 0; run < 1000 && !HasFatalFailure(); ++run)
    expect_tiled<uint8_t>(random, any_sizes(random)), expect_tiled<uint16_t>(random, any_sizes(random)),
        expect_tiled<float>(random, any_sizes(random)), expect_tiled<int64_t>(random, any_sizes(random));
}

TEST(Grow, ThreadsShareWhatIsLarge) {
  std::mt19937 random(1);
  const std::vector<size_t> large[] = {{70000}, {2, 40000}, {3, 100, 130}, {40, 5, 20, 20}, {5000, 9}};
  for (const std::vector<size_t>& sizes : large)
    for (int run = 0; run < 20 && !HasFatalFailure(); ++run)
      expect_padded<float>(random, sizes, false), expect_tiled<uint8_t>(random, sizes, false);
}

TEST(Grow, BandsStayRoundTheDiagonal) {
  std::mt19937 random(1);
  for (int run = 0; run < 20; ++run) {
    const std::vector<size_t> sizes = {3, 100 + random() % 100, 100 + random() % 100};
    const int32_t lower = static_cast<int32_t>(random() % 60) - 10, upper = static_cast<int32_t>(random() % 60) - 10;
    any_tensor<float> from(random, sizes), to(random, sizes), expected = to;
    for_each_index(to.shape, [&](const index& i) {
      const int64_t above = int64_t(i[2]) - int64_t(i[1]);
      expected.at(i) = (lower < 0 || -above <= lower) && (upper < 0 || above <= upper) ? from.at(i) : 0;
    });
    keep_band(lower, upper, to.shape, from.shape, false);
    ASSERT_EQ(to.data, expected.data) << lower << " " << upper;
  }
}

TEST(Grow, RefusesWhatDoesNotFit) {
  std::mt19937 random(1);
  any_tensor<float> from(random, {3});
  const uint64_t value = 0;
  const struct { uint32_t mode; pad_amount amount; size_t size; int answer;
  } borders[] = {{pad_constant, {4, 5}, 12, 0},  {pad_constant, {4, 5}, 11, -1}, {pad_constant, {~0ull, 1}, 3, -1},
                 {pad_reflect, {2, 2}, 7, 0},    {pad_reflect, {0, 3}, 6, -1},   {pad_symmetric, {3, 3}, 9, 0},
                 {pad_symmetric, {4, 0}, 7, -1}, {pad_replicate, {3, 0}, 6, 0},  {pad_replicate, {0, 4}, 7, -1}};
  for (const auto& [mode, amount, size, answer] : borders) {
    any_tensor<float> to(random, {size});
    EXPECT_EQ(pad_tensor(to.shape, from.shape, {&amount, 1}, mode, &value), answer) << mode << " to " << size;
  }
  const struct { int64_t reps; size_t size; int answer;
  } repetitions[] = {{2, 6, 0}, {0, 0, 0}, {2, 7, -1}, {-1, 3, -1}};
  for (const auto& [reps, size, answer] : repetitions) {
    any_tensor<float> to(random, {size});
    EXPECT_EQ(tile_tensor(to.shape, from.shape, {&reps, 1}), answer) << reps << " times to " << size;
  }
}

}  // namespace
}  // namespace velt
