#include "foundation/precise_sums.h"

#include <gtest/gtest.h>

#include <vector>

namespace velt {
namespace {

// Parts of uneven length, alone and side by side. Few terms are summed as in a plain loop.
TEST(LongSums, ComeInPartsThatAreTakenOnce) {
  for (const size_t members : {0, 1, 1024, 4096, 4097, 5120, 70'001})
    for (const size_t together : {1, 3}) {
      std::vector<float> sums(2 * together, 9);
      size_t parts_of_few = 0;
      accumulate_sums(sums.data(), 2, members, [&](range part, size_t parts) {
        const size_t length = (part.end - part.begin) / parts;
        for (size_t i = part.begin; i < part.end; ++i) {
          float* const sum = sums.data() + (i - part.begin) / length * 2;
          sum[0] += 0.1f, sum[1] += static_cast<float>(i);
        }
        parts_of_few += members <= max_fp32_terms;
      }, together);
      const auto many = static_cast<float>(members);
      EXPECT_NEAR(sums[0], 0.1f * many, 1e-5f * many) << members << " " << together;
      EXPECT_NEAR(sums[1], many * (many - 1) / 2, 1e-5f * many * many);
      EXPECT_EQ(parts_of_few, members <= max_fp32_terms);
    }
}

}  // namespace
}  // namespace velt
