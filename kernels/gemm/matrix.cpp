#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>

namespace velt {

void pack_matrix(const matrix& source, gemm_packing packing) {
  packing.in = source.data, packing.column_stride = source.stride[1], packing.row_stride = source.stride[0];
  select_kernels_for_cpu(gemm_table).element_kernels[source.type_index].pack_as_fp32(packing);
}

void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values) {
  pack_matrix(source.submatrix(first_row, column), {.columns = 1, .rows = n, .out = values});
}

void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values) {
  const auto convert = select_kernels_for_cpu(gemm_table).element_kernels[target.type_index].convert_from_fp32;
  if (target.stride[0] == 1) return convert(target.element_ptr(first_row, column), values, n);
  char converted[256 * sizeof(float)];
  for (size_t first_value = 0; first_value < n; first_value += 256) {
    const size_t count = std::min<size_t>(256, n - first_value);
    convert(converted, values + first_value, count);
    for (size_t i = 0; i < count; ++i)
      std::memcpy(target.element_ptr(first_row + first_value + i, column), converted + i * target.element_size,
                  target.element_size);
  }
}

}  // namespace velt
