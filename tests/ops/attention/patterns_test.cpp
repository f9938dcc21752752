// Blocks of transformers written as single operations, compared with the fused kernel that replaces them.
#include "tests/support/fused_model.h"

namespace velt::test {
namespace {

// A rotary embedding: rotates pairs of neighbouring elements of x by tables of cosines and sines.
std::string rotation(const std::string& table, const char* first, const char* second, const char* factor,
                     const std::string& axis = "3") {
  // Stacking (n, even) along the last axis and flattening puts each negated odd element before its
  // even partner, so y = x * c + r * s turns the pairs. A pair (1, 2) gives r = (-2, 1) and y =
  // (c0 - 2 * s0, 2 * c1 + s1). `first` and `second` are the offsets of the slices within a pair;
  // std::stoi reads them for the ends of the slices, so they must be decimal numbers.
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
  // Apart from the last one, a miss differs from the first case in a single argument. With the
  // slices swapped, r is (-x0, x1), which exchanges nothing. Stacked along axis 2, all 32 negated
  // elements of a row come first, so neighbours in r no longer come from one pair. A table of
  // shape [3, 1] has one factor per row instead of one per element.
  const struct { std::string text; bool fits; } cases[] = {
      {rotation("[3, 64]", "0", "1", "-1.0"), true},
      {rotation("[64]", "0", "1", "-1.0"), true},
      {rotation("[3, 64]", "0", "1", "-2.0"), false},
      {rotation("[3, 64]", "1", "0", "-1.0"), false},
      {rotation("[3, 64]", "0", "1", "-1.0", "2"), false},
      {rotation("[3, 1]", "0", "1", "-1.0"), false},
      // The rotated tensor has half of x's elements, and the sum broadcasts it.
      {"function main(x: fp32[2, 64], c: fp32[64], s: fp32[64]) opset tza18 { p = reshape(x: x, shape: [2, 16, 4]) "
       "a = slice_by_index(x: p, begin: [0, 0, 0], end: [2, 16, 1]) b = slice_by_index(x: p, begin: [0, 0, 1], "
       "end: [2, 16, 2]) even = squeeze(x: a, axes: [2]) odd = squeeze(x: b, axes: [2]) n = mul(x: odd, y: -1.0) "
       "t = stack(values: (n, even), axis: 2) r = reshape(x: t, shape: [64]) xc = mul(x: x, y: c) rs = mul(x: r, y: s) "
       "y = add(x: xc, y: rs) return y }",
       false}};
  for (const auto& [text, fits] : cases)
    EXPECT_EQ(fused_kernels(text, {.tolerance = 1e-6}) == "ROTATION", fits) << text;
}

// Results of operations outside of a branch are operands inside of it. The last branch has too few of the operations.
TEST(RotationPattern, FitsPartsOfABranch) {
  // Cuts the rotation in two: operations before the cut stay outside, those after it move into
  // both branches of a conditional. The condition depends on the input c, so it can't be decided
  // while the model is compiled. As both branches have the same text, the result doesn't depend on
  // it.
  const std::string text = rotation("[3, 64]", "0", "1", "-1.0");
  // The cuts leave nothing, the reshape with both slices, or everything up to r outside. In the
  // last case, only two products and their sum are inside.
  for (const char* first_inside : {"p = ", "even = ", "xc = "}) {
    const size_t begin = text.find(first_inside), end = text.find("return");
    const std::string branch = " do { " + text.substr(begin, end - begin) + "return y }";
    const std::string model = text.substr(0, begin) + "l = reduce_max(x: c) is_small = less(x: l, y: 9.0) " +
                              "y = cond(pred: is_small)" + branch + branch + " return y }";
    const bool fits = fused_kernels(model, {.tolerance = 1e-6}).find("ROTATION") != std::string::npos;
    EXPECT_EQ(fits, std::string(first_inside) != "xc = ") << model;
  }
}

// Compiles for a second-generation VXA, but runs here: fused operations have kernels for the CPU.
fused_model_check vxa_check() {
  // Rounding to fp16 has a relative error of up to 2^-11, about 0.0005, and the errors of a block
  // add up, so the tolerance is far wider than the 1e-6 of the fp32 tests.
  fused_model_check check{.tolerance = 4e-3, .min_input = -1, .max_input = 1};
  check.settings.target = 2000;
  check.settings.runs_on_other_target = true;
  check.settings.downconvert_mode = VELTDataTypeFloat16;
  return check;
}

// Operations that aren't fused use kernels that only a VXA has, so the model can't run here: only its kernels are
// listed.
std::string kernels_without_fusion(const std::string& text) {
  model_settings settings = vxa_check().settings;
  settings.runs_on_other_target = false;
  return text_model(text, settings).kernels();
}

// Numbers that are all different, so that swapped elements are noticed.
std::string distinct_numbers(size_t count, float scale) {
  std::string text;
  // The sine keeps the numbers between -scale and scale, and the text is the same in each run. For
  // a scale of 0.1, the first number is 0.1 * sin(1), written as 0.084147.
  for (size_t i = 0; i < count; ++i)
    text += (i ? ", " : "") + std::to_string(scale * std::sin(1.0f + 12.9898f * float(i)));
  return text;
}

// Two spellings of the block have to give the same fused kernel: two `linear` operations, or
// `matmul` and `add` on flattened tensors. Of the variants tried here, 128 hidden features with
// gelu fit, while 96 features or relu don't.
TEST(FeedForwardPattern, JoinsTwoLayersAroundTheirActivation) {
  // Weights of `linear` are [outputs, inputs], those of `matmul` [inputs, outputs].
  const auto model = [](int hidden, const char* activation, bool uses_matmul = false) {
    const std::string n = std::to_string(hidden), first_shape = uses_matmul ? "[64, " + n + "]" : "[" + n + ", 64]",
                      second_shape = uses_matmul ? "[" + n + ", 64]" : "[64, " + n + "]";
    const size_t count = size_t(hidden) * 64;
    const std::string layers = std::string("h = linear(x: x, weight: a, bias: b) g = ") + activation +
                               "(x: h) y = linear(x: g, weight: c, bias: d)";
    // The 2 * 70 positions make 140 rows. Between the first sum and the second product, the tensor
    // is reshaped to [2, 70, n] and back, so the pattern has to look through these reshapes. This
    // spelling has gelu built in and ignores `activation`, so a miss by activation needs the other
    // one.
    const std::string products =
        "f = reshape(x: x, shape: [140, 64]) m = matmul(x: f, y: a) s = add(x: m, y: b) "
        "h = reshape(x: s, shape: [2, 70, " +
        n +
        "]) g = gelu(x: h) "
        "k = reshape(x: g, shape: [140, " +
        n + "]) p = matmul(x: k, y: c) y = add(x: p, y: d)";
    return "function main(x: fp32[2, 70, 64]) opset tza18 { const a = fp32" + first_shape + "{" +
           distinct_numbers(count, 0.1f) + "} const b = fp32[" + n + "]{" + distinct_numbers(size_t(hidden), 0.5f) +
           "} const c = fp32" + second_shape + "{" + distinct_numbers(count, 0.1f) + "} const d = fp32[64]{" +
           distinct_numbers(64, 0.5f) + "} " + (uses_matmul ? products : layers) + " return y }";
  };
  for (const bool as_products : {false, true})
    EXPECT_EQ(fused_kernels(model(128, "gelu", as_products), vxa_check()),
              "CAST_GENERIC MATMUL_ELEMENTWISE_ACTIVATION_MATMUL CAST_GENERIC");
  // The misses have to list both products and the activation as separate kernels in this order.
  // That proves more than the absence of the fused name, which an empty list would show as well.
  for (const std::string& miss : {model(96, "gelu"), model(128, "relu")})
    EXPECT_NE(kernels_without_fusion(miss).find("MATMUL_VXA2 ELEMENTWISE_ACTIVATION MATMUL_VXA2"), std::string::npos)
        << kernels_without_fusion(miss);
}

TEST(AttentionPattern, FitsScoresAsTheyAreScaledAndMasked) {
  // `scores` is the text of an operation on the products s. It must define t, because the softmax
  // reads that name. s and m have the shape [2, 3, 70, 40], 70 queries against 40 keys, while e
  // has one value per key.
  const auto model = [](const std::string& scores, int size = 32) {
    const std::string n = std::to_string(size);
    return "function main(q: fp32[2, 3, 70, " + n + "], k: fp32[2, 3, 40, " + n + "], v: fp32[2, 3, 40, " + n +
           "], m: fp32[2, 3, 70, 40], e: fp32[40]) opset tza18 { s = matmul(x: q, y: k, transpose_y: true) " + scores +
           " w = softmax(x: t, axis: -1) y = matmul(x: w, y: v) z = reduce_sum(x: y, axes: [3]) return z }";
  };
  // Unchanged scores, a scalar factor and an added mask fit. The mask is the first operand of its
  // sum here and s the second, so the pattern has to accept this order too.
  for (const char* scores : {"t = identity(x: s)", "t = mul(x: s, y: 0.125)", "t = add(x: m, y: s)"}) {
    fused_model_check check = vxa_check();
    check.tolerance = 1e-2;                            // for sums of 32 results
    const std::string kernels = fused_kernels(model(scores), check);
    EXPECT_NE(kernels.find("MATMUL_SOFTMAX_MATMUL"), std::string::npos) << scores << kernels;
  }
  // Near misses. A value per key has become the bias of the product. The fused kernel would multiply by an added
  // scalar, and would add factors of single scores.
  for (const std::string& miss :
       {model("t = add(x: s, y: e)"), model("t = mul(x: s, y: m)"), model("t = identity(x: s)", 31),
        model("t = add(x: s, y: 0.125)"), model("t = mul(x: s, y: fp32[2, 3, 70, 40]{0.5})")})
    EXPECT_EQ(kernels_without_fusion(miss).find("MATMUL_SOFTMAX_MATMUL"), std::string::npos)
        << kernels_without_fusion(miss);
}

// The text of a transformer's attention: 2 heads with 32 features each, for 40 positions of 64 features.
struct attention_block_text {
  bool has_gate = false, has_rotation = false;
  // A scale needs has_rotation, because the scaled queries are made from `queryg`, which only
  // rotate() defines. The keys take part 1 or 2 of the projection, and the values get the other
  // one.
  std::string scale = "", key_index = "1";   // factor of the queries; which part of the projection holds the keys
  std::string residual = "x";

  // Treats 32 features as 16 pairs. All names it defines begin with the name of the tensor, so one
  // model can hold the text for both queries and keys. The result is that name followed by g, such
  // as `queryg`. The tables cos and sin are constants that text() declares.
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
    const std::string columns = has_gate ? "194" : "192";
    const auto slice_part = [](const std::string& name, const std::string& index) {
      return name + "0 = slice_by_index(x: t, begin: [" + index + ", 0, 0, 0, 0], end: [" +
             std::to_string(std::stoi(index) + 1) + ", 2, 2, 40, 32]) " + name + " = squeeze(x: " + name +
             "0, axes: [0]) ";
    };
    // The block starts by dividing x by its root mean square: first by its norm, then times 8, the
    // square root of 64 features. If all features are 1, the norm is 8 and they stay 1. The lower
    // limit of 0.000001 prevents a division by zero for positions that hold only zeros.
    std::string model =
        "function main(x: fp32[2, 40, 64], z: fp32[2, 40, 64]) opset tza18 { const norm_scale = fp32[64]{" +
        distinct_numbers(64, 1.5f) + "} const w = fp32[" + columns + ", 64]{" +
        distinct_numbers(has_gate ? 194 * 64 : 192 * 64, 0.2f) + "} const b = fp32[" + columns + "]{" +
        distinct_numbers(has_gate ? 194 : 192, 0.5f) + "} const v = fp32[64, 64]{" + distinct_numbers(64 * 64, 0.2f) +
        "} const c = fp32[64]{" + distinct_numbers(64, 0.5f) + "} const cos = fp32[40, 32]{" +
        distinct_numbers(40 * 32, 0.9f) + "} const sin = fp32[40, 32]{" + distinct_numbers(40 * 32, 0.4f) +
        "} n0 = reduce_l2_norm(x: x, axes: [2], keep_dims: true) n1 = maximum(x: n0, y: 0.000001) n2 = real_div(x: x, y: "
        "n1) "
        "n3 = mul(x: n2, y: 8.0) n = mul(x: n3, y: norm_scale) all = linear(x: n, weight: w, bias: b) ";
    // Columns 0 and 1 hold the gates, one per head, and the other 3 * 2 * 32 = 192 the heads. The
    // gates go from [2, 40, 2] to [2, 2, 40, 1], so that each is broadcast over the 32 features of
    // its head and position.
    if (has_gate)
      model += "heads = slice_by_index(x: all, begin: [0, 0, 2], end: [2, 40, 194]) "
               "g0 = slice_by_index(x: all, begin: [0, 0, 0], end: [2, 40, 2]) g1 = transpose(x: g0, perm: [0, 2, 1]) "
               "g2 = reshape(x: g1, shape: [2, 2, 40, 1]) gate = sigmoid(x: g2) ";
    // The permutation turns [2, 40, 3, 2, 32] into [3, 2, 2, 40, 32]: the three parts come first,
    // where slice_part cuts them.
    model += std::string("r = reshape(x: ") + (has_gate ? "heads" : "all") +
             ", shape: [2, 40, 3, 2, 32]) t = transpose(x: r, perm: [2, 0, 3, 1, 4]) " + slice_part("query", "0") +
             slice_part("key", key_index) + slice_part("value", key_index == "1" ? "2" : "1");
    if (has_rotation) model += rotate("query") + rotate("key");
    // The factor is applied to the queries instead of the scores, which gives the same products:
    // (0.25 * q) * k = 0.25 * (q * k).
    if (!scale.empty()) model += "scaled = mul(x: queryg, y: " + scale + ") ";
    model += std::string("s = matmul(x: ") +
             (!scale.empty() ? "scaled"
              : has_rotation ? "queryg"
                             : "query") +
             ", y: " + (has_rotation ? "keyg" : "key") +
             ", transpose_y: true) p = softmax(x: s, axis: -1) o = matmul(x: p, y: value) ";
    if (has_gate) model += "og = mul(x: o, y: gate) ";
    return model + "m = transpose(x: " + (has_gate ? "og" : "o") + ", perm: [0, 2, 1, 3]) l = reshape(x: m, " +
           "shape: [2, 40, 64]) a = linear(x: l, weight: v, bias: c) y = add(x: " + residual +
           ", y: a) k = reduce_max(x: y, axes: [2]) return k }";
  }
};

TEST(AttentionBlockPattern, JoinsAllOfIt) {
  fused_model_check check = vxa_check();
  check.tolerance = 2e-2;                                // intermediates are rounded to fp16, in another order
  for (const attention_block_text& block : std::initializer_list<attention_block_text>{
           {}, {.key_index = "2"}, {.has_rotation = true}, {.has_rotation = true, .scale = "0.25"}, {.has_gate = true},
           {.has_gate = true, .has_rotation = true, .scale = "0.25"}}) {
    // The space in front of the list lets the search find a name that starts with ATTENTION even
    // in first place, but not one that merely ends in it.
    const std::string kernels = fused_kernels(block.text(), check);
    EXPECT_NE((" " + kernels).find(" ATTENTION"), std::string::npos) << kernels;
  }
  // If the result is added to z instead of the input that the block itself reads, the whole
  // doesn't fit the kernel.
  EXPECT_EQ((" " + kernels_without_fusion(attention_block_text{.residual = "z"}.text())).find(" ATTENTION"),
            std::string::npos);
}

// No device here runs these kernels: the test only reads which ones the compiled graph contains.
TEST(DevicePatterns, FindWhatTheirModelsWrite) {
  std::string mask = "const m = fp32[32, 448]{", tall_mask = "const m = fp32[82, 1344]{",
              row_mask = "const m = fp32[1, 1344]{";
  // All rows but the last consist of ones. In the last row, blocks of 224 columns alternate,
  // beginning with zeros: of 448 columns, 0 to 223 are 0.0 and 224 to 447 are 1.0. It also closes
  // the brace that the strings above leave open, so it must run exactly once per mask, before the
  // cases copy them.
  const auto append_mask = [](std::string& text, int rows, int columns) {
    for (int i = 0; i < rows * columns; ++i)
      text += std::string(i ? ", " : "") + (i / columns < rows - 1 || i % columns / 224 % 2 ? "1.0" : "0.0");
    text += "} ";
  };
  append_mask(mask, 32, 448);
  append_mask(tall_mask, 82, 1344);
  append_mask(row_mask, 1, 1344);
  constexpr uint32_t wave = PredefinedOptimization::WaveRNN, speech = 0xA7F88CD6;
  // An empty kernel marks a near miss. Adding 1.0 to the mask, for example, makes its values 1 and
  // 2, so it no longer just keeps or clears elements.
  const struct { uint32_t model; std::string arguments, text, kernel; } cases[] = {
      {wave, "x: fp32[32, 448], w: fp32[448, 448], b: fp32[448]",
       mask + "h = mul(x: x, y: m) p = matmul(x: h, y: w) y = add(x: p, y: b)", "MUL_TO_MASK_MATMUL_ADD_FP32_VXA2"},
      {wave, "x: fp32[32, 448], w: fp32[448, 448], b: fp32[448]",
       mask + "n = add(x: m, y: 1.0) h = mul(x: x, y: n) p = matmul(x: h, y: w) y = add(x: p, y: b)", ""},
      {wave, "x: fp32[20, 82], w: fp32[20, 1344], b: fp32[82, 1344]",
       tall_mask + "p = matmul(x: x, y: w, transpose_x: true) h = mul(x: p, y: m) y = add(x: h, y: b)",
       "MATMUL_MUL_TO_MASK_ADD_FP32_VXA2"},
      {wave, "x: fp32[20, 82], w: fp32[20, 1344], b: fp32[82, 1344]",       // a single row, which masks all rows
       row_mask + "p = matmul(x: x, y: w, transpose_x: true) h = mul(x: p, y: m) y = add(x: h, y: b)", ""},
      {wave, "x: fp32[32, 1344], w: fp32[1344, 448], b: fp32[448]",
       row_mask + "h = mul(x: x, y: m) p = matmul(x: h, y: w) y = add(x: p, y: b)", ""},
      {wave, "x: fp32[64, 32], w: fp32[32, 96], b: fp32[64, 96]", "p = matmul(x: x, y: w) y = add(x: b, y: p)",
       "MATMUL_ADD_FP32_VXA2"},
      {wave, "x: fp32[64, 32], w: fp32[32, 96], b: fp32[96], c: fp32[64, 96]",  // the fused kernel has no second bias
       "p = matmul(x: x, y: w) q = add(x: p, y: b) y = add(x: c, y: q)", ""},
      {speech, "x: fp32[2, 32], a: fp32[2, 32], b: fp32[32], c: fp32[32]",
       "s = add(x: x, y: a) n = layer_norm(x: s, axes: [1]) t = mul(x: n, y: b) u = add(x: t, y: c) y = add(x: s, y: "
       "u)",
       "TTS_SOUNDSTORM_LAYER_NORM"},
      // the scale depends on the sum that the fused kernel computes itself
      {speech, "x: fp32[2, 32], a: fp32[2, 32], c: fp32[32]",
       "s = add(x: x, y: a) n = layer_norm(x: s, axes: [1]) b = abs(x: s) t = mul(x: n, y: b) y = add(x: t, y: c)",
       ""}};
  for (const auto& [model, arguments, text, kernel] : cases) {
    model_settings settings;
    settings.target = 2000;
    settings.predefined_optimizations = model;
    const text_model compiled("function main(" + arguments + ") opset tza18 { " + text + " return y }", settings);
    const std::string kernels = compiled.kernels();
    const auto has_kernel = [&](const char* name) { return kernels.find(name) != kernels.npos; };
    // An empty list contains none of the fused names either, so it has to count as a failure.
    if (kernel.empty())
      EXPECT_FALSE(kernels.empty() || has_kernel("MASK") || has_kernel("MATMUL_ADD") || has_kernel("SOUNDSTORM"))
          << kernels;
    else EXPECT_NE(kernels.find(kernel), kernels.npos) << kernel << ": " << kernels << compiled.error;
  }
}

// With a single query in fp16, the operation has a kernel on newer VXAs. The run computes all sizes, then fails for
// want of the device.
TEST(SingleAttention, GoesToVxa) {
  // The first case leaves the number of queries open until the run, which then passes one. Two
  // queries, fp32 or the older target exclude the kernel.
  const struct { std::string type, rows; int32_t target; bool is_single_operation; } cases[] = {
      {"fp16", "?", 2004, true}, {"fp16", "1", 2004, true}, {"fp16", "2", 2004, false}, {"fp32", "1", 2004, false},
      {"fp16", "1", 2000, false}};
  for (const auto& [type, rows, target, is_single_operation] : cases) {
    model_settings settings;
    settings.target = target, settings.runs_on_other_target = is_single_operation;
    const std::string keys = type + "[2, 8, 64]";
    text_model model("function main(q: " + type + "[2, " + rows + ", 64], k: " + type + "[2, 8, ?], v: " + keys +
                     ", m: " + type + "[1, 8]) opset tza18 { y = scaled_dot_product_attention(query: q, key: k, " +
                     "value: v, attn_mask: m) return y }", settings);
    EXPECT_EQ(model.kernels() == "SDPA_VXA3", is_single_operation) << type << rows << model.kernels() << model.error;
    if (!is_single_operation) continue;
    // `count` is the number of fp16 values, whose bytes are kept in a vector of floats: the 128
    // halves of a [2, 1, 64] tensor take 64 floats, while `sizes` still counts halves.
    const auto zeros = [](std::vector<int64_t> sizes, size_t count) {
      return fp32_tensor{std::move(sizes), std::vector<float>(count / 2)};       // an fp32 element holds two halves
    };
    EXPECT_TRUE(model.run({{"q", zeros({2, 1, 64}, 128)}, {"k", zeros({2, 8, 64}, 1024)},
                           {"v", zeros({2, 8, 64}, 1024)}, {"m", zeros({1, 8}, 8)}}).empty());
    EXPECT_NE(model.error.find("hardware not available on this device"), std::string::npos) << model.error;
  }
}

}  // namespace
}  // namespace velt::test
