#include "ops/attention/panels.h"

#include "kernels/gemm/matrix.h"

#include <algorithm>

namespace velt {

static const gemm_element_kernels& fp16_kernels() {
  return select_kernels_for_cpu(gemm_table).element_kernels[gemm_type_index(VELTDataTypeFloat16)];
}

// Multiplies the left panel by a block of the right matrix, which has up to 32 columns and 128 rows (`k_block_size`),
// from `first_column` and `first_k` on. A panel holds 64 rows (`panel_rows`) in column-major order, so its column c
// begins at c * 64. The kernel reads it as micropanels of 16 adjacent rows. The first block of rows overwrites the
// output columns unless the product accumulates, and all others are added to them.
static void multiply_panel_block(const panel_product& product, size_t first_column, size_t first_k) {
  constexpr size_t block_columns = right_matrix::columns_per_block;
  const right_matrix& right = product.right;
  const size_t column_count = std::min(block_columns, product.columns - first_column);
  const size_t k_count = std::min(k_block_size, product.depth - first_k);
  const half* const first_row = right.data + static_cast<ptrdiff_t>(first_column / block_columns) * right.block_stride;
  alignas(64) float packed_block[block_columns * k_block_size];
  fp16_kernels().pack_as_fp32({.in = first_row + static_cast<ptrdiff_t>(first_k) * right.row_stride,
                               .column_stride = right.column_stride,
                               .row_stride = right.row_stride,
                               .columns = column_count,
                               .rows = k_count,
                               .out = packed_block,
                               .out_stride = k_block_size});

  const bool accumulate = product.accumulate || first_k > 0;
  gemm_panel block_product;
  block_product.m = panel_rows;
  block_product.n = column_count;
  block_product.k = k_count;
  block_product.a = product.left + first_k * panel_rows;
  block_product.a_micropanel_stride = micropanel_rows;
  block_product.a_k_stride = panel_rows;
  block_product.b = packed_block;
  block_product.output =
      gemm_output::partial_sums(product.out + first_column * panel_rows, {.ldc = panel_rows, .accumulate = accumulate});
  select_kernels_for_cpu(gemm_table).accumulate_panel_product(block_product);
}

void multiply_panel(const panel_product& product) {
  const size_t out_size = panel_rows * product.columns;
  if (product.depth == 0 && !product.accumulate) std::fill_n(product.out, out_size, 0.0f);
  for (size_t first_column = 0; first_column < product.columns; first_column += right_matrix::columns_per_block)
    for (size_t first_k = 0; first_k < product.depth; first_k += k_block_size)
      multiply_panel_block(product, first_column, first_k);
  select_kernels_for_cpu(panel_table).round_values(product.out, out_size);
}

void load_panel(const half* in, ptrdiff_t row_stride, size_t rows, size_t columns, float* panel) {
  fp16_kernels().pack_as_fp32({.in = in,
                               .column_stride = 1,
                               .row_stride = row_stride,
                               .columns = columns,
                               .rows = rows,
                               .out = panel,
                               .out_stride = panel_rows});
}

// Copies the first `rows` rows of a panel to a row-major matrix. A panel holds 64 rows in column-major order.
// `pack_as_fp32` copies columns, and gets the rows of the panel as its columns, so that each row becomes contiguous in
// `buffer`.
void store_panel(const float* panel, size_t rows, size_t columns, VELTDataType type, void* out, ptrdiff_t row_stride,
                 float* buffer) {
  const size_t padded_columns = round_up(columns, 8);
  const auto& element_kernels = select_kernels_for_cpu(gemm_table).element_kernels;
  element_kernels[gemm_type_index(VELTDataTypeFloat32)].pack_as_fp32({.in = panel,
                                                                      .column_stride = 1,
                                                                      .row_stride = panel_rows,
                                                                      .columns = rows,
                                                                      .rows = columns,
                                                                      .out = buffer,
                                                                      .out_stride = padded_columns});
  const matrix out_rows(out, type, row_stride, 1);
  const auto convert = element_kernels[out_rows.type_index].convert_from_fp32;
  for (size_t row = 0; row < rows; ++row) convert(out_rows.element_ptr(row, 0), buffer + row * padded_columns, columns);
}

void fill_panel_with_bias(const half* bias, size_t columns, float* panel) {
  for (size_t c = 0; c < columns; ++c) std::fill_n(panel + c * panel_rows, panel_rows, to_float(bias[c]));
}

}  // namespace velt
