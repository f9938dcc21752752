// Small networks of common architectures, as people write them and as exporters write them. The results are compared
// with a plain computation in double precision.
#include "tests/support/networks.h"
#include "tests/support/reference.h"

#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <gtest/gtest.h>

namespace velt::test {
namespace {

// Runs small networks through the compiled library and through `reference::run` on the same random
// inputs, and requires nearly equal outputs. Both tests obtain a program, one from the builders in
// `networks` and the other by parsing text, and pass it to `expect_reference` with the input sizes
// of each run. That function compiles the program once and calls `run_and_compare` for each run in
// a single context, so later runs meet the state that earlier sizes left there. The operator
// context is made on first use and then shared by all programs.
std::shared_ptr<const QEF::QEFContext> all_operators() {
  static const auto context = [] {
    const auto made = QEF::QEFContext::Make();
    RegisterOpsets(*made);
    return made;
  }();
  return context;
}

using input_sizes = std::vector<std::vector<int64_t>>;        // sizes of each input

// Executes "main" with random inputs, and compares its outputs with the reference.
void run_and_compare(const QEF::IRFunction& main, velt_graph_context_t context, const input_sizes& input_sizes) {
  // Outputs come first in `memory`, `sizes`, `shapes` and `arguments`, so input i is at index
  // `outputs + i`.
  const size_t outputs = main.GetBlock().GetOutputs().size();

  reference::tensors inputs;
  // The fixed seed gives the same inputs in each execution of the test, so a failure can be
  // reproduced.
  std::mt19937 random(7);
  std::vector<std::vector<float>> memory(outputs + input_sizes.size());
  // Each shape points to room for 8 sizes, so an input may have at most 8 dimensions. The vectors
  // get their final length here because `shapes` keeps pointers into them.
  std::vector<std::vector<uint64_t>> sizes(memory.size(), std::vector<uint64_t>(8));
  std::vector<velt_graph_shape_t> shapes(memory.size());
  for (size_t i = 0; i < input_sizes.size(); ++i) {
    reference_tensor x(input_sizes[i]);
    // Maps 32 random bits to [-1, 1]: 0 becomes -1, and 2^31 becomes 0. The arithmetic is done in
    // `float`, so the conversion to `memory` below loses nothing and both computations start from
    // equal numbers.
    for (double& value : x.values) value = static_cast<float>(random()) * 0x1p-31f - 1;
    memory[outputs + i].assign(x.values.begin(), x.values.end());
    std::ranges::copy(x.sizes, sizes[outputs + i].begin());
    shapes[outputs + i] = {x.sizes.size(), sizes[outputs + i].data()};
    // The reference finds inputs by name, the library by position. `x` can be moved only now,
    // after its values and sizes were copied.
    inputs.emplace(main.GetInputs()[i].GetName(), std::move(x));
  }
  // The reference runs first because its results determine how large the output buffers must be.
  const std::vector<reference_tensor> wanted = reference::run(main, inputs);
  std::vector<velt_graph_argument_t> arguments;
  for (size_t i = 0; i < outputs; ++i) memory[i].resize(wanted[i].values.size());
  // Pointers are taken after the outputs were resized, since resizing may move their elements.
  for (std::vector<float>& values : memory) arguments.push_back({values.data(), values.size() * sizeof(float)});

  // Only a negative result is a refusal. Positive ones also occur for accepted shapes, for example
  // if sizes depend on values.
  EXPECT_GE(VELTGraphContextSetDynamicShapes_v2(context, "main", shapes.size(), shapes.data()), 0);
  EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", arguments.size(), arguments.data(), 0, nullptr), 0);
  // The tolerance is absolute near 0 and relative for large values: 2e-5 for a wanted 0, and about
  // 2e-3 for 100. The first mismatch ends this run, but the caller continues with the next one.
  for (size_t i = 0; i < outputs; ++i)
    for (size_t k = 0; k < memory[i].size(); ++k)
      ASSERT_NEAR(memory[i][k], wanted[i].values[k], 2e-5 * (1 + std::abs(wanted[i].values[k])))
          << "output " << i << ", element " << k;
}

// Executes a program in one context, once for each element of `runs`.
void expect_reference(const QEF::IRProgram& program, const std::vector<input_sizes>& runs) {
  const velt_graph_t graph = GraphCompile(program, "main", {});
  ASSERT_TRUE(graph.data);
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  for (const input_sizes& sizes : runs) run_and_compare(*program.FindFunction("main"), context, sizes);
  // The context was made from the graph, so it is destroyed before the graph's memory is freed.
  // That memory belongs to the caller.
  VELTGraphContextDestroy_v2(context);
  std::free(const_cast<void*>(graph.data));
}

TEST(Networks, AnswerWhatTheirSumsSay) {
  const auto c = all_operators();
  // The outer braces list runs, the next ones the inputs of a run, and the innermost ones the
  // sizes of an input.
  expect_reference(*networks::residual_images(c, 2, 32, 8, {1, 2}, 10), {{{2, 3, 32, 32}}});
  expect_reference(*networks::mobile_images(c, 1, 64, 2, 10), {{{1, 3, 64, 64}}});
  expect_reference(*networks::encoder(c, 9, 16, 4, 2), {{{9, 16}}});
  // The three inputs have to be in the order in which `main` declares them.
  expect_reference(*networks::decoder_step(c, 7, 16, 4, 2, 11), {{{8, 7, 4}, {8, 7, 4}, {1, 16}}});
  expect_reference(*networks::speech(c, 6, 5, 8, 4), {{{6, 1, 5}}});
  expect_reference(*networks::text_detector(c, 32, 4), {{{1, 3, 32, 32}}});
  expect_reference(*networks::segmentation(c, 16, 4, 2, 3), {{{1, 3, 16, 16}}});
}

struct exported_model {
  const char* text;                                   // program text after "function main("
  std::vector<input_sizes> runs;
};

// Exported models compute shapes from shapes, have dynamic sizes, use tensors in place of numbers, and contain layers
// that cancel each other.
const exported_model exported_models[] = {
    {R"(x: fp32[?, 3, ?, ?]) opset tza18 {
    const weight = fp32[4, 3, 3, 3]{0.1}
    p = pad(x: x, pad: [0, 0, 0, 0, 0, 1, 0, 1])
    c = conv(x: p, weight: weight, strides: [2, 2], pad_type: "valid")
    h = add(x: c, y: 3.0)
    r = relu6(x: h)
    m = mul(x: c, y: r)
    a = real_div(x: m, y: 6.0)
    s = shape(x: a)
    n = gather(x: s, indices: [0], axis: 0)
    const rest = [-1]
    t = concat(values: (n, rest), axis: 0)
    y = reshape(x: a, shape: t)
    return y
})",
     {{{2, 3, 8, 6}}, {{1, 3, 9, 9}}, {{3, 3, 2, 4}}}},
    {R"(x: fp32[?, ?, 8]) opset tza18 {
    const w = fp32[8, 8]{0.2}
    s = shape(x: x)
    b = slice_by_index(x: s, begin: [0], end: [1])
    l = slice_by_index(x: s, begin: [1], end: [2])
    const heads = [2, 4]
    split = concat(values: (b, l, heads), axis: 0)
    q0 = linear(x: x, weight: w)
    q1 = reshape(x: q0, shape: split)
    q = transpose(x: q1, perm: [0, 2, 1, 3])
    k1 = reshape(x: x, shape: split)
    k = transpose(x: k1, perm: [0, 2, 3, 1])
    v = transpose(x: k1, perm: [0, 2, 1, 3])
    qs = shape(x: q)
    d = gather(x: qs, indices: [3], axis: 0)
    df: fp32[1] = cast(x: d)
    root = sqrt(x: df)
    scores = matmul(x: q, y: k)
    scaled = real_div(x: scores, y: root)
    p = softmax(x: scaled, axis: -1)
    o1 = matmul(x: p, y: v)
    o = transpose(x: o1, perm: [0, 2, 1, 3])
    const width = [8]
    joined = concat(values: (b, l, width), axis: 0)
    y = reshape(x: o, shape: joined)
    return y
})",
     {{{1, 5, 8}}, {{3, 2, 8}}, {{2, 9, 8}}}},
    {R"(x: fp32[?, 6]) opset tza18 {
    m = reduce_mean(x: x, axes: [-1], keep_dims: true)
    c = sub(x: x, y: m)
    q = pow(x: c, y: 2.0)
    v = reduce_mean(x: q, axes: [-1], keep_dims: true)
    e = add(x: v, y: 0.001)
    s = sqrt(x: e)
    n = real_div(x: c, y: s)
    const gamma = [1.0, 2.0, 3.0, 4.0, 5.0, 6.0]
    g = mul(x: n, y: gamma)
    r = real_div(x: g, y: 1.4142135)
    f = erf(x: r)
    o = add(x: f, y: 1.0)
    h = mul(x: g, y: o)
    y = mul(x: h, y: 0.5)
    return y
})",
     {{{4, 6}}, {{1, 6}}}},
    {R"(x: fp32[?, 4, ?]) opset tza18 {
    a = transpose(x: x, perm: [2, 0, 1])
    b = transpose(x: a, perm: [1, 2, 0])
    c = add(x: b, y: 0.0)
    d = mul(x: c, y: 1.0)
    e = expand_dims(x: d, axes: [1])
    f = squeeze(x: e, axes: [1])
    g: fp32[?, 4, ?] = cast(x: f)
    s = shape(x: x)
    h = reshape(x: g, shape: s)
    i = identity(x: h)
    return i
})",
     {{{2, 4, 3}}, {{1, 4, 1}}}},
    {R"(x: fp32[1, 2, ?, ?]) opset tza18 {
    const down = fp32[3, 2, 3, 3]{0.3}
    const back = fp32[2, 3, 1, 1]{-0.2}
    const slope = fp32{0.5}
    c = conv(x: x, weight: down, strides: [2, 2], pad_type: "custom", pad: [1, 1, 1, 1])
    r = relu(x: c)
    h = mul(x: r, y: slope)
    b = conv(x: h, weight: back, pad_type: "valid")
    s = shape(x: x)
    t = slice_by_index(x: s, begin: [2], end: [4])
    u = resize(x: b, shape: t, resized_dims: uint32{2}, interpolation_mode: "LINEAR", sampling_mode: "UNALIGN_CORNERS")
    j = concat(values: (x, u), axis: 1)
    k = add(x: u, y: x)
    return j, k
})",
     {{{1, 2, 8, 6}}, {{1, 2, 5, 7}}, {{1, 2, 1, 1}}}}};

TEST(Networks, RunAsExportersWriteThem) {
  for (const exported_model& model : exported_models) {
    // Failures are reported from shared helper functions, so the trace is what tells which model
    // was running.
    SCOPED_TRACE(model.text);
    const auto options = QEF::ParserOptions::Make();
    const std::string text = std::string("qef 1\nfunction main(") + model.text + "\n";
    const auto program = QEF::Text::ParseProgram(all_operators(), *options, text);
    // A model that can't be parsed ends the whole test, whereas a mismatch inside
    // `expect_reference` lets the next model run.
    ASSERT_TRUE(program) << options->GetError();
    // For example, the first model pads its 8 x 6 images to 9 x 7, and the convolution with stride
    // 2 leaves 4 x 3 in 4 channels. The reshape to [2, -1] then gives 2 x 48.
    expect_reference(*program, model.runs);
  }
}

}  // namespace
}  // namespace velt::test
