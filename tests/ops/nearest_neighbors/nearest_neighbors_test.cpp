/*
 * Loads samples into a VELTNearestNeighbors object in batches and compares its lists with those of
 * a brute-force search. lists_of drives the library, while sorted_lists sorts the distances to all
 * samples, rounding to the sample type as it sums. Both return fp32 distances, so expect_nearest
 * can compare them exactly for either type. The other tests check fixed distances, lists longer
 * than the number of samples, and refused arguments.
 */
#include "foundation/element.h"
#include "tests/support/messages.h"

#include <velt/nearest_neighbors.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

namespace velt::test {
namespace {

// The entries of sample s start at s * k in both vectors, nearest first.
struct Lists {
  std::vector<int32_t> indices;
  std::vector<float> distances;
  bool operator==(const Lists&) const = default;
};

template <class T> constexpr VELTDataType type_code = sizeof(T) == 2 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;

// Loads the samples in batches of these sizes, and updates the lists after each batch.
template <class T>
Lists lists_of(const std::vector<T>& samples, uint32_t features, uint32_t k, const std::vector<uint32_t>& batches) {
  const size_t count = samples.size() / features;
  VELTNearestNeighbors object =
      VELTCreateNearestNeighbors(static_cast<uint32_t>(count), features, k, type_code<T>, nullptr);
  const T* next = samples.data();
  std::vector<int32_t> one(k);
  for (const uint32_t batch : batches) {
    EXPECT_EQ(VELTNearestNeighborsLoad(object, batch, next), 0);
    // Asking for sample 0 after each batch reads a list that later batches may still have to
    // change. The last answer must equal the first k entries of the full query.
    EXPECT_EQ(VELTNearestNeighborsGetInfo(object, 0, one.data(), nullptr), 0);
    next += batch * features;
  }
  Lists lists{std::vector<int32_t>(count * k), {}};
  std::vector<T> distances(count * k);
  EXPECT_EQ(VELTNearestNeighborsGetInfo(object, -1, lists.indices.data(), distances.data()), 0);
  EXPECT_TRUE(std::equal(one.begin(), one.end(), lists.indices.begin()));
  for (const T d : distances) lists.distances.push_back(to_float(d));
  VELTDestroyNearestNeighbors(object);
  return lists;
}

template <class T> Lists sorted_lists(const std::vector<T>& samples, size_t features, size_t k) {
  const auto rounded = [](float x) { return to_float(from_float<T>(x)); };
  const size_t count = samples.size() / features;
  Lists lists;
  for (size_t s = 0; s < count; ++s) {
    std::vector<std::pair<float, int32_t>> candidates;
    for (size_t j = 0; j < count; ++j) {
      float sum = 0, fp32_sum = 0;
      for (size_t f = 0; f < features; ++f) {
        const float difference = to_float(samples[s * features + f]) - to_float(samples[j * features + f]);
        // For fp32 the rounding changes nothing; for half it mimics a sum kept in fp16.
        sum = rounded(sum + rounded(difference) * rounded(difference));
        fp32_sum += difference * difference;
      }
      // If the rounded sum overflows, the fp32 sum takes its place: 60000 squared is 3.6e9, far
      // above the fp16 maximum of 65504, yet its root fits again.
      const float distance = rounded(std::sqrt(std::isinf(sum) ? fp32_sum : sum));
      // A sample with a NaN or infinite feature has no finite distance, not even to itself, so it
      // appears in no list and its own list stays empty.
      if (std::isfinite(distance)) candidates.emplace_back(distance, static_cast<int32_t>(j));
    }
    // Pairs compare by distance first and index second, so equal distances follow the order of the
    // samples.
    std::sort(candidates.begin(), candidates.end());
    candidates.resize(k, {std::numeric_limits<float>::infinity(), -1});
    for (const auto& [distance, index] : candidates)
      lists.indices.push_back(index), lists.distances.push_back(distance);
  }
  return lists;
}

template <class T> void expect_nearest() {
  constexpr size_t features = 5, count = 600;
  std::mt19937 random(7);
  std::vector<T> samples(count * features);
  // ensures that many distances are equal
  for (T& x : samples) x = from_float<T>(static_cast<float>(random() % 64) / 8);
  samples[3 * features] = from_float<T>(std::numeric_limits<float>::quiet_NaN());
  samples[550 * features + 1] = from_float<T>(std::numeric_limits<float>::infinity());
  samples[7 * features] = from_float<T>(60000);                                       // its square overflows in fp16
  const Lists expected = sorted_lists(samples, features, 6);
  EXPECT_EQ(lists_of(samples, features, 6, {600}), expected);
  // Three samples are fewer than the 6 neighbors asked for, so the first lists are incomplete and
  // later batches must fill them. The NaN of sample 3 opens the second batch, and the infinity of
  // sample 550 falls into the last.
  EXPECT_EQ(lists_of(samples, features, 6, {3, 3, 521, 73}), expected);
}

TEST(NearestNeighbors, DoNotDependOnBatches) {
  expect_nearest<float>();
  expect_nearest<half>();
}

// A naive fp16 sum of 2500 ones stops at 2048.
TEST(NearestNeighbors, OfManyHalvesHaveTheirDistance) {
  // The samples differ by 1 in 2500 features, so their distance is the root of 2500, which is 50;
  // a sum that stops at 2048 would give about 45.
  std::vector<half> samples(2 * 2500, to_half(0));
  std::fill_n(samples.begin(), 2500, to_half(1));
  EXPECT_EQ(lists_of(samples, 2500, 2, {2}).distances, (std::vector<float>{0, 50, 0, 50}));
}

TEST(NearestNeighbors, ListsEndWithNothing) {
  const Lists lists = lists_of<float>({0, 0, 3, 4}, 2, 3, {1, 1});
  const float none = std::numeric_limits<float>::infinity();
  EXPECT_EQ(lists.indices, (std::vector<int32_t>{0, 1, -1, 1, 0, -1}));
  EXPECT_EQ(lists.distances, (std::vector<float>{0, 5, none, 0, 5, none}));
}

TEST(NearestNeighbors, RefuseWhatHasNoPlace) {
  LogCapture log;
  EXPECT_EQ(VELTCreateNearestNeighbors(4, 2, 0, VELTDataTypeFloat32, nullptr), nullptr);
  EXPECT_EQ(VELTCreateNearestNeighbors(~0u, ~0u, ~0u, VELTDataTypeFloat32, nullptr), nullptr);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("VELT KNN Create: Failed to allocate memory"));
  const float samples[6] = {};
  int32_t index = 5;
  VELTNearestNeighbors object = VELTCreateNearestNeighbors(2, 2, 1, VELTDataTypeFloat32, nullptr);
  EXPECT_EQ(VELTNearestNeighborsLoad(object, 3, samples), -1);
  EXPECT_EQ(VELTNearestNeighborsLoad(object, 1, nullptr), -1);
  EXPECT_EQ(VELTNearestNeighborsLoad(nullptr, 1, samples), -1);
  EXPECT_EQ(VELTNearestNeighborsGetInfo(nullptr, 0, &index, nullptr), -1);
  EXPECT_EQ(VELTNearestNeighborsGetInfo(object, 2, &index, nullptr), -1);
  // The refused queries must leave the caller's output as it was. The valid query below, made
  // before any samples are loaded, writes -1.
  EXPECT_EQ(index, 5);
  EXPECT_EQ(VELTNearestNeighborsGetInfo(object, 1, &index, nullptr), 0);
  EXPECT_EQ(index, -1);
  VELTDestroyNearestNeighbors(object);
  object = VELTCreateNearestNeighbors(2, 2, 1, VELTDataTypeInt8, nullptr);
  EXPECT_EQ(VELTNearestNeighborsGetInfo(object, 0, &index, nullptr), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("VELT KNN get indices: Data type not supported"));
  VELTDestroyNearestNeighbors(object);
}

}  // namespace
}  // namespace velt::test
