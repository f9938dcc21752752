/*
 * Builds small models from text, runs them and compares each output element with the same
 * arithmetic written in C++. The comparisons are exact, so a difference in the last bit fails. The
 * chain table supplies the operations and their scalar counterparts, and the first test runs it
 * with fixed or dynamic sizes and with one or more threads. Two further tests deal with sizes of 1
 * and with casts combined with permutations.
 */
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace velt::test {
namespace {

// Fused operations must return the same elements as separate ones. Results are so large that fusion pays, and their
// sizes aren't round.
struct Chain {
  // The product has to be 3 * plane, because all chains share one set of input values.
  std::vector<int64_t> sizes;
  // The operations must read x and leave their result in y, the names that the surrounding
  // function text uses.
  const char* operations;
  // Gets the flat index as well, since constants that differ by channel depend on the position of
  // the element.
  float (*expected)(float x, size_t i);
};

constexpr size_t plane = 301 * 307;
// These repeat the constants in the first two operation texts and must change with them. Element 5
// uses shift[5 / plane] = 1.5 when channels come first, but shift[5 % 3] = 0.3 when they come
// last.
constexpr float shift[] = {1.5f, -2.5f, 0.3f}, gain[] = {4.36f, 0.7f, 3};

// Each expected function rounds in the same order as its operations; regrouping a formula could
// change the last bit and fail the exact comparison.
const Chain chains[] = {
    {{1, 3, 301, 307},
     "a = mul(x: x, y: 0.1) b = add(x: a, y: fp32[1, 3, 1, 1]{1.5, -2.5, 0.3}) "
     "y = mul(x: b, y: fp32[1, 3, 1, 1]{4.36, 0.7, 3.0})",
     [](float x, size_t i) { return (x * 0.1f + shift[i / plane]) * gain[i / plane]; }},
    {{301, 307, 3}, "a = add(x: fp32[3]{1.5, -2.5, 0.3}, y: x) y = real_div(x: a, y: fp32[3]{4.36, 0.7, 3.0})",
     [](float x, size_t i) { return (x + shift[i % 3]) / gain[i % 3]; }},
    // The previous result as either operand, as both, and with whole tensors.
    {{3, 301, 307}, "a = sub(x: 1.7, y: x) b = real_div(x: a, y: x) c = mul(x: b, y: b) y = sub(x: x, y: c)",
     [](float x, size_t) { return x - ((1.7f - x) / x) * ((1.7f - x) / x); }},
    // Results that other operations read, too, also with another shape.
    {{3, 301, 307}, "a = mul(x: x, y: 0.3) b = add(x: a, y: 1.1) c = mul(x: b, y: a) y = sub(x: c, y: 0.7)",
     [](float x, size_t) { return (x * 0.3f + 1.1f) * (x * 0.3f) - 0.7f; }},
    {{301, 307, 3},
     "a = mul(x: x, y: 0.3) r = reshape(x: a, shape: [-1, 307, 3, 1]) s = squeeze(x: r, axes: [3]) "
     "b = add(x: a, y: s) y = sub(x: b, y: 0.7)",
     [](float x, size_t) { return x * 0.3f + x * 0.3f - 0.7f; }},
    {{3, 301, 307},
     "n: int32[3, 301, 307] = cast(x: x) f: fp32[3, 301, 307] = cast(x: n) h: fp16[3, 301, 307] = cast(x: f) "
     "a = mul(x: h, y: h) b: fp32[3, 301, 307] = cast(x: a) y = mul(x: b, y: 0.1)",
     [](float x, size_t) { return std::trunc(x) * std::trunc(x) * 0.1f; }},
    // functions, also with constants
    {{3, 301, 307},
     "a = sub(x: x, y: 4.0) b = clip(x: a, alpha: 0.0, beta: 6.0) c = mul(x: x, y: b) d = sub(x: c, y: 20.0) "
     "e = leaky_relu(x: d, alpha: 0.3) y = minimum(x: 90.0, y: e)",
     [](float x, size_t) {
       // The inputs reach every branch: x = 2 gives d = -20 and then -6, x = 10 gives 40, and x =
       // 20 gives 100, which is cut to 90.
       const float d = x * std::clamp(x - 4, 0.0f, 6.0f) - 20;
       return std::min(d < 0 ? d * 0.3f : d, 90.0f);
     }},
};

TEST(JoinedArithmetic, ComputesEachElementAsItsOperationsDo) {
  fp32_tensor x{{}, std::vector<float>(3 * plane)};
  // Values run from 0.01 to about 23.2; i = 100 gives 10000 / 431 + 0.01. The offset keeps x from
  // being zero, as one chain divides by it. Truncated values are at most 23, so their squares, at
  // most 529, are exact in fp16.
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i * i % 10007) / 431 + 0.01f;
  for (const Chain& chain : chains)
    for (const bool is_dynamic : {false, true})
      for (const bool single_thread : {false, true}) {
        const bool has_static_types = std::strstr(chain.operations, "cast");      // casts require static types
        if (is_dynamic && has_static_types) continue;
        x.sizes = chain.sizes;
        std::string sizes;
        // Only the first size becomes dynamic, as the string is empty just once: {3, 301, 307}
        // turns into "?, 301, 307, ". The last separator is cut off below.
        for (const int64_t n : chain.sizes) sizes += sizes.empty() && is_dynamic ? "?, " : std::to_string(n) + ", ";
        text_model model("function main(x: fp32[" + sizes.substr(0, sizes.size() - 2) + "]) opset tza18 { " +
                             chain.operations + " return y }",
                         {.single_thread = single_thread});
        ASSERT_TRUE(model.ready()) << chain.operations << model.error;
        const fp32_tensor y = model.run({{"x", x}})["y"];
        // Equal counts are needed before the loop, which indexes x by the positions of y.
        ASSERT_EQ(y.values.size(), x.values.size()) << chain.operations << model.error;
        for (size_t i = 0; i < y.values.size(); ++i)
          ASSERT_EQ(y.values[i], chain.expected(x.values[i], i)) << chain.operations << " " << i;
      }
}

// Dynamic sizes end a run where one of them is 1, because many functions compute a single element with another
// algorithm.
TEST(JoinedArithmetic, LeavesSingleElementsToTheirOperations) {
  fp32_tensor x{{3 * plane, 1}, std::vector<float>(3 * plane)};
  // Keeps x below 7, so that the exponentials stay finite, at most about 1100.
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i % 10007) / 1431;
  text_model model(
      "function main(x: fp32[?, 1]) opset tza18 { a = exp(x: x) b = mul(x: a, y: 0.3) "
      "y = add(x: b, y: 1.0) return y }");
  const fp32_tensor y = model.run({{"x", x}})["y"];
  ASSERT_EQ(y.values.size(), x.values.size()) << model.error;
  // Matches std::exp exactly, so a vectorized approximation that differs in the last bit would be
  // noticed.
  for (size_t i = 0; i < y.values.size(); ++i) ASSERT_EQ(y.values[i], std::exp(x.values[i]) * 0.3f + 1) << i;
}

// A permutation of a cast tensor is a single copy: planes of bytes become pixels of floats, and planes again.
TEST(JoinedArithmetic, PermutationsCastOnTheWay) {
  // The sizes are spelled out again as 97 and 133 in the model text below and have to agree with
  // it.
  constexpr size_t height = 97, width = 133;
  fp32_tensor x{{2, 3, height, width}, std::vector<float>(2 * 3 * height * width)};
  // Integers from 0 to 250 survive the cast to uint8 unchanged, so the results can be compared
  // with x itself.
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i * i % 251);
  for (const std::string batch : {"2", "?"}) {
    const std::string planes = "[" + batch + ", 3, 97, 133]", pixels = "[" + batch + ", 97, 133, 3]";
    text_model model("function main(x: fp32" + planes + ") opset tza18 { a: uint8" + planes + " = cast(x: x) b: fp32" +
                     planes + " = cast(x: a) p = transpose(x: b, perm: [0, 2, 3, 1]) c: uint8" + pixels +
                     " = cast(x: p) d: fp32" + pixels +
                     " = cast(x: c) q = transpose(x: d, perm: [0, 3, 1, 2]) return p, q }");
    ASSERT_TRUE(model.ready()) << model.error;
    const text_model::arguments results = model.run({{"x", x}});
    // The second permutation undoes the first, so q must equal the input.
    ASSERT_EQ(results.at("q"), x) << model.kernels();
    for (size_t i = 0; i < x.values.size(); ++i) {
      // Splits the index in planes to find the same element among pixels. A plane has 12901
      // elements, so i = 51605 is item 1, colour 1, pixel 1, and its place in p is (12901 + 1) * 3
      // + 1 = 38707.
      const size_t item = i / (3 * height * width), pixel = i % (height * width), colour = i / (height * width) % 3;
      ASSERT_EQ(results.at("p").values[(item * height * width + pixel) * 3 + colour], x.values[i]) << model.kernels();
    }
  }
}

}  // namespace
}  // namespace velt::test
