/*
 * Checks that streamed output covers exactly the requested range, at various alignments and
 * lengths. The first test has a callback fill chunks with consecutive numbers, and the second
 * copies bytes with every runnable kernel.
 */
#include "kernels/data_movement/streaming.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace velt {
namespace {

TEST(Streaming, WritesEveryElementOnceAndNothingElse) {
  for (const size_t n : {5, 4096, 4112, 30011})
    for (const size_t offset : {0, 1, 15, 31}) {
      // The sevens before the range and the one after it must survive.
      std::vector<uint16_t> out(offset + n + 1, 7);
      size_t next = 0;
      stream_elements(out.data() + offset, sizeof(uint16_t), n, [&](void* results, size_t first, size_t count) {
        // Chunks must come in order, without gaps or overlaps.
        ASSERT_EQ(first, next);
        ASSERT_TRUE(count >= 16 || count == n);      // shorter chunks may be computed by other code
        std::iota(static_cast<uint16_t*>(results), static_cast<uint16_t*>(results) + count, first);
        next += count;
      });
      ASSERT_EQ(next, n);
      for (size_t i = 0; i < out.size(); ++i)
        ASSERT_EQ(out[i], i < offset || i == offset + n ? 7 : static_cast<uint16_t>(i - offset)) << n << " " << i;
    }
}

TEST(Streaming, CopiesInEveryBuild) {
  std::vector<std::byte> source(400);
  for (size_t i = 0; i < source.size(); ++i) source[i] = static_cast<std::byte>(i);
  for (const stream_kernel* const stream : test::get_runnable_tables(stream_bytes))
    for (size_t offset = 0; offset < 64; ++offset)
      for (const size_t n : {0, 3, 70, 300}) {
        // The offsets cover every position within 64 bytes. The longest copy ends at 63 + 300 =
        // 363, so zeros remain behind it to be checked.
        alignas(64) std::byte destination[400] = {};
        (*stream)(destination + offset, source.data() + 1, n);
        for (size_t i = 0; i < sizeof destination; ++i)
          ASSERT_EQ(destination[i], i >= offset && i < offset + n ? source[i - offset + 1] : std::byte{})
              << offset << " " << n;
      }
}

}  // namespace
}  // namespace velt
