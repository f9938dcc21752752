#include "ops/matmul/records.h"

#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Four bytes on each side that stand for a million million factors: a sum that would take years.
TEST(MatmulRecord, SumsAreNoLongerThanWhatOperandsHold) {
  constexpr int64_t many = int64_t{1} << 50;
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {1, 1});
  auto* right = graph.input("right", VELTDataTypeFloat32, {many, 1});
  auto* left = graph.input("left", VELTDataTypeFloat32, {1, many});
  right->strides = left->strides = {0, 0};
  matmul_dynamic_params dynamic{};
  dynamic.compute_type = VELTDataTypeFloat32;
  graph.call(0xb07, dynamic, {z}, {right, left});
  float a = 1, b = 1, c = 0;
  EXPECT_EQ(graph.run({&c, &a, &b}), -1);

  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  velt_graph_matmul_params record{};
  record.columns = record.rows = record.inner = record.transpose_x = 1;
  const auto accepts = [&] { return verify(record, Operands{view, view.operations[0], 0, nullptr}); };
  EXPECT_TRUE(accepts());
  record.inner = many;
  EXPECT_FALSE(accepts());
}

TEST(EinsumRecord, SumsAreNoLongerThanWhatOperandsHold) {
  test::HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {}), *x = graph.input("x", VELTDataTypeFloat32, {int64_t{1} << 50});
  x->strides = {0};
  velt_graph_einsum_params record{};
  record.input0[0] = 'i';
  graph.call(0xb10, record, {z}, {x});
  float sum = 0, one = 1;
  EXPECT_EQ(graph.run({&sum, &one}), -1);
}

// A matrix whose lines are a single element each would be read past its end.
TEST(MatmulRecord, LinesLieSideBySide) {
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {10, 4});
  auto* right = graph.input("right", VELTDataTypeFloat32, {30, 4});
  auto* left = graph.input("left", VELTDataTypeFloat32, {10, 30});
  left->strides = {1, 0};
  graph.call(0xb07, matmul_dynamic_params{}, {z}, {right, left});
  std::vector<float> out(40), w(120), x(10);
  EXPECT_EQ(graph.run({out.data(), w.data(), x.data()}), -1);
}

// The last size of a bias is that of the result, and yet there is nothing to read.
TEST(MatmulRecord, ABiasIsNotEmpty) {
  test::HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {2, 3}), *bias = graph.input("bias", VELTDataTypeFloat32, {0, 3});
  auto* right = graph.input("right", VELTDataTypeFloat32, {4, 3});
  auto* left = graph.input("left", VELTDataTypeFloat32, {2, 4});
  graph.call(0xb07, matmul_dynamic_params{}, {z}, {right, left, bias});
  std::vector<float> out(6), none(3), w(12), x(8);
  EXPECT_EQ(graph.run({out.data(), none.data(), w.data(), x.data()}), -1);
}

// [2, 4, 3] x [3, 5] with a bias: nothing that a record says may lead out of the operands.
TEST(MatmulRecord, StaysInsideItsOperands) {
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {2, 4, 5});
  auto* right = graph.input("right", VELTDataTypeFloat32, {3, 5});
  auto* left = graph.input("left", VELTDataTypeFloat32, {2, 4, 3});
  auto* bias = graph.input("bias", VELTDataTypeFloat32, {1, 5});
  velt_graph_matmul_params sound{};
  sound.columns = 5, sound.rows = 4, sound.inner = 3;
  sound.right_row_stride = 5, sound.left_row_stride = 3, sound.out_row_stride = 5;
  sound.batch_rank = 1, sound.batch_size[0] = 2, sound.left_batch_stride[0] = 12, sound.out_batch_stride[0] = 20;
  graph.call(0xb02, sound, {z}, {right, left, bias});
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  const auto accepts = [&](const velt_graph_matmul_params& record) {
    return verify(record, Operands{view, view.operations[0], 0, nullptr});
  };
  EXPECT_TRUE(accepts(sound));
  using field = uint64_t velt_graph_matmul_params::*;
  for (const auto& [member, value] : std::initializer_list<std::pair<field, uint64_t>>{
           {&velt_graph_matmul_params::columns, 6},
           {&velt_graph_matmul_params::rows, 5},
           {&velt_graph_matmul_params::inner, 4},
           {&velt_graph_matmul_params::right_row_stride, 6},
           {&velt_graph_matmul_params::left_row_stride, 4},
           {&velt_graph_matmul_params::left_row_stride, ~uint64_t{0}},
           {&velt_graph_matmul_params::out_row_stride, uint64_t{1} << 62},
           {&velt_graph_matmul_params::batch_rank, 9},
           {&velt_graph_matmul_params::batch_rank, ~uint64_t{0}},
       }) {
    velt_graph_matmul_params record = sound;
    record.*member = value;
    EXPECT_FALSE(accepts(record)) << value;
  }
  for (uint64_t(velt_graph_matmul_params::*list)[8] :
       {&velt_graph_matmul_params::batch_size, &velt_graph_matmul_params::right_batch_stride,
        &velt_graph_matmul_params::left_batch_stride, &velt_graph_matmul_params::out_batch_stride}) {
    velt_graph_matmul_params record = sound;
    (record.*list)[0] = 21;
    EXPECT_FALSE(accepts(record));
  }
}

}  // namespace
}  // namespace velt
