// Strided matrices of any element type, the operands of matrix products, and their conversion to and from fp32.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "foundation/thread_scratch.h"
#include "foundation/view.h"
#include "kernels/gemm/gemm_kernels.h"

#include <algorithm>
#include <utility>

namespace velt {

constexpr size_t gemm_panel_rows = 512;              // of packed A, which stay in L2 for all columns

// Returns how many contiguous rows a task has at least: long reads are fastest, but each thread should get a task.
constexpr size_t min_rows_per_task(size_t rows, size_t threads) {
  return std::clamp<size_t>(round_up(rows / threads, 16), 64, 512);
}

// Returns the index of an element type in gemm_kernels::for_type, or gemm_type_count if there are no kernels for it.
constexpr size_t gemm_type_index(VELTDataType type) {
  return type_list<float, half, bf16, int8_t, int16_t>::index(type);
}
constexpr bool is_gemm_float(size_t type_index) { return type_index < 3; }

struct matrix {
  char* data = nullptr;
  ptrdiff_t stride[2] = {};                          // of rows and of columns, in elements
  size_t type_index = gemm_type_count, element_size = 0;       // gemm_type_index of the elements, their size in bytes

  matrix() = default;
  matrix(void* start, VELTDataType data_type, ptrdiff_t row_stride, ptrdiff_t column_stride)
      : data(static_cast<char*>(start)), stride{row_stride, column_stride}, type_index(gemm_type_index(data_type)),
        element_size(element_bytes(data_type)) {}
  matrix(const view& v, ptrdiff_t row_stride, ptrdiff_t column_stride, ptrdiff_t offset = 0)
      : matrix(v.data, v.data_type, row_stride, column_stride) {
    data += offset * static_cast<ptrdiff_t>(element_size);
  }

  matrix offset_by(ptrdiff_t elements) const {
    matrix result = *this;
    result.data += elements * static_cast<ptrdiff_t>(element_size);
    return result;
  }
  // Returns the submatrix that begins with element (i, j).
  matrix submatrix(size_t i, size_t j) const {
    return offset_by(static_cast<ptrdiff_t>(i) * stride[0] + static_cast<ptrdiff_t>(j) * stride[1]);
  }
  char* element_ptr(size_t i, size_t j) const { return submatrix(i, j).data; }
  matrix transposed() const {
    matrix result = *this;
    std::swap(result.stride[0], result.stride[1]);
    return result;
  }
};

struct matrix_tile {
  range rows, columns;
  size_t height() const { return rows.end - rows.begin; }
  size_t width() const { return columns.end - columns.begin; }
};

// Packs a matrix as fp32. `packing` states how many columns and rows, and where they go; its `in` and strides are
// taken from the matrix.
void pack(const matrix& source, gemm_packing packing);

// Read n elements of a column from `first_row` on as fp32, and write fp32 values there, rounded to the matrix's type.
// read_column overwrites `values` up to a multiple of 8.
void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values);
void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values);

}  // namespace velt
