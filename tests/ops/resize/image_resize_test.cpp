// Images resized by all threads, wherever that parts their planes, and with gaps between their rows.
#include "kernels/sampling/resize.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(Resize, DoesNotDependOnThreads) {
  const std::string text = R"(function main(x: fp32[2, ?, 61, 70]) opset tza18 {
    grown = resize_bilinear(x: x, target_size_height: 150, target_size_width: 211, sampling_mode: "UNALIGN_CORNERS")
    turned = resize_bilinear(x: x, target_size_height: 500, target_size_width: 50)
    copied = resize_nearest_neighbor(x: x, target_size_height: 150, target_size_width: 211)
    return grown, turned, copied
  })";
  fp32_tensor x{{2, 5, 61, 70}, std::vector<float>(2 * 5 * 61 * 70)};
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i * 7919 % 10007) * 0.01f;
  model_settings alone;
  alone.single_thread = true;
  text_model many(text), one(text, alone);
  ASSERT_EQ(many.error + one.error, "");
  const auto found = many.run({{"x", x}});
  EXPECT_EQ(found, one.run({{"x", x}}));
  // The last row of the last plane: a copy of the image's.
  EXPECT_EQ(found.at("copied").values.back(), x.values.back());
}

// Packed rows are read where they are, others through a copy: the bits are the same.
TEST(Resize, DoesNotDependOnGaps) {
  constexpr size_t rows = 9, columns = 37;
  for (const size_t to : {20u, 37u, 74u, 111u, 700u})
    for (const corners mode : {corners::unaligned, corners::aligned, corners::standard, corners::offset}) {
      const image_resize resize(linear_taps(mode, rows, 17), linear_taps(mode, columns, int64_t(to)),
                                VELTDataTypeFloat32);
      std::vector<float> packed(rows * columns), apart(rows * (columns + 1), 1e30f), work(resize.work_size());
      for (size_t i = 0; i < packed.size(); ++i)
        packed[i] = apart[i / columns * (columns + 1) + i % columns] = 1 / static_cast<float>(i + 3);
      std::vector<float> a(17 * to), b(17 * to);
      resize.run(packed.data(), {columns, 1}, a.data(), {ptrdiff_t(to), 1}, work.data());
      resize.run(apart.data(), {columns + 1, 1}, b.data(), {ptrdiff_t(to), 1}, work.data());
      EXPECT_EQ(a, b) << "to " << to;
    }
}

}  // namespace
}  // namespace velt::test
