/*
 * Checks how graphs meant for hardware that is absent here behave. One test compiles a text model
 * for foreign targets, sets its shapes and runs it, and expects nothing before the run to fail.
 * The other builds a graph by hand and never runs it, because setting the shapes already yields
 * the workspace size, which is compared with the one computed for matrix-vector products.
 */
#include "ops/matmul/records.h"
#include "ops/matvec/back_ends.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// A graph that was compiled for another device can be loaded here and has shapes. Running it fails with a message.
TEST(AbsentHardware, ProductsForDevicesFailCleanly) {
  // With "?" the number of rows stays open until the shapes are set, so fixed and dynamic shapes
  // are both covered.
  for (const char* rows : {"64", "?"})
    for (const int32_t target : {1003, 2004, 2012}) {
      model_settings settings;
      settings.target = target;
      const text_model model("function main(x: fp32[" + std::string(rows) + ", 64], y: fp32[64, 64]) opset tza18 {"
                             "  z = matmul(x: x, y: y) return z }",
                             settings);
      ASSERT_NE(model.graph().data, nullptr) << model.error;
      Context context(VELTGraphContextMake(model.graph()));
      uint64_t out[] = {0, 0}, in[] = {64, 64};
      // The entries follow the order z, x, y. The one for y is empty, as its shape is fixed in the
      // model.
      velt_graph_shape_t shapes[] = {{2, out}, {2, in}, {}};
      ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 3, shapes), 0) << context.last_message;
      std::vector<float> z(4096), x(4096), y(4096);
      EXPECT_EQ(context.run({bytes_of(z), bytes_of(x), bytes_of(y)}), -1);
      // The tail from " @" on is cut off. Without one, find returns npos and substr keeps the
      // whole message.
      EXPECT_EQ(context.last_message.substr(0, context.last_message.find(" @")),
                "VELT: Model was compiled for hardware not available on this device") << model.kernels();
    }
}

// The VXA computes fewer than 4 rows as matrix-vector products, which need another workspace size.
TEST(AbsentHardware, WorkspaceFollowsTheRows) {
  for (const uint64_t rows : {3, 4}) {
    HandMadeGraph graph;
    auto* z = graph.output("z", VELTDataTypeFloat32, {-1, 128});
    auto* scratch = graph.output("scratch", VELTDataTypeUInt8, {-1});
    auto* y = graph.input("y", VELTDataTypeFloat32, {1024, 128});
    auto* x = graph.input("x", VELTDataTypeFloat32, {-1, 1024});
    matmul_dynamic_params params{};
    params.compute_type = VELTDataTypeFloat32;
    graph.call(0xb0b, params, {z, scratch}, {y, x});
    Context context(graph);
    uint64_t out[2] = {}, bytes[1] = {}, right[] = {1024, 128}, left[] = {rows, 1024};
    velt_graph_shape_t shapes[] = {{2, out}, {1, bytes}, {2, right}, {2, left}};
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 4, shapes), 0) << context.last_message;
    const matvec_types types{VELTDataTypeFloat32, VELTDataTypeFloat32, VELTDataTypeFloat32, 0, VELTDataTypeFloat32};
    const uint64_t as_matvec =
        matvec_scratch_size({.rows = rows, .n = 128, .k = 1024}, types, product_back_end::vxa3);
    // The sizes must agree for 3 rows and differ for 4, so a workspace that ignored the limit
    // would fail one of the passes.
    EXPECT_EQ(bytes[0] == as_matvec, rows == 3) << bytes[0] << ' ' << as_matvec;
  }
}

}  // namespace
}  // namespace velt::test
