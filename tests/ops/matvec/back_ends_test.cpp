/*
 * Checks two decisions made for matrix-vector products from sizes, data types and back end alone:
 * the type to compute in, and the bytes of scratch memory to reserve. Both tests go through tables
 * of cases and print the index of a case that fails. The expected sizes are written as products,
 * so that they show which buffers a back end needs.
 */
#include "ops/matvec/back_ends.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
constexpr product_back_end neon = product_back_end::neon, sme2 = product_back_end::sme2,
                           vxa1 = product_back_end::vxa1, vxa2 = product_back_end::vxa2,
                           vxa3 = product_back_end::vxa3;

TEST(MatvecBackEnds, ComputeType) {
  // 0 stands for no requested type. Without a request, a single operand that isn't fp16 is enough
  // for fp32.
  const struct { VELTDataType vector, matrix, output, requested, expected; } cases[] = {
      {fp16, fp16, fp16, 0, fp16}, {fp32, fp32, fp16, 0, fp32}, {fp16, fp32, fp16, 0, fp32},
      {fp16, fp16, bf16, 0, fp32}, {fp16, fp16, fp32, 0, fp32}, {fp32, fp32, fp32, fp16, fp16}};
  for (const auto& c : cases)
    EXPECT_EQ(matvec_compute_type({c.vector, c.matrix, c.output, 0, c.requested}), c.expected) << &c - cases;
}

TEST(MatvecBackEnds, ScratchSize) {
  const matvec_types without_bias{fp32, fp32, fp32}, with_bias{fp32, fp32, fp32, fp32}, mixed{fp32, fp16, fp32, fp16};
  // The sizes are the rows, the columns of the result (100) and the length of a vector (50);
  // `true` means that the matrix is stored as 100 x 50.
  const matvec_sizes sizes_kn{3, 100, 50}, sizes_nk{3, 100, 50, true};
  // Some rows are padded: 50 floats have 200 bytes but take 256, and 100 floats have 400 but take
  // 448 or 512, depending on the back end.
  const struct { product_back_end back_end; matvec_sizes sizes; matvec_types types; uint64_t bytes; } cases[] = {
      {neon, sizes_kn, with_bias, 0},
      {neon, sizes_kn, without_bias, 100 * 4},                 // counts a bias although there is none
      {neon, sizes_kn, mixed, (50 * 100 + 100) * 4},           // a converted matrix and bias
      {sme2, sizes_kn, with_bias, 0},
      {sme2, sizes_kn, without_bias, 100 * 4},
      {sme2, sizes_nk, with_bias, 50 * 100 * 4},               // the transposed matrix
      {sme2, sizes_kn, mixed, 50 * 3 * 2},                     // the vector, converted to the type of the matrix
      {vxa3, sizes_kn, without_bias, 0},
      {vxa3, sizes_kn, mixed, 512 * 50 + 512},
      {vxa3, sizes_nk, mixed, (50 * 100 + 100) * 4},           // falls back to `neon`
      {vxa3, sizes_kn, {fp32, bf16, bf16, 0, bf16}, 0},
      {vxa2, sizes_kn, {fp16, fp32, fp32}, 256 * 3},           // the converted vector
      {vxa1, sizes_kn, without_bias, 50 * 64},
      {vxa1, sizes_kn, mixed, 448 * 50 + 448 + 50 * 64},
      {vxa1, {1, 100, 15}, with_bias, 0},                      // less than 64 bytes of vector
      {vxa1, {1, 15, 100}, with_bias, 0},
      {vxa1, {1, 2048, 2048}, with_bias, 2048 * 64},           // 16 MB, the limit
      {vxa1, {1, 2048, 2049}, with_bias, 0}};
  for (const auto& c : cases) EXPECT_EQ(matvec_scratch_size(c.sizes, c.types, c.back_end), c.bytes) << &c - cases;
}

}  // namespace
}  // namespace velt
