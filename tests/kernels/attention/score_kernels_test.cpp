#include "foundation/element.h"
#include "kernels/attention/score_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt::test {
namespace {

// Weights of some queries: divided, hidden where a condition says so, and with a mask added. There are two blocks of
// keys, and the last one ends in the middle of a register.
template <class T> void weigh(size_t type, double tolerance) {
  constexpr size_t queries = 3, keys = 197, block = queries * score_block;
  const auto score = [](size_t q, size_t k) { return static_cast<float>((q * 31 + k * 17) % 64) / 4; };
  std::vector<uint8_t> conditions(queries * keys);
  std::vector<T> masks(queries * keys);
  const void *condition_rows[queries], *mask_rows[queries];
  for (size_t i = 0; i < queries * keys; ++i) conditions[i] = i % 5 > 1, masks[i] = from_float<T>(i % 3 ? 0.0f : -2.5f);
  for (size_t q = 0; q < queries; ++q) condition_rows[q] = &conditions[q * keys], mask_rows[q] = &masks[q * keys];
  const T scale = from_float<T>(4.0f), filling = from_float<T>(-10000.0f);

  std::vector<float> first;
  for (const auto* kernels : each_build(score_table)) {
    std::vector<float> scores(2 * block), factors(queries);
    const auto at = [&](size_t q, size_t k) -> float& {
      return scores[k / score_block * block + q * score_block + k % score_block];
    };
    for (size_t q = 0; q < queries; ++q)
      for (size_t k = 0; k < keys; ++k) at(q, k) = score(q, k);
    const score_kernels& steps = (*kernels)[type];
    EXPECT_EQ(steps.exponentials({.scores = scores.data(),
                                  .block = block,
                                  .queries = queries,
                                  .keys = keys,
                                  .scale = &scale,
                                  .is_divided = true,
                                  .conditions = {condition_rows},
                                  .filling = &filling,
                                  .added = {mask_rows}},
                                 factors.data()),
              0u);
    steps.normalise(scores.data(), queries, score_block, factors.data());
    steps.normalise(scores.data() + block, queries, keys - score_block, factors.data());
    if (first.empty()) first = scores;
    EXPECT_EQ(scores, first);

    for (size_t q = 0; q < queries; ++q) {
      const auto exponential = [&](size_t k) {
        const double mask = static_cast<double>(to_float(masks[q * keys + k]));
        return conditions[q * keys + k] ? std::exp(static_cast<double>(score(q, k)) / 4 + mask) : 0.0;
      };
      double sum = 0;
      for (size_t k = 0; k < keys; ++k) sum += exponential(k);
      for (size_t k = 0; k < keys; ++k)
        EXPECT_NEAR(static_cast<double>(at(q, k)), exponential(k) / sum, tolerance) << q << " " << k;
    }
  }
}

TEST(ScoreKernels, AllBuildsGiveTheSameWeights) {
  weigh<float>(0, 1e-7);
  weigh<half>(1, 2e-4);
  weigh<bf16>(2, 2e-3);
}

// Running sums of equal numbers would round each of them the same way.
TEST(ScoreKernels, SumsOfMillionsOfKeysAreExact) {
  constexpr size_t keys = 2'000'100;
  for (const auto* kernels : each_build(score_table)) {
    std::vector<float> scores(keys + score_block, -0.03f);
    scores[0] = 0;
    float factor = 0;
    const score_rows row{scores.data(), score_block, 1, keys, nullptr, false, {}, nullptr, false, {}};
    EXPECT_EQ((*kernels)[0].exponentials(row, &factor), 0u);
    EXPECT_NEAR(static_cast<double>(factor) * (1 + std::exp(-0.03) * (keys - 1)), 1, 1e-4);
  }
}

}  // namespace
}  // namespace velt::test
