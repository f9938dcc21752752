/*
 * Builds each layer of a table as model text, with an abs in front of a convolution, a batch norm
 * and elementwise operations, and compares two runs of that model. The constants and the input
 * come from fixed seeds, so a failure can be repeated. The first run may join operations, while
 * the second has signposts enabled on the same context and must give equal results. If the sizes
 * are known, the graph must also place the results of the convolution and the batch norm at the
 * same offset.
 */
#include "graph/ir/access.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

// A layer of each engine, and what follows it.
struct layer {
  int64_t inputs, outputs, groups, window, step;
  std::vector<int64_t> image;                    // rows and columns
  std::string behind;                            // from n to r
  bool is_open = false;                          // the sizes are known only when it runs
};
// The sum also reads a, the input of the convolution, so layers that use it have as many outputs
// as inputs, and step 1.
const std::string none = "r = abs(x: n)", relu6 = "p = relu6(x: n) r = abs(x: p)",
                  sum = "s = add(x: n, y: a) p = relu(x: s) r = abs(x: p)", swish = "p = silu(x: n) r = abs(x: p)";
const layer layers[] = {
    {5, 40, 1, 3, 2, {33, 21}, none},            // panels
    {35, 35, 1, 5, 1, {30, 30}, sum},
    {33, 33, 1, 3, 1, {19, 23}, sum},            // Winograd
    {40, 70, 1, 1, 1, {37, 41}, relu6},          // points, in place
    {70, 70, 1, 1, 1, {7, 7}, sum},
    {16, 33, 1, 1, 2, {15, 15}, swish},
    {70, 70, 70, 3, 1, {28, 28}, sum},           // single channels
    {40, 40, 40, 3, 2, {14, 14}, relu6},
    {40, 40, 40, 5, 1, {20, 9}, swish},
    {12, 3, 1, 3, 1, {25, 40}, relu6},           // few results
    {6, 6, 2, 3, 1, {90, 90}, sum},
    {40, 70, 1, 1, 1, {9, 11}, relu6, true},
    {20, 20, 20, 3, 1, {31, 31}, sum, true},
};

// Values lie between least and least + 1. std::to_string writes six decimals, so the model gets
// rounded numbers.
std::string numbers(int64_t count, uint32_t seed, float least) {
  std::mt19937 next(seed);
  std::string text = "{";
  for (int64_t i = 0; i < count; ++i)
    text += (i ? ", " : "") + std::to_string(std::uniform_real_distribution(least, least + 1)(next));
  return text + "}";
}
std::string text_of(const layer& l) {
  const auto n = [](int64_t x) { return std::to_string(x); };
  const std::string sizes = l.is_open ? "?, ?" : n(l.image[0]) + ", " + n(l.image[1]);
  // Writes one number per output channel. The variance starts at 0.5, which keeps the divisor of
  // the batch norm well above zero.
  const auto each = [&](const char* name, uint32_t seed, float least) {
    return std::string(", ") + name + ": fp32[" + n(l.outputs) + "]" + numbers(l.outputs, seed, least);
  };
  return "function main(x: fp32[2, " + n(l.inputs) + ", " + sizes +
         "]) opset tza18 {\n  a = abs(x: x)\n  const w = fp32[" + n(l.outputs) + ", " + n(l.inputs / l.groups) + ", " +
         n(l.window) + ", " + n(l.window) + "]" +
         numbers(l.outputs * l.inputs / l.groups * l.window * l.window, 1, -0.5f) +
         "\n  c = conv(x: a, weight: w, groups: " + n(l.groups) + ", strides: [" + n(l.step) + ", " + n(l.step) +
         "], pad_type: \"same\")\n  n = batch_norm(x: c" + each("mean", 2, -0.5f) + each("variance", 3, 0.5f) +
         each("gamma", 4, -0.5f) + each("beta", 5, -0.5f) + ")\n  " + l.behind + "\n  return r\n}";
}

// Whether both operations write to the same place.
bool share_results(velt_graph_t graph, size_t first, size_t second) {
  GraphInternal view;
  init_graph_view(view, graph.data, graph.size);
  const auto place = [&](size_t i) { return get_op_tensor(view, view.operations[i], 0).data_offset; };
  return place(first) == place(second);
}

// Trace marks want every operation by itself.
TEST(JoinedConvolution, HasTheSameBitsAsItsOperations) {
  for (const layer& l : layers) {
    SCOPED_TRACE(&l - layers);
    text_model model(text_of(l));
    ASSERT_TRUE(model.ready()) << model.error;
    // Counted in the order of the text, 0 is the abs in front, 1 the convolution and 2 the batch
    // norm. Open layers are exempt.
    EXPECT_TRUE(l.is_open || share_results(model.graph(), 1, 2)) << model.kernels();
    fp32_tensor x{{2, l.inputs, l.image[0], l.image[1]}, {}};
    std::mt19937 next(6);
    for (int64_t i = 0; i < 2 * l.inputs * l.image[0] * l.image[1]; ++i)
      x.values.push_back(std::uniform_real_distribution(-1.0f, 1.0f)(next));
    const fp32_tensor joined = model.run({{"x", x}})["r"];
    // Two failed runs would both be empty and compare equal, so the first must have values.
    ASSERT_FALSE(joined.values.empty()) << model.error;
    // This has to follow the first run, or both runs would execute the operations one by one.
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run({{"x", x}})["r"], joined) << model.kernels();
  }
}

}  // namespace
}  // namespace velt::test
