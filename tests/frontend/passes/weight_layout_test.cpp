// Tests of the layout in which the weights of `linear` are stored.
#include "graph/ir/graph_view.h"
#include "graph/ir/lookup.h"
#include "ops/matmul/records.h"
#include "tests/support/files.h"

#include <velt/compile.h>

#include <gtest/gtest.h>

#include <fstream>

using namespace velt;
using namespace velt::test;

namespace {

// Weights are stored as [K, N] for products with many rows, unless another operation needs them as [N, K]. They are
// never stored twice.
TEST(WeightLayout, DependsOnAllReaders) {
  // 40000 bytes.
  constexpr size_t weight_bytes = 100 * 100 * sizeof(float);
  // The closing brace is missing on purpose: each case adds its own statements and ends the
  // function.
  const std::string many_rows = "function main(x: fp32[33, 100]) opset tza18 {\n"
                                "  const w = fp32[100, 100] from \"w.bin\" at 0\n  y = linear(x: x, weight: w)\n";
  const std::string other_function = "function other(x: fp32[1, 100]) opset tza18 {\n"
                                     "  const v = fp32[100, 100] from \"w.bin\" at 0\n";
  // The last two cases read the same bytes of the file from a second function under another name.
  // That reader counts too, so the weights stay as [N, K].
  const struct { std::string functions; bool is_transposed; } cases[] = {
      {many_rows + "  return y\n}", true},
      {many_rows + "  z = linear(x: y, weight: w)\n  return z\n}", true},
      {many_rows + "  z = gather(x: w, indices: [7])\n  return y, z\n}", false},
      {many_rows + "  z = linear(x: w, weight: w)\n  return y, z\n}", false},
      {many_rows + "  return y\n}\n" + other_function + "  y = linear(x: x, weight: v)\n  return y\n}", false},
      {many_rows + "  return y\n}\n" + other_function + "  y = add(x: x, y: v)\n  return y\n}", false},
  };
  const TemporaryFolder folder;
  const std::string model_path = folder.path / "model.qef";
  std::ofstream(folder.path / "w.bin") << std::string(weight_bytes, '0');
  for (const auto& [functions, is_transposed] : cases) {
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // it is compiled.
    std::ofstream(model_path) << "qef 1\n" << functions;
    const velt_graph_t graph = VELTGraphCompileFromFile_v2(model_path.c_str(), nullptr, {});
    ASSERT_TRUE(graph.data) << functions;
    // The limit is 60000 bytes: one copy of the weights fits with room for the rest, two copies
    // would take 80000.
    EXPECT_LT(graph.size, 3 * weight_bytes / 2) << functions;
    GraphView view;
    init_graph_view(view, graph.data, graph.size);
    size_t product_count = 0;
    for (const IR::SerializedOperationV3& op : view.operations) {
      if (op.kernel_id != KERNEL_MATMUL_INTEL64) continue;
      ++product_count;
      // The flag is the opposite of the stored layout: weights already stored as [K, N] need no
      // transposition in the product.
      EXPECT_EQ(op_params<velt_graph_matmul_params>(view, op).transpose_y, !is_transposed) << functions;
    }
    // Without this, a graph that uses other kernels would pass without a single check.
    EXPECT_GT(product_count, 0u) << functions;
    std::free(const_cast<void*>(graph.data));
  }
}

}  // namespace
