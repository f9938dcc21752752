#include "kernels/gemm/dequantizing_gemv.h"

#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

int dequantizing_gemv(const view& codes, const weight_scales& scales, const view& x, const view& y, const view& bias) {
  constexpr size_t max_depth = 1 << 14, rows_at_once = 1 << 10;
  struct buffers {
    alignas(64) float x[max_depth], sums[rows_at_once], bias[rows_at_once];
  };
  const size_t rows = codes.size[0], depth = codes.size[1];
  const matrix input(x, x.stride[0], 0), output(y, 1, 0), bias_matrix(bias, bias.stride[0], 0);
  const bool is_signed = codes.data_type == VELTDataTypeInt8;
  if ((!is_signed && codes.data_type != VELTDataTypeUInt8) || codes.stride[1] != 1 || rows % 8 != 0 || depth % 8 != 0 ||
      depth > max_depth || !is_gemm_float(input.type_index) || !is_gemm_float(output.type_index) ||
      (bias.data && !is_gemm_float(bias_matrix.type_index)) || !can_multiply_codes(scales, rows, depth))
    return -1;
  auto& [x_values, sums, bias_values] = thread_scratch<buffers>();
  read_column(input, 0, 0, depth, x_values);
  const auto kernel = for_this_processor(dequantizing_gemv_table).multiply[!is_signed];
  for (size_t i = 0, n; i < rows; i += n) {
    n = std::min(rows - i, rows_at_once);
    const char* const first_row = static_cast<const char*>(codes.data) + static_cast<ptrdiff_t>(i) * codes.stride[0];
    kernel({first_row, codes.stride[0], n, depth, x_values, sums}, scales.from_row(i, depth));
    if (bias.data) read_column(bias_matrix, i, 0, n, bias_values);
    for (size_t k = 0; bias.data && k < n; ++k) sums[k] += bias_values[k];
    write_column(output, i, 0, n, sums);
  }
  return 0;
}

}  // namespace velt
