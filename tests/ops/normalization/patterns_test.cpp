// Operations that together normalize a tensor are replaced by one. Each pattern is also tested with similar operations
// that have other results.
#include "tests/support/fused_model.h"

#include <regex>

namespace velt::test {
namespace {

// Builds small models from text, fuses them, and compares the names of the resulting kernels,
// joined by spaces, with an expected string. The tests assemble the text from shared pieces that
// refer to each other's values by name, so a piece must follow the ones that define what it reads.
// expect_fused puts the text into a main function that returns y, which the text therefore has to
// define. The settings and tolerance of a check are passed on to fused_kernels.
struct pattern_case { std::string text, kernel; };         // `kernel`: the replacement, or empty if there is none

void expect_fused(const std::string& arguments, const std::vector<pattern_case>& cases, fused_model_check check = {}) {
  for (const auto& [text, kernel] : cases) {
    const std::string kernels =
        fused_kernels("function main(" + arguments + ") opset tza18 { " + text + " return y }", check);
    // An exact match also rules out kernels left over beside the replacement, such as further
    // casts. Without a replacement, no name may contain NORM, but the separate operations may be
    // fused in any other way.
    if (!kernel.empty()) EXPECT_EQ(kernels, kernel) << text;
    else EXPECT_EQ(kernels.find("NORM"), kernels.npos) << text << kernels;
  }
}

// Models that are converted to fp16. Squares and the root remain fp32.
const fused_model_check fp16_check = {.settings = {.downconvert_mode = VELTDataTypeFloat16}, .tolerance = 1e-2};

TEST(ChannelNormPattern, FitsNormalizationsOverDimensionOne) {
  const std::string variance_text =
                        "m = reduce_mean(x: x, axes: [1], keep_dims: true) c = sub(x: x, y: m) q = square(x: c) "
                        "v = reduce_mean(x: q, axes: [1], keep_dims: true) ",
                    epsilon_in_root = variance_text + "e = add(x: v, y: 0.01) d = sqrt(x: e) ",
                    gamma = "const g = fp32[3, 1, 1]{1.0, -2.0, 0.5} const b = fp32[3, 1, 1]{0.0, 1.0, 2.0} ";
  // x has three channels, so the factor sqrt(3 / 2) = 1.2247449 turns a deviation divided by n
  // into one divided by n - 1.
  const auto epsilon_after_root = [&](const char* correction) {
    return variance_text + "r = sqrt(x: v) k = mul(x: r, y: " + correction + ") d = add(x: 0.01, y: k) ";
  };
  // Takes the place of the regular m, which the case below drops by cutting epsilon_in_root at its
  // first "c = ".
  const std::string other_mean = "h = abs(x: x) m = reduce_mean(x: h, axes: [1], keep_dims: true) ",
                    divide = "y = real_div(x: c, y: d)",
                    divide_and_scale = "s = mul(x: c, y: g) n = real_div(x: s, y: d) y = add(x: n, y: b)";
  // The last dimension of x has three elements, like the channels. Gamma and beta of shape [3] are
  // therefore valid, but apply along that dimension instead of dimension one. In the last case,
  // the addend is the computed variance rather than a constant.
  expect_fused(
      "x: fp32[2, 3, 4, 3]",
      {{epsilon_in_root + divide, "CHANNELNORM_V2"},
       {gamma + epsilon_in_root + divide_and_scale, "CHANNELNORM_V2"},
       {epsilon_after_root("1.2247449") + divide, "CHANNELNORM"},
       {gamma + epsilon_after_root("1.2247449") + divide_and_scale, "CHANNELNORM"},
       {epsilon_after_root("1.25") + divide, ""},                // not sqrt(3 / 2)
       {other_mean + epsilon_in_root.substr(epsilon_in_root.find("c = ")) + divide, ""},   // mean of |x|
       {"const g = fp32[3]{1.0, -2.0, 0.5} const b = fp32[3]{0.0, 1.0, 2.0} " + epsilon_in_root + divide_and_scale, ""},
       {epsilon_in_root + "n = real_div(x: c, y: d) y = add(x: n, y: v)", ""}});
  expect_fused("x: fp32[2, 3]", {{epsilon_in_root + divide, ""}});
  expect_fused("x: fp32[2, 3, 4, 3]",
               {{epsilon_in_root + divide, "CAST_GENERIC CHANNELNORM_V2 CAST_GENERIC"},
                {gamma + epsilon_after_root("1.2247449") + divide_and_scale, "CAST_GENERIC CHANNELNORM CAST_GENERIC"}},
               fp16_check);
}

TEST(LayerNormPattern, FitsHalfPrecisionWithWiderSums) {
  // Only the axes of the variance vary, while the mean is always over axis 2. `sizes` must be the
  // shape that these axes leave, because the cast to f states it.
  const auto make_text = [](const std::string& axes, const std::string& sizes) {
    return "h: fp16[2, 3, 4] = cast(x: x) w: fp32[2, 3, 4] = cast(x: h) m = reduce_mean(x: w, axes: [2], "
           "keep_dims: true) c = sub(x: w, y: m) n: fp16[2, 3, 4] = cast(x: c) q = square(x: n) "
           "p: fp32[2, 3, 4] = cast(x: q) v = reduce_mean(x: p, axes: " + axes + ", keep_dims: true) "
           "e = add(x: v, y: 0.01) f: fp16" + sizes + " = cast(x: e) d = sqrt(x: f) r = real_div(x: n, y: d) "
           "y: fp32[2, 3, 4] = cast(x: r)";
  };
  // With axes 1 and 2, the variance spans other elements than the mean, so this is no layer
  // normalization.
  expect_fused(
      "x: fp32[2, 3, 4]",
      {{make_text("[2]", "[2, 3, 1]"), "CAST_GENERIC LAYERNORM CAST_GENERIC"}, {make_text("[1, 2]", "[2, 1, 1]"), ""}},
      {.tolerance = 4e-3});
  expect_fused("x: fp32[2, 3, 4]",
               {{"m = reduce_mean(x: x, axes: [2], keep_dims: true) c = sub(x: x, y: m) q = square(x: c) "
                 "v = reduce_mean(x: q, axes: [2], keep_dims: true) e = add(x: v, y: 0.01) d = sqrt(x: e) "
                 "y = real_div(x: c, y: d)",
                 "CAST_GENERIC LAYERNORM CAST_GENERIC"}},
               fp16_check);
}

TEST(RmsNormPattern, FitsWhatItsModelsWrite) {
  // Has two epsilons, one added to the mean and one given to rsqrt. A replacement must account for
  // both.
  const auto make_text = [](const char* squared, const char* mean, const char* scale) {
    return std::string("const s = ") + scale + " q = square(x: " + squared + ") m = reduce_mean(x: q, " + mean +
           ") e = add(x: m, y: 0.01) r = rsqrt(x: e, epsilon: 0.02) n = mul(x: x, y: r) y = mul(x: n, y: s)";
  };
  // All dimensions have three elements, so a wrong axis or operand still gives a valid model, and
  // only the pattern can tell it apart.
  const char *arguments = "x: fp32[3, 3, 3], z: fp32[3, 3, 3]", *last_axis = "axes: [2], keep_dims: true",
             *full_scale = "fp32[3]{1.0, -2.0, 0.5}";
  fused_model_check check;
  check.settings.predefined_optimizations = PredefinedOptimization::KORV;
  // Squares of z don't normalize x. A scale of one element fits, but one of shape [3, 1] applies
  // along dimension 1.
  expect_fused(arguments,
               {{make_text("x", last_axis, full_scale), "SPATIAL_NORM"},
                {make_text("x", last_axis, "fp32[1]{3.0}"), "SPATIAL_NORM"},
                {make_text("x", "axes: [1], keep_dims: true", full_scale), ""},
                {make_text("z", last_axis, full_scale), ""},
                {make_text("x", "axes: [2], keep_dims: false", full_scale), ""},  // broadcasts along another dimension
                {make_text("x", last_axis, "fp32[3, 1]{1.0, -2.0, 0.5}"), ""}},
               check);
  // Without this optimization, results must be identical to those of the separate operations.
  const std::string two_epsilons = make_text("x", last_axis, full_scale),
                    one_epsilon = std::regex_replace(two_epsilons, std::regex("e = add.*x: e"), "r = rsqrt(x: m");
  // In one_epsilon, the add is cut out and rsqrt reads m directly, which leaves only the epsilon
  // of 0.02.
  expect_fused(
      arguments,
      {{two_epsilons, "SPATIAL_NORM"}, {one_epsilon, "SPATIAL_NORM"}, {make_text("z", last_axis, full_scale), ""}},
      {.tolerance = 0});
  expect_fused("z: fp32[3, 3, 3]",
               {{"x = abs(x: z) " + two_epsilons, "CAST_GENERIC ARITHMETIC_UNARY SPATIAL_NORM CAST_GENERIC"}},
               fp16_check);
}

}  // namespace
}  // namespace velt::test
