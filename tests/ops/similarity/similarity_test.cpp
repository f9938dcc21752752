/*
 * Checks VELTComputeSimilarities against a plain evaluation in double precision, against distances
 * that are known exactly, and where it has to refuse. The function is called in two ways: with
 * null arrays and a size pointer it tells how many bytes of workspace it needs, and with arrays
 * and a workspace it fills a matrix of x_count rows and y_count columns. The first test makes both
 * calls in this order, so that the workspace has just the size that was asked for.
 */
#include "tests/support/messages.h"

#include <velt/similarity.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace velt::test {
namespace {

TEST(Similarity, EqualsItsFormulas) {
  for (const size_t x_count : {1, 5})
    for (const size_t y_count : {1, 7, 8, 40, 3001})
      for (const size_t length : {1, 8, 45}) {
        const float offset = x_count == 5 ? 1000.5f : 0;      // makes all vectors nearly equal, to test for
                                                              // cancellation
        std::vector<float> x(x_count * length), y(y_count * length);
        // The fractions of 5.5 and 7.5 keep components from being 0, so that even a vector of
        // length 1 has a norm by which the cosine can be divided.
        for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * i % 13) - 5.5f + offset;
        for (size_t i = 0; i < y.size(); ++i) y[i] = static_cast<float>(i * 7 % 17) - 7.5f + offset;
        // Makes the first x and the first y identical, a pair whose distance is exactly 0.
        std::copy_n(x.begin(), length, y.begin());
        for (const VELTSimilarityFunction function : {0, 1, 2}) {
          uint64_t size = 0;
          ASSERT_EQ(VELTComputeSimilarities(x_count, y_count, length, nullptr, nullptr, nullptr, function,
                                            VELTDataTypeFloat32, &size, nullptr),
                    0);
          std::vector<std::byte> workspace(size);
          std::vector<float> results(x_count * y_count);
          ASSERT_EQ(VELTComputeSimilarities(x_count, y_count, length, x.data(), y.data(), results.data(), function,
                                            VELTDataTypeFloat32, nullptr, workspace.data()),
                    0);
          for (size_t i = 0; i < x_count; ++i)
            for (size_t j = 0; j < y_count; ++j) {
              double product = 0, xx = 0, yy = 0, distance = 0;
              for (size_t k = 0; k < length; ++k) {
                const double a = x[i * length + k], b = y[j * length + k];
                product += a * b, xx += a * a, yy += b * b, distance += (a - b) * (a - b);
              }
              // Indexed by the number of the function: 0 is the dot product, 1 the cosine and 2
              // the Euclidean distance.
              const double expected[] = {product, product / std::sqrt(xx * yy), std::sqrt(distance)};
              EXPECT_NEAR(results[i * y_count + j], expected[function], 1e-5 * (1 + std::abs(expected[function])));
            }
        }
      }
}

// Coordinates on a map, which are much larger than their distances: a formula with dot products would lose the
// distances.
TEST(Similarity, OfNeighboursIsTheirDistance) {
  // The points differ by 1/256, which fp32 holds exactly. Their squared norms are near 2324, where
  // fp32 values are 1/4096 apart, but the squared distance is only 1/65536.
  const std::vector<float> x = {47.5f, 8.25f}, y = {47.5f, 8.25f, 47.50390625f, 8.25f, 47.5f, 8.24609375f};
  std::vector<float> results(3);
  std::vector<std::byte> workspace(4096);
  ASSERT_EQ(VELTComputeSimilarities(1, 3, 2, x.data(), y.data(), results.data(),
                                    VELTSimilarityFunctionEuclideanDistance, VELTDataTypeFloat32, nullptr,
                                    workspace.data()), 0);
  EXPECT_THAT(results, ::testing::ElementsAre(0.0f, 0.00390625f, 0.00390625f));
}

TEST(Similarity, TellsItsWorkspaceAndRefusesOtherTypes) {
  const auto query = [](VELTSimilarityFunction function, VELTDataType type, uint64_t& size) {
    return VELTComputeSimilarities(2, 3, 4, nullptr, nullptr, nullptr, function, type, &size, nullptr);
  };
  // Refused queries must leave this value as it is, which is checked after both of them.
  uint64_t size = 7;
  EXPECT_EQ(query(3, VELTDataTypeFloat32, size), -1);
  LogCapture log;
  EXPECT_EQ(query(1, VELTDataTypeFloat16, size), -1);
  EXPECT_THAT(log.take(), ::testing::Not(::testing::IsEmpty()));
  EXPECT_EQ(size, 7u);
  EXPECT_EQ(query(2, VELTDataTypeFloat32, size), 0);
  EXPECT_EQ(size, 44u);
  EXPECT_EQ(query(0, VELTDataTypeFloat32, size), 0);
  EXPECT_EQ(size, 0u);
  // 2^32 times 2^31 results of 4 bytes would need 2^65 bytes, which a 64-bit size can't express.
  EXPECT_EQ(VELTComputeSimilarities(1ull << 32, 1ull << 31, 4, nullptr, nullptr, nullptr, 1, VELTDataTypeFloat32, &size,
                                    nullptr),
            -1);
}

}  // namespace
}  // namespace velt::test
