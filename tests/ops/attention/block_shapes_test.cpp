/*
 * Checks the sizes that a context works out for the outputs and the scratch tensor of fused
 * kernels once it is told the inputs' sizes. Each case becomes a graph with a single call, which
 * the test never runs. One array of shapes goes to VELTGraphContextSetDynamicShapes_v2: outputs,
 * then scratch, then inputs. The inputs' entries are filled in beforehand, the others are written
 * by the call and then compared.
 */
#include "tests/graph/runtime/test_context.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

using sizes = std::vector<int64_t>;

// The last output of every call is the scratch tensor, which has `scratch_elements`.
TEST(FusedBlockShapes, FollowTheSequence) {
  const sizes bias_256{256}, keys{1, 20, 2, 16}, weights{8, 8};
  // A -1 in `outputs` is a dimension that the call has to find. With 0x2400 the first output
  // becomes {1, 5, 64}: its length is that of the second input, not the 100 of the others.
  const struct {
    uint32_t kernel;
    std::vector<sizes> outputs, inputs;
    sizes first_shape;
    uint64_t scratch_elements;
  } cases[] = {{0x1d42, {{1, -1, 512}}, {{1, 100, 512}, weights, {2048}, weights, {512}}, {1, 100, 512}, 655360},
               {0x1d42, {{-1, 512, 32}}, {{4, 512, 32}, weights, {2048}}, {4, 512, 32}, 524288},
               {0x1d48, {{1, -1, 512}}, {{1, 100, 512}, weights, {2048}}, {1, 100, 512}, 2 * 128 * (4096 + 512)},
               {0x1d52, {{1, -1, 64}}, {{1, 20, 64}, weights, {128}}, {1, 20, 64}, 73728},
               {0x1d43, {{1, -1, 64}}, {{1, 100, 64}, keys}, {1, 100, 64}, 145408},
               {0x2400, {{1, -1, 64}, {1, -1, -1}}, {{1, 100, 64}, {1, 5, 64}, {1, 100, 64}}, {1, 5, 64}, 16384},
               {0x1d53, {{1, -1, 64}}, {{1, 100, 64}, keys}, {1, 100, 64}, 254976},
               {0x1d54, {{1, -1, 64}}, {{1, 100, 64}, keys}, {1, 100, 64}, 19840},
               {0x1d4b,
                {{1, -1, 64}, {1, -1, 48}},
                {{1, 100, 64}, {1, 100, 48}, weights, weights, weights, weights, bias_256},
                {1, 100, 64},
                159744}};
  for (const auto& c : cases) {
    HandMadeGraph graph;
    std::vector<HandMadeGraph::Tensor*> outputs, inputs;
    std::vector<std::vector<uint64_t>> values;
    for (const sizes& shape : c.outputs)
      outputs.push_back(graph.output("z" + std::to_string(outputs.size()), VELTDataTypeFloat16, shape));
    outputs.push_back(graph.output("scratch", VELTDataTypeFloat16, {-1}));
    // The inputs' sizes are unknown to the graph, so that the caller gives them at run time.
    for (const sizes& shape : c.inputs)
      inputs.push_back(graph.input("x" + std::to_string(inputs.size()), VELTDataTypeFloat16, sizes(shape.size(), -1)));
    // Zeros, as many as the tensor has dimensions, to be overwritten. `values` must be complete
    // before `shapes` takes pointers into it.
    for (const sizes& shape : c.outputs) values.emplace_back(shape.size());
    values.emplace_back(1);
    for (const sizes& shape : c.inputs) values.emplace_back(shape.begin(), shape.end());
    graph.call(c.kernel, outputs, inputs);
    Context context(graph);
    std::vector<velt_graph_shape_t> shapes;
    for (auto& sizes_of_tensor : values) shapes.push_back({sizes_of_tensor.size(), sizes_of_tensor.data()});
    ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, shapes.size(), shapes.data()), 0)
        << std::hex << c.kernel << context.last_message;
    EXPECT_EQ(sizes(values[0].begin(), values[0].end()), c.first_shape) << std::hex << c.kernel;
    // Scratch follows the outputs, so its index is 1 with one output and 2 with two.
    EXPECT_EQ(values[c.outputs.size()][0], c.scratch_elements) << std::hex << c.kernel;
  }
}

}  // namespace
}  // namespace velt::test
