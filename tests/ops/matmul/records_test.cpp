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

  GraphInternal view;
  init_graph_view(view, graph.image().data, graph.image().size);
  velt_graph_matmul_params record{};
  record.columns = record.rows = record.inner = record.transpose_x = 1;
  const auto accepts = [&] { return verify(record, Operands{view, view.operations[0], 0, nullptr}); };
  EXPECT_TRUE(accepts());
  record.inner = many;
  EXPECT_FALSE(accepts());
}

}  // namespace
}  // namespace velt
