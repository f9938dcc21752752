/*
 * Checks that weights which a model stores as small codes are restored correctly, and without
 * writing whole matrices to memory where that can be avoided. Most tests write a model as text,
 * let text_model compile it, and then compare its outputs, its list of kernels or the number of
 * bytes that it writes. Constant codes and scales make many of the expected outputs easy to
 * calculate by hand. One test builds its graph by hand to get an unusual stride, and another one
 * calls may_overlap directly.
 */
#include "graph/runtime/op_call.h"
#include "ops/data_movement/indexed/records.h"
#include "ops/quantization/records.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

namespace velt::test {
namespace {

TEST(RestoredWeights, AreTheSameForAnyNumberOfThreads) {
  text_model::arguments inputs{{"x", {{2, 601}, {}}}, {"z", {{601, 420}, {}}}};
  for (auto& [name, tensor] : inputs)
    for (int64_t i = 0; i < tensor.sizes[0] * tensor.sizes[1]; ++i)
      tensor.values.push_back(static_cast<float>(i * i % 1009) / 100);
  for (const char* const axis : {"0", "1"}) {
    // Neither size of z is a multiple of 32, so the last group is partial on both axes: 25 of the
    // 601 rows, or 4 of the 420 columns.
    const std::string attributes = std::string(", bits: 4, group_size: 32, axis: ") + axis;
    const std::string text = "function main(x: fp32[2, 601], z: fp32[601, 420]) opset tza18 {\n"
                             "  codes, scale, zero = veltx.kbit_quantize(x: z" + attributes + ")\n"
                             "  w = veltx.kbit_dequantize(x: codes, scale: scale, zero_point: zero" + attributes +
                             ", output_shape: [601, 420])\n  y = matmul(x: x, y: w)\n  return y\n}";
    model_settings settings;
    settings.single_thread = true;
    text_model single_threaded(text, settings), multi_threaded(text);
    ASSERT_TRUE(single_threaded.ready() && multi_threaded.ready()) << single_threaded.error;
    const fp32_tensor expected = single_threaded.run(inputs).at("y");
    // Two outputs full of zeros would be equal as well. The inputs aren't negative, so a working
    // product is positive here.
    EXPECT_GT(expected.values[0], 0);
    EXPECT_EQ(multi_threaded.run(inputs).at("y"), expected) << axis;
  }
}

TEST(RestoredWeights, TakeMemoryOnlyForTheirProduct) {
  // Two 4-bit codes share a byte, so 32 bytes make a row of 64 weights. Its two groups of 32 have
  // a scale and a zero point each.
  const std::string weights = " = veltx.kbit_dequantize(x: uint8[64, 32]{119}, scale: fp32[64, 2]{0.5}, zero_point: "
                              "fp32[64, 2]{0.5}, bits: 4, group_size: 32, output_shape: [64, 64])\n  ";
  // Neither model knows its number of rows in advance: it is open in the first one, and depends on
  // the value of n in the second one.
  for (const char* inputs : {"x: fp32[?, 64]) opset tza18 {\n", "n: int32, z: fp32[9, 64]) opset tza18 {\n  "
                             "i = range_1d(start: 0, end: n, step: 1)\n  x = gather(x: z, indices: i)\n"}) {
    text_model layers(std::string("function main(") + inputs + "  v" + weights + "w" + weights +
                      "a = linear(x: x, weight: v)\n  y = linear(x: a, weight: w)\n  return y\n}");
    // Each dequantization must come right before its own product. If both came first, the two
    // matrices would have to exist at the same time.
    const std::string layer_kernels = "KBIT_DEQUANTIZE_1D_ASYMMETRIC_4BIT MATMUL_INTEL64_DYNAMIC";
    EXPECT_TRUE(layers.kernels().ends_with(layer_kernels + " " + layer_kernels)) << layers.kernels() << layers.error;
  }
}

// The dequantized weights would take 4 MB in fp32, and 2 MB in fp16. None are needed without rows, and in a branch that
// isn't executed.
TEST(RestoredWeights, TouchLittleMemory) {
  model_settings settings;
  settings.single_thread = true, settings.optimization_preference = 1;
  // Returns how many bytes a run writes. The input is cast first, so that the product has the
  // requested type. A missing count must fail the test here, because the 0 that replaces it would
  // satisfy the limits below.
  const auto measure_written_bytes = [&](const std::string& type, const std::string& weights, int64_t rows = 8,
                                         const std::string& product = "y = linear(x: r, weight: w)") {
    text_model model("function main(x: fp32[1, ?, 1024]) opset tza18 {\n  r: " + type + "[1, ?, 1024] = cast(x: x)\n"
                     "  w = " + weights + "\n  " + product + "\n  return y\n}", settings);
    const auto written_bytes = model.count_written_bytes({{"x", {{1, rows, 1024}, std::vector<float>(rows * 1024, 1)}}});
    EXPECT_TRUE(written_bytes) << model.error;
    return written_bytes.value_or(0);
  };
  // This is a quarter of the matrix in fp32 and half of it in fp16, so a run that stores the whole
  // matrix exceeds it.
  constexpr size_t max_written_bytes = 1 << 20;
  const std::string weights = "dequantize(input: int8[1024, 1024]{4}, scale: fp32[1024]{0.5}, axis: 0)";
  EXPECT_LT(measure_written_bytes("fp32", weights), max_written_bytes);
  EXPECT_EQ(measure_written_bytes("fp32", weights, 0), 0);
  // The input consists of ones, so their maximum isn't greater than 1.0, and the branch that
  // doesn't read the weights is executed.
  EXPECT_LT(measure_written_bytes("fp32", weights, 8,
                                  "m = reduce_max(x: r)\n  p = greater(x: m, y: 1.0)\n  y = cond(pred: p)"
                                  " do { z = linear(x: r, weight: w) return z } do { return r }"),
            max_written_bytes);
  EXPECT_LT(measure_written_bytes("fp16",
                                  "constexpr_affine_dequantize() with (axis: int32{0}, scale: fp16[1024]{0.5}, "
                                  "quantized_data: int8[1024, 1024]{4}, zero_point: int8[1024]{3})"),
            max_written_bytes);
}

// The embedding table is also the weights of the last layer, as in language models.
TEST(RestoredWeights, TouchLittleMemoryForTwoReaders) {
  model_settings settings;
  settings.single_thread = true, settings.optimization_preference = 1;
  const std::string codes = "int8[1024, 1024]{4}", scale = "scale: fp32[1024]{0.5}";
  // All four tables hold 2 in each place: three of them calculate 4 * 0.5, and the other one looks
  // up index 4 among entries of 2.0.
  const std::string tables[] = {
      "dequantize(input: " + codes + ", axis: 0, " + scale + ")",
      "constexpr_blockwise_shift_scale(data: " + codes + ", scale: fp32[1024, 32]{0.5})",
      "constexpr_lut_to_dense(indices: uint4[1024, 1024]{4}, lut: fp32[1, 1, 16, 1]{2.0})",
      "constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: " + codes + ", zero_point: int8[1024]{0}, " +
          scale + ")"};
  for (const std::string& table : tables) {
    text_model model("function main(n: fp32[?]) opset tza18 {\n  w = " + table +
                         "\n  i: int32[?] = cast(x: n)\n"
                         "  x = gather(x: w, indices: i)\n  h = relu(x: x)\n"
                         "  y = linear(x: h, weight: w)\n  return y\n}",
                     settings);
    const text_model::arguments inputs{{"n", {{2}, {1023, 0}}}};
    const auto written_bytes = model.count_written_bytes(inputs);
    ASSERT_TRUE(written_bytes) << model.error;
    EXPECT_LT(*written_bytes, 1 << 20) << table;
    // Two rows of 1024 results, each of them the sum of 1024 products 2 * 2.
    EXPECT_EQ(model.run(inputs).at("y").values, std::vector<float>(2048, 4096)) << table;
  }
}

// Selects some of several matrices, as a mixture of experts does.
TEST(RestoredWeights, TouchLittleMemoryForSomeOfSeveralMatrices) {
  model_settings settings;
  settings.optimization_preference = 1;
  // All 16 matrices would take 4 MiB in fp32. The two selected ones take 512 KiB, which leaves
  // room below the limit of 1 MiB.
  text_model model(
      "function main(x: fp32[1, 256], n: fp32[1], m: fp32[1]) opset tza18 {\n"
      "  w = dequantize(input: int8[16, 256, 256]{4}, scale: fp32[16]{0.5}, axis: 0)\n"
      "  i: int32[1] = cast(x: n)\n  j: int32[1] = cast(x: m)\n"
      "  e = gather(x: w, indices: i)\n  f = gather(x: w, indices: j)\n"
      "  h = matmul(x: x, y: e)\n  y = matmul(x: h, y: f)\n  return y\n}",
      settings);
  const text_model::arguments inputs{
      {"x", {{1, 256}, std::vector<float>(256, 1)}}, {"n", {{1}, {15}}}, {"m", {{1}, {0}}}};
  const auto written_bytes = model.count_written_bytes(inputs);
  ASSERT_TRUE(written_bytes) << model.error;
  EXPECT_LT(*written_bytes, 1 << 20);
  // Each weight is 4 * 0.5 = 2, so the elements of h are 256 * 2 = 512, and those of y are 256 *
  // 512 * 2 = 512 * 512.
  EXPECT_EQ(model.run(inputs).at("y").values, std::vector<float>(256, 512 * 512));
}

// The compiler never emits a row stride of 0 for a single row, but graphs from other sources may have one.
TEST(RestoredWeights, MayHaveASingleRowWithoutStride) {
  HandMadeGraph graph;
  auto* const y = graph.output("y", VELTDataTypeFloat32, {1, 2048});
  auto* const indices = graph.input("places", VELTDataTypeInt32, {1});
  auto* const weights = graph.intermediate(VELTDataTypeFloat32, {1, 2048});
  // With a single row, no step to another row is ever needed. The lookup has to find all 2048
  // elements of row 0 in spite of the 0.
  weights->strides.get_or_create() = {0, 1};
  weights->has_dynamic_layout = true;
  graph.call(KERNEL_KBIT_DEQUANTIZE_SYMMETRIC_UINT8_INT8, kbit_quantize_params{no_blocks, 1}, {weights},
             {graph.constant<int8_t>({1, 2048}, std::vector<int8_t>(2048, 3)), graph.constant<float>({1}, {0.5f})});
  velt_graph_gather_params gather_params{};
  gather_params.kind = 1;
  graph.call(KERNEL_GATHER, gather_params, {y}, {weights, indices});
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  std::vector<float> result(2048);
  int32_t index = 0;
  velt_graph_argument_t arguments[] = {{result.data(), result.size() * sizeof(float)}, {&index, sizeof index}};
  EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr), 0);
  EXPECT_EQ(result, std::vector<float>(2048, 1.5f));
  VELTGraphContextDestroy_v2(context);
}

TEST(RestoredWeights, KnowWhereTheirCodesEnd) {
  std::byte memory[16];
  const auto make_view = [&](size_t byte_offset, VELTDataType type, size_t count) {
    return view{.rank = 1, .size = {count}, .stride = {1}, .data = &memory[byte_offset], .data_type = type};
  };
  // 16 codes of 4 bits fill the bytes 0 to 7, and the floats begin at byte 8. A 17th code takes
  // half of byte 8, so the next check expects an overlap.
  EXPECT_FALSE(may_overlap(make_view(8, VELTDataTypeFloat32, 2), make_view(0, VELTDataTypeUInt4, 16)));
  EXPECT_TRUE(may_overlap(make_view(8, VELTDataTypeFloat32, 2), make_view(0, VELTDataTypeUInt4, 17)));
}

// If the model also returns the weights, they must be stored: then the matrix product or the lookup reads dequantized
// weights instead of dequantizing them itself.
TEST(RestoredWeights, GiveTheSameResultsPartByPart) {
  // The range gives 150 row numbers and begins with -3, -2 and -1, so the lookup gets negative
  // ones, too.
  const std::string fp16_casts = "a: fp16[N, 420] = cast(x: x)\n  d: fp16[601, 420] = cast(x: z)\n  ",
                    index_range = "i = range_1d(start: -3, end: 147, step: 1)\n  ";
  // The rows replace N in the text, and a question mark leaves their number open. Groups of 32 or
  // 64 leave a partial group at the end of 420 columns, while groups of 20 divide them evenly.
  const struct {
    std::string rows, casts, group_size, product;
  } cases[] = {
      {"1", "", "32", "linear(x: x, weight: w, bias: c)"},
      {"1", fp16_casts, "64", "linear(x: a, weight: w)"},
      {"5", "", "0", "linear(x: x, weight: w, bias: c)"},
      {"7", fp16_casts, "20", "matmul(x: a, y: w, transpose_y: true)"},
      {"17", "", "32", "linear(x: x, weight: w, bias: c)"},
      {"16", fp16_casts, "32", "linear(x: a, weight: w)"},
      {"?", "", "32", "linear(x: x, weight: w, bias: c)"},
      {"1", index_range, "20", "gather(x: w, indices: i)"},
  };
  for (const auto& [rows, casts, group_size, product] : cases) {
    // Writes a model that returns the given results. Only the fp16 casts define d, so the other
    // cases quantize z directly.
    const auto write_model = [&](const char* results) {
      const std::string attributes = ", bits: 4, axis: 1, group_size: " + group_size + ")\n  ";
      std::string text = "function main(x: fp32[N, 420], z: fp32[601, 420], c: fp32[601]) opset tza18 {\n  " + casts +
                         "codes, scale, zero = veltx.kbit_quantize(x: " + (casts == fp16_casts ? "d" : "z") +
                         attributes + "w = veltx.kbit_dequantize(x: codes, scale: scale, zero_point: zero, " +
                         "output_shape: [601, 420]" + attributes + "y = " + product + "\n  return " + results + "\n}";
      // Each pass replaces one N that follows a bracket. The replacement never contains an N, so
      // the search comes to an end.
      for (size_t i; (i = text.find("[N")) != text.npos;) text.replace(i + 1, 1, rows);
      return text;
    };
    text_model::arguments inputs{{"x", {{rows == "?" ? 3 : std::stoi(rows), 420}, {}}}, {"z", {{601, 420}, {}}},
                                 {"c", {{601}, {}}}};
    // c has only one size, so its 601 elements are counted without the factor 420.
    for (auto& [name, tensor] : inputs)
      for (int64_t i = 0; i < tensor.sizes[0] * (name == "c" ? 1 : 420); ++i)
        tensor.values.push_back(static_cast<float>(i * i % 1009) / 500 - 1);
    text_model fused(write_model("y")), unfused(write_model("y, w"));
    ASSERT_TRUE(fused.ready() && unfused.ready()) << fused.error << unfused.error;
    const text_model::arguments expected = unfused.run(inputs), actual = fused.run(inputs);
    ASSERT_TRUE(expected.contains("y") && actual.contains("y")) << unfused.error << fused.error;
    EXPECT_EQ(actual.at("y"), expected.at("y")) << write_model("y");
  }
}

// A loop that generates text reads all weights of a model in each step. They are dequantized one after the other, into
// the same memory.
TEST(RestoredWeights, OfLoopsAreNotKept) {
  const text_model model(R"(function main(x: fp32[1, 2048], n: int32) opset tza18 {
    a = dequantize(input: int8[2048, 2048]{1}, scale: fp32{0.5})
    b = dequantize(input: int8[2048, 2048]{1}, scale: fp32{0.25})
    k, y = while_loop(loop_vars: (n, x))
      do (k: int32, h: fp32[1, 2048]) { more = greater(x: k, y: 0) return more }
      do (k: int32, h: fp32[1, 2048]) {
        p = linear(x: h, weight: a) q = tanh(x: p)
        next = cond(pred: true) do { r = linear(x: q, weight: b) return r } do { return q }
        left = sub(x: k, y: 1) return left, next }
    return y })");
  ASSERT_TRUE(model.ready()) << model.error;
  // One matrix takes 2048 * 2048 * 4 bytes = 16 MiB in fp32. The limit leaves room for one of
  // them, but not for both.
  EXPECT_LT(VELTGraphContextGetWorkspaceSize_v2(model.context(), "main"), 24u << 20);
}

// Weights are dequantized only once, before the loop, if it takes long: if each step reads columns of a matrix that
// can't be transposed, since another operation reads it, too, or if few adjacent elements of a row share a scale.
TEST(RestoredWeights, OfLoopsAreKeptIfStepsWouldTakeLong) {
  // In the first pair, h is multiplied by w from the left, which combines the elements of each
  // column. In the second one, axis 1 gives each column its own scale, so neighbors in a row never
  // share one.
  for (const auto& [scale, product] : {std::pair("fp32{0.5}", "matmul(x: h, y: w)"),
                                       {"fp32[2048]{0.5}, axis: 1", "linear(x: h, weight: w)"}}) {
    const text_model model(std::string(R"(function main(x: fp32[1, 2048], n: int32) opset tza18 {
      w = dequantize(input: int8[2048, 2048]{1}, scale: )") + scale + R"()
      k, y = while_loop(loop_vars: (n, x))
        do (k: int32, h: fp32[1, 2048]) { more = greater(x: k, y: 0) return more }
        do (k: int32, h: fp32[1, 2048]) { p = )" + product + R"( left = sub(x: k, y: 1) return left, p }
      z = reduce_max(x: w, axes: [0])
      return y, z })");
    const std::string kernels = model.kernels();
    ASSERT_NE(kernels.find("DEQUANTIZE"), kernels.npos) << model.error;
    // If the first and the last position are the same, the name occurs once. Without the check
    // before, a list without the name would pass as well, since both searches would return npos.
    EXPECT_EQ(kernels.find("DEQUANTIZE"), kernels.rfind("DEQUANTIZE")) << kernels;
  }
}

}  // namespace
}  // namespace velt::test
