// A matrix that is multiplied by vectors again and again, such as the weights of a recurrent layer at each step. It is
// packed once, or read in place if that is faster.
//
// Products are added one by one, in the order of the matrix's columns. So results don't depend on packing, on the
// number of vectors that are multiplied together, or on how the rows are split.
#pragma once

#include "foundation/checked.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// The fp32 vectors that a packed_matrix is multiplied by, as columns of a matrix. This matrix is split into blocks of
// `k_block_size` rows. In a block, each column is contiguous.
struct packed_columns {
  float* data = nullptr;
  size_t column_count = 0;

  // Returns the size of `data` in floats, or nullopt if it overflows.
  static std::optional<size_t> required_floats(size_t row_count, size_t column_count);
  // Returns the address of an element. The elements after it in the column are contiguous up to the next row that is a
  // multiple of `k_block_size`.
  float* element_ptr(size_t row, size_t column) const {
    return data + (row / k_block_size * column_count + column) * k_block_size + row % k_block_size;
  }
  // Stores value_count values in a column, from `first_row` on.
  void write_column(size_t first_row, size_t value_count, size_t column, const float* values) const;
};

class packed_matrix {
 public:
  // Returns the size of the buffer for a packed matrix in floats, or nullopt if it overflows. The caller owns the
  // buffer, which has to be aligned to 64 bytes.
  static std::optional<size_t> required_floats(size_t rows, size_t columns);

  packed_matrix() = default;
  packed_matrix(float* buffer, size_t rows, size_t columns) : data_(buffer), rows_(rows), column_count_(columns) {}

  // Creates a matrix that is read in place. `source` is column-major, with fp32, fp16 or bf16 elements, and has to stay
  // valid. It can be multiplied by at most `max_outer_product_columns` columns at a time.
  explicit packed_matrix(const view& source)
      : rows_(source.size[0]), column_count_(source.size[1]), unpacked_(source, source.stride[0], source.stride[1]) {}

  // Packs all rows of a matrix with fp32, fp16 or bf16 elements. Pads the last group of 16 rows with zeros.
  void pack(const view& source, size_t threads) const;

  // Multiplies some rows by the first b_column_count columns of b, on the calling thread. The product of row rows.begin
  // + i and column j is added to element i + j * ldc of c. Both ends of `rows` have to be multiples of 16.
  void accumulate_product(range rows, const packed_columns& b, size_t b_column_count, float* c, size_t ldc) const;

 private:
  // Packs some rows of a block of `k_block_size` columns. rows.begin is a multiple of 16.
  void pack_rows(const matrix& source, range rows, size_t k_block) const;
  void accumulate_packed_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                 size_t ldc) const;
  void accumulate_unpacked_product(range rows, const packed_columns& b, size_t b_column_count, float* c,
                                   size_t ldc) const;
  // Adds the product of some unpacked rows and b to `sums`. These are groups of 16 rows, each with all columns.
  void add_outer_products(range rows, const packed_columns& b, size_t b_column_count, float* sums) const;

  // Returns the address of the micropanel that begins with `row`, a multiple of 16.
  float* micropanel_ptr(size_t row, size_t k_block) const;
  size_t k_block_length(size_t k_block) const {
    return std::min(k_block_size, column_count_ - k_block * k_block_size);
  }

  float* data_ = nullptr;
  size_t rows_ = 0, column_count_ = 0;
  matrix unpacked_;                          // has no data if the matrix is packed
};

}  // namespace velt
