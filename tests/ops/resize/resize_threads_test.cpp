// Large images are resized by all threads, wherever that parts their planes.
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

}  // namespace
}  // namespace velt::test
