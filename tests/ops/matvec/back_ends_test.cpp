#include "ops/matvec/back_ends.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
constexpr product_back_end general = product_back_end::neon, sme = product_back_end::sme2,
                           first = product_back_end::vxa1, second = product_back_end::vxa2,
                           third = product_back_end::vxa3;

TEST(MatvecBackEnds, ComputeType) {
  const struct { VELTDataType vector, matrix, output, wanted, type; } cases[] = {
      {fp16, fp16, fp16, 0, fp16}, {fp32, fp32, fp16, 0, fp32}, {fp16, fp32, fp16, 0, fp32},
      {fp16, fp16, bf16, 0, fp32}, {fp16, fp16, fp32, 0, fp32}, {fp32, fp32, fp32, fp16, fp16}};
  for (const auto& c : cases)
    EXPECT_EQ(matvec_compute_type({c.vector, c.matrix, c.output, 0, c.wanted}), c.type) << &c - cases;
}

TEST(MatvecBackEnds, ScratchSize) {
  const matvec_types plain{fp32, fp32, fp32}, with_bias{fp32, fp32, fp32, fp32}, mixed{fp32, fp16, fp32, fp16};
  const matvec_sizes few{3, 100, 50}, few_rows{3, 100, 50, true};
  const struct { product_back_end back_end; matvec_sizes sizes; matvec_types types; uint64_t bytes; } cases[] = {
      {general, few, with_bias, 0},
      {general, few, plain, 100 * 4},                          // a missing bias counts
      {general, few, mixed, (50 * 100 + 100) * 4},             // matrix and bias
      {sme, few, with_bias, 0},
      {sme, few, plain, 100 * 4},
      {sme, few_rows, with_bias, 50 * 100 * 4},                // transposed
      {sme, few, mixed, 50 * 3 * 2},                           // the vector, in the matrix's type
      {third, few, plain, 0},
      {third, few, mixed, 512 * 50 + 512},
      {third, few_rows, mixed, (50 * 100 + 100) * 4},          // as the general one
      {third, few, {fp32, bf16, bf16, 0, bf16}, 0},
      {second, few, {fp16, fp32, fp32}, 256 * 3},              // the vector
      {first, few, plain, 50 * 64},
      {first, few, mixed, 448 * 50 + 448 + 50 * 64},
      {first, {1, 100, 15}, with_bias, 0},                     // 60 bytes of vector are too few
      {first, {1, 15, 100}, with_bias, 0},
      {first, {1, 2048, 2048}, with_bias, 2048 * 64},          // 16 MB
      {first, {1, 2048, 2049}, with_bias, 0}};
  for (const auto& c : cases) EXPECT_EQ(matvec_scratch_size(c.sizes, c.types, c.back_end), c.bytes) << &c - cases;
}

}  // namespace
}  // namespace velt
