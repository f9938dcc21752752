#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <cstring>

namespace velt {

void pack(const matrix& source, gemm_packing packing) {
  packing.in = source.data, packing.column_stride = source.stride[1], packing.row_stride = source.stride[0];
  for_this_processor(gemm_table).for_type[source.type_index].pack(packing);
}

void read_column(const matrix& source, size_t first_row, size_t column, size_t n, float* values) {
  pack(source.submatrix(first_row, column), {.columns = 1, .rows = n, .out = values});
}

void write_column(const matrix& target, size_t first_row, size_t column, size_t n, const float* values) {
  const auto convert = for_this_processor(gemm_table).for_type[target.type_index].convert_from_fp32;
  if (target.stride[0] == 1) return convert(target.element_ptr(first_row, column), values, n);
  char rounded[256 * sizeof(float)];
  for (size_t done = 0; done < n; done += 256) {
    const size_t count = std::min<size_t>(256, n - done);
    convert(rounded, values + done, count);
    for (size_t i = 0; i < count; ++i)
      std::memcpy(target.element_ptr(first_row + done + i, column), rounded + i * target.element_size,
                  target.element_size);
  }
}

}  // namespace velt
