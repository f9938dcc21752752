/*
 * Multiplies a matrix by packed columns twice, once from a packed copy and once from where it
 * lies, and requires equal floats. Both products start from the same random C and use the same
 * columns, so only the layout of the left matrix differs.
 */
#include "kernels/gemm/packed_matrix.h"

#include "foundation/element.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>

namespace velt {
namespace {

// Products are added to C. They have the same bits whether the matrix is packed or not.
template <class T> void expect_same_sums(VELTDataType type, size_t rows, size_t depth, size_t n) {
  std::mt19937 random(3);
  const auto value = [&] { return static_cast<float>(random() % 2001) / 1000 - 1; };
  std::vector<T> matrix(rows * depth + 16);
  for (T& x : matrix) x = from_float<T>(value());
  const view unpacked = matrix_view(matrix.data(), type, rows, depth, 1, static_cast<ptrdiff_t>(rows));
  std::vector<float> packed_memory(*packed_matrix::required_floats(rows, depth) + 16),
      column_memory(*packed_columns::required_floats(depth, n));
  const packed_columns columns{column_memory.data(), n};
  for (size_t j = 0; j < n; ++j)
    for (size_t p = 0; p < depth; ++p) {
      const float x = value();
      columns.write_column(p, 1, j, &x);
    }
  const packed_matrix packed(packed_memory.data(), rows, depth);
  packed.pack(unpacked, 1);

  // C is padded to whole blocks of 16 rows: 40 rows give ldc = 48.
  const size_t ldc = (rows + 15) / 16 * 16;
  std::vector<float> expected(ldc * n);
  for (float& x : expected) x = value();
  std::vector<float> result = expected;
  packed.accumulate_product({16, ldc}, columns, n, expected.data(), ldc);
  packed_matrix(unpacked).accumulate_product({16, ldc}, columns, n, result.data(), ldc);
  // The products begin at row 16 of the matrix, which lands in row 0 of the output. With 40 rows,
  // 24 results belong to the matrix, and the padding after them isn't compared. The bound is
  // unsigned, so `rows` must be at least 16.
  for (size_t i = 0; i < rows - 16; ++i)
    for (size_t j = 0; j < n; ++j) ASSERT_EQ(result[i + j * ldc], expected[i + j * ldc]) << i << " " << j;
}

TEST(PackedMatrix, HasTheSameSumsWhereItLies) {
  for (const auto [rows, depth, n] : {std::array<size_t, 3>{40, 300, 1}, {61, 131, 3}, {600, 20, 32}}) {
    expect_same_sums<float>(VELTDataTypeFloat32, rows, depth, n);
    expect_same_sums<half>(VELTDataTypeFloat16, rows, depth, n);
  }
}

}  // namespace
}  // namespace velt
