// Vectors of eight elements must be converted like single elements, in all builds.
#include "foundation/element.h"
#include "kernels/activation/kernel_tables.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <bit>
#include <vector>

namespace velt {
namespace {

template <class T> void check_conversions(activation_type type) {
  std::vector<T> elements(0x10000), converted(elements.size());
  std::vector<float> fp32_values(elements.size());
  for (uint32_t i = 0; i < elements.size(); ++i) elements[i] = {static_cast<uint16_t>(i)};
  for (const activation_gradient_kernels* kernels : test::get_runnable_tables(activation_gradient_table)) {
    kernels->convert_to_fp32[type](fp32_values.data(), elements.data(), elements.size());
    for (size_t i = 0; i < elements.size(); ++i)
      ASSERT_EQ(std::bit_cast<uint32_t>(fp32_values[i]), std::bit_cast<uint32_t>(to_float(elements[i])))
          << std::hex << i;
    // All values of the upper 16 bits of a float, with lower bits around the rounding ties.
    for (uint32_t low_bits : {0u, 1u, 0xfffu, 0x1000u, 0x1001u, 0x7fffu, 0x8000u, 0x8001u, 0xf000u, 0xffffu}) {
      for (uint32_t i = 0; i < fp32_values.size(); ++i) fp32_values[i] = std::bit_cast<float>(i << 16 | low_bits);
      kernels->store_gradients[type](converted.data(), fp32_values.data(), fp32_values.size(), false);
      for (size_t i = 0; i < fp32_values.size(); ++i)
        ASSERT_EQ(converted[i].bits, from_float<T>(fp32_values[i]).bits)
            << std::hex << std::bit_cast<uint32_t>(fp32_values[i]);
    }
  }
}

TEST(ElementLanes, ConvertAsSingleElementsDo) {
  check_conversions<half>(activation_fp16);
  check_conversions<bf16>(activation_bf16);
}

#ifdef __SANITIZE_ADDRESS__
// The last elements of a row are accessed with masks. The address sanitizer doesn't check these accesses, so the
// kernels do.
TEST(ElementLanes, AreWatchedAtTheEndOfARow) {
  const std::vector<half> two(2);
  std::vector<float> three(3);
  for (const activation_gradient_kernels* kernels : test::get_runnable_tables(activation_gradient_table))
    EXPECT_DEATH(kernels->convert_to_fp32[activation_fp16](three.data(), two.data(), three.size()),
                 "heap-buffer-overflow");
}
#endif

}  // namespace
}  // namespace velt
