#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>

namespace velt {

void pack_matrix(const matrix& source, gemm_packing packing) {
  packing.in = source.data, packing.column_stride = source.stride[1], packing.row_stride = source.stride[0];
  for_this_processor(gemm_table).element_kernels[source.type_index].pack_as_fp32(packing);
}

void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values) {
  pack_matrix(source.submatrix(first_row, column), {.columns = 1, .rows = n, .out = values});
}

void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values) {
  const auto convert = for_this_processor(gemm_table).element_kernels[target.type_index].convert_from_fp32;
  if (target.stride[0] == 1) return convert(target.element_ptr(first_row, column), values, n);
  char converted[256 * sizeof(float)];
  for (size_t first_unwritten = 0; first_unwritten < n; first_unwritten += 256) {
    const size_t count = std::min<size_t>(256, n - first_unwritten);
    convert(converted, values + first_unwritten, count);
    for (size_t i = 0; i < count; ++i)
      std::memcpy(target.element_ptr(first_row + first_unwritten + i, column), converted + i * target.element_size,
                  target.element_size);
  }
}

}  // namespace velt
