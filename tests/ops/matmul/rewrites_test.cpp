// What matrix products become together with their neighbours: fewer operations, and the same numbers.
#include "graph/ir/options.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

struct rewrite_case {
  const char *name, *arguments, *body;     // the body ends in "return"
  const char *plain, *rewritten;           // the kernels of both
  uint32_t predefined = 0;
};

void PrintTo(const rewrite_case& c, std::ostream* out) { *out << c.name; }

// Every argument of the model, filled with small random numbers; sizes that are not known become 3.
text_model::arguments random_arguments(const std::string& list) {
  std::mt19937 random(1);
  text_model::arguments result;
  for (size_t at = 0; (at = list.find(": fp32[", at)) != std::string::npos;) {
    const size_t name = list.rfind(' ', at) + 1;
    fp32_tensor& tensor = result[list.substr(name, at - name)];
    at += 7;
    for (size_t end = list.find(']', at); at < end; at = list.find_first_of(",]", at) + 1)
      tensor.sizes.push_back(list[list.find_first_not_of(' ', at)] == '?' ? 3 : std::atoll(&list[at]));
    const int64_t count = std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>());
    for (int64_t i = 0; i < count; ++i) tensor.values.push_back(static_cast<float>(random() % 17) / 8 - 1);
  }
  return result;
}

class Rewrites : public ::testing::TestWithParam<rewrite_case> {};

TEST_P(Rewrites, KeepResults) {
  const rewrite_case& c = GetParam();
  std::string text = std::string("function main(") + c.arguments + ") opset tza18 {\n" + c.body + "\n}";
  if (const size_t weights = text.find("@W"); weights != std::string::npos) {
    std::string numbers;
    for (int i = 0; i < 256; ++i) numbers += (i ? ", " : "") + std::to_string(i % 13 - 6) + ".0";
    text.replace(weights, 2, numbers);
  }
  const text_model::arguments inputs = random_arguments(" " + std::string(c.arguments));
  model_settings settings;
  settings.predefined_optimizations = c.predefined;
  text_model rewritten(text, settings);
  settings.skipped_passes = {"repeat_until_no_change"};
  text_model plain(text, settings);
  ASSERT_TRUE(plain.ready() && rewritten.ready()) << plain.error << rewritten.error;
  EXPECT_EQ(plain.kernels(), c.plain);
  EXPECT_EQ(rewritten.kernels(), c.rewritten);
  const text_model::arguments expected = plain.run(inputs), actual = rewritten.run(inputs);
  ASSERT_FALSE(expected.empty() || actual.empty()) << plain.error << rewritten.error;
  for (const auto& [name, tensor] : expected) {
    EXPECT_EQ(tensor.sizes, actual.at(name).sizes) << name;
    for (size_t i = 0; i < tensor.values.size(); ++i)
      ASSERT_NEAR(tensor.values[i], actual.at(name).values[i], 1e-4) << name << ' ' << i;
  }
}

constexpr rewrite_case cases[] = {
    {"Bias", "x: fp32[20, 64], y: fp32[64, 48], b: fp32[1, 48]", "p = matmul(x: x, y: y) q = add(x: p, y: b) return q",
     "MATMUL_INTEL64 ARITHMETIC_BINARY", "MATMUL_INTEL64"},
    {"NoBiasOfAReturnedProduct", "x: fp32[20, 64], y: fp32[64, 48], b: fp32[48]",
     "p = matmul(x: x, y: y) q = add(x: p, y: b) return q, p", "MATMUL_INTEL64 ARITHMETIC_BINARY",
     "MATMUL_INTEL64 ARITHMETIC_BINARY"},
    {"Siblings", "x: fp32[20, 64], v: fp32[64, 80], w: fp32[64, 96], b: fp32[80], c: fp32[96]",
     "p = matmul(x: x, y: v) q = matmul(x: x, y: w) r = relu(x: p) s = relu(x: q) return r, s", "", ""},
    {"Collapse", "x: fp32[2, 20, 64], v: fp32[64, 80]", "p = matmul(x: x, y: v) r = relu(x: p) return r", "", ""},
    {"CollapseToOutput", "x: fp32[2, 20, 64], v: fp32[64, 80]", "p = matmul(x: x, y: v) return p", "", ""},
    {"CollapseOpen", "x: fp32[2, ?, 64], v: fp32[64, 80]", "p = matmul(x: x, y: v) r = relu(x: p) return r", "", ""},
    {"WideWeights", "x: fp32[20, 4]", "const w = fp32[4, 64]{@W} p = matmul(x: x, y: w) return p", "", "", PredefinedOptimization::KORV},
    {"WideTransposedWeights", "x: fp32[?, 4]", "const w = fp32[64, 4]{@W} p = matmul(x: x, y: w, transpose_y: true) return p", "", "", PredefinedOptimization::KORV_noint4},
    {"SharedTransposition", "x: fp32[20, 32], y: fp32[24, 32], v: fp32[40, 32]",
     "w = relu(x: v) p = matmul(x: x, y: w, transpose_y: true) q = matmul(x: y, y: w, transpose_y: true) return p, q", "", "", PredefinedOptimization::WaveRNN},
    {"SharedTranspositionOfAnArgument", "x: fp32[20, 32], y: fp32[24, 32], w: fp32[40, 32]",
     "p = matmul(x: x, y: w, transpose_y: true) q = matmul(x: y, y: w, transpose_y: true) return p, q", "", "", PredefinedOptimization::WaveRNN},
};
INSTANTIATE_TEST_SUITE_P(All, Rewrites, ::testing::ValuesIn(cases), [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace velt::test
