// Choices that models write as a draw from a log-softmax, for the preset that wants them as one operation.
#include "ops/random/random_op.h"
#include "tests/support/compiler_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

model_settings preset(int32_t downconvert_mode = 0) {
  model_settings settings;
  settings.predefined_optimizations = PredefinedOptimization::WaveRNN;
  settings.downconvert_mode = downconvert_mode;
  return settings;
}

std::string drawn_from(const std::string& logits, const char* rows = "1, 4") {
  return "function main(x: fp32[" + std::string(rows) + "]) opset tza18 {\n" + logits +
         "\ny = random_categorical(x: p, size: 4000, seed: 3) return y }";
}

constexpr const char* plain = R"(
    s = reduce_log_sum_exp(x: x, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [1, -1]))";
constexpr const char* written_out = R"(
    m = reduce_max(x: x, axes: [0, 1], keep_dims: true)
    c = sub(x: x, y: m)
    e = exp(x: c)
    t = reduce_sum(x: e, axes: [0, 1], keep_dims: true)
    s = log(x: t, epsilon: 0.0)
    p = sub(x: c, y: s))";

TEST(GumbelMax, DrawsFromTheSameDistribution) {
  std::vector<float> odds = {1, 2, 3, 4};
  odds.resize(12, 1e-9f);                                        // narrowed models compute with few logits in fp32
  for (const char* logits : {plain, written_out})
    for (const int32_t type : {0, static_cast<int32_t>(VELTDataTypeFloat16)}) {
      text_model model(drawn_from(logits, "1, 12"), preset(type));
      ASSERT_TRUE(model.ready()) << model.error;
      EXPECT_NE(model.kernels().find("GUMBELMAX"), std::string::npos) << model.kernels();
      fp32_tensor x = {{1, 12}, {}};
      for (const float each : odds) x.values.push_back(std::log(each));
      std::vector<double> counts(13);
      for (int run = 0; run < 2; ++run) {                        // the second one finds noise that was kept
        const text_model::arguments results = model.run({{"x", x}});
        for (const float choice : results.at("y").values) ++counts.at(static_cast<size_t>(choice));
      }
      for (size_t i = 0; i < odds.size(); ++i) EXPECT_NEAR(counts[i] / 8000, odds[i] / 10, 0.04) << i << logits;
    }
}

// Readers take the largest logit out of every such sum; a graph that is made otherwise may have it whole.
TEST(GumbelMax, KnowsSumsThatNobodyHasTakenApart) {
  graph_builder g;
  g.options.set_predefined_optimizations(PredefinedOptimization::WaveRNN);
  Tensor *const x = g.input("x", {1, 4}), *const sum = g.tensor("sum", {1, 1}), *const rest = g.tensor("rest", {1, 4}),
                *const logits = g.tensor("logits", {1, 4}), *const choices = g.tensor("choices", {1, 9});
  g.op(sum, {}, "reduce_log_sum_exp")->set_input("input", x);
  g.op(rest, {x, sum}, "sub");
  g.op(logits, {}, "reshape")->set_input("input", rest);
  auto* const draw = g.op<op::random>(choices, {}, "random_categorical");
  draw->kind = "random_categorical";
  draw->set_input("input", logits);
  g.function->add_output(choices);
  EXPECT_EQ(fusion_opt_pass(g.program), 1);
  EXPECT_EQ(g.function->sole_producer_of(choices)->to_string(), "choices = gumbelmax(input=x)");
}

// Another preset, several rows, a sum over something else.
TEST(GumbelMax, LeavesOtherDrawsAlone) {
  const std::string other = R"(
    u = exp(x: x)
    s = reduce_log_sum_exp(x: u, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [1, 4]))";
  const std::string rows = R"(
    s = reduce_log_sum_exp(x: x, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [2, 2]))";
  const struct { std::string text; model_settings settings; } cases[] = {
      {drawn_from(plain), {}}, {drawn_from(other), preset()}, {drawn_from(rows), preset()}};
  for (const auto& [text, settings] : cases) {
    const text_model model(text, settings);
    ASSERT_TRUE(model.ready()) << model.error;
    EXPECT_EQ(model.kernels().find("GUMBELMAX"), std::string::npos) << text;
  }
}

}  // namespace
}  // namespace velt::test
