#include "ops/attention/panels.h"

#include "foundation/thread_scratch.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

void multiply_panel(const float* panel, size_t depth, const right_matrix& right, size_t columns, float* sums,
                    bool accumulate) {
  const gemm_kernels& kernels = select_kernels_for_cpu(gemm_table);
  const auto pack = kernels.element_kernels[gemm_type_index(VELTDataTypeFloat16)].pack_as_fp32;
  alignas(64) float packed[32 * k_block_size];
  if (depth == 0 && !accumulate) std::fill_n(sums, panel_rows * columns, 0.0f);
  for (size_t first_column = 0; first_column < columns; first_column += 32)
    for (size_t first_k = 0; first_k < depth; first_k += k_block_size) {
      const size_t n = std::min<size_t>(32, columns - first_column), k_count = std::min(k_block_size, depth - first_k);
      pack({.in = right.data + static_cast<ptrdiff_t>(first_column / 32) * right.block_stride +
                  static_cast<ptrdiff_t>(first_k) * right.row_stride,
            .column_stride = right.column_stride,
            .row_stride = right.row_stride,
            .columns = n,
            .rows = k_count,
            .out = packed,
            .out_stride = k_block_size});
      const gemm_output output =
          gemm_output::partial_sums(sums + first_column * panel_rows, panel_rows, accumulate || first_k > 0);
      kernels.accumulate_panel_product({{.m = panel_rows, .n = n, .k = k_count, .b = packed, .output = output},
                                        panel + first_k * panel_rows,
                                        micropanel_rows,
                                        panel_rows});
    }
  select_kernels_for_cpu(panel_table).round_values(sums, panel_rows * columns);
}

void load_panel(const half* in, ptrdiff_t row_stride, size_t rows, size_t columns, float* panel) {
  select_kernels_for_cpu(gemm_table)
      .element_kernels[gemm_type_index(VELTDataTypeFloat16)]
      .pack_as_fp32({.in = in,
                     .column_stride = 1,
                     .row_stride = row_stride,
                     .columns = columns,
                     .rows = rows,
                     .out = panel,
                     .out_stride = panel_rows});
}

void store_panel(const float* panel, size_t rows, size_t columns, VELTDataType type, void* out, ptrdiff_t row_stride,
                 float* buffer) {
  const gemm_kernels& kernels = select_kernels_for_cpu(gemm_table);
  const size_t padded_columns = round_up(columns, 8);
  kernels.element_kernels[gemm_type_index(VELTDataTypeFloat32)].pack_as_fp32(
      {.in = panel, .column_stride = 1, .row_stride = panel_rows, .columns = rows, .rows = columns, .out = buffer,
       .out_stride = padded_columns});
  const matrix out_rows(out, type, row_stride, 1);
  for (size_t r = 0; r < rows; ++r)
    kernels.element_kernels[out_rows.type_index].convert_from_fp32(out_rows.element_ptr(r, 0),
                                                                   buffer + r * padded_columns, columns);
}

void fill_panel_with_bias(const half* bias, size_t columns, float* panel) {
  for (size_t c = 0; c < columns; ++c) std::fill_n(panel + c * panel_rows, panel_rows, to_float(bias[c]));
}

}  // namespace velt
