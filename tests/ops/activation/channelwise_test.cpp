// Tests activations with parameters for each channel, where the number of channels is dynamic.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(ChannelwiseActivation, TakesAParameterForEachChannel) {
  for (const std::string function : {"prelu(x: x, alpha: p)", "softplus_parametric(x: x, alpha: p, beta: p)",
                                     "softplus_parametric(x: x, alpha: [1.0, 1.0, 1.0], beta: p)"}) {
    text_model model("function main(x: fp32[?, ?], p: fp32[?]) opset tza18 { y = " + function + " return y }");
    // The channel dimension is 3, so only three parameters fit. A single one isn't broadcast, and
    // 6 is refused although it is a multiple of 3. With a batch of 0 there is nothing to compute,
    // but a wrong count must still make the run fail.
    for (const size_t batch : {0u, 2u})
      for (const size_t count : {1u, 2u, 3u, 4u, 6u}) {
        const fp32_tensor x{{int64_t(batch), 3}, std::vector<float>(3 * batch)},
            p{{int64_t(count)}, std::vector<float>(count, 1)};
        EXPECT_EQ(model.run({{"x", x}, {"p", p}}).empty(), count != 3) << function << batch << count << model.error;
      }
  }
}

}  // namespace
}  // namespace velt::test
