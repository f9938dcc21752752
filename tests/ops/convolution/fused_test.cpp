/*
 * Checks that a convolution gives the same result whether it is executed together with its
 * neighbours or as separate operations. Each test writes a model as text, compiles it and runs it
 * twice in the same context with the same input: first as it is, then with trace marks, which
 * separate the operations. The switch belongs to the context, so the plain run has to come first
 * or the marks have to be turned off again. Fixed random seeds make weights and inputs repeatable.
 * Some tests also look at shared memory or at the execution counts of the operations.
 */
#include "graph/ir/access.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace velt::test {
namespace {

// A layer for each algorithm, and the operations that follow it.
struct fused_layer {
  // The window is square, and the step is the stride of both axes.
  int64_t inputs, outputs, groups, window, step;
  std::vector<int64_t> image;                    // rows and columns
  // May also read tensor a, the input of the convolution. Adding a to the result needs as many
  // outputs as inputs and a step of 1, as the shapes must match.
  std::string consumers;                         // from tensor n to tensor r
  bool has_dynamic_sizes = false;                   // sizes are only known at run time
};
// Each chain ends with abs, so the result of the last operation that can be joined stays an inner
// tensor and isn't the output of the model.
const std::string none = "r = abs(x: n)", relu6 = "p = relu6(x: n) r = abs(x: p)",
                  sum = "s = add(x: n, y: a) p = relu(x: s) r = abs(x: p)", swish = "p = silu(x: n) r = abs(x: p)";
// The index in this table is the number in the trace of a failure. The padding is always same, so
// the first layer turns its 33 x 21 image into 17 x 11 with a step of 2.
const fused_layer layers[] = {
    {5, 40, 1, 3, 2, {33, 21}, none},            // packed panels
    {35, 35, 1, 5, 1, {30, 30}, sum},
    {33, 33, 1, 3, 1, {19, 23}, sum},            // Winograd
    {40, 70, 1, 1, 1, {37, 41}, relu6},          // pointwise, in place
    {70, 70, 1, 1, 1, {7, 7}, sum},
    {16, 33, 1, 1, 2, {15, 15}, swish},
    {70, 70, 70, 3, 1, {28, 28}, sum},           // depthwise
    {40, 40, 40, 3, 2, {14, 14}, relu6},
    {40, 40, 40, 5, 1, {20, 9}, swish},
    {12, 3, 1, 3, 1, {25, 40}, relu6},           // few outputs
    {6, 6, 2, 3, 1, {90, 90}, sum},
    {8, 9, 1, 3, 1, {35, 901}, relu6},           // wide rows in chunks, some of them shorter
    {40, 70, 1, 1, 1, {9, 11}, relu6, true},
    {20, 20, 20, 3, 1, {31, 31}, sum, true},
};

// Values lie between min_value and min_value + 1. The same seed gives the same list in each run. A
// space precedes every element but the first, which the test of transposed layers uses to find the
// last one.
std::string random_list(int64_t count, uint32_t seed, float min_value) {
  std::mt19937 random(seed);
  std::string text = "{";
  for (int64_t i = 0; i < count; ++i)
    text += (i ? ", " : "") + std::to_string(std::uniform_real_distribution(min_value, min_value + 1)(random));
  return text + "}";
}
// Writes the model x, abs, convolution, batch norm and the consumers. The leading abs makes the
// input of the convolution an inner tensor, too.
std::string make_model_text(const fused_layer& l) {
  const auto n = [](int64_t x) { return std::to_string(x); };
  const std::string sizes = l.has_dynamic_sizes ? "?, ?" : n(l.image[0]) + ", " + n(l.image[1]);
  // One value per output channel. The variance starts at 0.5 instead of -0.5, because it must be
  // positive.
  const auto make_vector = [&](const char* name, uint32_t seed, float min_value) {
    return std::string(", ") + name + ": fp32[" + n(l.outputs) + "]" + random_list(l.outputs, seed, min_value);
  };
  return "function main(x: fp32[2, " + n(l.inputs) + ", " + sizes +
         "]) opset tza18 {\n  a = abs(x: x)\n  const w = fp32[" + n(l.outputs) + ", " + n(l.inputs / l.groups) + ", " +
         n(l.window) + ", " + n(l.window) + "]" +
         random_list(l.outputs * l.inputs / l.groups * l.window * l.window, 1, -0.5f) +
         "\n  c = conv(x: a, weight: w, groups: " + n(l.groups) + ", strides: [" + n(l.step) + ", " + n(l.step) +
         "], pad_type: \"same\")\n  n = batch_norm(x: c" + make_vector("mean", 2, -0.5f) +
         make_vector("variance", 3, 0.5f) + make_vector("gamma", 4, -0.5f) + make_vector("beta", 5, -0.5f) + ")\n  " +
         l.consumers + "\n  return r\n}";
}

// Whether both operations write to the same memory.
bool share_results(velt_graph_t graph, size_t first, size_t second) {
  GraphView view;
  init_graph_view(view, graph.data, graph.size);
  // Tensor 0 of an operation is its first output. Equal offsets mean that the second operation
  // overwrites the result of the first.
  const auto get_offset = [&](size_t i) { return get_op_tensor(view, view.operations[i], 0).data_offset; };
  return get_offset(first) == get_offset(second);
}

// With trace marks, each operation is executed separately.
TEST(JoinedConvolution, HasTheSameBitsAsItsOperations) {
  // Each layer is tested twice, with fp32 at even and fp16 at odd positions: i = 7 is layer 3 with
  // fp16.
  for (size_t i = 0; i < 2 * std::size(layers); ++i) {
    const fused_layer& l = layers[i / 2];
    const bool is_fp16 = i % 2;                  // which adds a conversion of the input
    SCOPED_TRACE((is_fp16 ? "fp16 " : "fp32 ") + std::to_string(i / 2));
    model_settings settings;
    settings.downconvert_mode = is_fp16 ? VELTDataTypeFloat16 : 0;
    text_model model(make_model_text(l), settings);
    ASSERT_TRUE(model.ready()) << model.error;
    // Operation 0 is abs, 1 the convolution and 2 the batch norm. The conversion to fp16 comes
    // before them and moves each by one. Dynamic layers are exempt from this check.
    EXPECT_TRUE(l.has_dynamic_sizes || share_results(model.graph(), 1 + is_fp16, 2 + is_fp16)) << model.kernels();
    fp32_tensor x{{2, l.inputs, l.image[0], l.image[1]}, {}};
    std::mt19937 random(6);
    for (int64_t i = 0; i < 2 * l.inputs * l.image[0] * l.image[1]; ++i)
      x.values.push_back(std::uniform_real_distribution(-1.0f, 1.0f)(random));
    const fp32_tensor fused = model.run({{"x", x}})["r"];
    ASSERT_FALSE(fused.values.empty()) << model.error;
    VELTGraphContextEnableSignposts(model.context(), 1);
    // The second run uses the same model and input, so only the trace marks can make a difference.
    EXPECT_EQ(model.run({{"x", x}})["r"], fused) << model.kernels();
  }
}

// Layers with dynamic image sizes, and activations that are only fused at run time.
TEST(JoinedActivation, HasTheSameBitsAsItsOperations) {
  for (const char* const activation : {"relu(x: c)", "relu6(x: c)", "leaky_relu(x: c, alpha: 0.3)", "silu(x: c)",
                                       "sigmoid(x: c)", "gelu(x: c)"})
    for (const char* const groups : {"1", "8"}) {
      // Input channels per group: all 8 inputs for a single group, or 1 for 8 groups, where each
      // group has 5 of the 40 outputs.
      const int64_t inputs = *groups == '1' ? 8 : 1;
      text_model model("function main(x: fp32[?, 8, ?, ?]) opset tza18 {\n  const w = fp32[40, " +
                       std::to_string(inputs) + ", 3, 3]" + random_list(40 * 9 * inputs, 1, -0.5f) +
                       "\n  c = conv(x: x, weight: w, pad_type: \"same\", groups: " + groups + ")\n  a = " +
                       activation + "\n  y = abs(x: a)\n  return y\n}");
      ASSERT_TRUE(model.ready()) << model.error;
      fp32_tensor x{{2, 8, 37, 41}, {}};
      std::mt19937 random(6);
      while (x.values.size() < 2 * 8 * 37 * 41) x.values.push_back(std::uniform_real_distribution(-1.0f, 1.0f)(random));
      const fp32_tensor fused = model.run({{"x", x}})["y"];
      ASSERT_FALSE(fused.values.empty()) << model.error;
      // The convolution and the activation share memory.
      const auto bytes = static_cast<int64_t>(fused.values.size() * sizeof(float));
      // The result has 2 * 40 * 37 * 41 values, which are 485440 bytes. Separate tensors for the
      // convolution and the activation would need twice as much, so a limit of 1.5 times shows
      // that there is only one.
      EXPECT_LT(VELTGraphContextGetWorkspaceSize_v2(model.context(), "main"), bytes * 3 / 2) << activation;
      VELTGraphContextEnableSignposts(model.context(), 1);
      EXPECT_EQ(model.run({{"x", x}})["y"], fused) << activation << groups;
    }
}

// Transposed layers skip the zeros between the input elements, unless the zeros affect the result.
TEST(JoinedExpansion, HasTheSameBitsAsItsOperations) {
  // The last case repeats the sizes of the first, but has an infinite weight. Infinity times zero
  // is NaN, so there the zeros between the elements do affect the result and can't be skipped.
  const struct {
    int64_t inputs, outputs, groups, window, step;
    const char* sizes;
    const char* last_weight = "0.5";
  } cases[] = {{9, 40, 1, 2, 2, "7, 6"}, {6, 10, 2, 4, 2, "?, 6"},  {8, 3, 1, 4, 2, "7, 6"}, {5, 5, 5, 3, 3, "7, 6"},
               {3, 2, 1, 1, 2, "7, 6"},  {4, 9, 1, 16, 5, "?"},    {9, 9, 1, 2, 2, "7, 6", "inf"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto n = [](int64_t x) { return std::to_string(x); };
    const bool is_row = std::string(c.sizes) == "?";
    const auto repeat_per_axis = [&](int64_t x) { return is_row ? n(x) : n(x) + ", " + n(x); };
    const int64_t count = c.inputs * c.outputs / c.groups * c.window * (is_row ? 1 : c.window);
    std::string weights = random_list(count, 1, -0.5f);
    // Replaces everything after the last space, which is the last number and the closing bracket.
    // This needs at least two weights.
    weights.replace(weights.rfind(' ') + 1, std::string::npos, c.last_weight + std::string("}"));
    text_model model("function main(x: fp32[2, " + n(c.inputs) + ", " + c.sizes +
                     "]) opset tza18 {\n  a = abs(x: x)\n  t = conv_transpose(x: a, weight: fp32[" + n(c.inputs) +
                     ", " + n(c.outputs / c.groups) + ", " + repeat_per_axis(c.window) + "]" + weights +
                     ", groups: " + n(c.groups) + ", strides: [" + repeat_per_axis(c.step) +
                     "], pad_type: \"same\")\n  r = abs(x: t)\n  return r\n}");
    ASSERT_TRUE(model.ready()) << model.error;
    // Both operations stay in the graph. Whether they are joined is only decided when the model
    // runs.
    EXPECT_NE(model.kernels().find("CONV_TRANS_EXPAND_INPUT CONV_VERSION_2"), std::string::npos) << model.kernels();
    fp32_tensor x{{2, c.inputs, 7, 6}, {}};
    if (is_row) x.sizes.pop_back();
    // 14 is 2 images * 7 rows, or 7 elements if there is one axis. The subtraction of 5.3 from an
    // integer never gives zero, so all zeros in the expanded input come from the expansion.
    for (int64_t i = 0; i < 14 * c.inputs * (is_row ? 1 : 6); ++i) x.values.push_back(float(i * 7 % 13) - 5.3f);
    const fp32_tensor fused = model.run({{"x", x}})["r"];
    VELTGraphContextEnableSignposts(model.context(), 1);
    const fp32_tensor unfused = model.run({{"x", x}})["r"];
    // The marks must be off again, so that the measured run may join operations like the first
    // one.
    VELTGraphContextEnableSignposts(model.context(), 0);
    std::vector<std::byte> times(VELTGraphGetPerformanceDataSize(model.graph()));
    VELTGraphContextEnablePerformanceData(model.context(), times.size(), times.data());
    const fp32_tensor measured = model.run({{"x", x}})["r"];
    // The bytes are compared because a NaN doesn't equal itself. The sizes are asserted first, so
    // that memcmp doesn't read past the end of the shorter result.
    for (const fp32_tensor& result : {unfused, measured}) {
      ASSERT_EQ(fused.values.size(), result.values.size());
      EXPECT_EQ(std::memcmp(fused.values.data(), result.values.data(), fused.values.size() * sizeof(float)), 0);
    }
    // A joined operation still has to be counted exactly once, even though it isn't executed on
    // its own.
    for (uint64_t op = 0; op < VELTGraphGetOperationCount(model.graph()); ++op)
      EXPECT_EQ(VELTGraphContextPerformanceDataGetExecutionCount(model.context(), nullptr, op), 1) << op;
  }
}

}  // namespace
}  // namespace velt::test
