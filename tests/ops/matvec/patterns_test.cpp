/*
 * Hands small programs to fused_kernels and searches the string it returns for kernel names.
 * MATVEC has to appear exactly for the sums that qualify as a matrix-vector product, and TRANSPOSE
 * has to be missing exactly where the product can read the matrix as it was before.
 */
#include "tests/support/fused_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

TEST(MatvecPattern, TakesSumsOfProductsWithRowsOfOneLength) {
  const std::string w = "const w = fp32[3, 4]{1.0, 2.0, 3.0, 4.0, -1.0, 0.5, 0.25, 2.0, 1.5, -3.0, 7.0, 1.0} ",
                    column = "const w = fp32[3, 1]{1.0, 2.0, 3.0} ";
  // The weights have 3 rows of 4, so a vector of 4 gives p the shape [3, 4], and summing axis 1
  // leaves 3 results. A vector of shape [1, 1, 4] makes p [1, 3, 4], which moves the row axis to
  // 2.
  const struct { std::string size, weights, text; bool is_matvec; } cases[] = {
      {"[4]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [1])", true},
      {"[1, 4]", w, "p = mul(x: w, y: v) y = reduce_sum(x: p, axes: [-1])", true},
      {"[1, 1, 4]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [2])", true},
      {"[4]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [1], keep_dims: true)", false},
      {"[4]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [0])", false},
      {"[4]", w, "p = mul(x: v, y: w) s = reduce_sum(x: p, axes: [1]) m = reduce_max(x: p, axes: [1]) "
                 "y = add(x: s, y: m)", false},
      {"[1]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [1])", false},            // the vector is broadcast
      {"[4]", column, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [1])", false},
      {"[3, 4]", w, "p = mul(x: v, y: w) y = reduce_sum(x: p, axes: [1])", false}};
  for (const auto& [size, weights, text, is_matvec] : cases)
    for (const int32_t mode : {0, int32_t(VELTDataTypeFloat16)}) {
      // Numbers in fp16 have 11 significant bits, hence the wider tolerance.
      fused_model_check check{.tolerance = mode ? 4e-3 : 1e-6};
      check.settings.downconvert_mode = mode;
      const std::string kernels = fused_kernels(
          "function main(v: fp32" + size + ") opset tza18 { " + weights + text + " return y }", check);
      EXPECT_EQ(kernels.find("MATVEC") != kernels.npos, is_matvec) << size << text << kernels;
    }
}

TEST(MatvecPattern, ReadsTheMatrixBeforeItsTransposition) {
  using names = std::map<std::string, std::string>;
  // The transposition has to stay if t is itself a result, or if shared_io pairs y with w, the
  // matrix that the product would read.
  const struct { std::string results; names shared_io; bool is_fused; } cases[] = {
      {"y", {}, true}, {"y, t", {}, false}, {"y", {{"y", "w"}}, false}};
  for (const auto& [results, shared_io, is_fused] : cases) {
    const std::string kernels = fused_kernels("function main(v: fp32[3, 50], w: fp32[9, 50]) opset tza18 { "
                                              "t = transpose(x: w, perm: [1, 0]) y = matmul(x: v, y: t) return " +
                                              results + " }", {.settings = {.shared_io = shared_io}, .tolerance = 0});
    EXPECT_EQ(kernels.find("TRANSPOSE") == kernels.npos, is_fused) << kernels;
  }
}

}  // namespace
}  // namespace velt::test
