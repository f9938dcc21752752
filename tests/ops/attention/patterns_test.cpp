// Blocks of transformers written out, beside one operation for each.
#include "tests/support/fused_model.h"

namespace velt::test {
namespace {

// Pairs of neighbours in x turn by tables of cosines and sines.
std::string rotation(const std::string& table, const char* first, const char* second, const char* factor,
                     const std::string& axis = "3") {
  return "function main(x: fp32[2, 3, 64], c: fp32" + table + ", s: fp32" + table + ") opset tza18 { " +
         "p = reshape(x: x, shape: [2, 3, 32, 2]) a = slice_by_index(x: p, begin: [0, 0, 0, " + first +
         "], end: [2, 3, 32, " + std::to_string(std::stoi(first) + 1) +
         "]) b = slice_by_index(x: p, begin: [0, 0, 0, " + second + "], end: [2, 3, 32, " +
         std::to_string(std::stoi(second) + 1) +
         "]) even = squeeze(x: a, axes: [3]) odd = squeeze(x: b, axes: [3]) n = mul(x: odd, y: " + factor +
         ") t = stack(values: (n, even), axis: " + axis + ") r = reshape(x: t, shape: [2, 3, 64]) xc = mul(x: x, y: c) "
         "rs = mul(x: r, y: s) y = add(x: xc, y: rs) return y }";
}

TEST(RotationPattern, TurnsPairsOfNeighbours) {
  const struct { std::string text; bool fits; } cases[] = {
      {rotation("[3, 64]", "0", "1", "-1.0"), true},
      {rotation("[64]", "0", "1", "-1.0"), true},
      {rotation("[3, 64]", "0", "1", "-2.0"), false},
      {rotation("[3, 64]", "1", "0", "-1.0"), false},
      {rotation("[3, 64]", "0", "1", "-1.0", "2"), false},
      {rotation("[3, 1]", "0", "1", "-1.0"), false},
      // Half of the elements, which the sum repeats.
      {"function main(x: fp32[2, 64], c: fp32[64], s: fp32[64]) opset tza18 { p = reshape(x: x, shape: [2, 16, 4]) "
       "a = slice_by_index(x: p, begin: [0, 0, 0], end: [2, 16, 1]) b = slice_by_index(x: p, begin: [0, 0, 1], "
       "end: [2, 16, 2]) even = squeeze(x: a, axes: [2]) odd = squeeze(x: b, axes: [2]) n = mul(x: odd, y: -1.0) "
       "t = stack(values: (n, even), axis: 2) r = reshape(x: t, shape: [64]) xc = mul(x: x, y: c) rs = mul(x: r, y: s) "
       "y = add(x: xc, y: rs) return y }",
       false}};
  for (const auto& [text, fits] : cases)
    EXPECT_EQ(fused_kernels(text, {.tolerance = 1e-6}) == "ROTATION", fits) << text;
}

// What comes from outside of a branch is an operand there.
TEST(RotationPattern, FitsPartsOfABranch) {
  const std::string text = rotation("[3, 64]", "0", "1", "-1.0");
  for (const char* first_inside : {"p = ", "even = ", "xc = "}) {
    const size_t begin = text.find(first_inside), end = text.find("return");
    const std::string branch = " do { " + text.substr(begin, end - begin) + "return y }";
    const std::string model = text.substr(0, begin) + "l = reduce_max(x: c) is_small = less(x: l, y: 9.0) " +
                              "y = cond(pred: is_small)" + branch + branch + " return y }";
    const bool fits = fused_kernels(model, {.tolerance = 1e-6}).find("ROTATION") != std::string::npos;
    EXPECT_EQ(fits, std::string(first_inside) != "xc = ") << model;
  }
}

// Compiled for a VXA of the second generation and run here: what fits them is fused.
fused_model_check for_vxa() {
  fused_model_check check{.tolerance = 4e-3, .smallest = -1, .largest = 1};
  check.settings.target = 2000;
  check.settings.runs_anyway = true;
  check.settings.downconvert_mode = VELTDataTypeFloat16;
  return check;
}

// What doesn't fit goes to kernels that only those machines have: it cannot run here.
std::string kernels_of_miss(const std::string& text) {
  model_settings settings = for_vxa().settings;
  settings.runs_anyway = false;
  return text_model(text, settings).kernels();
}

// Numbers that no two places share.
std::string numbers(size_t count, float scale) {
  std::string text;
  for (size_t i = 0; i < count; ++i)
    text += (i ? ", " : "") + std::to_string(scale * std::sin(1.0f + 12.9898f * float(i)));
  return text;
}

TEST(FeedForwardPattern, JoinsTwoLayersAroundTheirActivation) {
  // Weights as layers have them, and as products have them.
  const auto model = [](int hidden, const char* activation, bool as_products = false) {
    const std::string n = std::to_string(hidden), wide = as_products ? "[64, " + n + "]" : "[" + n + ", 64]",
                      narrow = as_products ? "[" + n + ", 64]" : "[64, " + n + "]";
    const size_t count = size_t(hidden) * 64;
    const std::string layers = std::string("h = linear(x: x, weight: a, bias: b) g = ") + activation +
                               "(x: h) y = linear(x: g, weight: c, bias: d)";
    const std::string products =
        "f = reshape(x: x, shape: [140, 64]) m = matmul(x: f, y: a) s = add(x: m, y: b) "
        "h = reshape(x: s, shape: [2, 70, " +
        n +
        "]) g = gelu(x: h) "
        "k = reshape(x: g, shape: [140, " +
        n + "]) p = matmul(x: k, y: c) y = add(x: p, y: d)";
    return "function main(x: fp32[2, 70, 64]) opset tza18 { const a = fp32" + wide + "{" + numbers(count, 0.1f) +
           "} const b = fp32[" + n + "]{" + numbers(size_t(hidden), 0.5f) + "} const c = fp32" + narrow + "{" +
           numbers(count, 0.1f) + "} const d = fp32[64]{" + numbers(64, 0.5f) + "} " +
           (as_products ? products : layers) + " return y }";
  };
  for (const bool as_products : {false, true})
    EXPECT_EQ(fused_kernels(model(128, "gelu", as_products), for_vxa()),
              "CAST_GENERIC MATMUL_ELEMENTWISE_ACTIVATION_MATMUL CAST_GENERIC");
  for (const std::string& miss : {model(96, "gelu"), model(128, "relu")})
    EXPECT_NE(kernels_of_miss(miss).find("MATMUL_VXA2 ELEMENTWISE_ACTIVATION MATMUL_VXA2"), std::string::npos)
        << kernels_of_miss(miss);
}

TEST(AttentionPattern, FitsScoresAsTheyAreScaledAndMasked) {
  const auto model = [](const std::string& scores, int size = 32) {
    const std::string n = std::to_string(size);
    return "function main(q: fp32[2, 3, 70, " + n + "], k: fp32[2, 3, 40, " + n + "], v: fp32[2, 3, 40, " + n +
           "], m: fp32[2, 3, 70, 40], e: fp32[40]) opset tza18 { s = matmul(x: q, y: k, transpose_y: true) " + scores +
           " w = softmax(x: t, axis: -1) y = matmul(x: w, y: v) z = reduce_sum(x: y, axes: [3]) return z }";
  };
  for (const char* scores : {"t = identity(x: s)", "t = mul(x: s, y: 0.125)", "t = add(x: m, y: s)"}) {
    fused_model_check check = for_vxa();
    check.tolerance = 1e-2;                            // of sums of 32 results
    const std::string kernels = fused_kernels(model(scores), check);
    EXPECT_NE(kernels.find("MATMUL_SOFTMAX_MATMUL"), std::string::npos) << scores << kernels;
  }
  // One value for each key became the product's bias. The block would scale by a number that is added, and add factors.
  for (const std::string& miss :
       {model("t = add(x: s, y: e)"), model("t = mul(x: s, y: m)"), model("t = identity(x: s)", 31),
        model("t = add(x: s, y: 0.125)"), model("t = mul(x: s, y: fp32[2, 3, 70, 40]{0.5})")})
    EXPECT_EQ(kernels_of_miss(miss).find("MATMUL_SOFTMAX_MATMUL"), std::string::npos) << kernels_of_miss(miss);
}

// A transformer's attention, written out: 2 heads of 32 for 40 positions of 64 features.
struct written_block {
  bool gated = false, rotated = false;
  std::string scale = "", second = "1";      // of the rotated queries; which part of the projection the keys are
  std::string residual = "x";

  static std::string rotate(const std::string& x) {
    const std::string p = x + "p", column = ", begin: [0, 0, 0, 0, ";
    return p + " = reshape(x: " + x + ", shape: [2, 2, 40, 16, 2]) " + x + "a = slice_by_index(x: " + p + column +
           "0], end: [2, 2, 40, 16, 1]) " + x + "b = slice_by_index(x: " + p + column + "1], end: [2, 2, 40, 16, 2]) " +
           x + "c = squeeze(x: " + x + "a, axes: [4]) " + x + "d = squeeze(x: " + x + "b, axes: [4]) " + x +
           "n = mul(x: " + x + "d, y: -1.0) " + x + "s = stack(values: (" + x + "n, " + x + "c), axis: 4) " + x +
           "r = reshape(x: " + x + "s, shape: [2, 2, 40, 32]) " + x + "e = mul(x: " + x + ", y: cos) " + x +
           "f = mul(x: " + x + "r, y: sin) " + x + "g = add(x: " + x + "e, y: " + x + "f) ";
  }
  std::string text() const {
    const std::string columns = gated ? "194" : "192";
    const auto part = [](const std::string& name, const std::string& number) {
      return name + "0 = slice_by_index(x: t, begin: [" + number + ", 0, 0, 0, 0], end: [" +
             std::to_string(std::stoi(number) + 1) + ", 2, 2, 40, 32]) " + name + " = squeeze(x: " + name +
             "0, axes: [0]) ";
    };
    std::string model =
        "function main(x: fp32[2, 40, 64], z: fp32[2, 40, 64]) opset tza18 { const norm_scale = fp32[64]{" +
        numbers(64, 1.5f) + "} const w = fp32[" + columns + ", 64]{" + numbers(gated ? 194 * 64 : 192 * 64, 0.2f) +
        "} const b = fp32[" + columns + "]{" + numbers(gated ? 194 : 192, 0.5f) + "} const v = fp32[64, 64]{" +
        numbers(64 * 64, 0.2f) + "} const c = fp32[64]{" + numbers(64, 0.5f) + "} const cos = fp32[40, 32]{" +
        numbers(40 * 32, 0.9f) + "} const sin = fp32[40, 32]{" + numbers(40 * 32, 0.4f) +
        "} n0 = reduce_l2_norm(x: x, axes: [2], keep_dims: true) n1 = maximum(x: n0, y: 0.000001) n2 = real_div(x: x, y: "
        "n1) "
        "n3 = mul(x: n2, y: 8.0) n = mul(x: n3, y: norm_scale) all = linear(x: n, weight: w, bias: b) ";
    if (gated)
      model += "heads = slice_by_index(x: all, begin: [0, 0, 2], end: [2, 40, 194]) "
               "g0 = slice_by_index(x: all, begin: [0, 0, 0], end: [2, 40, 2]) g1 = transpose(x: g0, perm: [0, 2, 1]) "
               "g2 = reshape(x: g1, shape: [2, 2, 40, 1]) gate = sigmoid(x: g2) ";
    model += std::string("r = reshape(x: ") + (gated ? "heads" : "all") +
             ", shape: [2, 40, 3, 2, 32]) t = transpose(x: r, perm: [2, 0, 3, 1, 4]) " + part("query", "0") +
             part("key", second) + part("value", second == "1" ? "2" : "1");
    if (rotated) model += rotate("query") + rotate("key");
    if (!scale.empty()) model += "scaled = mul(x: queryg, y: " + scale + ") ";
    model += std::string("s = matmul(x: ") +
             (!scale.empty() ? "scaled"
              : rotated      ? "queryg"
                             : "query") +
             ", y: " + (rotated ? "keyg" : "key") +
             ", transpose_y: true) p = softmax(x: s, axis: -1) o = matmul(x: p, y: value) ";
    if (gated) model += "og = mul(x: o, y: gate) ";
    return model + "m = transpose(x: " + (gated ? "og" : "o") + ", perm: [0, 2, 1, 3]) l = reshape(x: m, " +
           "shape: [2, 40, 64]) a = linear(x: l, weight: v, bias: c) y = add(x: " + residual +
           ", y: a) k = reduce_max(x: y, axes: [2]) return k }";
  }
};

TEST(AttentionBlockPattern, JoinsAllOfIt) {
  fused_model_check check = for_vxa();
  check.tolerance = 2e-2;                                // fp16 after every step, in another order
  for (const written_block& block : std::initializer_list<written_block>{
           {}, {.second = "2"}, {.rotated = true}, {.rotated = true, .scale = "0.25"}, {.gated = true},
           {.gated = true, .rotated = true, .scale = "0.25"}}) {
    const std::string kernels = fused_kernels(block.text(), check);
    EXPECT_NE((" " + kernels).find(" ATTENTION"), std::string::npos) << kernels;
  }
  EXPECT_EQ((" " + kernels_of_miss(written_block{.residual = "z"}.text())).find(" ATTENTION"), std::string::npos);
}

// Nothing here has kernels for these: the graph tells what was found.
TEST(DevicePatterns, FindWhatTheirModelsWrite) {
  std::string mask = "const m = fp32[32, 448]{", tall = "const m = fp32[82, 1344]{",
              row = "const m = fp32[1, 1344]{";
  const auto fill = [](std::string& text, int rows, int columns) {
    for (int i = 0; i < rows * columns; ++i)
      text += std::string(i ? ", " : "") + (i / columns < rows - 1 || i % columns / 224 % 2 ? "1.0" : "0.0");
    text += "} ";
  };
  fill(mask, 32, 448);
  fill(tall, 82, 1344);
  fill(row, 1, 1344);
  constexpr uint32_t wave = PredefinedOptimization::WaveRNN, speech = 0xA7F88CD6;
  const struct { uint32_t model; std::string arguments, text, kernel;
  } cases[] = {
      {wave, "x: fp32[32, 448], w: fp32[448, 448], b: fp32[448]",
       mask + "h = mul(x: x, y: m) p = matmul(x: h, y: w) y = add(x: p, y: b)", "MUL_TO_MASK_MATMUL_ADD_FP32_VXA2"},
      {wave, "x: fp32[32, 448], w: fp32[448, 448], b: fp32[448]",
       mask + "n = add(x: m, y: 1.0) h = mul(x: x, y: n) p = matmul(x: h, y: w) y = add(x: p, y: b)", ""},
      {wave, "x: fp32[20, 82], w: fp32[20, 1344], b: fp32[82, 1344]",
       tall + "p = matmul(x: x, y: w, transpose_x: true) h = mul(x: p, y: m) y = add(x: h, y: b)",
       "MATMUL_MUL_TO_MASK_ADD_FP32_VXA2"},
      {wave, "x: fp32[20, 82], w: fp32[20, 1344], b: fp32[82, 1344]",       // one that masks every row
       row + "p = matmul(x: x, y: w, transpose_x: true) h = mul(x: p, y: m) y = add(x: h, y: b)", ""},
      {wave, "x: fp32[32, 1344], w: fp32[1344, 448], b: fp32[448]",
       row + "h = mul(x: x, y: m) p = matmul(x: h, y: w) y = add(x: p, y: b)", ""},
      {wave, "x: fp32[64, 32], w: fp32[32, 96], b: fp32[64, 96]", "p = matmul(x: x, y: w) y = add(x: b, y: p)",
       "MATMUL_ADD_FP32_VXA2"},
      {wave, "x: fp32[64, 32], w: fp32[32, 96], b: fp32[96], c: fp32[64, 96]",  // its bias would be lost
       "p = matmul(x: x, y: w) q = add(x: p, y: b) y = add(x: c, y: q)", ""},
      {speech, "x: fp32[2, 32], a: fp32[2, 32], b: fp32[32], c: fp32[32]",
       "s = add(x: x, y: a) n = layer_norm(x: s, axes: [1]) t = mul(x: n, y: b) u = add(x: t, y: c) y = add(x: s, y: "
       "u)",
       "TTS_SOUNDSTORM_LAYER_NORM"},
      {speech, "x: fp32[2, 32], a: fp32[2, 32], c: fp32[32]",              // the block would wait for its own sum
       "s = add(x: x, y: a) n = layer_norm(x: s, axes: [1]) b = abs(x: s) t = mul(x: n, y: b) y = add(x: t, y: c)",
       ""}};
  for (const auto& [model, arguments, text, kernel] : cases) {
    model_settings settings;
    settings.target = 2000;
    settings.predefined_optimizations = model;
    const text_model compiled("function main(" + arguments + ") opset tza18 { " + text + " return y }", settings);
    const std::string kernels = compiled.kernels();
    const auto has = [&](const char* part) { return kernels.find(part) != kernels.npos; };
    if (kernel.empty())
      EXPECT_FALSE(kernels.empty() || has("MASK") || has("MATMUL_ADD") || has("SOUNDSTORM")) << kernels;
    else EXPECT_NE(kernels.find(kernel), kernels.npos) << kernel << ": " << kernels << compiled.error;
  }
}

// One query in half precision stays one operation for newer VXAs. Its sizes are found before it fails here.
TEST(SingleAttention, GoesToVxa) {
  const struct { std::string type, rows; int32_t target; bool stays; } cases[] = {
      {"fp16", "?", 2004, true}, {"fp16", "1", 2004, true}, {"fp16", "2", 2004, false}, {"fp32", "1", 2004, false},
      {"fp16", "1", 2000, false}};
  for (const auto& [type, rows, target, stays] : cases) {
    model_settings settings;
    settings.target = target, settings.runs_anyway = stays;
    const std::string keys = type + "[2, 8, 64]";
    text_model model("function main(q: " + type + "[2, " + rows + ", 64], k: " + type + "[2, 8, ?], v: " + keys +
                     ", m: " + type + "[1, 8]) opset tza18 { y = scaled_dot_product_attention(query: q, key: k, " +
                     "value: v, attn_mask: m) return y }", settings);
    EXPECT_EQ(model.kernels() == "SDPA_VXA3", stays) << type << rows << model.kernels() << model.error;
    if (!stays) continue;
    const auto zeros = [](std::vector<int64_t> sizes, size_t count) {
      return fp32_tensor{std::move(sizes), std::vector<float>(count / 2)};       // two halves each
    };
    EXPECT_TRUE(model.run({{"q", zeros({2, 1, 64}, 128)}, {"k", zeros({2, 8, 64}, 1024)},
                           {"v", zeros({2, 8, 64}, 1024)}, {"m", zeros({1, 8}, 8)}}).empty());
    EXPECT_NE(model.error.find("hardware not available on this device"), std::string::npos) << model.error;
  }
}

}  // namespace
}  // namespace velt::test
