// A matrix that is multiplied with column after column, such as the weights of a recurrent layer at each step. It is
// packed once, or read where it lies if that pays.
//
// A sum adds its products one by one, in the order of the matrix's columns: it depends neither on packing, nor on the
// number of columns that are multiplied together, nor on how rows are cut.
#pragma once

#include "foundation/checked.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// The columns that it is multiplied with, as fp32. Pieces of `gemm_depth` values lie together for all columns.
struct packed_columns {
  float* data = nullptr;
  size_t count = 0;

  static std::optional<size_t> floats(size_t depth, size_t count);
  // Where value `first` of a column is. Those behind it follow up to the next multiple of gemm_depth.
  float* at(size_t first, size_t column) const {
    return data + (first / gemm_depth * count + column) * gemm_depth + first % gemm_depth;
  }
  // Values first to first + n of a column.
  void put(size_t first, size_t n, size_t column, const float* values) const;
};

class packed_matrix {
 public:
  // The size of the memory, which is the owner's and aligned to 64 bytes. `depth` is the number of columns.
  static std::optional<size_t> floats(size_t rows, size_t depth);

  packed_matrix() = default;
  packed_matrix(float* memory, size_t rows, size_t depth) : data_(memory), rows_(rows), depth_(depth) {}

  // A matrix of floats whose rows are neighbours, as it lies: for up to `gemm_line_columns` columns at a time.
  explicit packed_matrix(const view& rows)
      : rows_(rows.size[0]), depth_(rows.size[1]), unpacked_(rows, rows.stride[0], rows.stride[1]) {}

  // Takes in all rows of a matrix of floats. The last group of 16 is filled up with zeros.
  void pack(const view& rows, size_t threads) const;

  // Adds the products of some rows with n columns: that of row rows.begin + i and column j to c[i + j * column]. Both
  // ends of `rows` are multiples of 16. With `start`, c is not read: every column begins with these values. One thread.
  void add_product(range rows, const packed_columns& columns, size_t n, float* c, size_t column,
                   const float* start = nullptr) const;

 private:
  void add_lines(range rows, const packed_columns& columns, size_t n, float* c, size_t column) const;

  float* data_ = nullptr;
  size_t rows_ = 0, depth_ = 0;
  matrix unpacked_;                          // without data if it is packed
};

}  // namespace velt
