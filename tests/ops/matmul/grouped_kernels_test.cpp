#include "ops/matmul/records.h"
#include "tests/graph/runtime/test_context.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Kernels for grouped weights exist only on devices, but the shapes of their outputs and workspace are computed here.
TEST(GroupedMatmul, ShapesAtRunTime) {
  const struct { uint32_t kernel; uint64_t scratch; } cases[] = {
      {0xb28, 6464}, {0xb0f, 0}, {0xb82, 0}, {0xb29, 25 * 32 + 2112}};
  matmul_lut_params params{};                  // the other kernels' records begin with the same fields
  params.compute_type = VELTDataTypeFloat32;
  params.group_size_n = 128;
  params.group_size_k = 4;
  for (const auto& each : cases) {
    HandMadeGraph graph;
    auto* z = graph.output("z", VELTDataTypeFloat16, {-1, -1, 128});
    auto* scratch = graph.output("scratch", VELTDataTypeUInt8, {-1});
    auto* w = graph.input("w", VELTDataTypeUInt8, {1, 128, 50});
    auto* x = graph.input("x", VELTDataTypeBFloat16, {-1, -1, 100});
    graph.call(each.kernel, params, {z, scratch}, {w, x});
    Context context(graph);
    uint64_t out[3] = {}, bytes[1] = {9}, weights[] = {1, 128, 50}, in[] = {7, 5, 100};
    velt_graph_shape_t shapes[] = {{3, out}, {1, bytes}, {3, weights}, {3, in}};
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 4, shapes), 0) << context.last_message;
    EXPECT_EQ((std::vector<uint64_t>(out, out + 3)), (std::vector<uint64_t>{7, 5, 128}));
    EXPECT_EQ(bytes[0], each.scratch) << each.kernel;
  }
}

}  // namespace
}  // namespace velt::test
