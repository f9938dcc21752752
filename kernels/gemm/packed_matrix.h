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
  size_t column_count = 0;

  static std::optional<size_t> required_floats(size_t depth, size_t column_count);
  // Where value `first` of a column is. Those behind it follow up to the next multiple of gemm_depth.
  float* element_ptr(size_t row, size_t column) const {
    return data + (row / block_depth * column_count + column) * block_depth + row % block_depth;
  }
  // Values first to first + n of a column.
  void write_column(size_t first_row, size_t n, size_t column, const float* values) const;
};

class packed_matrix {
 public:
  // The size of the memory, which is the owner's and aligned to 64 bytes. `depth` is the number of columns.
  static std::optional<size_t> required_floats(size_t rows, size_t depth);

  packed_matrix() = default;
  packed_matrix(float* buffer, size_t rows, size_t depth) : data_(buffer), rows_(rows), depth_(depth) {}

  // A matrix of floats whose rows are neighbours, as it lies: for up to `gemm_line_columns` columns at a time.
  explicit packed_matrix(const view& source)
      : rows_(source.size[0]), depth_(source.size[1]), unpacked_(source, source.stride[0], source.stride[1]) {}

  // Takes in all rows of a matrix of floats. The last group of 16 is filled up with zeros.
  void pack(const view& source, size_t threads) const;

  // Adds the products of some rows with n columns: that of row rows.begin + i and column j to c[i + j * column]. Both
  // ends of `rows` are multiples of 16. With `start`, c is not read: every column begins with these values. One thread.
  void accumulate_product(range rows, const packed_columns& columns, size_t n, float* c, size_t ldc,
                          const float* initial_values = nullptr) const;

 private:
  void multiply_in_place(range rows, const packed_columns& columns, size_t n, float* c, size_t ldc) const;

  float* data_ = nullptr;
  size_t rows_ = 0, depth_ = 0;
  matrix unpacked_;                          // without data if it is packed
};

}  // namespace velt
