/*
 * Compares the kernels that add weighted inputs to running sums with scalar loops, both for fp32
 * sums and for sums rounded to fp16. Both tests go through the tables from get_runnable_tables and
 * give each the same data. The first uses 25 taps and several lengths; the second uses one zero
 * tap, which leaves only the rounding to be seen.
 */
#include "kernels/sparse_weights/sparse_kernels.h"

#include "foundation/element.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// All sums have the same taps in the same order. Products and sums are rounded separately, without FMA.
TEST(SparseTaps, SumInOrderForAllNeighbours) {
  // The tap at offset 39 reads up to x[39 + 159], so x has input_count + padded_count elements.
  // The offsets are distinct but not sorted: 35 is followed by 2.
  constexpr uint32_t padded_count = 160, input_count = 40;
  std::vector<tap> taps;
  for (uint32_t i = 0; i < 25; ++i) taps.push_back({i * 7 % input_count, 0.37f * static_cast<float>(i) - 3.1f});
  std::vector<float> x(input_count + padded_count), initial_sums(padded_count);
  for (size_t i = 0; i < x.size(); ++i) x[i] = to_float(to_half(1.0f / static_cast<float>(i + 1) - 0.2f));
  for (size_t i = 0; i < padded_count; ++i) initial_sums[i] = static_cast<float>(i % 5);

  for (const bool fp16_sums : {false, true}) {
    std::vector<float> expected = initial_sums;
    for (size_t i = 0; i < padded_count; ++i)
      for (const tap& t : taps) {
        const float product = t.weight * x[t.offset + i], sum = expected[i] + product;
        // The fp16 form rounds after each tap, not once at the end.
        expected[i] = fp16_sums ? to_float(to_half(sum)) : sum;
      }
    for (const sparse_kernels* kernels : test::get_runnable_tables(sparse_table))
      for (const size_t n : {0, 8, 16, 24, 56, 64, 72, 152}) {
        std::vector<float> sums = initial_sums;
        (fp16_sums ? kernels->sum_taps_fp16 : kernels->sum_taps)(taps.data(), taps.size(), x.data(), n, sums.data());
        EXPECT_TRUE(std::equal(sums.begin(), sums.begin() + static_cast<ptrdiff_t>(n), expected.begin())) << n;
        EXPECT_TRUE(std::equal(sums.begin() + static_cast<ptrdiff_t>(n), sums.end(),
                               initial_sums.begin() + static_cast<ptrdiff_t>(n))) << n;
      }
  }
}

// Sums are rounded like by to_half: all fp16 values, the midpoints between them, and the fp32 values next to the
// midpoints.
TEST(SparseTaps, RoundToEveryHalf) {
  std::vector<float> values;
  for (uint32_t bits = 0; bits <= 0x7c00; ++bits) {
    const float value = to_float(half{static_cast<uint16_t>(bits)});
    const float next = to_float(half{static_cast<uint16_t>(std::min(bits + 1, 0x7c00u))});
    // Next to infinity the formula fails, since infinity minus infinity is NaN. 65520 lies halfway
    // between 65504, the largest finite fp16 value, and 65536.
    const float middle = next > 65504 ? 65520 : value + (next - value) / 2;
    for (const float x : {value, middle, std::nextafter(middle, 0.0f), std::nextafter(middle, 1e9f)})
      values.push_back(x), values.push_back(-x);
  }
  values.insert(values.end(), {1e9f, -1e38f, 1e-9f, -0.0f});
  // Pads with zeros to a multiple of 8: 31745 * 8 + 4 = 253964 values become 253968.
  values.resize((values.size() + 7) / 8 * 8);
  // The product is zero, so the kernel only rounds the sums. -0 + 0 gives +0, which ASSERT_EQ
  // takes as equal to -0.
  const tap zero_tap = {0, 0};
  const std::vector<float> x(values.size());
  for (const sparse_kernels* kernels : test::get_runnable_tables(sparse_table)) {
    std::vector<float> sums = values;
    kernels->sum_taps_fp16(&zero_tap, 1, x.data(), sums.size(), sums.data());
    for (size_t i = 0; i < sums.size(); ++i) ASSERT_EQ(sums[i], to_float(to_half(values[i]))) << values[i];
  }
}

}  // namespace
}  // namespace velt
