// Weights that a matrix product reads as [K, N] are stored transposed, as [N, K], unless they are also an output.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

// Returns the text of a constant, such as "[3, 2]{5, 2, ...}". Its values are at least `first` and below `first +
// limit`, with the digits of `fraction` appended.
std::string make_constant(const std::vector<int64_t>& sizes, int64_t limit, int64_t first = 0,
                          const char* fraction = "") {
  // The sizes are joined and multiplied in one pass. An empty `shape` marks the first size, which
  // gets the bracket.
  std::string shape, values;
  int64_t count = 1;
  for (const int64_t size : sizes) shape += (shape.empty() ? "[" : ", ") + std::to_string(size), count *= size;
  // i * i + 3 * i is even for every i, so without i / 7 a limit of 2 would give nothing but zeros.
  // With a limit of 16 and a first value of -8, the values begin -8, -4, 2, -6.
  for (int64_t i = 0; i < count; ++i)
    values += (i ? "," : "") + std::to_string(first + (i * i + 3 * i + i / 7) % limit) + fraction;
  return shape + "]{" + values + "}";
}

// The loop test below builds its model with default settings instead.
model_settings small_graph_settings() {
  model_settings settings;
  settings.optimization_preference = 1;
  return settings;
}

// Rows of quantized values may begin within a byte, and separate code sums the last few columns. Smaller matrices
// aren't transposed.
TEST(TurnedWeights, GiveTheSameResults) {
  // A row of 513 4-bit values takes 256 and a half bytes, so every second row begins within a
  // byte. 513 is also one more than a multiple of 8, 16, 32 and 64, which leaves a single last
  // column.
  constexpr int64_t n = 513;
  // Each of the 513 columns has its own column scale, from 1.1 to 9.1. The block scales have three
  // rows, so with 144 rows of weights each scale covers 48 of them.
  const std::string column_scales = "scale: TYPE" + make_constant({n}, 9, 1, ".1") + ", axis: 1",
                    block_scales = "scale: TYPE" + make_constant({3, n}, 7, 1, ".3");
  // `entries` must be 2 to the power of `bits`, as the indices run up to entries - 1. The row
  // palettes split the rows evenly: 129 rows with 3 palettes give 43 rows to each.
  const auto make_palettized = [](int64_t inner, const char* bits, int64_t entries, int64_t row_palettes,
                                  int64_t column_palettes) {
    return std::string("constexpr_lut_to_dense(indices: uint") + bits + make_constant({inner, n}, entries) +
           ", lut: TYPE" + make_constant({row_palettes, column_palettes, entries, 1}, 13, 0, ".1") + ")";
  };
  // `inner` repeats the number of rows in `weights`, because x needs as many columns. In the
  // kbit_dequantize case, 257 bytes hold the 513 values of a row with half a byte to spare, and
  // groups of 200 columns make 3 scales a row, the last one for 113 columns.
  const struct {
    int64_t inner;
    std::string weights;
  } cases[] = {
      {129, "dequantize(input: int4" + make_constant({129, n}, 16, -8) + ", " + column_scales + ")"},
      {136, "dequantize(input: int4" + make_constant({136, n}, 16, -8) + ", " + column_scales + ")"},
      {128, "dequantize(input: int8" + make_constant({128, n}, 256, -128) + ", " + column_scales + ")"},
      {129, "dequantize(input: uint8" + make_constant({129, n}, 256) + ", zero_point: uint8" + make_constant({n}, 256) +
                ", " + column_scales + ")"},
      {129, "dequantize(input: int8" + make_constant({129, n}, 256, -128) + ", scale: TYPE{0.1})"},
      {144, "constexpr_blockwise_shift_scale(data: uint4" + make_constant({144, n}, 16) + ", offset: uint4" +
                make_constant({3, n}, 16) + ", " + block_scales + ")"},
      {144,
       "constexpr_blockwise_shift_scale(data: int8" + make_constant({144, n}, 256, -128) + ", " + block_scales + ")"},
      {520, "veltx.kbit_dequantize(x: uint8" + make_constant({520, (n + 1) / 2}, 256) + ", scale: TYPE" +
                make_constant({520, 3}, 7, 1, ".3") + ", zero_point: TYPE" + make_constant({520, 3}, 5, 0, ".7") +
                ", bits: 4, group_size: 200, axis: 1, output_shape: [520, 513])"},
      {129, "constexpr_affine_dequantize() with (quantized_data: int8" + make_constant({129, n}, 256, -128) +
                ", zero_point: int8[513]{3}, scale: TYPE[513]{0.1}, axis: int32{1})"},
      {129, make_palettized(129, "1", 2, 1, 1)},
      {128, make_palettized(128, "2", 4, 2, n)},
      {128, make_palettized(128, "3", 8, 1, 1)},
      {129, make_palettized(129, "4", 16, 1, 1)},
      {136, make_palettized(136, "4", 16, 1, 1)},
      {129, make_palettized(129, "6", 64, 3, 1)},
      {129, make_palettized(129, "8", 256, 1, 1)},
  };
  for (const auto& [inner, weights] : cases)
    for (const auto& [rows, type] :
         {std::pair("1", "fp32"), {"1", "fp16"}, {"2", "fp16"}, {"3", "fp32"}, {"?", "fp32"}}) {
      // The two models differ in their results alone. Returning w as well keeps its rows as
      // written, which makes that model the reference for the other.
      const auto write_model = [&](const char* results) {
        const std::string sizes = "[" + std::string(rows) + ", " + std::to_string(inner) + "]";
        std::string text = "function main(x: fp32" + sizes + ") opset tza18 {\n r: TYPE" + sizes +
                           " = cast(x: x)\n w = " + weights + "\n y = matmul(x: r, y: w)\n return " + results + "\n}";
        // Replacing TYPE in the finished text gives scales, palettes and the cast the same type.
        // The search resumes at the replaced word, which no longer contains TYPE, so the loop
        // ends.
        for (size_t i = 0; (i = text.find("TYPE", i)) != text.npos;) text.replace(i, 4, type);
        return text;
      };
      // A size that the model leaves open is run with one row.
      const int64_t count = rows[0] == '?' ? 1 : std::stoi(rows);
      text_model::arguments inputs{{"x", {{count, inner}, {}}}};
      for (int64_t i = 0; i < count * inner; ++i)
        inputs["x"].values.push_back(static_cast<float>(i * i % 1009) / 500 - 1);
      text_model transposed(write_model("y"), small_graph_settings()),
          untransposed(write_model("y, w"), small_graph_settings());
      ASSERT_TRUE(transposed.ready() && untransposed.ready()) << transposed.error << untransposed.error;
      const text_model::arguments expected = untransposed.run(inputs), actual = transposed.run(inputs);
      ASSERT_TRUE(expected.contains("y") && actual.contains("y")) << untransposed.error << transposed.error;
      // The comparison is exact, without a tolerance. The message shows just the beginning of the
      // weights, whose text has tens of thousands of numbers.
      EXPECT_TRUE(actual.at("y") == expected.at("y")) << rows << " " << type << " " << weights.substr(0, 99);
    }
}

// In older models, the palette indices are one stream of bits, in which rows may begin within a byte.
TEST(TurnedWeights, MayBeAStream) {
  // 132 rows of 745 indices with 2 bits each are 196,680 bits, or 24,585 bytes. As 745 is one more
  // than a multiple of 4, the start of a row moves on by 2 bits within its byte from row to row.
  text_model model("function main(x: fp32[1, 132]) opset tza17 {\n w = constexpr_lut_to_dense() with (indices: uint8" +
                       make_constant({24585}, 256) + ", lut: fp32[4]{1, 10, 100, 1000}, shape: uint32[2]{132, 745})\n"
                       " y = matmul(x: x, y: w)\n return y\n}",
                   small_graph_settings());
  const text_model::arguments results = model.run({{"x", {{1, 132}, std::vector<float>(132, 3)}}});
  ASSERT_TRUE(results.contains("y")) << model.error;
  std::vector<float> expected(745);
  for (int64_t i = 0; i < 132 * 745; ++i) {
    // Repeats the formula of make_constant for the byte and takes its lowest bits first. For i =
    // 5, byte 1 has the value 4, which shifted by 2 bits gives index 1, so 3 * 10 is added to
    // column 5.
    const int64_t byte = i / 4, index = (byte * byte + 3 * byte + byte / 7) % 256 >> i % 4 * 2 & 3;
    expected[static_cast<size_t>(i % 745)] += 3 * std::pow(10.0f, float(index));
  }
  // The sums are whole numbers of at most 132 * 3 * 1000 = 396,000, which a float holds exactly,
  // so the order of the additions can't change them.
  EXPECT_TRUE(results.at("y").values == expected);
}

// The dequantized weights would take 4 MB. Weights aren't transposed if a palette or a scale covers only a few rows,
// since rows with many palettes or scales take far longer to dequantize.
TEST(TurnedWeights, AreRestoredPartByPart) {
  model_settings settings = small_graph_settings();
  settings.single_thread = true;
  // The 32 block scales cover 32 rows each and the 128 ones only 8. A palette for 32 rows already
  // counts as covering few, although a scale for 32 rows doesn't.
  for (const auto& [is_transposed, weights] :
       {std::pair(true, "dequantize(input: int8[1024, 1024]{4}, scale: fp32[1024]{0.5}, axis: 1)"),
        {true, "constexpr_blockwise_shift_scale(data: int4[1024, 1024]{4}, scale: fp32[32, 1]{0.5})"},
        {false, "constexpr_blockwise_shift_scale(data: int4[1024, 1024]{4}, scale: fp32[128, 1024]{0.5})"},
        {true, "constexpr_lut_to_dense(indices: uint4[1024, 1024]{4}, lut: fp32[1, 1, 16, 1]{2.0})"},
        {false, "constexpr_lut_to_dense(indices: uint4[1024, 1024]{4}, lut: fp32[32, 1, 16, 1]{2.0})"}}) {
    text_model model(std::string("function main(x: fp32[1, 1024]) opset tza18 {\n w = ") + weights +
                         "\n y = matmul(x: x, y: w)\n return y\n}",
                     settings);
    const text_model::arguments inputs{{"x", {{1, 1024}, std::vector<float>(1024, 1)}}};
    const auto written_bytes = model.count_written_bytes(inputs);
    ASSERT_TRUE(written_bytes) << model.error;
    // The limit of 1 MB is a quarter of the whole dequantized matrix, so a model that writes all
    // of it can't stay below. The comparison with the flag also fails if weights are transposed
    // that shouldn't be.
    EXPECT_EQ(*written_bytes < 1 << 20, is_transposed) << weights;
    // In all five cases the weights are 2, as 4 * 0.5 or from the palette, so each column sums to
    // 1024 * 2.
    EXPECT_EQ(model.run(inputs).at("y").values, std::vector<float>(1024, 2048));
  }
}

// The weights are 1, 2, 3, 4, and the loop adds the row 10, 20 twice to both of their rows. If the
// loop began with transposed weights, the result would be 21, 43, 22, 44.
TEST(TurnedWeights, MayBeginALoop) {
  text_model model(R"(function main(x: fp32[1, 2]) opset tza18 {
    w = dequantize(input: int8[2, 2]{2, 4, 6, 8}, scale: 0.5)
    k, y = while_loop(loop_vars: (2, w))
      do (k: int32, v: fp32[2, 2]) { more = greater(x: k, y: 0) return more }
      do (k: int32, v: fp32[2, 2]) { left = sub(x: k, y: 1) next = add(x: v, y: x) return left, next }
    return y })");
  const text_model::arguments results = model.run({{"x", {{1, 2}, {10, 20}}}});
  ASSERT_TRUE(results.contains("y")) << model.error;
  EXPECT_EQ(results.at("y").values, (std::vector<float>{21, 42, 23, 44}));
}

// Operations that read the same quantized values share them. They aren't transposed if one of the operations can't read
// them so.
TEST(TurnedWeights, AreStoredOnce) {
  // The first reader is another product, which can share transposed values. The second sums over
  // the rows of v instead.
  for (const char* other_reader : {"matmul(x: x, y: v)", "reduce_sum(x: v, axes: [0])"}) {
    text_model model(std::string("function main(x: fp32[1, 256]) opset tza18 {\n const q = int8[256, 256]{4}\n"
                                 " w = dequantize(input: q, scale: 0.5)\n v = dequantize(input: q, scale: 0.25)\n"
                                 " y = matmul(x: x, y: w)\n z = ") + other_reader + "\n return y, z\n}",
                     small_graph_settings());
    ASSERT_TRUE(model.ready()) << model.error;
    // One copy of the values takes 65,536 bytes and the limit is 98,304, so a second copy of them
    // can't fit.
    EXPECT_LT(model.graph().size, 256 * 256 * 3 / 2) << other_reader;
  }
}

}  // namespace
}  // namespace velt::test
