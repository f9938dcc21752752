/*
 * Checks the two steps that turn scores into attention weights: compute_exponentials replaces the
 * scores by exponentials and gives a factor for each query, then scale_scores multiplies by these
 * factors. The first test compares every build with a plain softmax in double precision and,
 * exactly, with the first build. The second needs only the factor, which shows whether a very long
 * sum stays accurate.
 */
#include "foundation/element.h"
#include "kernels/attention/score_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt::test {
namespace {

// Attention weights from scores that are divided, hidden by a condition and masked. The keys fill one block and a part
// of a second one, which ends within a vector.
template <class T> void expect_weights(size_t type, double tolerance) {
  constexpr size_t queries = 3, keys = 197, block = queries * keys_per_score_block;
  // Multiples of 1/4 from 0 to 15.75, for example (31 + 34) % 64 / 4 = 0.25 for q = 1 and k = 2.
  const auto score = [](size_t q, size_t k) { return static_cast<float>((q * 31 + k * 17) % 64) / 4; };
  std::vector<uint8_t> conditions(queries * keys);
  std::vector<T> masks(queries * keys);
  const void *condition_rows[queries], *mask_rows[queries];
  // Two of five positions are hidden and every third one gets -2.5. As 197 is no multiple of 5 or
  // 3, the pattern shifts from query to query.
  for (size_t i = 0; i < queries * keys; ++i) conditions[i] = i % 5 > 1, masks[i] = from_float<T>(i % 3 ? 0.0f : -2.5f);
  for (size_t q = 0; q < queries; ++q) condition_rows[q] = &conditions[q * keys], mask_rows[q] = &masks[q * keys];
  const T scale = from_float<T>(4.0f), filling = from_float<T>(-10000.0f);

  std::vector<float> first_scores;
  for (const auto* kernels : get_runnable_tables(score_table)) {
    std::vector<float> scores(2 * block), factors(queries);
    // Blocks follow each other, and within a block the keys of one query are contiguous.
    const auto score_at = [&](size_t q, size_t k) -> float& {
      return scores[k / keys_per_score_block * block + q * keys_per_score_block + k % keys_per_score_block];
    };
    for (size_t q = 0; q < queries; ++q)
      for (size_t k = 0; k < keys; ++k) score_at(q, k) = score(q, k);
    const score_kernels& type_kernels = (*kernels)[type];
    EXPECT_EQ(type_kernels.compute_exponentials({.scores = scores.data(),
                                                 .block_stride = block,
                                                 .queries = queries,
                                                 .keys = keys,
                                                 .scale = &scale,
                                                 .divides_by_scale = true,
                                                 .boolean_mask = {condition_rows},
                                                 .fill_value = &filling,
                                                 .additive_mask = {mask_rows}},
                                                factors.data()),
              0u);
    type_kernels.scale_scores(scores.data(), queries, keys_per_score_block, factors.data());
    type_kernels.scale_scores(scores.data() + block, queries, keys - keys_per_score_block, factors.data());
    if (first_scores.empty()) first_scores = scores;
    EXPECT_EQ(scores, first_scores);

    for (size_t q = 0; q < queries; ++q) {
      // A hidden key counts as exactly 0, since exp(-10000) vanishes in fp32.
      const auto exponential = [&](size_t k) {
        const double mask = static_cast<double>(to_float(masks[q * keys + k]));
        return conditions[q * keys + k] ? std::exp(static_cast<double>(score(q, k)) / 4 + mask) : 0.0;
      };
      double sum = 0;
      for (size_t k = 0; k < keys; ++k) sum += exponential(k);
      for (size_t k = 0; k < keys; ++k)
        EXPECT_NEAR(static_cast<double>(score_at(q, k)), exponential(k) / sum, tolerance) << q << " " << k;
    }
  }
}

TEST(ScoreKernels, AllBuildsGiveTheSameWeights) {
  // The index has to match T, because the scale, the fill value and the masks are passed as
  // elements of that type.
  expect_weights<float>(0, 1e-7);
  expect_weights<half>(1, 2e-4);
  expect_weights<bf16>(2, 2e-3);
}

// Adding equal numbers to a running sum would round every sum in the same direction.
TEST(ScoreKernels, SumsOfMillionsOfKeysAreExact) {
  constexpr size_t keys = 2'000'100;
  for (const auto* kernels : get_runnable_tables(score_table)) {
    // The exponentials sum to about 1.94 million. From 2^20 on, fp32 numbers are 0.125 apart, so a
    // plain running sum would grow by 1 instead of 0.97 each time.
    std::vector<float> scores(keys + keys_per_score_block, -0.03f);
    scores[0] = 0;
    float factor = 0;
    const score_matrix row{scores.data(), keys_per_score_block, 1, keys, nullptr, false, {}, nullptr, false, {}};
    EXPECT_EQ((*kernels)[0].compute_exponentials(row, &factor), 0u);
    // The factor is the reciprocal of the sum, so the product is 1.
    EXPECT_NEAR(static_cast<double>(factor) * (1 + std::exp(-0.03) * (keys - 1)), 1, 1e-4);
  }
}

}  // namespace
}  // namespace velt::test
