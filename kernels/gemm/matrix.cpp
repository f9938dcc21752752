#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>

namespace velt {

void pack_matrix(const matrix& source, gemm_packing packing) {
  packing.in = source.data;
  packing.row_stride = source.stride[0];
  packing.column_stride = source.stride[1];
  select_kernels_for_cpu(gemm_table).element_kernels[source.type_index].pack_as_fp32(packing);
}

void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values) {
  pack_matrix(source.submatrix(first_row, column), {.columns = 1, .rows = n, .out = values});
}

// Copies n contiguous elements to rows that are `row_stride` elements apart. The compiler knows the element size, so it
// needs no call for each of them.
template <size_t element_size>
static void copy_to_rows(char* first_row, ptrdiff_t row_stride, const char* elements, size_t n) {
  for (size_t i = 0; i < n; ++i) {
    const ptrdiff_t offset = static_cast<ptrdiff_t>(i * element_size) * row_stride;
    std::memcpy(first_row + offset, elements + i * element_size, element_size);
  }
}

// Rounds n fp32 values to the type of the matrix, and stores them in a column, from `first_row` on.
void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values) {
  const auto convert = select_kernels_for_cpu(gemm_table).element_kernels[target.type_index].convert_from_fp32;
  if (target.stride[0] == 1) return convert(target.element_ptr(first_row, column), values, n);
  // Converts a few values at a time to a contiguous buffer, and copies them from there to their rows.
  constexpr size_t max_values = 256;
  char converted[max_values * sizeof(float)];
  for (size_t first_value = 0; first_value < n; first_value += max_values) {
    const size_t value_count = std::min(max_values, n - first_value);
    convert(converted, values + first_value, value_count);
    char* const first_element = target.element_ptr(first_row + first_value, column);
    switch (target.element_size) {
      case 4: copy_to_rows<4>(first_element, target.stride[0], converted, value_count); break;
      case 2: copy_to_rows<2>(first_element, target.stride[0], converted, value_count); break;
      default: copy_to_rows<1>(first_element, target.stride[0], converted, value_count);
    }
  }
}

}  // namespace velt
