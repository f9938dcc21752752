// Products of a matrix with one row or a few: what models compile to, and what they answer.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Small whole numbers, so that every sum is exact.
fp32_tensor numbers(std::vector<int64_t> sizes, int seed) {
  fp32_tensor made{std::move(sizes), {}};
  const auto count = std::accumulate(made.sizes.begin(), made.sizes.end(), int64_t{1}, std::multiplies<>());
  for (int64_t i = 0; i < count; ++i) made.values.push_back(static_cast<float>((i * 7 + seed * i / 3 + seed) % 9 - 4));
  return made;
}

std::string literal(const std::string& type, const fp32_tensor& tensor) {
  std::string text = type + "[";
  for (const int64_t n : tensor.sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(n);
  text += "]{";
  for (const float x : tensor.values) text += (text.back() == '{' ? "" : ", ") + std::to_string(x);
  return text + "}";
}

std::vector<float> expected_rows(const fp32_tensor& x, const fp32_tensor& w, bool w_is_nk, const fp32_tensor* bias) {
  const size_t k = size_t(w.sizes[w_is_nk ? 1 : 0]), n = size_t(w.sizes[w_is_nk ? 0 : 1]), rows = x.values.size() / k;
  std::vector<float> y(rows * n);
  for (size_t r = 0; r < rows; ++r)
    for (size_t j = 0; j < n; ++j) {
      double sum = bias ? bias->values[j] : 0;
      for (size_t i = 0; i < k; ++i) sum += double(x.values[r * k + i]) * w.values[w_is_nk ? j * k + i : i * n + j];
      y[r * n + j] = static_cast<float>(sum);
    }
  return y;
}

std::string list(const std::vector<int64_t>& sizes) {
  std::string text;
  for (const int64_t n : sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "[" + text + "]";
}

TEST(Matvec, RowsOfAnyShape) {
  const std::vector<std::vector<int64_t>> shapes = {{37},       {1, 37},     {1, 1, 37}, {2, 37},    {15, 37},
                                                    {1, 5, 37}, {1, 1, 3, 37}, {0, 37},  {4, 3, 37}, {16, 37}};
  const fp32_tensor nk = numbers({21, 37}, 5), kn = numbers({37, 21}, 6), bias = numbers({21}, 3);
  for (const auto& sizes : shapes) {
    const std::string head = "function main(x: fp32" + list(sizes) + ", v: fp32[21, 37]) opset tza18 {\n";
    const text_model model(head + "const w = " + literal("fp32", nk) + "\nconst u = " + literal("fp32", kn) +
                           "\na = linear(x: x, weight: w, bias: " + literal("fp32", bias) +
                           ")\nb = matmul(x: x, y: u)\nc = linear(x: x, weight: v)\nreturn a, b, c }");
    const fp32_tensor x = numbers(sizes, 1), v = numbers({21, 37}, 8);
    const auto results = const_cast<text_model&>(model).run({{"x", x}, {"v", v}});
    ASSERT_TRUE(results.contains("a")) << list(sizes) << model.error;
    EXPECT_EQ(results.at("a").values, expected_rows(x, nk, true, &bias)) << list(sizes);
    EXPECT_EQ(results.at("b").values, expected_rows(x, kn, false, nullptr)) << list(sizes);
    EXPECT_EQ(results.at("c").values, expected_rows(x, v, true, nullptr)) << list(sizes);
    std::printf("%s: %s\n", list(sizes).c_str(), model.kernels().c_str());
  }
}

}  // namespace
}  // namespace velt::test
