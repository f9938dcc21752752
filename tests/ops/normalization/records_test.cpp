// Calls as a graph of somebody else's may have them.
#include "ops/normalization/records.h"

#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Gamma and beta, epsilon and an addend may each be missing.
TEST(NormalizationRecord, FindsItsOptionalInputs) {
  for (const bool scaled : {false, true})
    for (const float epsilon : {0.0f, -1.0f})
      for (const bool added : {false, true}) {
        test::HandMadeGraph graph;
        auto* const y = graph.output("y", VELTDataTypeFloat32, {1, 1, 2});
        std::vector<test::HandMadeGraph::Tensor*> inputs{graph.input("x", VELTDataTypeFloat32, {1, 1, 2})};
        for (const float parameter : {10, 3})                // beta, then gamma
          if (scaled) inputs.push_back(graph.constant<float>({1}, {parameter}));
        if (epsilon < 0) inputs.push_back(graph.constant<float>({}, {3}));
        if (added) inputs.push_back(graph.constant<float>({1, 1, 2}, {100, 200}));
        graph.call(0x901, velt_graph_norm_params{epsilon, {}}, {y}, std::move(inputs));
        const std::vector<float> x{4, 6};
        std::vector<float> found(2);
        ASSERT_EQ(graph.run({found.data(), const_cast<float*>(x.data())}), 0);
        const float normal = epsilon < 0 ? 0.5f : 1, scale = scaled ? 3 : 1, shift = scaled ? 10 : 0;
        EXPECT_EQ(found, (std::vector<float>{-normal * scale + shift + (added ? 100 : 0),
                                             normal * scale + shift + (added ? 200 : 0)}));
      }
}

// Over channels of 0 and 2, whose variance is 1, or 2 over n - 1. The older kernel adds epsilon to the deviation.
TEST(NormalizationRecord, KernelsOfChannelsDifferInTheirDeviation) {
  for (const auto& [id, deviation] : {std::pair(0x903, std::sqrt(2.0f) + 3), std::pair(0x904, 2.0f)}) {
    test::HandMadeGraph graph;
    auto* const y = graph.output("y", VELTDataTypeFloat32, {1, 2});
    auto* const x = graph.input("x", VELTDataTypeFloat32, {1, 2});
    graph.call(static_cast<uint32_t>(id), velt_graph_norm_params{3, {}}, {y}, {x});
    float values[] = {0, 2}, found[2];
    ASSERT_EQ(graph.run({found, values}), 0);
    EXPECT_FLOAT_EQ(found[1], 1 / deviation);
  }
}

TEST(NormalizationRecord, IsRefusedWhereItDoesNotFit) {
  test::HandMadeGraph graph;
  auto* const y = graph.output("y", VELTDataTypeFloat32, {2, 3, 2});
  auto* const x = graph.input("x", VELTDataTypeFloat32, {2, 3, 2});
  graph.call(0x908, velt_graph_layernorm_v2_params{2, 1, {}}, {y}, {x});
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  ASSERT_EQ(view.status, ViewStatus::valid);
  const Operands operands{view, view.operations[0], 0, nullptr};
  const auto accepts = [&](const auto& record) { return verify(record, operands); };
  fused_activation softmax;
  softmax.function = VELTActivationFunctionSoftmax;
  EXPECT_TRUE(accepts(velt_graph_layernorm_v2_params{7, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{8, 1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, -1, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, NAN, {}}));
  EXPECT_FALSE(accepts(velt_graph_layernorm_v2_params{2, 1, softmax}));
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
