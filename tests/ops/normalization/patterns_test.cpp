// Normalizations that a model writes out, beside one operation for each. The near misses would give other numbers.
#include "tests/support/fused_model.h"

#include <regex>

namespace velt::test {
namespace {

struct written_norm { std::string text, kernel; };         // which takes its place; none for a near miss

void expect_fused(const std::string& arguments, const std::vector<written_norm>& cases, fused_model_check check = {}) {
  for (const auto& [text, kernel] : cases) {
    const std::string kernels =
        fused_kernels("function main(" + arguments + ") opset tza18 { " + text + " return y }", check);
    if (!kernel.empty()) EXPECT_EQ(kernels, kernel) << text;
    else EXPECT_EQ(kernels.find("NORM"), kernels.npos) << text << kernels;
  }
}

// Squares and what follows are fp32 there.
const fused_model_check narrowed = {.settings = {.downconvert_mode = VELTDataTypeFloat16}, .tolerance = 1e-2};

TEST(ChannelNormPattern, FitsNormalizationsOverDimensionOne) {
  const std::string head = "m = reduce_mean(x: x, axes: [1], keep_dims: true) c = sub(x: x, y: m) q = square(x: c) "
                           "v = reduce_mean(x: q, axes: [1], keep_dims: true) ",
                    inner = head + "e = add(x: v, y: 0.01) d = sqrt(x: e) ",
                    gamma = "const g = fp32[3, 1, 1]{1.0, -2.0, 0.5} const b = fp32[3, 1, 1]{0.0, 1.0, 2.0} ";
  const auto outer = [&](const char* correction) {
    return head + "r = sqrt(x: v) k = mul(x: r, y: " + correction + ") d = add(x: 0.01, y: k) ";
  };
  const std::string other = "h = abs(x: x) m = reduce_mean(x: h, axes: [1], keep_dims: true) ",
                    plain = "y = real_div(x: c, y: d)",
                    affine = "s = mul(x: c, y: g) n = real_div(x: s, y: d) y = add(x: n, y: b)";
  expect_fused("x: fp32[2, 3, 4, 3]",
               {{inner + plain, "CHANNELNORM_V2"},
                {gamma + inner + affine, "CHANNELNORM_V2"},
                {outer("1.2247449") + plain, "CHANNELNORM"},
                {gamma + outer("1.2247449") + affine, "CHANNELNORM"},
                {outer("1.25") + plain, ""},                              // not sqrt(3 / 2)
                {other + inner.substr(inner.find("c = ")) + plain, ""},   // another tensor's mean
                {"const g = fp32[3]{1.0, -2.0, 0.5} const b = fp32[3]{0.0, 1.0, 2.0} " + inner + affine, ""},
                {inner + "n = real_div(x: c, y: d) y = add(x: n, y: v)", ""}});
  expect_fused("x: fp32[2, 3]", {{inner + plain, ""}});
  expect_fused("x: fp32[2, 3, 4, 3]",
               {{inner + plain, "CAST_GENERIC CHANNELNORM_V2 CAST_GENERIC"},
                {gamma + outer("1.2247449") + affine, "CAST_GENERIC CHANNELNORM CAST_GENERIC"}},
               narrowed);
}

TEST(LayerNormPattern, FitsHalfPrecisionWithWiderSums) {
  const auto text = [](const std::string& axes, const std::string& sizes) {
    return "h: fp16[2, 3, 4] = cast(x: x) w: fp32[2, 3, 4] = cast(x: h) m = reduce_mean(x: w, axes: [2], "
           "keep_dims: true) c = sub(x: w, y: m) n: fp16[2, 3, 4] = cast(x: c) q = square(x: n) "
           "p: fp32[2, 3, 4] = cast(x: q) v = reduce_mean(x: p, axes: " + axes + ", keep_dims: true) "
           "e = add(x: v, y: 0.01) f: fp16" + sizes + " = cast(x: e) d = sqrt(x: f) r = real_div(x: n, y: d) "
           "y: fp32[2, 3, 4] = cast(x: r)";
  };
  expect_fused("x: fp32[2, 3, 4]",
               {{text("[2]", "[2, 3, 1]"), "CAST_GENERIC LAYERNORM CAST_GENERIC"}, {text("[1, 2]", "[2, 1, 1]"), ""}},
               {.tolerance = 4e-3});
  expect_fused("x: fp32[2, 3, 4]",
               {{"m = reduce_mean(x: x, axes: [2], keep_dims: true) c = sub(x: x, y: m) q = square(x: c) "
                 "v = reduce_mean(x: q, axes: [2], keep_dims: true) e = add(x: v, y: 0.01) d = sqrt(x: e) "
                 "y = real_div(x: c, y: d)",
                 "CAST_GENERIC LAYERNORM CAST_GENERIC"}},
               narrowed);
}

TEST(RmsNormPattern, FitsWhatItsModelsWrite) {
  const auto text = [](const char* squared, const char* mean, const char* scale) {
    return std::string("const s = ") + scale + " q = square(x: " + squared + ") m = reduce_mean(x: q, " + mean +
           ") e = add(x: m, y: 0.01) r = rsqrt(x: e, epsilon: 0.02) n = mul(x: x, y: r) y = mul(x: n, y: s)";
  };
  const char *arguments = "x: fp32[3, 3, 3], z: fp32[3, 3, 3]", *last = "axes: [2], keep_dims: true",
             *full = "fp32[3]{1.0, -2.0, 0.5}";
  fused_model_check check;
  check.settings.predefined_optimizations = PredefinedOptimization::KORV;
  expect_fused(arguments,
               {{text("x", last, full), "SPATIAL_NORM"},
                {text("x", last, "fp32[1]{3.0}"), "SPATIAL_NORM"},
                {text("x", "axes: [1], keep_dims: true", full), ""},
                {text("z", last, full), ""},
                {text("x", "axes: [2], keep_dims: false", full), ""},     // divides columns by the roots of rows
                {text("x", last, "fp32[3, 1]{1.0, -2.0, 0.5}"), ""}},
               check);
  // Other models have the same bits as without the pattern.
  const std::string two_epsilons = text("x", last, full),
                    one_epsilon = std::regex_replace(two_epsilons, std::regex("e = add.*x: e"), "r = rsqrt(x: m");
  expect_fused(arguments, {{two_epsilons, "SPATIAL_NORM"}, {one_epsilon, "SPATIAL_NORM"}, {text("z", last, full), ""}},
               {.tolerance = 0});
  expect_fused("z: fp32[3, 3, 3]",
               {{"x = abs(x: z) " + two_epsilons, "CAST_GENERIC ARITHMETIC_UNARY SPATIAL_NORM CAST_GENERIC"}},
               narrowed);
}

}  // namespace
}  // namespace velt::test
