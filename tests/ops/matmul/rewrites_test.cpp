// Rewrites of matrix products together with adjacent operations. The kernels change, but the results don't.
#include "graph/ir/options.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

// A model and the kernels it is compiled to. The texts are pasted into a function `main`, so
// `arguments` is a parameter list and `body` a list of statements.
struct rewrite_case {
  const char *name, *arguments, *body;     // the body contains the "return"
  // Names separated by spaces, compared as whole strings, so an additional kernel or another order
  // fails. Equal strings in both fields say that the names of the kernels stay, not that the
  // operations are untouched: a matrix product that gets other shapes keeps its name.
  const char *original_kernels, *rewritten_kernels;  // without and with rewrites
  // Applies to both models of a case, so it can't be the reason for a difference between them.
  uint32_t predefined = 0;
};

// GoogleTest finds this function by its argument type and uses it to print the parameter of a
// failed test. Without it, the message would show the bytes of the struct.
void PrintTo(const rewrite_case& c, std::ostream* out) { *out << c.name; }

// Returns small random values for all parameters of a model. Unknown sizes become 3.
text_model::arguments random_arguments(const std::string& parameters) {
  // The fixed seed gives a case the same inputs in each run, so that failures can be repeated.
  std::mt19937 random(1);
  text_model::arguments result;
  // Finds one fp32 parameter per round. Parameters of other types get no value. The inner loop
  // leaves `position` behind the closing bracket, where the next search starts.
  for (size_t position = 0; (position = parameters.find(": fp32[", position)) != std::string::npos;) {
    // The name lies between the last space and the colon. If no space precedes it, rfind() returns
    // npos, and npos + 1 wraps to 0, the start of the text.
    const size_t name = parameters.rfind(' ', position) + 1;
    fp32_tensor& tensor = result[parameters.substr(name, position - name)];
    // Skips the 7 characters of ": fp32[", so that `position` is at the first size.
    position += 7;
    // Reads one size per round and moves behind the next comma or bracket. "[?, 20, 64]" becomes
    // {3, 20, 64}; atoll() skips the space in front of a number and stops at the character behind
    // it.
    for (size_t end = parameters.find(']', position); position < end;
         position = parameters.find_first_of(",]", position) + 1)
      tensor.sizes.push_back(
          parameters[parameters.find_first_not_of(' ', position)] == '?' ? 3 : std::atoll(&parameters[position]));
    // A size of 0 gives no values at all. The initial value must be an int64_t, because its type
    // is the type in which the product is computed.
    const int64_t count = std::accumulate(tensor.sizes.begin(), tensor.sizes.end(), int64_t{1}, std::multiplies<>());
    // Multiples of 1/8 from -1 to 1: a remainder of 4 becomes 4 / 8 - 1 = -0.5. They are exact in
    // fp16 too, so casting the inputs loses nothing.
    for (int64_t i = 0; i < count; ++i) tensor.values.push_back(static_cast<float>(random() % 17) / 8 - 1);
  }
  return result;
}

class Rewrites : public ::testing::TestWithParam<rewrite_case> {};

// Compiles the same text twice, with and without the pass that repeats the rewrites, and compares
// first the kernels and then the results for the same inputs. The kernels show that a rewrite took
// place or was avoided, the results that it was correct.
TEST_P(Rewrites, KeepResults) {
  const rewrite_case& c = GetParam();
  std::string text = std::string("function main(") + c.arguments + ") opset tza18 {\n" + c.body + "\n}";
  // Replaces "@N" up to the closing brace by N numbers from -6 to 6: "{@3}" becomes "{-6.0, 1.0,
  // -5.0}". Each round removes one "@", so the loop ends when all constants are written out.
  for (size_t position; (position = text.find('@')) != std::string::npos;) {
    std::string numbers;
    const int count = std::atoi(&text[position + 1]);
    for (int i = 0; i < count; ++i) numbers += (i ? ", " : "") + std::to_string(i * 7 % 13 - 6) + ".0";
    text.replace(position, text.find('}', position) - position, numbers);
  }
  const text_model::arguments inputs = random_arguments(" " + std::string(c.arguments));
  model_settings settings;
  settings.predefined_optimizations = c.predefined;
  text_model rewritten(text, settings);
  // Must come after `rewritten` is compiled, because both models use the same settings object and
  // this is the one difference between them.
  settings.skipped_passes = {"repeat_until_no_change"};
  text_model original(text, settings);
  ASSERT_TRUE(original.ready() && rewritten.ready()) << original.error << rewritten.error;
  EXPECT_EQ(original.kernels(), c.original_kernels);
  EXPECT_EQ(rewritten.kernels(), c.rewritten_kernels);
  const text_model::arguments expected = original.run(inputs), actual = rewritten.run(inputs);
  // A failed run gives no results. Without this check, the loop below would have nothing to
  // compare, and the test would pass.
  ASSERT_FALSE(expected.empty() || actual.empty()) << original.error << rewritten.error;
  // at() throws if the rewritten model lacks a result of the original one, so a lost result fails
  // the test as well.
  for (const auto& [name, tensor] : expected) {
    EXPECT_EQ(tensor.sizes, actual.at(name).sizes) << name;
    // The sums may be computed in another order or by another kernel, so they are equal up to
    // rounding only. The first difference ends the test instead of filling the log with one
    // message per element.
    for (size_t i = 0; i < tensor.values.size(); ++i)
      ASSERT_NEAR(tensor.values[i], actual.at(name).values[i], 1e-4) << name << ' ' << i;
  }
}

// `{@N}` stands for N generated values.
constexpr rewrite_case cases[] = {
    {"Bias", "x: fp32[20, 64], y: fp32[64, 48], b: fp32[1, 48]", "p = matmul(x: x, y: y) q = add(x: b, y: p) return q",
     "MATMUL_INTEL64 ARITHMETIC_BINARY", "MATMUL_INTEL64"},
    {"NoBiasOfAReturnedProduct", "x: fp32[20, 64], y: fp32[64, 48], b: fp32[48]",
     "p = matmul(x: x, y: y) q = add(x: p, y: b) return q, p", "MATMUL_INTEL64 ARITHMETIC_BINARY",
     "MATMUL_INTEL64 ARITHMETIC_BINARY"},
    {"NoBiasThatAddsADimension", "x: fp32[20, 64], y: fp32[64, 48], b: fp32[1, 1, 48]",
     "p = matmul(x: x, y: y) q = add(x: p, y: b) return q", "MATMUL_INTEL64 ARITHMETIC_BINARY",
     "MATMUL_INTEL64 ARITHMETIC_BINARY"},
    {"Siblings", "x: fp32[20, 4]",
     "const v = fp32[64, 4]{@256} const w = fp32[80, 4]{@320} const b = fp32[64]{@64} const c = fp32[80]{@80} "
     "p = linear(x: x, weight: v, bias: b) q = linear(x: x, weight: w, bias: c) r = relu(x: p) s = relu(x: q) "
     "return r, s",
     "MATMUL_INTEL64 ELEMENTWISE_ACTIVATION MATMUL_INTEL64 ELEMENTWISE_ACTIVATION",
     "MATMUL_INTEL64 ELEMENTWISE_ACTIVATION ELEMENTWISE_ACTIVATION"},
    {"ThreeSiblings", "x: fp32[20, 4]",
     "const u = fp32[4, 64]{@256} const v = fp32[4, 80]{@320} const w = fp32[4, 96]{@384} p = matmul(x: x, y: u) "
     "q = matmul(x: x, y: v) r = matmul(x: x, y: w) return p, q, r",
     "MATMUL_INTEL64 MATMUL_INTEL64 MATMUL_INTEL64", "MATMUL_INTEL64 COPY_GENERIC COPY_GENERIC COPY_GENERIC"},
    {"NoSiblingsWithOneBias", "x: fp32[20, 4], b: fp32[64]",
     "const v = fp32[64, 4]{@256} const w = fp32[80, 4]{@320} p = linear(x: x, weight: v, bias: b) "
     "q = linear(x: x, weight: w) return p, q",
     "MATMUL_INTEL64 MATMUL_INTEL64", "MATMUL_INTEL64 MATMUL_INTEL64"},
    {"Collapse", "x: fp32[2, 20, 64], v: fp32[64, 80], b: fp32[2, 20, 80]",
     "p = matmul(x: x, y: v) r = add(x: p, y: b) return r", "MATMUL_INTEL64 ARITHMETIC_BINARY",
     "MATMUL_INTEL64 ARITHMETIC_BINARY"},
    {"CollapseOpen", "x: fp32[?, 20, 64], v: fp32[64, 80]", "p = matmul(x: x, y: v) r = relu(x: p) return r",
     "MATMUL_INTEL64_DYNAMIC ELEMENTWISE_ACTIVATION_DYNAMIC",
     "COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC COPY_RESHAPE_ALIAS_DYNAMIC ELEMENTWISE_ACTIVATION_DYNAMIC"},
    {"RepeatedKeys", "x: fp32[2, 6, 5, 32], y: fp32[2, 2, 1, 24, 32]",
     "t = tile(x: y, reps: [1, 1, 3, 1, 1]) k = reshape(x: t, shape: [2, 6, 24, 32]) "
     "p = matmul(x: x, y: k, transpose_y: true) return p",
     "TILE_GENERIC MATMUL_INTEL64", "MATMUL_INTEL64"},
    {"RepeatedKeysOpen", "x: fp32[1, 6, ?, 32], y: fp32[1, 2, 1, ?, 32]",
     "t = tile(x: y, reps: [1, 1, 3, 1, 1]) h = reshape(x: t, shape: [1, 6, -1, 32]) "
     "k = transpose(x: h, perm: [0, 1, 3, 2]) p = matmul(x: x, y: k) return p",
     "TILE_GENERIC COPY_RESHAPE_ALIAS_DYNAMIC TRANSPOSE2D_GENERIC_DYNAMIC MATMUL_INTEL64_DYNAMIC",
     "COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC COPY_RESHAPE_DYNAMIC"},
    {"RepeatedKeysOfManyTexts", "x: fp32[?, 6, 5, 32], y: fp32[?, 2, 1, ?, 32]",
     "t = tile(x: y, reps: [1, 1, 3, 1, 1]) k = reshape(x: t, shape: [-1, 6, 0, 32]) "
     "p = matmul(x: x, y: k, transpose_y: true) return p",
     "TILE_GENERIC COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC",
     "COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC COPY_RESHAPE_DYNAMIC"},
    {"NoKeysOfAllTextsInARow", "x: fp32[?, 6, 5, 32], y: fp32[?, 2, 1, ?, 32]",
     "t = tile(x: y, reps: [1, 1, 3, 1, 1]) k: fp32[?, 6, ?, 32] = reshape(x: t, shape: [1, 6, -1, 32]) "
     "p: fp32[?, 6, 5, ?] = matmul(x: x, y: k, transpose_y: true) return p",
     "TILE_GENERIC COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC",
     "TILE_GENERIC COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC"},
    {"GatheredKeys", "x: fp32[2, 6, 5, 32], y: fp32[2, 2, 24, 32]",
     "k = gather(x: y, indices: [0, 0, 0, 1, 1, 1], axis: 1) p = matmul(x: x, y: k, transpose_y: true) return p",
     "GATHER MATMUL_INTEL64", "MATMUL_INTEL64"},
    {"GatheredKeysOpen", "x: fp32[1, 6, 5, 32], y: fp32[1, 2, ?, 32]",
     "k = gather(x: y, indices: [0, 0, 0, 1, 1, 1], axis: 1) p = matmul(x: x, y: k, transpose_y: true) return p",
     "GATHER MATMUL_INTEL64_DYNAMIC", "COPY_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC COPY_RESHAPE_DYNAMIC"},
    {"NoKeysOfExchangedTexts", "x: fp32[4, 4, 5, 32], y: fp32[4, 2, 24, 32]",
     "k = gather(x: y, indices: [0, 0, 1, 1], axis: -3) h = transpose(x: k, perm: [1, 0, 3, 2]) p = matmul(x: x, y: h) "
     "return p",
     "GATHER TRANSPOSE2D_GENERIC MATMUL_INTEL64", "GATHER MATMUL_INTEL64"},
    {"NoKeysInTurn", "x: fp32[2, 6, 5, 32], y: fp32[2, 2, 24, 32]",
     "k = gather(x: y, indices: [0, 1, 0, 1, 0, 1], axis: 1) p = matmul(x: x, y: k, transpose_y: true) return p",
     "GATHER MATMUL_INTEL64", "GATHER MATMUL_INTEL64"},
    {"NoKeysOfSeveralRows", "x: fp32[1, 4, 5, 32], y: fp32[1, 2, 2, ?, 32]",
     "t = gather(x: y, indices: [0, 0, 1, 1], axis: 2) k = reshape(x: t, shape: [1, 4, -1, 32]) "
     "p = matmul(x: x, y: k, transpose_y: true) return p",
     "GATHER COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC",
     "GATHER COPY_RESHAPE_ALIAS_DYNAMIC MATMUL_INTEL64_DYNAMIC"},
    {"NoNinthDimension", "x: fp32[1, 1, 1, 1, 1, 4, 5, 32], y: fp32[1, 1, 1, 1, 1, 2, 32, 24]",
     "k = gather(x: y, indices: [0, 0, 1, 1], axis: 5) p = matmul(x: x, y: k) return p", "GATHER MATMUL_INTEL64",
     "GATHER MATMUL_INTEL64"},
    {"NoKeysOfNoTexts", "x: fp32[0, 4, ?, 32], y: fp32[0, 2, 32, ?]",
     "k = gather(x: y, indices: [0, 0, 1, 1], axis: 1) p = matmul(x: x, y: k) return p",
     "GATHER MATMUL_INTEL64_DYNAMIC", "GATHER MATMUL_INTEL64_DYNAMIC"},
    {"KeysOfAllHeads", "x: fp32[2, 6, ?, 32], y: fp32[2, 1, ?, 32]",
     "k = concat(values: (y, y, y, y, y, y), axis: 1) p = matmul(x: x, y: k, transpose_y: true) return p",
     "COPY_CONCAT_DYNAMIC_VXA_OR_NEON MATMUL_INTEL64_DYNAMIC", "MATMUL_INTEL64_DYNAMIC"},
    {"WideWeights", "x: fp32[20, 4]", "const w = fp32[4, 64]{@256} p = matmul(x: x, y: w) return p", "MATMUL_INTEL64",
     "MATMUL_LARGE_N_REPACK", PredefinedOptimization::KORV},
    {"WideTransposedWeights", "x: fp32[?, 4]",
     "const w = fp32[64, 4]{@256} p = matmul(x: x, y: w, transpose_y: true) return p", "MATMUL_INTEL64_DYNAMIC",
     "MATMUL_LARGE_N_REPACK_DYNAMIC", PredefinedOptimization::KORV_noint4},
    {"NoWideWeightsWithABias", "x: fp32[20, 4], b: fp32[64]",
     "const w = fp32[64, 4]{@256} p = linear(x: x, weight: w, bias: b) return p", "MATMUL_INTEL64", "MATMUL_INTEL64",
     PredefinedOptimization::KORV},
    {"SharedTransposition", "x: fp32[20, 32], y: fp32[24, 32], v: fp32[40, 32]",
     "w = relu(x: v) p = matmul(x: x, y: w, transpose_y: true) q = matmul(x: y, y: w, transpose_y: true) return p, q",
     "ELEMENTWISE_ACTIVATION MATMUL_INTEL64 MATMUL_INTEL64",
     "ELEMENTWISE_ACTIVATION TRANSPOSE2D_GENERIC MATMUL_INTEL64 MATMUL_INTEL64", PredefinedOptimization::WaveRNN},
    {"Permuted", "x: fp32[2, 20, 3, 32], y: fp32[2, 24, 3, 32]",
     "q = transpose(x: x, perm: [0, 2, 1, 3]) k = transpose(x: y, perm: [0, 2, 3, 1]) p = matmul(x: q, y: k) return p",
     "COPY_GENERIC TRANSPOSE2D_GENERIC MATMUL_INTEL64", "MATMUL_INTEL64"},
    {"PermutedOpen", "x: fp32[?, 20, 3, 32], y: fp32[?, 24, 3, 32]",
     "q = transpose(x: x, perm: [0, 2, 1, 3]) k = transpose(x: y, perm: [0, 2, 1, 3]) "
     "p = matmul(x: q, y: k, transpose_y: true) return p",
     "COPY_PERMUTE_DYNAMIC COPY_PERMUTE_DYNAMIC MATMUL_INTEL64_DYNAMIC", "EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC"},
    {"NoBatchOfSingleElements", "x: fp32[3, 20, 32], y: fp32[32, 3, 24]",
     "q = transpose(x: x, perm: [2, 1, 0]) p = matmul(x: q, y: y) return p", "TRANSPOSE2D_GENERIC MATMUL_INTEL64",
     "TRANSPOSE2D_GENERIC MATMUL_INTEL64"},
    {"Cast", "x: fp32[20, 32], y: fp32[32, 24]",
     "a: fp16[20, 32] = cast(x: x) b: fp16[32, 24] = cast(x: y) p = matmul(x: a, y: b) q: fp32[20, 24] = cast(x: p) "
     "return q",
     "CAST_GENERIC CAST_GENERIC MATMUL_INTEL64 CAST_GENERIC", "CAST_GENERIC CAST_GENERIC MATMUL_INTEL64"},
    {"NoCastOfLargeHalfProducts", "x: fp32[32, 32], y: fp32[32, 32]",
     "a: fp16[32, 32] = cast(x: x) b: fp16[32, 32] = cast(x: y) p = matmul(x: a, y: b) q: fp32[32, 32] = cast(x: p) "
     "return q",
     "CAST_GENERIC CAST_GENERIC MATMUL_INTEL64 CAST_GENERIC", "CAST_GENERIC CAST_GENERIC MATMUL_INTEL64 CAST_GENERIC"},
    {"TransposedWeights", "x: fp32[20, 4]",
     "const w = fp32[64, 4]{@256} p = matmul(x: x, y: w, transpose_y: true) return p", "MATMUL_INTEL64",
     "MATMUL_INTEL64", PredefinedOptimization::tts_nlp},
};
// The names become parts of test names, so they must be unique and consist of letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(All, Rewrites, ::testing::ValuesIn(cases), [](const auto& info) { return info.param.name; });

// Compiles products for several targets and compares the names of the kernels. Nothing is run, so
// this works on a machine that has none of these instructions.
TEST(Targets, HaveKernelsOfTheirOwn) {
  struct row { int32_t target; const char *arguments, *body, *kernels; };
  const char *static_shapes = "x: fp32[20, 64], y: fp32[64, 48]", *product = "p = matmul(x: x, y: y) return p";
  // In the last row, the weights of 80 and 96 columns are joined to one matrix of 176 columns. Two
  // copies in front of the product put them together, and two behind it take the results apart.
  for (const row& r : std::initializer_list<row>{
           {1, static_shapes, product, "MATMUL_INTEL64"},
           {1008, static_shapes, product, "MATMUL_NEON"},
           {1009, static_shapes, product, "MATMUL_VXA1"},
           {2000, static_shapes, product, "MATMUL_VXA2"},
           {2004, static_shapes, product, "MATMUL_VXA3"},
           {2012, static_shapes, product, "MATMUL_SME2"},
           {2004, "x: fp32[?, 64], y: fp32[64, 48]", product, "MATMUL_VXA3_DYNAMIC"},
           // Products with the same input are also merged if their weights are computed, but only on devices.
           {2004, "x: fp32[20, 64], v: fp32[64, 80], w: fp32[64, 96]",
            "p = matmul(x: x, y: v) q = matmul(x: x, y: w) return p, q",
            "COPY_GENERIC COPY_GENERIC MATMUL_VXA3 COPY_GENERIC COPY_GENERIC"},
       }) {
    model_settings settings;
    settings.target = r.target;
    text_model model(std::string("function main(") + r.arguments + ") opset tza18 {\n" + r.body + "\n}", settings);
    EXPECT_EQ(model.kernels(), r.kernels) << r.target << ' ' << r.arguments << ' ' << model.error;
  }
}

// The weights [N, K] of a linear layer are packed as [K, N], in stripes of columns.
TEST(Targets, FindWeightsPacked) {
  constexpr int64_t n = 40, k = 64;
  // Each weight is its own position in the literal, so a wrong element tells where it came from.
  // The largest one, 39 * 64 + 63 = 2559, is exact in a float.
  const auto weight = [](int64_t row, int64_t column) { return static_cast<float>(row * k + column); };
  std::string numbers;
  for (int64_t i = 0; i < n * k; ++i) numbers += (i ? ", " : "") + std::to_string(i) + ".0";
  for (const int32_t target : {1009, 2000, 2004, 2012}) {
    model_settings settings;
    settings.target = target;
    text_model model("function main(x: fp32[20, 64]) opset tza18 { const w = fp32[40, 64]{" + numbers +
                         "} y = linear(x: x, weight: w) return y }",
                     settings);
    GraphView graph;
    init_graph_view(graph, model.graph().data, model.graph().size);
    // Also stops a model that failed to compile, before operations[0] is read.
    ASSERT_EQ(graph.operations.size(), 1u) << model.error;
    const IR::SerializedOperationV3& op = graph.operations[0];
    // The operands of an operation start with its outputs, so the index output_count is the first
    // input. For a matrix product, that is the right matrix.
    const IR::SerializedTensor& packed = get_op_tensor(graph, op, op.output_count);
    const TensorShape shape = get_tensor_shape(graph, packed);
    ASSERT_EQ(std::vector(shape.sizes, shape.sizes + 2), (std::vector<int64_t>{k, n}));
    // Both are stored in bytes; a float has 4.
    const int64_t width = shape.stripe_width / 4, alignment = shape.stripe_alignment / 4;
    // A width of 0 would mean that the weights aren't in stripes, and the code below divides by
    // it.
    ASSERT_GT(width, 0);
    // A stripe holds `width` columns of all k rows, and its size is rounded up to the alignment,
    // because the next stripe has to start at an aligned element.
    const int64_t stripe = (k * width + alignment - 1) / alignment * alignment;
    const auto* data = static_cast<const float*>(get_constant_data(graph, packed));
    // Weight (row, column) of the layer is element (column, row) of the packed matrix. With a
    // width of 16, weight (17, 2) is in stripe 17 / 16 = 1, at 2 * 16 + 17 % 16 = 33. The loops
    // stay within the n real columns and don't look at the padding of the last stripe.
    for (int64_t row = 0; row < n; ++row)
      for (int64_t column = 0; column < k; ++column)
        ASSERT_EQ(data[row / width * stripe + column * width + row % width], weight(row, column)) << target;
  }
}

// The weights of the second product depend on the first product, through 2^100 paths. The products can't be merged, and
// the search must not follow every path.
TEST(Siblings, DoNotWaitForEachOther) {
  std::string text =
      "function main(x: fp32[32, 32], w: fp32[32, 32]) opset tza18 {\n p = matmul(x: x, y: w)\n h0 = relu(x: p)\n";
  // Each step uses the previous value twice, directly and through tanh, which doubles the number
  // of paths. After 100 steps there are 2^100 of them, but only about 200 operations.
  for (int i = 0; i < 100; ++i) {
    const std::string h = "h" + std::to_string(i), next = "h" + std::to_string(i + 1);
    text += "t" + next + " = tanh(x: " + h + ") " + next + " = add(x: " + h + ", y: t" + next + ")\n";
  }
  model_settings settings;
  // The weights are computed, and products with computed weights are candidates for merging only
  // on devices, so the test needs a device as its target.
  settings.target = 2004;
  text_model model(text + "q = matmul(x: x, y: h100) return q }", settings);
  const std::string kernels = model.kernels();
  // The spaces in the patterns make sure that these are two products, with other kernels between
  // them.
  EXPECT_TRUE(kernels.starts_with("MATMUL_VXA3 ") && kernels.ends_with(" MATMUL_VXA3")) << model.error << kernels;
}

// If the model has another function, large weights aren't merged: that function may read them, too. Language models
// have such a function for single tokens.
TEST(Siblings, OfLargeWeightsStayApart) {
  // Tries small and large weights, both without and with a second function. Two matrices of 2100 x
  // 1024 floats have about 8.6 MB each, those with 64 rows 256 KB. The single number in the braces
  // fills a whole constant.
  for (const char* columns : {"64", "2100"})
    for (const char* other : {"", "\nfunction other(x: fp32[1]) opset tza18 { y = abs(x: x) return y }"}) {
      const std::string weights = "fp32[" + std::string(columns) + ", 1024]";
      text_model model("function main(x: fp32[32, 1024]) opset tza18 {\n const a = " + weights +
                       "{0.5} const b = " + weights +
                       "{0.25}\n p = linear(x: x, weight: a) q = linear(x: x, weight: b) return p, q }" + other);
      const std::string kernels = model.kernels();
      // The first and the last "MATMUL" are at the same place if the products were merged. This is
      // expected unless the weights are large and there is another function. std::string makes the
      // comparison one of texts, not of addresses.
      EXPECT_EQ(kernels.find("MATMUL") == kernels.rfind("MATMUL"), columns == std::string("64") || !*other) << kernels;
    }
}

}  // namespace
}  // namespace velt::test
