// Models write categorical sampling as a log-softmax and a draw. One preset replaces both by a single operation.
#include "ops/random/random_op.h"
#include "tests/support/compiler_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

model_settings wavernn_settings(int32_t downconvert_mode = 0) {
  model_settings settings;
  settings.predefined_optimizations = PredefinedOptimization::WaveRNN;
  settings.downconvert_mode = downconvert_mode;
  return settings;
}

std::string write_model(const std::string& logits, const char* shape = "1, 4") {
  return "function main(x: fp32[" + std::string(shape) + "]) opset tza18 {\n" + logits +
         "\ny = random_categorical(x: p, size: 4000, seed: 3) return y }";
}

constexpr const char* log_softmax = R"(
    s = reduce_log_sum_exp(x: x, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [1, -1]))";
constexpr const char* expanded_log_softmax = R"(
    m = reduce_max(x: x, axes: [0, 1], keep_dims: true)
    c = sub(x: x, y: m)
    e = exp(x: c)
    t = reduce_sum(x: e, axes: [0, 1], keep_dims: true)
    s = log(x: t, epsilon: 0.0)
    p = sub(x: c, y: s))";

TEST(GumbelMax, DrawsFromTheSameDistribution) {
  std::vector<float> weights = {1, 2, 3, 4};
  weights.resize(12, 1e-9f);                                     // with few logits, fp16 models would use fp32
  for (const char* logits : {log_softmax, expanded_log_softmax})
    for (const int32_t compute_type : {0, static_cast<int32_t>(VELTDataTypeFloat16)}) {
      text_model model(write_model(logits, "1, 12"), wavernn_settings(compute_type));
      ASSERT_TRUE(model.ready()) << model.error;
      EXPECT_NE(model.kernels().find("GUMBELMAX"), std::string::npos) << model.kernels();
      fp32_tensor x = {{1, 12}, {}};
      for (const float weight : weights) x.values.push_back(std::log(weight));
      std::vector<double> counts(13);
      for (int run = 0; run < 2; ++run) {                        // the second run uses noise that the first one left
        const text_model::arguments results = model.run({{"x", x}});
        for (const float choice : results.at("y").values) ++counts.at(static_cast<size_t>(choice));
      }
      for (size_t i = 0; i < weights.size(); ++i) EXPECT_NEAR(counts[i] / 8000, weights[i] / 10, 0.04) << i << logits;
    }
}

// The parser splits log-sum-exp operations and subtracts the largest logit. Graphs that are built by other means may
// still have the single operation.
TEST(GumbelMax, KnowsSumsThatNobodyHasTakenApart) {
  graph_builder g;
  g.options.set_predefined_optimizations(PredefinedOptimization::WaveRNN);
  Tensor *const x = g.input("x", {1, 4}), *const sum = g.tensor("sum", {1, 1}),
                *const difference = g.tensor("rest", {1, 4}), *const logits = g.tensor("logits", {1, 4}),
                *const choices = g.tensor("choices", {1, 9});
  g.op(sum, {}, "reduce_log_sum_exp")->set_input("input", x);
  g.op(difference, {x, sum}, "sub");
  g.op(logits, {}, "reshape")->set_input("input", difference);
  auto* const draw = g.op<op::random>(choices, {}, "random_categorical");
  draw->kind = "random_categorical";
  draw->set_input("input", logits);
  g.function->add_output(choices);
  EXPECT_EQ(fusion_opt_pass(g.program), 1);
  EXPECT_EQ(g.function->find_sole_producer(choices)->to_string(), "choices = gumbelmax(input=x)");
}

// Without the preset, with several rows, or if the sum is that of another tensor, the operations stay.
TEST(GumbelMax, LeavesOtherDrawsAlone) {
  const std::string mismatched_sum = R"(
    u = exp(x: x)
    s = reduce_log_sum_exp(x: u, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [1, 4]))";
  const std::string several_rows = R"(
    s = reduce_log_sum_exp(x: x, axes: [0, 1], keep_dims: true)
    l = sub(x: x, y: s)
    p = reshape(x: l, shape: [2, 2]))";
  const struct { std::string text; model_settings settings; } cases[] = {{write_model(log_softmax), {}},
               {write_model(mismatched_sum), wavernn_settings()},
               {write_model(several_rows), wavernn_settings()}};
  for (const auto& [text, settings] : cases) {
    const text_model model(text, settings);
    ASSERT_TRUE(model.ready()) << model.error;
    EXPECT_EQ(model.kernels().find("GUMBELMAX"), std::string::npos) << text;
  }
}

}  // namespace
}  // namespace velt::test
