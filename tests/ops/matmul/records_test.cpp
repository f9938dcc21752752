/*
 * Builds graphs of one matrix product or einsum by hand, past the compiler, and checks that a
 * record is refused if its shapes, strides or parameters would lead a kernel outside its operands
 * or into a sum without end. A refusal shows in two ways: run() returns -1, or
 * is_valid_operation() returns false for parameters that are checked against a view of the graph's
 * image. The second way needs no new graph for a change, so a test can first show that a record is
 * accepted and then break a single field of it.
 */
#include "ops/matmul/records.h"

#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

// Because of strides of 0, operands of one element seem to have 2^50 factors. The sum would take years.
TEST(MatmulRecord, SumsAreNoLongerThanWhatOperandsHold) {
  constexpr int64_t huge = int64_t{1} << 50;
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {1, 1});
  auto* right = graph.input("right", VELTDataTypeFloat32, {huge, 1});
  auto* left = graph.input("left", VELTDataTypeFloat32, {1, huge});
  right->strides = left->strides = {0, 0};
  matmul_dynamic_params dynamic{};
  dynamic.compute_type = VELTDataTypeFloat32;
  graph.call(0xb07, dynamic, {z}, {right, left});
  float a = 1, b = 1, c = 0;
  EXPECT_EQ(graph.run({&c, &a, &b}), -1);

  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  velt_graph_matmul_params params{};
  params.columns = params.rows = params.inner = params.transpose_x = 1;
  // Captures `params` by reference, so the second call sees the new value of `inner`.
  const auto is_accepted = [&] { return is_valid_operation(params, Operands{view, view.operations[0], 0, nullptr}); };
  EXPECT_TRUE(is_accepted());
  // With a transposed left matrix and row strides of 0, all factors come from the same two
  // elements. No address is out of bounds, so it is the length of the sum that must be refused.
  params.inner = huge;
  EXPECT_FALSE(is_accepted());
}

TEST(EinsumRecord, SumsAreNoLongerThanWhatOperandsHold) {
  test::HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {}), *x = graph.input("x", VELTDataTypeFloat32, {int64_t{1} << 50});
  x->strides = {0};
  velt_graph_einsum_params params{};
  // `i` is a label of the input but not of the result, so the einsum sums over all 2^50 positions.
  params.input0[0] = 'i';
  graph.call(0xb10, params, {z}, {x});
  float sum = 0, one = 1;
  EXPECT_EQ(graph.run({&sum, &one}), -1);
}

// Kernels read rows of contiguous elements. If the elements of a row had a stride of 0, they would read past the end.
TEST(MatmulRecord, LinesLieSideBySide) {
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {10, 4});
  auto* right = graph.input("right", VELTDataTypeFloat32, {30, 4});
  auto* left = graph.input("left", VELTDataTypeFloat32, {10, 30});
  // The 30 elements of a row are one and the same, and `x` holds 10 floats. A kernel that takes
  // row 9 for contiguous elements would read on to element 38.
  left->strides = {1, 0};
  graph.call(0xb07, matmul_dynamic_params{}, {z}, {right, left});
  std::vector<float> out(40), w(120), x(10);
  EXPECT_EQ(graph.run({out.data(), w.data(), x.data()}), -1);
}

// The last dimension of the bias fits the result, but there is no element to read.
TEST(MatmulRecord, ABiasIsNotEmpty) {
  test::HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeFloat32, {2, 3}), *bias = graph.input("bias", VELTDataTypeFloat32, {0, 3});
  auto* right = graph.input("right", VELTDataTypeFloat32, {4, 3});
  auto* left = graph.input("left", VELTDataTypeFloat32, {2, 4});
  graph.call(0xb07, matmul_dynamic_params{}, {z}, {right, left, bias});
  std::vector<float> out(6), none(3), w(12), x(8);
  // The buffers follow the order in which the arguments were declared (z, bias, right, left), not
  // the order of the operands in call().
  EXPECT_EQ(graph.run({out.data(), none.data(), w.data(), x.data()}), -1);
}

// [2, 4, 3] x [3, 5] with a bias. After each of these changes to a valid record, a kernel would access memory outside
// of the operands.
TEST(MatmulRecord, StaysInsideItsOperands) {
  test::HandMadeGraph graph;
  auto* z = graph.output("z", VELTDataTypeFloat32, {2, 4, 5});
  auto* right = graph.input("right", VELTDataTypeFloat32, {3, 5});
  auto* left = graph.input("left", VELTDataTypeFloat32, {2, 4, 3});
  auto* bias = graph.input("bias", VELTDataTypeFloat32, {1, 5});
  velt_graph_matmul_params valid{};
  valid.columns = 5, valid.rows = 4, valid.inner = 3;
  valid.right_row_stride = 5, valid.left_row_stride = 3, valid.out_row_stride = 5;
  // Strides count elements: a left matrix has 4 * 3 = 12, a result 4 * 5 = 20. right_batch_stride
  // stays 0, so both batches use the one right matrix.
  valid.batch_rank = 1, valid.batch_size[0] = 2, valid.left_batch_stride[0] = 12, valid.out_batch_stride[0] = 20;
  graph.call(0xb02, valid, {z}, {right, left, bias});
  GraphView view;
  init_graph_view(view, graph.image().data, graph.image().size);
  const auto is_accepted = [&](const velt_graph_matmul_params& params) {
    return is_valid_operation(params, Operands{view, view.operations[0], 0, nullptr});
  };
  EXPECT_TRUE(is_accepted(valid));
  using field = uint64_t velt_graph_matmul_params::*;
  // Small changes go just past the end: with a left_row_stride of 4, the second batch ends at 12 +
  // 3 * 4 + 3 = 27 of 24 elements. The huge strides must not pass because a product wraps around:
  // 4 * 2^62 is 0 in 64 bits. A batch_rank of 9 exceeds the 8 entries of the arrays.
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
    velt_graph_matmul_params params = valid;
    params.*member = value;
    EXPECT_FALSE(is_accepted(params)) << value;
  }
  // As a stride, 21 is one too many even for the largest operand: the second result would end at
  // 21 + 20 = 41 of 40 elements. As a batch size, it asks for 21 matrices where there are 2.
  for (uint64_t(velt_graph_matmul_params::*array_member)[8] :
       {&velt_graph_matmul_params::batch_size, &velt_graph_matmul_params::right_batch_stride,
        &velt_graph_matmul_params::left_batch_stride, &velt_graph_matmul_params::out_batch_stride}) {
    velt_graph_matmul_params params = valid;
    (params.*array_member)[0] = 21;
    EXPECT_FALSE(is_accepted(params));
  }
}

}  // namespace
}  // namespace velt
