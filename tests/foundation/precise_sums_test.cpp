#include "foundation/precise_sums.h"

#include <gtest/gtest.h>

#include <vector>

namespace velt {
namespace {

// The terms are split into parts, which are summed one by one or up to `max_parts` at once. Up to `max_fp32_terms`
// terms are a single part.
TEST(LongSums, ComeInPartsThatAreTakenOnce) {
  for (const size_t term_count : {0, 1, 1024, 4096, 4097, 5120, 70'001})
    for (const size_t max_parts : {1, 3}) {
      std::vector<float> sums(2 * max_parts, 9);
      size_t fp32_part_count = 0;
      accumulate_sums(sums.data(), 2, term_count, [&](range terms, size_t part_count) {
        const size_t part_length = terms.size() / part_count;
        for (size_t i = terms.begin; i < terms.end; ++i) {
          float* const sum = sums.data() + (i - terms.begin) / part_length * 2;
          sum[0] += 0.1f, sum[1] += static_cast<float>(i);
        }
        fp32_part_count += term_count <= max_fp32_terms;
      }, max_parts);
      const auto n = static_cast<float>(term_count);
      EXPECT_NEAR(sums[0], 0.1f * n, 1e-5f * n) << term_count << " " << max_parts;
      EXPECT_NEAR(sums[1], n * (n - 1) / 2, 1e-5f * n * n);
      EXPECT_EQ(fp32_part_count, term_count <= max_fp32_terms);
    }
}

}  // namespace
}  // namespace velt
