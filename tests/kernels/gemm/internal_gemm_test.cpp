/*
 * Checks internal_gemm through its return value, the C matrix, the workspace size it reports and
 * the text it logs. One argument struct serves both kinds of request: with workspace_size set, a
 * call asks for a size, and with c_data it computes into C. The products are small enough to check
 * by hand, and refused calls must leave the caller's variables as they were.
 */
#include "kernels/gemm/internal_gemm.h"

#include "foundation/config.h"
#include "tests/support/messages.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

constexpr gemm_operand fp32{VELTDataTypeFloat32, 8, 4, 1}, fp16{VELTDataTypeFloat16, 4, 2, 1};

TEST(InternalGemm, WorkspaceSizes) {
  struct { uint64_t m, n, k, avx, sse; } cases[] = {
      {64, 64, 64, 0, 0}, {128, 128, 128, 131136, 196608}, {1000, 1000, 1000, 577600, 1089536}, {0, 0, 0, 0, 0}};
  for (const auto& [m, n, k, avx, sse] : cases) {
    // 1 is none of the expected sizes, so a call that returns 0 without writing the size fails
    // even where 0 is expected.
    uint64_t size = 1;
    EXPECT_EQ(
        internal_gemm(
            {.m = m, .n = n, .k = k, .a = fp32, .b = fp32, .c_type = VELTDataTypeFloat32, .workspace_size = &size}),
        0);
    EXPECT_EQ(size, get_global_config().has_avx ? avx : sse) << m;
  }
}

TEST(InternalGemm, ColumnMajorWithTransposesAndBias) {
  // By columns, A is [1 3; 2 4] and B is [1 1; 0 1], so 2AB has the columns (2, 4) and (8, 12).
  // The old C adds 3 to each element, and the bias adds 1 in the first row and 2 in the second.
  float a[] = {1, 2, 3, 4}, b[] = {1, 0, 1, 1}, c[4] = {1, 1, 1, 1};
  uint16_t bias[] = {0x3f80, 0x4000};                       // 1 and 2 as bf16
  const gemm_arguments call{.m = 2,
                            .n = 2,
                            .k = 2,
                            .alpha = 2,
                            .beta = 3,
                            .a = fp32,
                            .a_data = {a, 16},
                            .b = fp32,
                            .b_data = {b, 16},
                            .c_type = VELTDataTypeFloat32,
                            .c_data = {c, 16},
                            .ldc = 2,
                            .bias_type = VELTDataTypeBFloat16,
                            .bias_data = {bias, 4}};
  ASSERT_EQ(internal_gemm(call), 0);
  EXPECT_EQ((std::array{c[0], c[1], c[2], c[3]}), (std::array{2.f + 3 + 1, 4.f + 3 + 2, 8.f + 3 + 1, 12.f + 3 + 2}));
  gemm_arguments transposed = call;
  transposed.transpose_a = true;
  transposed.beta = 0;
  transposed.bias_data = {};
  // C still holds the first results, which beta = 0 must drop. With A transposed, AB has the
  // columns (1, 3) and (3, 7), which alpha doubles.
  ASSERT_EQ(internal_gemm(transposed), 0);
  EXPECT_EQ((std::array{c[0], c[1], c[2], c[3]}), (std::array{2.f, 6.f, 6.f, 14.f}));
}

TEST(InternalGemm, RefusesOtherTypes) {
  test::LogCapture log;
  uint64_t size = 7;
  float c = 5;
  EXPECT_EQ(internal_gemm(
                {.m = 1, .n = 1, .k = 1, .a = fp16, .b = fp32, .c_type = VELTDataTypeFloat32, .workspace_size = &size}),
            -1);
  EXPECT_EQ(internal_gemm({.target = 1,
                           .m = 1,
                           .n = 1,
                           .k = 1,
                           .a = fp32,
                           .b = fp16,
                           .c_type = VELTDataTypeFloat32,
                           .c_data = {&c, 4}}),
            -1);
  EXPECT_EQ(size, 7u);
  EXPECT_EQ(c, 5);
  const std::string text = log.take();
  EXPECT_NE(text.find("internal gemm: unsupported type combination"), std::string::npos);
  EXPECT_NE(text.find("Attempted to execute intel computation kernel in unsupported build\n"), std::string::npos);
}

}  // namespace
}  // namespace velt
