#include "kernels/gemm/dequantizing_gemv.h"

#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

int dequantizing_gemv(const view& weights, const weight_scales& scales, const view& x, const view& y,
                      const view& bias) {
  constexpr size_t max_columns = 1 << 14, rows_at_once = 1 << 10;
  struct fp32_buffers {
    alignas(64) float x[max_columns], sums[rows_at_once], bias[rows_at_once];
  };
  const size_t rows = weights.size[0], columns = weights.size[1];
  const matrix x_matrix(x, x.stride[0], 0), y_matrix(y, 1, 0), bias_matrix(bias, bias.stride[0], 0);
  const bool is_signed = weights.data_type == VELTDataTypeInt8;
  if ((!is_signed && weights.data_type != VELTDataTypeUInt8) || weights.stride[1] != 1 || rows % 8 != 0 ||
      columns % 8 != 0 || columns > max_columns || !is_gemm_float(x_matrix.type_index) ||
      !is_gemm_float(y_matrix.type_index) || (bias.data && !is_gemm_float(bias_matrix.type_index)) ||
      !can_multiply_codes(scales, rows, columns))
    return -1;
  auto& [x_values, sums, bias_values] = thread_scratch<fp32_buffers>();
  read_column(x_matrix, 0, 0, columns, x_values);
  const auto multiply_quantized_rows = select_kernels_for_cpu(dequantizing_gemv_table).multiply_quantized[!is_signed];
  for (size_t first_row = 0, row_count; first_row < rows; first_row += row_count) {
    row_count = std::min(rows - first_row, rows_at_once);
    const char* const row_weights =
        static_cast<const char*>(weights.data) + static_cast<ptrdiff_t>(first_row) * weights.stride[0];
    multiply_quantized_rows({row_weights, weights.stride[0], row_count, columns, x_values, sums},
                            scales.starting_at_row(first_row, columns));
    if (bias.data) read_column(bias_matrix, first_row, 0, row_count, bias_values);
    for (size_t row = 0; bias.data && row < row_count; ++row) sums[row] += bias_values[row];
    write_column(y_matrix, first_row, 0, row_count, sums);
  }
  return 0;
}

}  // namespace velt
