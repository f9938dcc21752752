#include "kernels/gemm/dequantizing_gemv.h"

#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

int dequantizing_gemv(const view& weights, const weight_scales& scales, const view& x, const view& y,
                      const view& bias) {
  constexpr size_t max_depth = 1 << 14, rows_at_once = 1 << 10;
  struct fp32_buffers {
    alignas(64) float x[max_depth], sums[rows_at_once], bias[rows_at_once];
  };
  const size_t rows = weights.size[0], depth = weights.size[1];
  const matrix x_matrix(x, x.stride[0], 0), y_matrix(y, 1, 0), bias_matrix(bias, bias.stride[0], 0);
  const bool is_signed = weights.data_type == VELTDataTypeInt8;
  if ((!is_signed && weights.data_type != VELTDataTypeUInt8) || weights.stride[1] != 1 || rows % 8 != 0 ||
      depth % 8 != 0 || depth > max_depth || !is_gemm_float(x_matrix.type_index) ||
      !is_gemm_float(y_matrix.type_index) || (bias.data && !is_gemm_float(bias_matrix.type_index)) ||
      !can_multiply_codes(scales, rows, depth))
    return -1;
  auto& [x_values, sums, bias_values] = thread_scratch<fp32_buffers>();
  read_column(x_matrix, 0, 0, depth, x_values);
  const auto multiply_quantized_rows = for_this_processor(dequantizing_gemv_table).multiply_quantized[!is_signed];
  for (size_t i = 0, n; i < rows; i += n) {
    n = std::min(rows - i, rows_at_once);
    const char* const first_row =
        static_cast<const char*>(weights.data) + static_cast<ptrdiff_t>(i) * weights.stride[0];
    multiply_quantized_rows({first_row, weights.stride[0], n, depth, x_values, sums}, scales.starting_at_row(i, depth));
    if (bias.data) read_column(bias_matrix, i, 0, n, bias_values);
    for (size_t k = 0; bias.data && k < n; ++k) sums[k] += bias_values[k];
    write_column(y_matrix, i, 0, n, sums);
  }
  return 0;
}

}  // namespace velt
