/*
 * Compares two runs of one model that feeds concatenated tensors to matrix products: first as
 * compiled, then with signposts. The inputs are random, and the results must be equal without any
 * tolerance.
 */
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

fp32_tensor random_tensor(const std::vector<int64_t>& sizes) {
  fp32_tensor t{sizes, {}};
  // The engine is shared by all calls, so tensors of equal size still get different values. The
  // order of the calls determines the data.
  static std::mt19937 engine(1);
  const int64_t count = std::accumulate(sizes.begin(), sizes.end(), int64_t{1}, std::multiplies<>());
  for (int64_t i = 0; i < count; ++i) t.values.push_back(std::uniform_real_distribution(-2.0f, 2.0f)(engine));
  return t;
}

std::string describe_type(const fp32_tensor& t) {
  std::string text;
  for (const int64_t n : t.sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "fp32[" + text + "]";
}

// Attention with a cache: cached and new keys or values are concatenated for a matrix product. The product can read the
// cached ones in place. With signposts, each operation runs separately, and the results must have the same bits.
TEST(JoinedCopies, HaveTheSameBitsAsTheirOperations) {
  // The cases cover one or several new rows and queries, and widths such as 9 and 20 that aren't
  // powers of two.
  struct { int64_t heads, cached_length, new_length, width, queries;
  } cases[] = {{3, 300, 1, 16, 1}, {2, 128, 5, 64, 2},  {4, 261, 12, 20, 7},
               {1, 7, 1, 8, 1},    {12, 512, 1, 64, 1}, {2, 384, 1, 9, 8}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.cached_length);
    const text_model::arguments arguments{{"cache", random_tensor({c.heads + 1, c.cached_length, c.width})},
                                          {"now", random_tensor({c.heads, c.new_length, c.width})},
                                          {"q", random_tensor({c.heads, c.queries, c.width})},
                                          {"w", random_tensor({c.heads, c.queries, c.cached_length + c.new_length})}};
    std::string parameters;
    for (const auto& [name, tensor] : arguments)
      parameters += (parameters.empty() ? "" : ", ") + name + ": " + describe_type(tensor);
    // The cache has one head more than the slice takes, so x starts cached_length * width elements
    // into it instead of at its beginning. In the last product, both operands come from the same
    // concatenation: first is row 0 of rows in each head.
    text_model model("function main(" + parameters + ") opset tza18 {\n"
                     "  x = slice_by_index(x: cache, begin: [1, 0, 0], end: [" + std::to_string(c.heads + 1) + ", " +
                     std::to_string(c.cached_length) + ", " + std::to_string(c.width) + "])\n"
                     "  latest = abs(x: now)\n"
                     "  keys = concat(values: (x, latest), axis: 1)\n"
                     "  scores = matmul(x: q, y: keys, transpose_y: true)\n"
                     "  values = concat(values: (x, now), axis: 1)\n  sums = matmul(x: w, y: values)\n"
                     "  twice = add(x: now, y: now)\n  rows = concat(values: (x, twice), axis: 1)\n"
                     "  first = slice_by_index(x: rows, begin: [0, 0, 0], end: [" + std::to_string(c.heads) + ", 1, " +
                     std::to_string(c.width) + "])\n"
                     "  own = matmul(x: first, y: rows, transpose_y: true)\n  return scores, sums, own\n}");
    ASSERT_TRUE(model.ready()) << model.error;
    const auto fused = model.run(arguments);
    // Without this check, two runs that both gave empty results would count as equal.
    ASSERT_FALSE(fused.at("sums").values.empty()) << model.error;
    // Has to follow the first run, which would otherwise run its operations separately too and
    // leave nothing to compare.
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run(arguments), fused);
  }
}

}  // namespace
}  // namespace velt::test
