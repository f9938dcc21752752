// Products of a matrix with few rows: the kernels that models are compiled to, their results, and invalid graphs.
#include "graph/ir/options.h"
#include "ops/matmul/records.h"
#include "ops/matvec/records.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/support/damaged_graph.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/messages.h"
#include "tests/support/small_memory.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

// Returns small integers, so that all sums are exact.
fp32_tensor integer_tensor(std::vector<int64_t> sizes, int seed) {
  // The sizes are moved into the tensor first, so the count below must be taken from there and not
  // from the parameter.
  fp32_tensor tensor{std::move(sizes), {}};
  const auto count = std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>());
  // The values are from -4 to 4. A seed of 1 starts with -3, 4, 2. The seed also changes the step
  // between values, so tensors with different seeds aren't just shifted copies.
  for (int64_t i = 0; i < count; ++i)
    tensor.values.push_back(static_cast<float>((i * 7 + seed * i / 3 + seed) % 9 - 4));
  return tensor;
}

std::string join(const auto& values) {
  std::string text;
  // For floats, to_string() writes six decimals. This is exact for the integers and sixteenths in
  // these tests, so a literal in a model has the same values as the tensor here.
  for (const auto n : values) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return text;
}
std::string literal(const fp32_tensor& tensor, const std::string& type = "fp32") {
  return type + "[" + join(tensor.sizes) + "]{" + join(tensor.values) + "}";
}

// Computes the expected results in the plainest way. All dimensions of `x` but the last are taken
// as rows, and the result is flat, so one function serves inputs of any rank. `bias` may be null.
std::vector<float> multiply_rows(const fp32_tensor& x, const fp32_tensor& w, bool w_is_nk,
                                 const fp32_tensor* bias = {}) {
  const size_t k = size_t(w.sizes[w_is_nk ? 1 : 0]), n = size_t(w.sizes[w_is_nk ? 0 : 1]);
  std::vector<float> y;
  // `row` is the offset of a row, not its number. An `x` without values has no rows and gives an
  // empty result.
  for (size_t row = 0; row < x.values.size(); row += k)
    for (size_t j = 0; j < n; ++j) {
      double sum = bias ? bias->values[j] : 0;
      // Adds in double and rounds once at the end, so the reference is at least as precise as a
      // kernel that computes in fp32.
      for (size_t i = 0; i < k; ++i) sum += double(x.values[row + i]) * w.values[w_is_nk ? j * k + i : i * n + j];
      y.push_back(static_cast<float>(sum));
    }
  return y;
}

// Runs three layers on inputs of many shapes: constant weights stored as [n, k] with a bias,
// constant weights stored as [k, n], and weights that are passed at run time.
TEST(Matvec, RowsOfAnyShape) {
  const std::vector<std::vector<int64_t>> shapes = {{37},       {1, 37},       {1, 1, 37}, {2, 37},    {15, 37},
                                                    {1, 5, 37}, {1, 1, 3, 37}, {0, 37},    {4, 3, 37}, {16, 37}};
  const fp32_tensor nk = integer_tensor({21, 37}, 5), kn = integer_tensor({37, 21}, 6), bias = integer_tensor({21}, 3);
  for (const auto& sizes : shapes) {
    SCOPED_TRACE(join(sizes));
    text_model model("function main(x: fp32[" + join(sizes) + "], v: fp32[21, 37]) opset tza18 {\nconst w = " +
                     literal(nk) + "\nconst u = " + literal(kn) + "\na = linear(x: x, weight: w, bias: " +
                     literal(bias) + ")\nb = matmul(x: x, y: u)\nc = linear(x: x, weight: v)\nreturn a, b, c }");
    // Multiplies all sizes but the last: {37} is one row, {4, 3, 37} are 12, and {0, 37} has none.
    const int64_t rows = std::accumulate(sizes.begin(), sizes.end() - 1, int64_t{1}, std::multiplies<>());
    // Of the shapes above, those with 12 and 16 rows get a matrix product. 15 rows are an
    // exception and still use the matrix-vector kernel.
    const std::string kernel = rows < 12 || rows == 15 ? "MATVEC_NEON" : "MATMUL_INTEL64";
    EXPECT_EQ(model.kernels(), kernel + " " + kernel + " " + kernel);        // no kernel transposes weights
    const fp32_tensor x = integer_tensor(sizes, 1), v = integer_tensor({21, 37}, 8);
    auto results = model.run({{"x", x}, {"v", v}});
    // Compares without a tolerance, which works because sums of small integers are exact in fp32
    // in whatever order a kernel adds them.
    EXPECT_EQ(results["a"].values, multiply_rows(x, nk, true, &bias)) << model.error;
    EXPECT_EQ(results["b"].values, multiply_rows(x, kn, false));
    EXPECT_EQ(results["c"].values, multiply_rows(x, v, true));
  }
}

// Layers with weights that are marked as pruned become matrix-vector products even if the number of rows is unknown.
// These weights are dense, so they aren't encoded.
TEST(Matvec, UnknownSizes) {
  const fp32_tensor w = integer_tensor({21, 37}, 5);
  text_model model("function main(x: fp32[?, 3, 37]) opset tza18 {\nconst w = " + literal(w) +
                   " with (m2a_attr: list(\"VELT_pruned\"))\ny = linear(x: x, weight: w)\nreturn y }");
  EXPECT_EQ(model.kernels(), "MATVEC_NEON_DYNAMIC") << model.error;
  // One compiled model has to serve 12 rows, none and 3. The comparison includes the sizes, so an
  // empty batch must still give a result of {0, 3, 21}.
  for (const int64_t batches : {4, 0, 1}) {
    const fp32_tensor x = integer_tensor({batches, 3, 37}, 1);
    EXPECT_EQ(model.run({{"x", x}})["y"], (fp32_tensor{{batches, 3, 21}, multiply_rows(x, w, true)})) << model.error;
  }
}

TEST(Matvec, PrunedWeightsAreEncoded) {
  fp32_tensor w{{40, 64}, std::vector<float>(40 * 64)}, transposed{{64, 40}, std::vector<float>(40 * 64)};
  // Sets one weight in 11, at most 233 of 2560, so that the encoded matrix is much smaller than
  // the dense one. Some of these weights are 0 as well, because i % 5 can be 2.
  for (size_t i = 0; i < 40 * 64; i += 11)
    w.values[i] = transposed.values[i % 64 * 40 + i / 64] = static_cast<float>(i % 5) - 2;
  const fp32_tensor bias = integer_tensor({40}, 3);
  const std::string pruned_option = " with (m2a_attr: list(\"VELT_pruned\"))";
  for (const std::string sizes : {"1, 64", "?, 3, 64"}) {
    text_model model("function main(x: fp32[" + sizes + "]) opset tza18 {\nconst w = " + literal(w) + pruned_option +
                     "\ny = linear(x: x, weight: w, bias: " + literal(bias) + ")\nreturn y }");
    EXPECT_EQ(model.kernels(), "SPARSE_MATVEC_GENERIC") << model.error;
    // The open size needs a number at run time. 4 batches of 3 rows also check that the encoded
    // kernel handles more than one row.
    const fp32_tensor x =
        integer_tensor(sizes == "?, 3, 64" ? std::vector<int64_t>{4, 3, 64} : std::vector<int64_t>{1, 64}, 1);
    EXPECT_EQ(model.run({{"x", x}})["y"].values, multiply_rows(x, w, true, &bias)) << model.error;
  }
}

// The encoded weights would be larger than the dense ones, so these are used, without a message.
TEST(Matvec, FewPrunedWeightsAreNotEncoded) {
  // Has to exist before the model is compiled, because a message about the encoding would be
  // written then.
  LogCapture log;
  const fp32_tensor w{{2, 4}, {0, 0, 3, 0, 0, 0, 0, 2}};
  text_model model("function main(x: fp32[1, 4]) opset tza18 {\nconst w = " + literal(w) +
                   " with (m2a_attr: list(\"VELT_pruned\"))\ny = linear(x: x, weight: w)\nreturn y }");
  EXPECT_EQ(model.run({{"x", integer_tensor({1, 4}, 1)}})["y"].values,
            multiply_rows(integer_tensor({1, 4}, 1), w, true))
      << model.error;
  EXPECT_EQ(log.take(), "");
}

// Layers with the same input become one product with 21 + 30 = 51 columns, whose result two copies
// take apart. This is expected if neither layer has a bias or if both have constant ones. Biases
// passed as arguments, or a bias of just one layer, keep the products apart.
TEST(Matvec, JoinsLayersOfTheSameRows) {
  const fp32_tensor a = integer_tensor({21, 37}, 5), b = integer_tensor({30, 37}, 2), c = integer_tensor({21}, 1),
                    d = integer_tensor({30}, 3);
  const struct { std::string biases[2]; const char* kernels; bool has_bias; } cases[] = {
      {{"", ""}, "MATVEC_NEON COPY_GENERIC COPY_GENERIC", false},
      {{", bias: " + literal(c), ", bias: " + literal(d)}, "MATVEC_NEON COPY_GENERIC COPY_GENERIC", true},
      {{", bias: v", ", bias: u"}, "MATVEC_NEON MATVEC_NEON", true},
      {{"", ", bias: " + literal(d)}, "MATVEC_NEON MATVEC_NEON", false}};
  for (const auto& each : cases) {
    text_model model("function main(x: fp32[5, 37], v: fp32[21], u: fp32[30]) opset tza18 {\nconst a = " + literal(a) +
                     "\nconst b = " + literal(b) + "\np = linear(x: x, weight: a" + each.biases[0] +
                     ")\nq = linear(x: x, weight: b" + each.biases[1] + ")\nreturn p, q }");
    EXPECT_EQ(model.kernels(), each.kernels) << model.error;
    const fp32_tensor x = integer_tensor({5, 37}, 1);
    // `v` and `u` get the values of the constant biases, so the same expected results hold for
    // both kinds. A case that doesn't use them ignores them.
    auto results = model.run({{"x", x}, {"v", c}, {"u", d}});
    EXPECT_EQ(results["p"].values, multiply_rows(x, a, true, each.has_bias ? &c : nullptr));
    // `has_bias` is about the first layer. Whether the second one has a bias follows from its
    // text.
    EXPECT_EQ(results["q"].values, multiply_rows(x, b, true, each.biases[1].empty() ? nullptr : &d));
  }
  // The second layer can't be merged with the first one, whose result is its weights.
  text_model chain("function main(x: fp32[2, 2], w: fp32[2, 2]) opset tza18 {\np = linear(x: x, weight: w)\n"
                   "q = linear(x: x, weight: p)\nreturn p, q }");
  // The weights of the first layer are the identity, so p equals x. Then q is x times its own
  // transpose: 1 * 1 + 2 * 2 = 5, 1 * 3 + 2 * 4 = 11 and 3 * 3 + 4 * 4 = 25.
  EXPECT_EQ(chain.run({{"x", {{2, 2}, {1, 2, 3, 4}}}, {"w", {{2, 2}, {1, 0, 0, 1}}}})["q"].values,
            (std::vector<float>{5, 11, 11, 25}));
}

// For devices, most layers with the same input are merged. The size of a merged bias must be known.
TEST(Matvec, LayersWithBiasesOfOpenSizeStayApart) {
  text_model model(
      "function main(x: fp32[3, 2], b: fp32[?], c: fp32[?]) opset tza18 {\n"
      "p = linear(x: x, weight: fp32[2, 2]{1}, bias: b)\n"
      "q = linear(x: x, weight: fp32[2, 2]{2}, bias: c)\nreturn p, q }",
      {.target = 1009, .runs_on_other_target = true});
  auto results = model.run({{"x", {{3, 2}, std::vector<float>(6, 1)}}, {"b", {{2}, {1, 2}}}, {"c", {{2}, {3, 4}}}});
  // A row of two ones times weights of 1 is 2, plus the bias {1, 2} is {3, 4}. With weights of 2
  // and the bias {3, 4}, it is {7, 8}. Biases that were mixed up would show here.
  EXPECT_EQ(results["p"].values, (std::vector<float>{3, 4, 3, 4, 3, 4})) << model.error;
  EXPECT_EQ(results["q"].values, (std::vector<float>{7, 8, 7, 8, 7, 8}));
}

// Computes the same layer in half precision in two ways: as an fp32 model that the compiler
// converts, and as a model written in fp16 with casts around the layer.
TEST(Matvec, HalfPrecision) {
  constexpr int64_t k = 512, n = 70;
  // Multiples of 1/16 from -0.25 to 0.25 are exact in fp16. So the inputs carry no error, and the
  // sums of 512 products stay within 32, far from the largest fp16 number.
  const auto sixteenths = [](std::vector<int64_t> sizes, int seed) {
    fp32_tensor tensor = integer_tensor(std::move(sizes), seed);
    for (float& x : tensor.values) x /= 16;
    return tensor;
  };
  const fp32_tensor w = sixteenths({n, k}, 5), bias = sixteenths({n}, 3);
  for (const int64_t rows : {1, 7}) {
    const fp32_tensor x = sixteenths({rows, k}, 2);
    const std::vector<float> exact = multiply_rows(x, w, true, &bias);
    // `type` is used for the weights, the bias and the input of the layer. `result` is the last
    // operation, which has to return fp32 in both models so that they can be compared alike.
    const auto text = [&](const std::string& type, const std::string& result) {
      return "function main(x: fp32[" + std::to_string(rows) + ", 512]) opset tza18 {\nconst w = " + literal(w, type) +
             "\nh: " + type + "[" + std::to_string(rows) + ", 512] = cast(x: x)\np = linear(x: h, weight: w, bias: " +
             literal(bias, type) + ")\ny: fp32[" + std::to_string(rows) + ", 70] = " + result + "\nreturn y }";
    };
    model_settings fp16_settings;
    fp16_settings.downconvert_mode = VELTDataTypeFloat16;
    text_model converted(text("fp32", "identity(x: p)"), fp16_settings), fp16_model(text("fp16", "cast(x: p)"));
    for (text_model* model : {&converted, &fp16_model}) {
      const std::vector<float> y = model->run({{"x", x}})["y"].values;
      // The loop below indexes `exact` with positions of `y`, and a failed run returns no values,
      // so the sizes must agree first.
      ASSERT_EQ(y.size(), exact.size()) << model->error;
      // The tolerance grows with the result, as the rounding of fp16 does: its 11 significant bits
      // give a relative error of up to about 0.0005. The 1 leaves room for results near 0.
      for (size_t i = 0; i < y.size(); ++i) EXPECT_NEAR(y[i], exact[i], 1e-3 * (1 + std::fabs(exact[i])));
    }
  }
}

// --- Other targets ----------------------------------------------------------------------------------

// Returns the kernels, the sizes and row stride of the weights, and the size of the workspace, if there is one. For
// matrix products, returns only the kernels.
std::string describe_compiled(const std::string& text, int32_t target) {
  model_settings settings;
  settings.target = target;
  const text_model model(text, settings);
  // Returns the error in place of a description, so that a failed comparison shows why the model
  // didn't compile.
  if (!model.graph().data) return model.error;
  GraphView view;
  init_graph_view(view, model.graph().data, model.graph().size);
  // The product is the last operation. A transposition of weights that are known only at run time
  // comes before it.
  const IR::SerializedOperationV3& op = view.operations.back();
  // The operands are the outputs, then the vector, then the weights. With a workspace there are
  // two outputs, so the index has to be counted from output_count.
  const TensorShape w = get_tensor_shape(view, get_op_tensor(view, op, op.output_count + 1));
  if (model.kernels().starts_with("MATMUL")) return model.kernels();
  std::string result = model.kernels() + " " + std::to_string(w.sizes[0]) + "x" + std::to_string(w.sizes[1]);
  // The row stride counts elements. It is left out if the tensor has no strides, which means that
  // its rows are contiguous.
  if (w.strides) result += " every " + std::to_string(w.strides[0]);
  // The workspace is the second output, a tensor whose first size is its number of bytes.
  if (op.output_count > 1)
    result += " and " + std::to_string(get_tensor_sizes(view, get_op_tensor(view, op, 1))[0]) + " bytes";
  return result;
}

TEST(Matvec, OtherMachines) {
  const std::string w = literal(integer_tensor({100, 40}, 1)), small = literal(integer_tensor({15, 40}, 1)),
                    half_w = literal(integer_tensor({100, 40}, 1), "fp16");
  const auto layer = [](int rows, const std::string& weights, const std::string& type = "fp32") {
    return "function main(x: " + type + "[" + std::to_string(rows) + ", 40]) opset tza18 {\nconst w = " + weights +
           "\ny = linear(x: x, weight: w)\nreturn y }";
  };
  const std::string computed_weights = "function main(x: fp32[2, 40], w: fp32[100, 40]) opset tza18 {\n"
                           "y = linear(x: x, weight: w)\nreturn y }";
  // Rows are padded to whole blocks: 100 floats have 400 bytes and take 448 (every 112) or 512
  // (every 128). The workspaces are a bias of zeros, 100 * 4 = 400 or 15 * 4 = 60 bytes, or 64
  // bytes for each of the 40 inputs, 2560. With 4 rows, target 2004 prefers a matrix product, and
  // with 15 columns it falls back to the NEON kernel.
  const struct { int32_t target; std::string text, expected; } cases[] = {
      {10, layer(2, w), "MATVEC_NEON 100x40"},
      {1008, layer(15, w), "MATVEC_NEON 40x100 every 128 and 400 bytes"},
      {1009, layer(2, w), "MATVEC_VXA1 40x100 every 112 and 2560 bytes"},
      {1010, layer(2, w), "MATVEC_VXA2 40x100 every 128"},
      {2004, layer(2, w), "MATVEC_VXA3 40x100 every 128"},
      {2004, layer(4, w), "MATMUL_VXA3"},
      {2004, layer(2, small), "MATVEC_NEON 40x15 every 32 and 60 bytes"},
      {2004, computed_weights, "TRANSPOSE2D_VXA3 MATVEC_VXA3 40x100"},
      {2012, layer(2, w), "MATVEC_SME2 40x100 every 128 and 400 bytes"},
      {2012, layer(2, half_w, "fp16"), "MATVEC_VXA3 40x100 every 128"}};
  for (const auto& each : cases) EXPECT_EQ(describe_compiled(each.text, each.target), each.expected) << each.target;
}

// The matrix-vector products of other targets can run here: only the layout of the weights differs.
TEST(Matvec, RunsWhatOtherMachinesHave) {
  const fp32_tensor w = integer_tensor({100, 40}, 1), bias = integer_tensor({100}, 2), x = integer_tensor({3, 40}, 4);
  // Each target brings its own layout of the weights and its own workspace, and an open number of
  // rows adds the dynamic variants. The results must be the same in all ten combinations.
  for (const int32_t target : {1008, 1009, 1010, 2004, 2012})
    for (const std::string rows : {"3", "?"}) {
      model_settings settings;
      settings.target = target;
      const text_model model("function main(x: fp32[" + rows + ", 40]) opset tza18 {\nconst w = " + literal(w) +
                             " with (m2a_attr: list(\"VELT_pruned\", \"small_batch_size\"))\n" +
                             "y = linear(x: x, weight: w, bias: " + literal(bias) + ")\nreturn y }", settings);
      ASSERT_TRUE(model.kernels().starts_with("MATVEC")) << model.error;
      Context context(VELTGraphContextMake(model.graph()));
      uint64_t in[] = {3, 40}, out[2] = {};
      // The result comes first, as in run() below. Its sizes aren't known yet, so `out` offers
      // room for two of them, while `in` gives the real shape of the input.
      velt_graph_shape_t shapes[] = {{2, out}, {2, in}};
      ASSERT_EQ(VELTGraphContextSetDynamicShapes_v2(context, nullptr, 2, shapes), 0) << context.last_message;
      std::vector<float> y(300), values = x.values;
      EXPECT_EQ(context.run({bytes_of(y), bytes_of(values)}), 0) << model.kernels() << context.last_message;
      EXPECT_EQ(y, multiply_rows(x, w, true, &bias)) << model.kernels();
    }
}

// Some devices have kernels for the fp16 layers of recurrent networks that include the next operations. Pruned weights
// keep the first `kept_inputs` of every 8 inputs.
TEST(Matvec, RecurrentNetworksOfDevices) {
  // Writes a model around `body`, which can use x, w, b and c and must define y. With
  // `kept_inputs` of 0, the weights are dense and not marked as pruned. `rows` goes in front of
  // the size of the input: "?, 1, " makes it fp16[?, 1, 64].
  const auto layer = [](int64_t k, int64_t n, const std::string& body, int kept_inputs, const std::string& rows = "") {
    fp32_tensor w = integer_tensor({n, k}, 5);
    // The numbers of inputs are multiples of 8, so i % 8 is also the position within a group of 8
    // inputs, and the same inputs are kept in every row.
    for (size_t i = 0; i < w.values.size(); ++i)
      if (kept_inputs) w.values[i] = static_cast<int>(i % 8) < kept_inputs ? 1 : 0;
    const std::string size = "fp16[" + std::to_string(n) + "]";
    return "function main(x: fp16[" + rows + std::to_string(k) + "], b: " + size + ", c: fp16[2, " +
           std::to_string(n / 2) + "]) opset tza18 {\nconst w = " + literal(w, "fp16") +
           (kept_inputs ? " with (m2a_attr: list(\"VELT_pruned\"))" : "") + "\n" + body + "\nreturn y }";
  };
  const std::string with_bias = "y = linear(x: x, weight: w, bias: b)",
                    with_add = "p = linear(x: x, weight: w) y = add(x: b, y: p)",
                    without_bias = "y = linear(x: x, weight: w)",
                    chain = "p = linear(x: x, weight: w) q = reshape(x: p, shape: [2, 24]) r = add(x: q, y: c) "
                            "s = reshape(x: r, shape: [2, 24]) y = relu(x: s)";
  // The cases differ in little: the layer that gets a kernel of its own with 64 inputs gets the
  // general one with 112 inputs, without a bias or on target 1010. A bias that is added by a
  // separate operation counts like one of the layer.
  const struct { std::string text; const char* kernels; int32_t target = 1009; } cases[] = {
      {layer(64, 32, with_bias, 0), "MATVEC_WAVERNN_0"},
      {layer(64, 32, with_add, 0), "MATVEC_WAVERNN_0"},
      {layer(64, 32, without_bias, 0), "MATVEC_VXA1"},
      {layer(112, 32, with_bias, 0), "MATVEC_VXA1"},
      {layer(64, 32, with_bias, 0), "MATVEC_VXA2", 1010},
      {layer(64, 32, with_add, 1), "SPARSE_MATVEC_WAVERNN_2"},
      {layer(64, 32, without_bias, 2), "SPARSE_MATVEC_WAVERNN_0"},
      {layer(64, 32, without_bias, 2, "?, 1, "), "SPARSE_MATVEC_GENERIC"},    // for any number of rows
      {layer(64, 48, chain, 1), "SPARSE_MATVEC_WAVERNN_3"},
      // This encoding has no kernel for the chain.
      {layer(64, 48, chain, 3), "SPARSE_MATVEC_GENERIC"},
  };
  for (const auto& each : cases) {
    model_settings settings;
    settings.target = each.target;
    settings.predefined_optimizations = PredefinedOptimization::WaveRNN;
    const text_model model(each.text, settings);
    // Compares just the first kernel, because operations that it doesn't include follow it. If
    // there is no space, find() returns npos and substr() returns the whole text.
    EXPECT_EQ(model.kernels().substr(0, model.kernels().find(' ')), each.kernels) << model.error << model.kernels();
  }
}

// --- Invalid graphs ---------------------------------------------------------------------------------

TEST(Matvec, RefusesWhatDoesNotFit) {
  using shape = std::vector<int64_t>;
  // Calls a product whose result always has 2 rows and 3 columns and returns the status. A
  // broadcast operand is a single element with strides of 0, so even huge sizes stay within the 64
  // floats of its buffer.
  const auto run = [](const shape& x_sizes, const shape& w_sizes, uint8_t row_major, bool is_broadcast) {
    HandMadeGraph graph;
    auto* y = graph.output("y", VELTDataTypeFloat32, {2, 3});
    auto* x = graph.input("x", VELTDataTypeFloat32, x_sizes);
    auto* w = graph.input("w", VELTDataTypeFloat32, w_sizes);
    if (is_broadcast) x->strides = w->strides = {0, 0};
    velt_graph_matvec_variant_params params{};
    params.product.row_major = row_major;
    graph.call(0xb62, params, {y}, {x, w});
    std::vector<float> out(6), in(64, 1.0f), weights(64, 1.0f);
    return graph.run({out.data(), in.data(), weights.data()});
  };
  // With `row_major` the weights are [columns, inputs], otherwise [inputs, columns]. So {3, 4}
  // fits 4 inputs in the first order but not in the second, where it would take 3 inputs and give
  // 4 columns.
  EXPECT_EQ(run({2, 4}, {3, 4}, 1, false), 0);
  EXPECT_EQ(run({2, 4}, {4, 3}, 0, false), 0);
  EXPECT_EQ(run({2, 4}, {3, 4}, 0, false), -1);
  // The next two calls have one more row than the result, and vectors of 5 elements for weights
  // with 4 inputs.
  EXPECT_EQ(run({3, 4}, {3, 4}, 1, false), -1);
  EXPECT_EQ(run({2, 5}, {3, 4}, 1, false), -1);
  EXPECT_EQ(run({2, int64_t{1} << 50}, {3, int64_t{1} << 50}, 1, true), -1);       // the sum would take years
}

TEST(Matvec, DamagedRecordsDoNoHarm) {
  for (const std::string rows : {"3", "?"}) {
    // The weights are read by two operations in different roles: the linear layer turns 37 inputs
    // into 21 columns, and matmul turns these into 37 again. With "?", the shapes are also
    // computed at run time.
    const text_model model(
        "function main(x: fp32[" + rows + ", 37]) opset tza18 {\nconst w = " + literal(integer_tensor({21, 37}, 5)) +
        " with (m2a_attr: list(\"VELT_pruned\"))\ny = linear(x: x, " +
        "weight: w, bias: " + literal(integer_tensor({21}, 3)) + ")\nz = matmul(x: y, y: w)\nreturn z }");
    ASSERT_TRUE(model.ready()) << model.error;
    // Takes a graph through its whole life, from the context to its destruction, and returns true
    // only if it was executed. A graph may be refused when the context is made or later, during
    // execution.
    const auto run = [](velt_graph_t graph) {
      const velt_graph_context_t context = VELTGraphContextMakeWithLogging(graph, nullptr, nullptr);
      if (!context.data) return false;
      VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
      // Declared outside of any inner block so that it outlives the context, which uses it as its
      // allocator until it is destroyed.
      SmallMemory memory;
      memory.set_as_allocator(context);
      std::vector<float> values(3 * 37, 1);
      // `z` has neither sizes nor data, while `x` is described completely, as 3 rows of 37 ones.
      VELTTensor z{}, x{};
      x.data_type = VELTDataTypeFloat32;
      x.rank = 2;
      x.size[0] = 3, x.size[1] = 37;
      x.data = values.data();
      x.data_size_in_bytes = values.size() * sizeof(float);
      velt_graph_argument_t arguments[] = {{&z, sizeof z}, {&x, sizeof x}};
      const int status = VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr);
      // Runs whether or not the execution succeeded; the status was saved before.
      VELTGraphContextDestroy_v2(context);
      return status == 0;
    };
    run_damaged(model.graph(), run);
  }
}

// The weights are split into groups of columns, which are separate matrices. Each group has its own result matrix.
TEST(Matvec, GroupsOfColumns) {
  constexpr int64_t groups = 3, rows = 5, k = 37, columns = 8;
  HandMadeGraph graph;
  auto* y = graph.output("y", VELTDataTypeFloat32, {groups, rows, columns});
  auto* w = graph.input("w", VELTDataTypeFloat32, {groups, k, columns});
  // Has no dimension for the groups: all three weight matrices are multiplied by the same 5 rows.
  auto* x = graph.input("x", VELTDataTypeFloat32, {rows, k});
  matmul_dynamic_params params{};
  graph.call(0xb0e, params, {y}, {w, x});
  const fp32_tensor left = integer_tensor({rows, k}, 2), right = integer_tensor({groups, k, columns}, 5);
  std::vector<float> result(groups * rows * columns), expected, a = left.values, b = right.values;
  ASSERT_EQ(graph.run({result.data(), b.data(), a.data()}), 0);
  // Computes the expected results group by group and appends them, which gives the order [groups,
  // rows, columns] of the result. The weights of a group are 37 * 8 = 296 values, so group 2
  // starts at 592, and its result has 5 * 8 = 40 values.
  for (int64_t group = 0; group < groups; ++group) {
    const auto begin = right.values.begin() + group * k * columns;
    const std::vector<float> group_result = multiply_rows(left, {{k, columns}, {begin, begin + k * columns}}, false);
    expected.insert(expected.end(), group_result.begin(), group_result.end());
  }
  EXPECT_EQ(result, expected);
}

}  // namespace
}  // namespace velt::test
