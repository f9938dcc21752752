#include "kernels/gemm/dequantizing_gemv.h"

#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

namespace {

// The operands as fp32. The sums and the bias are those of some rows, which are computed at once.
struct fp32_gemv_operands {
  static constexpr size_t max_columns = 1 << 14, max_rows = 1 << 10;     // the kernels need a multiple of 8 rows
  alignas(64) float x[max_columns], sums[max_rows], bias[max_rows];
};

bool can_multiply_quantized(const view& weights, const weight_scales& scales, const view& x, const view& y,
                            const view& bias) {
  const size_t rows = weights.size[0], columns = weights.size[1];
  const bool has_8_bit_weights = weights.data_type == VELTDataTypeInt8 || weights.data_type == VELTDataTypeUInt8;
  const bool has_supported_size =
      rows % 8 == 0 && columns % 8 == 0 && columns <= fp32_gemv_operands::max_columns;
  const auto has_float_type = [](const view& v) { return is_gemm_float(gemm_type_index(v.data_type)); };
  return has_8_bit_weights && weights.stride[1] == 1 && has_supported_size && has_float_type(x) && has_float_type(y) &&
         (!bias.data || has_float_type(bias)) && can_multiply_codes(scales, rows, columns);
}

}  // namespace

// Computes y = weights * x + bias for up to `max_rows` rows at a time. The kernels read x as fp32, and store fp32 sums.
// Both are in `operands`, a buffer that belongs to the thread. Returns -1 if an operand isn't supported.
int dequantizing_gemv(const view& weights, const weight_scales& scales, const view& x, const view& y,
                      const view& bias) {
  if (!can_multiply_quantized(weights, scales, x, y, bias)) return -1;
  const dequantizing_gemv_kernels& kernels = select_kernels_for_cpu(dequantizing_gemv_table);
  auto multiply_rows = kernels.multiply_int8;
  if (scales.code_values) multiply_rows = kernels.multiply_nibbles;
  else if (weights.data_type == VELTDataTypeUInt8) multiply_rows = kernels.multiply_uint8;
  const size_t rows = weights.size[0], columns = weights.size[1];
  // The vectors as matrices with a single column, whose column stride isn't used. y is always contiguous.
  constexpr ptrdiff_t no_column_stride = 0;
  const matrix x_matrix(x, x.stride[0], no_column_stride), y_matrix(y, 1, no_column_stride),
      bias_matrix(bias, bias.stride[0], no_column_stride);
  auto& operands = thread_scratch<fp32_gemv_operands>();
  read_column(x_matrix, {.length = columns}, operands.x);
  for (size_t first_row = 0; first_row < rows; first_row += fp32_gemv_operands::max_rows) {
    const size_t row_count = std::min(rows - first_row, fp32_gemv_operands::max_rows);
    const ptrdiff_t weight_offset = static_cast<ptrdiff_t>(first_row) * weights.stride[0];
    const dequantizing_gemv_args args = {
        .weights = static_cast<const char*>(weights.data) + weight_offset,
        .row_stride = weights.stride[0],
        .rows = row_count,
        .columns = columns,
        .x = operands.x,
        .sums = operands.sums};
    multiply_rows(args, scales.starting_at_row(first_row, columns));
    if (bias.data) {
      read_column(bias_matrix, {.first_row = first_row, .length = row_count}, operands.bias);
      for (size_t row = 0; row < row_count; ++row) operands.sums[row] += operands.bias[row];
    }
    write_column(y_matrix, {.first_row = first_row, .length = row_count}, operands.sums);
  }
  return 0;
}

}  // namespace velt
