// Records as a graph of somebody else's may have them.
#include "ops/activation/records.h"

#include "kernels/activation/activation.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// x [2, 3, 2]: batch, channels and two neighbours; one slope for each channel.
velt_graph_activation_params per_channel() {
  velt_graph_activation_params record{VELTDataTypeFloat32, VELTActivationFunctionPReLUPerChannel, 0, 0, {}};
  record.runs = store_runs(nest_plan<2>{{.run_length = 2}, {}, undivided(1, 2)});
  for (auto& stride : record.runs.non_contig_stride) stride[0] = 6, stride[1] = 2;
  record.runs.non_contig_size[0] = 2;
  record.runs.non_contig_size[1] = 3;
  return record;
}

// A graph of one call, whose record is sound; `accepts` tells what it would say to another one.
struct one_call {
  test::HandMadeGraph graph;
  GraphView view;
  template <class Record> one_call(uint32_t kernel_id, const Record& record, std::vector<float> slopes) {
    auto* const y = graph.output("y", VELTDataTypeFloat32, {2, 3, 2});
    auto* const x = graph.input("x", VELTDataTypeFloat32, {2, 3, 2});
    std::vector<test::HandMadeGraph::Tensor*> inputs{x};
    if (!slopes.empty()) inputs.push_back(graph.constant<float>({static_cast<int64_t>(slopes.size())}, slopes));
    graph.call(kernel_id, record, {y}, std::move(inputs));
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, ViewStatus::valid);
  }
  bool accepts(const auto& record) { return verify(record, Operands{view, view.operations[0], 0, nullptr}); }
};

TEST(ActivationRecord, SlopesPerChannelAreOnesOfEveryKind) {
  std::vector<float> x(12, -1), y(12);
  for (const uint32_t kernel_id : {0x700, 0x701, 0x702, 0x703}) {
    one_call call(kernel_id, per_channel(), {1, 2, 3});
    ASSERT_EQ(call.graph.run({y.data(), x.data()}), 0);
    EXPECT_EQ(y, (std::vector<float>{-1, -1, -2, -2, -3, -3, -1, -1, -2, -2, -3, -3})) << kernel_id;
  }
}

TEST(ActivationRecord, KeepsNumbersThatNoModelGives) {
  velt_graph_activation_params softplus{VELTDataTypeFloat32, VELTActivationFunctionSoftplus, 1, 1, {}};
  softplus.runs = store_runs(nest_plan<2>{{.run_length = 12}, {}, undivided(1, 12)});
  std::vector<float> x(12, 100), y(12);
  ASSERT_EQ(one_call(0x700, softplus, {3}).graph.run({y.data(), x.data()}), 0);
  EXPECT_EQ(y, x);
}

TEST(ActivationRecord, IsRefusedWhereItLeavesItsTensors) {
  one_call call(0x700, per_channel(), {1, 2, 3});
  const auto is_refused = [&](auto change) {
    velt_graph_activation_params record = per_channel();
    change(record);
    return !call.accepts(record);
  };
  EXPECT_TRUE(is_refused([](auto& r) { r.function = VELTActivationFunctionGumbel; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.function = activation_function_count; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.data_type = VELTDataTypeFloat16; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.runs.contig_size = 3; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.runs.non_contig_size[0] = 3; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.runs.non_contig_stride[1][1] = ~0ull; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.runs.non_contig_rank = 7; }));

  velt_graph_activation_params two_channels = per_channel();
  two_channels.runs.non_contig_size[1] = 2;
  EXPECT_FALSE(one_call(0x700, two_channels, {1, 2}).accepts(per_channel()));
}

TEST(SoftmaxRecord, IsRefusedWhereItLeavesItsTensors) {
  const velt_graph_softmax_params rows{0, 0, {}, VELTDataTypeFloat32, 2, 6, 2, 2, 0, 0, 0};
  one_call call(0x1200, rows, {});
  const auto is_refused = [&](auto change) {
    velt_graph_softmax_params record = rows;
    change(record);
    return !call.accepts(record);
  };
  EXPECT_TRUE(is_refused([](auto& r) { r.outer_size = 7; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.in_outer_stride = 1ull << 62; }));
  EXPECT_TRUE(is_refused([](auto& r) { r.axis_size = 2, r.out_axis_stride = 2; }));
  EXPECT_FALSE(one_call(0x1201, velt_graph_softmax_dynamic_params{0, {}, 2}, {})
                   .accepts(velt_graph_softmax_dynamic_params{0, {}, 3}));
}

}  // namespace
}  // namespace velt
