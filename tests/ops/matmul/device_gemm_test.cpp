#include "ops/matmul/devices/gemm.h"

#include "tests/support/messages.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;

gemm_operand operand(VELTDataType type, uint64_t row_size) {
  return {type, row_size * element_bytes(type), uint32_t(element_bytes(type)), 1};
}

// Returns the size of the workspace, or -1 if the back end rejects the product.
template <class F> int64_t query_workspace_size(F back_end, gemm_arguments call) {
  uint64_t size = 0;
  call.workspace_size = &size;
  const int status = back_end(call);
  return status == 0 ? static_cast<int64_t>(size) : status;
}

TEST(DeviceGemm, ArmWorkspaces) {
  const gemm_arguments plain{
      .m = 8, .n = 1000, .k = 100, .a = operand(fp32, 8), .b = operand(fp32, 100), .c_type = fp32};
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, plain), 272480);
  gemm_arguments few_rows = plain;
  few_rows.m = 4;
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, few_rows), 0);
  gemm_arguments mixed = plain;
  mixed.c_type = fp16;
  mixed.k = 200;
  mixed.b = operand(fp32, 200);
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, mixed), 4 * (1000 * 512 + (512 << 6)) + 96);
  // The leading dimension of A is only 4, so the 10 rows are computed in three parts. Parts with so few rows need no
  // workspace if beta is 0. If A is transposed, its leading dimension must be at least k.
  gemm_arguments short_rows = plain;
  short_rows.m = 10;
  short_rows.a = operand(fp32, 4);
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, short_rows), 0);
  short_rows.beta = 1;
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, short_rows), 272480);
  short_rows.transpose_a = true;
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, short_rows), -1);
  short_rows.a.row_bytes = 0;
  EXPECT_EQ(query_workspace_size(arm64_gemm_launcher, short_rows), -1);
}

TEST(DeviceGemm, Blocks) {
  const gemm_problem square{.m = 2048, .n = 2048, .k = 2048, .a = fp32, .b = fp32, .c = fp32, .accumulation = fp32};
  const gemm_blocking blocking = choose_vxa_gemm_blocking(product_back_end::vxa1, square, fp32);
  EXPECT_EQ((std::array{blocking.m, blocking.n, blocking.k}), (std::array<uint64_t, 3>{512, 2048, 1024}));
  EXPECT_TRUE(blocking.a_exceeds && blocking.b_exceeds);
  // The VXA needs A as it is and B transposed. If both are, a small product isn't split into blocks.
  gemm_problem small{
      .m = 100, .n = 200, .k = 300, .transpose_b = true, .a = fp32, .b = fp32, .c = fp32, .accumulation = fp32};
  const gemm_blocking single_block = choose_vxa_gemm_blocking(product_back_end::vxa2, small, fp32);
  EXPECT_EQ((std::array{single_block.m, single_block.n, single_block.k}), (std::array<uint64_t, 3>{100, 200, 300}));
}

TEST(DeviceGemm, Packing) {
  const gemm_packing_layout sme2 = sme2_gemm_packing(fp32, fp32, 64, 8);
  EXPECT_EQ(sme2.a, (StorageInfo{fp32, 256, 128, 1}));
  EXPECT_EQ(sme2.b, (StorageInfo{fp32, 64, 128, 1}));
  const gemm_packing_layout half = sme2_gemm_packing(fp16, fp16, 8, 64);
  EXPECT_EQ(half.a, (StorageInfo{fp16, 64, 256, 2}));
  // With fp16 sums, tiles have rows of 128 and 64 bytes. An operand that is packed anew may have rows of a whole block.
  const gemm_problem p{
      .m = 100, .n = 100, .k = 64, .keep_b = true, .a = fp16, .b = fp16, .c = fp16, .accumulation = fp16};
  EXPECT_EQ(vxa_gemm_packing(product_back_end::vxa3, p).a, (StorageInfo{fp16, 256, 128, 1}));
  EXPECT_EQ(vxa_gemm_packing(product_back_end::vxa3, p).b, (StorageInfo{fp16, 64, 128, 1}));
  EXPECT_EQ(vxa_gemm_packing(product_back_end::vxa2, p).a, (StorageInfo{fp16, 128, 128, 1}));
}

TEST(DeviceGemm, OperandsWithShortLinesGoToArm) {
  const gemm_arguments call{
      .m = 8, .n = 1000, .k = 100, .beta = 1, .a = operand(fp32, 8), .b = operand(fp32, 100), .c_type = fp32};
  EXPECT_EQ(query_workspace_size([](const auto& g) { return vxa_gemm(product_back_end::vxa2, g); }, call), 272480);
}

TEST(DeviceGemm, NothingComputes) {
  test::LogCapture log;
  const gemm_arguments call{.m = 64, .n = 64, .k = 64, .a = operand(fp32, 64), .b = operand(fp32, 64), .c_type = fp32};
  EXPECT_EQ(vxa_gemm(product_back_end::vxa1, call), -1);
  EXPECT_EQ(log.take(), "Attempted to invoke ZEK1 kernel on unsupported hardware");
  EXPECT_EQ(sme2_gemm(call), -1);
  EXPECT_EQ(log.take(), "Attempted to invoke SME2 kernel on unsupported hardware");
  EXPECT_EQ(arm64_gemm_launcher(call), -1);
  EXPECT_EQ(log.take(), "Attempted to invoke ARM64 kernel on unsupported hardware");
}

}  // namespace
}  // namespace velt
