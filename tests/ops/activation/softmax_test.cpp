// Tests a softmax with dynamic sizes, which is split for threads when the graph is executed.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(DynamicSoftmax, IsTheSameOnOneThreadAndInUnevenChunks) {
  // Sizes such as 1009, 4999 and 5003 are prime, so threads can't get equal shares. In the last
  // model the masks keep dimensions 0 and 2 whole, and the slice takes 5 of 7 and 3 of 5 elements
  // in the others, so its elements aren't all adjacent in x.
  const struct { std::string model; std::vector<int64_t> sizes; } cases[] = {
      {"(x: fp32[?, ?]) opset tza18 { y = softmax(x: x, axis: -1) return y }", {1009, 301}},
      {"(x: fp32[?, 301]) opset tza18 { s = softmax(x: x, axis: -1) y = log(x: s, epsilon: 0.0) return y }", {1009, 301}},
      {"(x: fp32[?, ?]) opset tza18 { y = softmax(x: x, axis: 0) return y }", {61, 4999}},
      {"(x: fp32[?, 19, ?]) opset tza18 { y = softmax(x: x, axis: 1) return y }", {5, 19, 4099}},
      {"(x: fp32[?, 19, 3]) opset tza18 { y = softmax(x: x, axis: 1) return y }", {5003, 19, 3}},
      {R"((x: fp32[?, 7, 19, 5]) opset tza18 {
          part = slice_by_index(x: x, begin: [0, 1, 0, 1], end: [0, 6, 0, 4], begin_mask: [true, false, true, false],
                                end_mask: [true, false, true, false])
          y = softmax(x: part, axis: 2) return y })", {601, 7, 19, 5}}};
  for (const auto& [text, sizes] : cases) {
    fp32_tensor x{.sizes = sizes, .values = {}};
    const int64_t count = std::accumulate(sizes.begin(), sizes.end(), int64_t{1}, std::multiplies<>());
    // Repeatable values from 0 to 5.06, small enough for exp.
    for (int64_t i = 0; i < count; ++i) x.values.push_back(static_cast<float>(i * 7919 % 1013) / 200.0f);
    text_model parallel("function main" + text), sequential("function main" + text, {.single_thread = true});
    const text_model::arguments result = parallel.run({{"x", x}}), expected = sequential.run({{"x", x}});
    // A failed run returns nothing, and two failures would compare as equal, so the sequential
    // result must exist first.
    ASSERT_FALSE(expected.empty()) << text << sequential.error;
    // Exact equality, so the boundaries of chunks must not influence rounding.
    EXPECT_TRUE(result == expected) << text << parallel.error;
  }
}

}  // namespace
}  // namespace velt::test
