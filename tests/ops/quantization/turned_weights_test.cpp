// Weights that a product reads as [K, N] are stored as [N, K], but for those that are a result, too.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

// "[3, 2]{5, 2, ...": numbers below `limit`, from `first` on.
std::string numbers(const std::vector<int64_t>& sizes, int64_t limit, int64_t first = 0, const char* fraction = "") {
  std::string shape, text;
  int64_t count = 1;
  for (const int64_t size : sizes) shape += (shape.empty() ? "[" : ", ") + std::to_string(size), count *= size;
  for (int64_t i = 0; i < count; ++i)
    text += (i ? "," : "") + std::to_string(first + (i * i + 3 * i + i / 7) % limit) + fraction;
  return shape + "]{" + text + "}";
}

model_settings small_graph() {
  model_settings settings;
  settings.optimization_preference = 1;
  return settings;
}

// Rows of codes may begin within a byte, and the last few columns have sums of their own. Fewer weights aren't turned.
TEST(TurnedWeights, GiveTheSameResults) {
  constexpr int64_t n = 513;
  const std::string each = "scale: TYPE" + numbers({n}, 9, 1, ".1") + ", axis: 1",
                    blocks = "scale: TYPE" + numbers({3, n}, 7, 1, ".3");
  const auto palette = [](int64_t inner, const char* bits, int64_t entries, int64_t along_inner, int64_t along_n) {
    return std::string("constexpr_lut_to_dense(indices: uint") + bits + numbers({inner, n}, entries) + ", lut: TYPE" +
           numbers({along_inner, along_n, entries, 1}, 13, 0, ".1") + ")";
  };
  const struct {
    int64_t inner;
    std::string weights;
  } cases[] = {
      {129, "dequantize(input: int4" + numbers({129, n}, 16, -8) + ", " + each + ")"},
      {128, "dequantize(input: int8" + numbers({128, n}, 256, -128) + ", " + each + ")"},
      {129, "dequantize(input: uint8" + numbers({129, n}, 256) + ", zero_point: uint8" + numbers({n}, 256) + ", " +
                each + ")"},
      {129, "dequantize(input: int8" + numbers({129, n}, 256, -128) + ", scale: TYPE{0.1})"},
      {144, "constexpr_blockwise_shift_scale(data: uint4" + numbers({144, n}, 16) + ", offset: uint4" +
                numbers({3, n}, 16) + ", " + blocks + ")"},
      {144, "constexpr_blockwise_shift_scale(data: int8" + numbers({144, n}, 256, -128) + ", " + blocks + ")"},
      {520, "veltx.kbit_dequantize(x: uint8" + numbers({520, (n + 1) / 2}, 256) + ", scale: TYPE" +
                numbers({520, 3}, 7, 1, ".3") + ", zero_point: TYPE" + numbers({520, 3}, 5, 0, ".7") +
                ", bits: 4, group_size: 200, axis: 1, output_shape: [520, 513])"},
      {129, "constexpr_affine_dequantize() with (quantized_data: int8" + numbers({129, n}, 256, -128) +
                ", zero_point: int8[513]{3}, scale: TYPE[513]{0.1}, axis: int32{1})"},
      {129, palette(129, "1", 2, 1, 1)},
      {128, palette(128, "2", 4, 2, n)},
      {128, palette(128, "3", 8, 1, 1)},
      {129, palette(129, "4", 16, 1, 1)},
      {129, palette(129, "6", 64, 3, 1)},
      {129, palette(129, "8", 256, 1, 1)},
  };
  for (const auto& [inner, weights] : cases)
    for (const auto& [rows, type] : {std::pair("1", "fp32"), {"1", "fp16"}, {"3", "fp32"}, {"?", "fp32"}}) {
      const auto model = [&](const char* results) {
        const std::string sizes = "[" + std::string(rows) + ", " + std::to_string(inner) + "]";
        std::string text = "function main(x: fp32" + sizes + ") opset tza18 {\n r: TYPE" + sizes +
                           " = cast(x: x)\n w = " + weights + "\n y = matmul(x: r, y: w)\n return " + results + "\n}";
        for (size_t i = 0; (i = text.find("TYPE", i)) != text.npos;) text.replace(i, 4, type);
        return text;
      };
      const int64_t count = rows[0] == '?' ? 1 : std::stoi(rows);
      text_model::arguments inputs{{"x", {{count, inner}, {}}}};
      for (int64_t i = 0; i < count * inner; ++i)
        inputs["x"].values.push_back(static_cast<float>(i * i % 1009) / 500 - 1);
      text_model turned(model("y"), small_graph()), as_given(model("y, w"), small_graph());
      ASSERT_TRUE(turned.ready() && as_given.ready()) << turned.error << as_given.error;
      const text_model::arguments expected = as_given.run(inputs), got = turned.run(inputs);
      ASSERT_TRUE(expected.contains("y") && got.contains("y")) << as_given.error << turned.error;
      EXPECT_TRUE(got.at("y") == expected.at("y")) << rows << " " << type << " " << weights.substr(0, 99);
    }
}

// Bits of older models, which follow each other without regard to rows.
TEST(TurnedWeights, MayBeAStream) {
  text_model model("function main(x: fp32[1, 132]) opset tza17 {\n w = constexpr_lut_to_dense() with (indices: uint8" +
                       numbers({24585}, 256) + ", lut: fp32[4]{1, 10, 100, 1000}, shape: uint32[2]{132, 745})\n"
                       " y = matmul(x: x, y: w)\n return y\n}",
                   small_graph());
  const text_model::arguments got = model.run({{"x", {{1, 132}, std::vector<float>(132, 3)}}});
  ASSERT_TRUE(got.contains("y")) << model.error;
  std::vector<float> expected(745);
  for (int64_t i = 0; i < 132 * 745; ++i) {
    const int64_t byte = i / 4, code = (byte * byte + 3 * byte + byte / 7) % 256 >> i % 4 * 2 & 3;
    expected[static_cast<size_t>(i % 745)] += 3 * std::pow(10.0f, float(code));
  }
  EXPECT_TRUE(got.at("y").values == expected);
}

// All of them would take 4 MB. With a palette or a scale for a few rows each they stay, as rows of many such take far
// longer.
TEST(TurnedWeights, AreRestoredPartByPart) {
  model_settings settings = small_graph();
  settings.single_thread = true;
  for (const auto& [is_turned, weights] :
       {std::pair(true, "dequantize(input: int8[1024, 1024]{4}, scale: fp32[1024]{0.5}, axis: 1)"),
        {true, "constexpr_blockwise_shift_scale(data: int4[1024, 1024]{4}, scale: fp32[32, 1]{0.5})"},
        {false, "constexpr_blockwise_shift_scale(data: int4[1024, 1024]{4}, scale: fp32[128, 1024]{0.5})"},
        {true, "constexpr_lut_to_dense(indices: uint4[1024, 1024]{4}, lut: fp32[1, 1, 16, 1]{2.0})"},
        {false, "constexpr_lut_to_dense(indices: uint4[1024, 1024]{4}, lut: fp32[32, 1, 16, 1]{2.0})"}}) {
    text_model model(std::string("function main(x: fp32[1, 1024]) opset tza18 {\n w = ") + weights +
                         "\n y = matmul(x: x, y: w)\n return y\n}",
                     settings);
    const text_model::arguments inputs{{"x", {{1, 1024}, std::vector<float>(1024, 1)}}};
    const auto touched = model.count_touched(inputs);
    ASSERT_TRUE(touched) << model.error;
    EXPECT_EQ(*touched < 1 << 20, is_turned) << weights;
    EXPECT_EQ(model.run(inputs).at("y").values, std::vector<float>(1024, 2048));
  }
}

TEST(TurnedWeights, MayBeginALoop) {
  text_model model(R"(function main(x: fp32[1, 2]) opset tza18 {
    w = dequantize(input: int8[2, 2]{2, 4, 6, 8}, scale: 0.5)
    k, y = while_loop(loop_vars: (2, w))
      do (k: int32, v: fp32[2, 2]) { more = greater(x: k, y: 0) return more }
      do (k: int32, v: fp32[2, 2]) { left = sub(x: k, y: 1) next = add(x: v, y: x) return left, next }
    return y })");
  const text_model::arguments got = model.run({{"x", {{1, 2}, {10, 20}}}});
  ASSERT_TRUE(got.contains("y")) << model.error;
  EXPECT_EQ(got.at("y").values, (std::vector<float>{21, 42, 23, 44}));
}

// Whoever else reads the same codes shares them: as they are, if it can't read them the other way round.
TEST(TurnedWeights, AreStoredOnce) {
  for (const char* other : {"matmul(x: x, y: v)", "reduce_sum(x: v, axes: [0])"}) {
    text_model model(std::string("function main(x: fp32[1, 256]) opset tza18 {\n const q = int8[256, 256]{4}\n"
                                 " w = dequantize(input: q, scale: 0.5)\n v = dequantize(input: q, scale: 0.25)\n"
                                 " y = matmul(x: x, y: w)\n z = ") + other + "\n return y, z\n}",
                     small_graph());
    ASSERT_TRUE(model.ready()) << model.error;
    EXPECT_LT(model.graph().size, 256 * 256 * 3 / 2) << other;
  }
}

}  // namespace
}  // namespace velt::test
