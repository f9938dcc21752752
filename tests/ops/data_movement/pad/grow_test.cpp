/*
 * Checks padding, tiling and band copies against plain reference code that computes one element at
 * a time. The helpers draw shapes and amounts from a seeded generator, fill an expected tensor
 * index by index, call the tested function and compare the complete data. The expected tensor
 * starts as a copy of the output, so places that no index reaches must stay unchanged. The last
 * test uses fixed shapes instead and checks which of them are accepted, including the limit on
 * loops in a channel shuffle.
 */
#include "ops/data_movement/pad/grow.h"

#include "ops/data_movement/pad/band_part.h"
#include "ops/data_movement/pad/shuffle.h"
#include "tests/support/any_tensor.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace velt {
namespace {

using test::any_tensor, test::for_each_index;
using index = test::tensor_index;

std::vector<size_t> random_sizes(std::mt19937& random) {
  std::vector<size_t> sizes(random() % 5);
  // Nine of ten sizes are 1 to 6. The others are 0 to 39, which is the only way to get an empty
  // dimension. The rank is 0 to 4, so scalars occur too.
  for (size_t& size : sizes) size = random() % 10 ? 1 + random() % 6 : random() % 40;
  return sizes;
}
// Returns the index of the element that appears at a position of a padded row, or nullopt for the constant.
std::optional<size_t> find_source_index(uint32_t mode, int64_t position, int64_t size) {
  if (position >= 0 && position < size) return position;
  if (mode == pad_constant) return {};
  if (mode == pad_replicate) return position < 0 ? 0 : size - 1;
  // Reflection leaves out the border element and the symmetric mode repeats it. For size 3,
  // position -1 gives 1 or 0, and position 3 gives 4 - 3 = 1 or 5 - 3 = 2. The row is mirrored
  // only once, so the result is valid only for borders within the limits chosen in expect_padded.
  const int64_t edge = mode == pad_reflect ? 0 : 1;
  return position < 0 ? -position - edge : 2 * (size - 1) + edge - position;
}

template <class T>
void expect_padded(std::mt19937& random, const std::vector<size_t>& sizes, bool single_thread = true) {
  const uint32_t mode = std::array{pad_constant, pad_reflect, pad_symmetric, pad_replicate}[random() % 4];
  std::vector<pad_amount> amounts;
  std::vector<size_t> padded_sizes = sizes;
  for (size_t& size : padded_sizes) {
    // The limit itself is excluded: borders reach 5 for constants, size - 1 for reflection and
    // size otherwise. An empty dimension gets a limit of 1 and thus no border in the modes that
    // need a source element; the max also avoids a remainder by zero.
    const size_t limit = mode == pad_constant ? 6 : mode != pad_reflect ? size + 1 : std::max<size_t>(size, 1);
    amounts.push_back(random() % 2 ? pad_amount{} : pad_amount{random() % limit, random() % limit});
    size += amounts.back().before + amounts.back().after;
  }
  any_tensor<T> unpadded(random, sizes), padded(random, padded_sizes), expected = padded;
  const T value = T(200);
  for_each_index(padded.shape, [&](const index& i) {
    index source{};
    bool is_constant = false;
    for (size_t k = 0; k < sizes.size(); ++k) {
      const auto index_in_source =
          find_source_index(mode, int64_t(i[k]) - int64_t(amounts[k].before), int64_t(sizes[k]));
      // One dimension outside the source is enough to make the element constant, as in the
      // corners.
      is_constant |= !index_in_source;
      source[k] = index_in_source.value_or(0);
    }
    expected.at(i) = is_constant ? value : unpadded.at(source);
  });
  ASSERT_EQ(pad_tensor(padded.shape, unpadded.shape, amounts, mode, &value, single_thread), 0);
  ASSERT_EQ(padded.data, expected.data) << "mode " << mode << ", sizes " << testing::PrintToString(sizes);
}

template <class T>
void expect_tiled(std::mt19937& random, const std::vector<size_t>& sizes, bool single_thread = true) {
  std::vector<int64_t> reps;
  std::vector<size_t> tiled_sizes = sizes;
  // The new factor is stored and multiplied in one step. Half of the factors are 1 for sure, the
  // rest are 0 to 4, and 0 makes the result empty.
  for (size_t& size : tiled_sizes) size *= static_cast<size_t>(reps.emplace_back(random() % 2 ? 1 : random() % 5));
  any_tensor<T> source(random, sizes), tiled(random, tiled_sizes), expected = tiled;
  for_each_index(tiled.shape, [&](index i) {
    // The reference must be taken before the loop reduces the index to that of the source.
    T& element = expected.at(i);
    // For size 3, position 7 reads element 1. The remainder by an empty size isn't reached,
    // because the tiled tensor is then empty as well.
    for (size_t k = 0; k < sizes.size(); ++k) i[k] %= sizes[k];
    element = source.at(i);
  });
  ASSERT_EQ(tile_tensor(tiled.shape, source.shape, reps, single_thread), 0);
  ASSERT_EQ(tiled.data, expected.data) << testing::PrintToString(sizes) << " x " << testing::PrintToString(reps);
}

TEST(Grow, BordersHoldWhatTheirModeSays) {
  std::mt19937 random(1);
  // A failed ASSERT only leaves the helper, so the loop has to check for it. The four types cover
  // elements of 1, 2, 4 and 8 bytes.
  for (int repetition = 0; repetition < 1000 && !HasFatalFailure(); ++repetition)
    expect_padded<uint8_t>(random, random_sizes(random)), expect_padded<uint16_t>(random, random_sizes(random)),
        expect_padded<float>(random, random_sizes(random)), expect_padded<int64_t>(random, random_sizes(random));
}

TEST(Grow, RepeatsAlongEveryDimension) {
  std::mt19937 random(1);
  for (int repetition = 0; repetition < 1000 && !HasFatalFailure(); ++repetition)
    expect_tiled<uint8_t>(random, random_sizes(random)), expect_tiled<uint16_t>(random, random_sizes(random)),
        expect_tiled<float>(random, random_sizes(random)), expect_tiled<int64_t>(random, random_sizes(random));
}

TEST(Grow, ThreadsShareWhatIsLarge) {
  std::mt19937 random(1);
  // Between 39000 and 80000 elements before they grow, with the long dimension in different
  // places.
  const std::vector<size_t> large[] = {{70000}, {2, 40000}, {3, 100, 130}, {40, 5, 20, 20}, {5000, 9}};
  for (const std::vector<size_t>& sizes : large)
    for (int repetition = 0; repetition < 20 && !HasFatalFailure(); ++repetition)
      expect_padded<float>(random, sizes, false), expect_tiled<uint8_t>(random, sizes, false);
}

TEST(Grow, BandsStayRoundTheDiagonal) {
  std::mt19937 random(1);
  for (int repetition = 0; repetition < 20; ++repetition) {
    const std::vector<size_t> sizes = {3, 100 + random() % 100, 100 + random() % 100};
    // Both range from -10 to 49, where a negative value means no limit on that side.
    const int32_t lower = static_cast<int32_t>(random() % 60) - 10, upper = static_cast<int32_t>(random() % 60) - 10;
    any_tensor<float> source(random, sizes), band(random, sizes), expected = band;
    for_each_index(band.shape, [&](const index& i) {
      // Positive above the diagonal. With lower = 2, row 5 keeps column 3 but not column 2.
      const int64_t diagonal = int64_t(i[2]) - int64_t(i[1]);
      expected.at(i) = (lower < 0 || -diagonal <= lower) && (upper < 0 || diagonal <= upper) ? source.at(i) : 0;
    });
    copy_band(lower, upper, band.shape, source.shape, false);
    ASSERT_EQ(band.data, expected.data) << lower << " " << upper;
  }
}

TEST(Grow, RefusesWhatDoesNotFit) {
  std::mt19937 random(1);
  any_tensor<float> source(random, {3});
  // Eight zero bytes, enough for an element of the tested type.
  const uint64_t value = 0;
  // The source has three elements, so 4 + 3 + 5 = 12 fits and 11 doesn't. In the third case the
  // borders wrap round to 0 and the sizes would seem to match, yet it must fail. The other cases
  // lie at and just beyond the largest border: 2 for reflection, 3 for the symmetric and
  // replicating modes.
  const struct { uint32_t mode; pad_amount amount; size_t size; int result;
  } pad_cases[] = {{pad_constant, {4, 5}, 12, 0},  {pad_constant, {4, 5}, 11, -1}, {pad_constant, {~0ull, 1}, 3, -1},
                   {pad_reflect, {2, 2}, 7, 0},    {pad_reflect, {0, 3}, 6, -1},   {pad_symmetric, {3, 3}, 9, 0},
                   {pad_symmetric, {4, 0}, 7, -1}, {pad_replicate, {3, 0}, 6, 0},  {pad_replicate, {0, 4}, 7, -1}};
  for (const auto& [mode, amount, size, result] : pad_cases) {
    any_tensor<float> padded(random, {size});
    EXPECT_EQ(pad_tensor(padded.shape, source.shape, {&amount, 1}, mode, &value), result) << mode << " to " << size;
  }
  // Zero repetitions are valid and give an empty tensor, but a negative number is refused.
  const struct { int64_t reps; size_t size; int result;
  } tile_cases[] = {{2, 6, 0}, {0, 0, 0}, {2, 7, -1}, {-1, 3, -1}};
  for (const auto& [reps, size, result] : tile_cases) {
    any_tensor<float> tiled(random, {size});
    EXPECT_EQ(tile_tensor(tiled.shape, source.shape, {&reps, 1}), result) << reps << " times to " << size;
  }
  for (const size_t rank : {7, 8}) {                   // a copy has at most 9 loops
    std::vector<size_t> small_sizes(rank, 2), large_sizes(rank, 2);
    // The 8 channels split into 2 * 2 * 2, which turns 2 x 2 pixels into 4 x 4 with 2 channels.
    // The split adds two loops, so rank 7 needs exactly 9 and rank 8 one too many.
    small_sizes[rank - 3] = 8;
    large_sizes[rank - 2] = large_sizes[rank - 1] = 4;
    any_tensor<float> small(random, small_sizes), large(random, large_sizes);
    EXPECT_EQ(shuffle_channels(pixel_shuffle, large.shape, small.shape, true), rank == 7 ? 0 : -1);
  }
}

}  // namespace
}  // namespace velt
