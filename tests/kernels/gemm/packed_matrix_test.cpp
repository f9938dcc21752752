#include "kernels/gemm/packed_matrix.h"

#include "foundation/element.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>

namespace velt {
namespace {

// Sums go on from what is there, or from a vector, and are the same bits whether the matrix is packed or not.
template <class T> void check(VELTDataType type, size_t rows, size_t depth, size_t n) {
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

  const size_t column = (rows + 15) / 16 * 16;
  std::vector<float> old(column * n), start(column);
  for (std::vector<float>* each : {&old, &start})
    for (float& x : *each) x = value();
  for (const float* first : {static_cast<const float*>(nullptr), static_cast<const float*>(start.data())}) {
    std::vector<float> expected = old, found = old;
    packed.accumulate_product({16, column}, columns, n, expected.data(), column, first);
    packed_matrix(unpacked).accumulate_product({16, column}, columns, n, found.data(), column, first);
    for (size_t i = 0; i < rows - 16; ++i)
      for (size_t j = 0; j < n; ++j) ASSERT_EQ(found[i + j * column], expected[i + j * column]) << i << " " << j;
  }
}

TEST(PackedMatrix, HasTheSameSumsWhereItLies) {
  for (const auto [rows, depth, n] : {std::array<size_t, 3>{40, 300, 1}, {61, 131, 3}, {600, 20, 32}}) {
    check<float>(VELTDataTypeFloat32, rows, depth, n);
    check<half>(VELTDataTypeFloat16, rows, depth, n);
  }
}

}  // namespace
}  // namespace velt
