// Eight elements at a time are converted as single elements are, in every build.
#include "foundation/element.h"
#include "kernels/activation/kernel_tables.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <bit>
#include <vector>

namespace velt {
namespace {

template <class T> void check(activation_type type) {
  std::vector<T> narrow(0x10000), back(narrow.size());
  std::vector<float> wide(narrow.size());
  for (uint32_t i = 0; i < narrow.size(); ++i) narrow[i] = {static_cast<uint16_t>(i)};
  for (const activation_gradients* kernels : test::each_build(activation_gradients_of)) {
    kernels->widen[type](wide.data(), narrow.data(), narrow.size());
    for (size_t i = 0; i < narrow.size(); ++i)
      ASSERT_EQ(std::bit_cast<uint32_t>(wide[i]), std::bit_cast<uint32_t>(to_float(narrow[i]))) << std::hex << i;
    // Every upper half of a float, with lower halves around the ties.
    for (uint32_t low : {0u, 1u, 0xfffu, 0x1000u, 0x1001u, 0x7fffu, 0x8000u, 0x8001u, 0xf000u, 0xffffu}) {
      for (uint32_t i = 0; i < wide.size(); ++i) wide[i] = std::bit_cast<float>(i << 16 | low);
      kernels->write[type](back.data(), wide.data(), wide.size(), false);
      for (size_t i = 0; i < wide.size(); ++i)
        ASSERT_EQ(back[i].bits, from_float<T>(wide[i]).bits) << std::hex << std::bit_cast<uint32_t>(wide[i]);
    }
  }
}

TEST(ElementLanes, ConvertAsSingleElementsDo) {
  check<half>(activation_fp16);
  check<bf16>(activation_bf16);
}

#ifdef __SANITIZE_ADDRESS__
// Rows end in masked accesses, which the sanitizer doesn't see by itself.
TEST(ElementLanes, AreWatchedAtTheEndOfARow) {
  const std::vector<half> two(2);
  std::vector<float> three(3);
  for (const activation_gradients* kernels : test::each_build(activation_gradients_of))
    EXPECT_DEATH(kernels->widen[activation_fp16](three.data(), two.data(), three.size()), "heap-buffer-overflow");
}
#endif

}  // namespace
}  // namespace velt
