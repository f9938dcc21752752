// Calls of graphs that other compilers may have written.
#include "ops/normalization/records.h"

#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Gamma and beta, epsilon, and the addend are optional inputs.
TEST(NormalizationRecord, FindsItsOptionalInputs) {
  // A negative epsilon in the parameters means that epsilon is an input, which is 3 here. Absent
  // inputs leave no gap, and the order after x is beta, gamma, epsilon, addend.
  for (const bool has_scale : {false, true})
    for (const float epsilon : {0.0f, -1.0f})
      for (const bool has_addend : {false, true}) {
        test::HandMadeGraph graph;
        auto* const y = graph.output("y", VELTDataTypeFloat32, {1, 1, 2});
        std::vector<test::HandMadeGraph::Tensor*> inputs{graph.input("x", VELTDataTypeFloat32, {1, 1, 2})};
        for (const float parameter : {10, 3})                // beta, then gamma
          if (has_scale) inputs.push_back(graph.constant<float>({1}, {parameter}));
        if (epsilon < 0) inputs.push_back(graph.constant<float>({}, {3}));
        if (has_addend) inputs.push_back(graph.constant<float>({1, 1, 2}, {100, 200}));
        graph.call(0x901, velt_graph_norm_params{epsilon, {}}, {y}, std::move(inputs));
        const std::vector<float> x{4, 6};
        std::vector<float> results(2);
        // Buffers are in the order in which the tensors were declared, output first.
        ASSERT_EQ(graph.run({results.data(), const_cast<float*>(x.data())}), 0);
        // The mean of 4 and 6 is 5 and their variance is 1, so they become -1 and 1, or -0.5 and
        // 0.5 after a division by sqrt(1 + 3). With all inputs, the results are -0.5 * 3 + 10 +
        // 100 = 108.5 and 0.5 * 3 + 10 + 200 = 211.5.
        const float normalized = epsilon < 0 ? 0.5f : 1, scale = has_scale ? 3 : 1, shift = has_scale ? 10 : 0;
        EXPECT_EQ(results, (std::vector<float>{-normalized * scale + shift + (has_addend ? 100 : 0),
                                               normalized * scale + shift + (has_addend ? 200 : 0)}));
      }
}

// Two channels, 0 and 2. Their variance is 1, or 2 if divided by n - 1. The older kernel adds epsilon to the standard
// deviation.
TEST(NormalizationRecord, KernelsOfChannelsDifferInTheirDeviation) {
  // Epsilon is 3, so the older kernel divides by sqrt(2) + 3 and the newer one by sqrt(1 + 3) = 2.
  for (const auto& [id, deviation] : {std::pair(0x903, std::sqrt(2.0f) + 3), std::pair(0x904, 2.0f)}) {
    test::HandMadeGraph graph;
    auto* const y = graph.output("y", VELTDataTypeFloat32, {1, 2});
    auto* const x = graph.input("x", VELTDataTypeFloat32, {1, 2});
    graph.call(static_cast<uint32_t>(id), velt_graph_norm_params{3, {}}, {y}, {x});
    float values[] = {0, 2}, results[2];
    ASSERT_EQ(graph.run({results, values}), 0);
    EXPECT_FLOAT_EQ(results[1], 1 / deviation);
  }
}

TEST(NormalizationRecord, IsRefusedWhereItDoesNotFit) {
  test::HandMadeGraph graph;
  auto* const y = graph.output("y", VELTDataTypeFloat32, {2, 3, 2});
  auto* const x = graph.input("x", VELTDataTypeFloat32, {2, 3, 2});
  // This call only provides operands of shape [2, 3, 2]. The parameters checked below are passed
  // separately and needn't match those stored here.
  graph.call(0x908, velt_graph_layernorm_v2_params{2, 1, {}}, {y}, {x});
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  ASSERT_EQ(view.status, ViewStatus::valid);
  const Operands operands{view, view.operations[0], 0, nullptr};
  const auto accepts = [&](const auto& params) { return is_valid_operation(params, operands); };
  fused_activation softmax;
  softmax.function = VELTActivationFunctionSoftmax;
  // With one bit per dimension, 7 selects the three that x has, while 8 would select a fourth.
  EXPECT_TRUE(accepts(velt_graph_layernorm_v2_params{7, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{8, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, -1, {}}));
  // Comparisons with NaN are false, so a test for epsilon < 0 alone would let it pass.
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, NAN, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, 1, softmax}));
  // This record and the next differ in one value, so the refusal can only stem from that value.
  // The same holds for the two with l2_norm.
  EXPECT_TRUE(accepts(velt_graph_layernorm_params{1, 1, 3, 0, 0, {}, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_params{1, 1, 4, 0, 0, {}, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_batchnorm_params{}));
  EXPECT_TRUE(accepts(velt_graph_spatial_norm_params{spatial_norm_mode::l2_norm, 1, 0}));
  EXPECT_FALSE(accepts(velt_graph_spatial_norm_params{spatial_norm_mode::l2_norm, 1, 1}));
  EXPECT_FALSE(accepts(velt_graph_spatial_norm_params{spatial_norm_mode::rms_norm, 1, 2}));
  EXPECT_FALSE(accepts(velt_graph_local_response_norm_params{0, 1, 1, 1}));
}

}  // namespace
}  // namespace velt
