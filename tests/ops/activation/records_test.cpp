// Tests the validation of records from untrusted graphs.
#include "ops/activation/records.h"

#include "kernels/activation/activation.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// x [2, 3, 2]: batch, channels and two adjacent elements; one slope for each channel.
velt_graph_activation_params make_per_channel_record() {
  velt_graph_activation_params params{VELTDataTypeFloat32, VELTActivationFunctionPReLUPerChannel, 0, 0, {}};
  params.runs = serialize_plan(nest_plan<2>{{.run_length = 2}, {}, make_single_chunk(1, 2)});
  // The same strides for each tensor, counted in elements. Run c of item b starts at 6 * b + 2 *
  // c, so the last one covers elements 10 and 11 of 12.
  for (auto& stride : params.runs.non_contig_stride) stride[0] = 6, stride[1] = 2;
  params.runs.non_contig_size[0] = 2;
  params.runs.non_contig_size[1] = 3;
  return params;
}

// A graph with a single call and a valid record. `accepts` returns whether another record would be valid for this call.
struct single_call_graph {
  test::HandMadeGraph graph;
  GraphView view;
  template <class Record> single_call_graph(uint32_t kernel_id, const Record& params, std::vector<float> slopes) {
    auto* const y = graph.output("y", VELTDataTypeFloat32, {2, 3, 2});
    auto* const x = graph.input("x", VELTDataTypeFloat32, {2, 3, 2});
    std::vector<test::HandMadeGraph::Tensor*> inputs{x};
    // Without slopes the call has x as its only input, as the softmax records need.
    if (!slopes.empty()) inputs.push_back(graph.constant<float>({static_cast<int64_t>(slopes.size())}, slopes));
    graph.call(kernel_id, params, {y}, std::move(inputs));
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, ViewStatus::valid);
  }
  bool accepts(const auto& params) {
    // Checks the given record against the tensors of the graph's only operation, whose own record
    // isn't used. One graph can therefore serve for many records.
    return is_valid_operation(params, Operands{view, view.operations[0], 0, nullptr});
  }
};

TEST(ActivationRecord, SlopesPerChannelAreOnesOfEveryKind) {
  std::vector<float> x(12, -1), y(12);
  // All four kernels must understand the same record and give the same numbers.
  for (const uint32_t kernel_id : {0x700, 0x701, 0x702, 0x703}) {
    single_call_graph call(kernel_id, make_per_channel_record(), {1, 2, 3});
    ASSERT_EQ(call.graph.run({y.data(), x.data()}), 0);
    EXPECT_EQ(y, (std::vector<float>{-1, -1, -2, -2, -3, -3, -1, -1, -2, -2, -3, -3})) << kernel_id;
  }
}

TEST(ActivationRecord, KeepsNumbersThatNoModelGives) {
  velt_graph_activation_params softplus{VELTDataTypeFloat32, VELTActivationFunctionSoftplus, 1, 1, {}};
  softplus.runs = serialize_plan(nest_plan<2>{{.run_length = 12}, {}, make_single_chunk(1, 12)});
  // exp(100) is too large for a 32-bit float, so a direct log(1 + exp(x)) would be infinite, while
  // the correct result rounds to 100. The constant 3 is an extra operand and must not replace the
  // ones in the record.
  std::vector<float> x(12, 100), y(12);
  ASSERT_EQ(single_call_graph(0x700, softplus, {3}).graph.run({y.data(), x.data()}), 0);
  EXPECT_EQ(y, x);
}

TEST(ActivationRecord, IsRefusedWhereItLeavesItsTensors) {
  single_call_graph call(0x700, make_per_channel_record(), {1, 2, 3});
  // Changes a fresh copy each time, so a refusal is due to that one change.
  const auto is_rejected = [&](auto modify) {
    velt_graph_activation_params params = make_per_channel_record();
    modify(params);
    return !call.accepts(params);
  };
  EXPECT_TRUE(is_rejected([](auto& r) { r.function = VELTActivationFunctionGumbel; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.function = activation_function_count; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.data_type = VELTDataTypeFloat16; }));
  // The last run starts at element 10, so three elements would end at 13, beyond the 12 there are.
  EXPECT_TRUE(is_rejected([](auto& r) { r.runs.contig_size = 3; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.runs.non_contig_size[0] = 3; }));
  // ~0 acts like -1 if the sum wraps around: the last run would seem to start at 6 - 2 = 4, inside
  // the tensor. The check has to notice the overflow itself.
  EXPECT_TRUE(is_rejected([](auto& r) { r.runs.non_contig_stride[1][1] = ~0ull; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.runs.non_contig_rank = 7; }));

  velt_graph_activation_params two_channels = make_per_channel_record();
  two_channels.runs.non_contig_size[1] = 2;
  // Here the constant has only two slopes, so a record with three channels would read past its end
  // although x and y are large enough.
  EXPECT_FALSE(single_call_graph(0x700, two_channels, {1, 2}).accepts(make_per_channel_record()));
}

TEST(SoftmaxRecord, IsRefusedWhereItLeavesItsTensors) {
  const velt_graph_softmax_params rows{0, 0, {}, VELTDataTypeFloat32, 2, 6, 2, 2, 0, 0, 0};
  single_call_graph call(0x1200, rows, {});
  const auto is_rejected = [&](auto modify) {
    velt_graph_softmax_params params = rows;
    modify(params);
    return !call.accepts(params);
  };
  // Tensors of [2, 3, 2] have six rows of two elements, so a seventh would be outside.
  EXPECT_TRUE(is_rejected([](auto& r) { r.outer_size = 7; }));
  // For 4-byte floats this stride is 2^64 bytes, which wraps around to 0.
  EXPECT_TRUE(is_rejected([](auto& r) { r.in_outer_stride = 1ull << 62; }));
  EXPECT_TRUE(is_rejected([](auto& r) { r.axis_size = 2, r.out_axis_stride = 2; }));
  // The last field changes from 2 to 3, while a tensor with three dimensions has axes 0 to 2.
  EXPECT_FALSE(single_call_graph(0x1201, velt_graph_softmax_dynamic_params{0, 0, {}, 2}, {})
                   .accepts(velt_graph_softmax_dynamic_params{0, 0, {}, 3}));
}

}  // namespace
}  // namespace velt
