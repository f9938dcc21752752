// The operands of matrix products: strided matrices of any element type, and functions that convert them to and from
// fp32.
#pragma once

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/gemm/gemm_kernels.h"

#include <algorithm>
#include <utility>

namespace velt {

// Maximum rows in a packed panel of A, so that it stays in L2 while it is multiplied by all columns.
constexpr size_t gemm_panel_rows = 512;

// Returns the minimum number of contiguous rows in a task. Long reads are fastest, but each thread should get a task.
constexpr size_t min_rows_per_task(size_t rows, size_t threads) {
  return std::clamp<size_t>(round_up(rows / threads, 16), 64, 512);
}

// Returns the index of an element type in gemm_kernels::element_kernels, or gemm_type_count if the type isn't
// supported.
constexpr size_t gemm_type_index(VELTDataType type) {
  return type_list<float, half, bf16, int8_t, int16_t>::index_of(type);
}
constexpr bool is_gemm_float(size_t type_index) { return type_index < 3; }

struct matrix {
  char* data = nullptr;
  // Elements from one row to the next, and from one column to the next.
  ptrdiff_t stride[2] = {};
  // type_index: gemm_type_index of the elements. element_size: in bytes.
  size_t type_index = gemm_type_count, element_size = 0;

  matrix() = default;
  matrix(void* start, VELTDataType data_type, ptrdiff_t row_stride, ptrdiff_t column_stride)
      : data(static_cast<char*>(start)), stride{row_stride, column_stride}, type_index(gemm_type_index(data_type)),
        element_size(element_bytes(data_type)) {}
  matrix(const view& v, ptrdiff_t row_stride, ptrdiff_t column_stride, ptrdiff_t offset = 0)
      : matrix(v.data, v.data_type, row_stride, column_stride) {
    data += offset * static_cast<ptrdiff_t>(element_size);
  }

  matrix offset_by(ptrdiff_t elements) const {
    matrix shifted_matrix = *this;
    shifted_matrix.data += elements * static_cast<ptrdiff_t>(element_size);
    return shifted_matrix;
  }
  // Returns the submatrix from element (i, j) to the end of the matrix.
  matrix submatrix(size_t i, size_t j) const {
    return offset_by(static_cast<ptrdiff_t>(i) * stride[0] + static_cast<ptrdiff_t>(j) * stride[1]);
  }
  char* element_ptr(size_t i, size_t j) const { return submatrix(i, j).data; }
  const float* floats() const { return reinterpret_cast<const float*>(data); }   // only for fp32 elements
  matrix transposed() const {
    matrix transposed_matrix = *this;
    std::swap(transposed_matrix.stride[0], transposed_matrix.stride[1]);
    return transposed_matrix;
  }
};

struct matrix_tile {
  range rows, columns;
  size_t height() const { return rows.size(); }
  size_t width() const { return columns.size(); }
};

// Packs a matrix as fp32. `packing` has the size of the matrix and the layout of the result. Its input pointer and
// input strides are replaced by those of `source`.
void pack_matrix(const matrix& source, gemm_packing packing);

// Some contiguous rows of a column, by default of the first one.
struct column_part {
  size_t column = 0, first_row = 0;
  size_t length;
};
// read_column reads elements of a column as fp32. It may overwrite `values` up to the next multiple of 8. write_column
// rounds fp32 values to the type of the matrix, and stores them in a column. Both are inline, because a struct that is
// passed in memory takes longer than converting a few elements.
void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values);
void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values);
inline void read_column(const matrix& source, column_part part, float* values) {
  read_column(source, part.first_row, part.column, part.length, values);
}
inline void write_column(const matrix& target, column_part part, const float* values) {
  write_column(target, part.first_row, part.column, part.length, values);
}

}  // namespace velt
