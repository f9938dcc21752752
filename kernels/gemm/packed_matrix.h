// A matrix that many products share, packed once, or read where it lies by a few. Every sum follows the order of its
// depth, so that results depend neither on that, nor on the number of columns, nor on how rows are cut.
#pragma once

#include "foundation/checked.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// What it is multiplied with: columns of fp32 in pieces of `gemm_depth` values.
struct packed_columns {
  float* data = nullptr;
  size_t count = 0;

  static std::optional<size_t> floats(size_t depth, size_t count);
  // Where value `first` of a column is, and those behind it up to the next multiple of gemm_depth.
  float* at(size_t first, size_t column) const {
    return data + (first / gemm_depth * count + column) * gemm_depth + first % gemm_depth;
  }
  // Values first to first + n of a column.
  void put(size_t first, size_t n, size_t column, const float* values) const;
};

// The memory is the owner's, aligned to 64 bytes.
class packed_matrix {
 public:
  static std::optional<size_t> floats(size_t rows, size_t depth);

  packed_matrix() = default;
  packed_matrix(float* memory, size_t rows, size_t depth) : data_(memory), rows_(rows), depth_(depth) {}

  // A matrix of floats whose rows are neighbours, as it lies: for up to `gemm_line_columns` columns at a time.
  explicit packed_matrix(const view& rows)
      : rows_(rows.size[0]), depth_(rows.size[1]), lying_(rows, rows.stride[0], rows.stride[1]) {}

  // Takes the rows of a matrix of floats in, from `first_row` on, a multiple of 16; the last group of 16 is filled up
  // with zeros.
  void pack(size_t first_row, const view& rows, size_t threads) const;

  // c[i + j * column] += the product of row i and column j, for j < n. Both ends of `rows` are multiples of 16 and
  // row rows.begin goes to c[0]. One thread. The sums may begin with a vector instead, the same for every column.
  void add_product(range rows, const packed_columns& columns, size_t n, float* c, size_t column,
                   const float* start = nullptr) const;

 private:
  void add_lines(range rows, const packed_columns& columns, size_t n, float* c, size_t column) const;

  float* data_ = nullptr;
  size_t rows_ = 0, depth_ = 0;
  matrix lying_;                             // without data if it is packed
};

}  // namespace velt
