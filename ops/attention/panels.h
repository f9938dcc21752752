// Matrix products of panels. A panel holds 64 rows as fp32 values in column-major order (see panel_kernels.h). Fused
// fp16 attention processes its rows in this format.
#pragma once

#include "foundation/element.h"
#include "kernels/attention/panel_kernels.h"

namespace velt {

// The right operand of a matrix product. Element (k, column) is at column / 32 * block_stride + column % 32 *
// column_stride + k * row_stride.
struct right_matrix {
  static constexpr size_t columns_per_block = 32;

  const half* data;
  ptrdiff_t row_stride, column_stride, block_stride;

  static right_matrix row_major(const half* data, ptrdiff_t row_stride) {
    return {.data = data, .row_stride = row_stride, .column_stride = 1, .block_stride = columns_per_block};
  }
  static right_matrix column_major(const half* data, ptrdiff_t column_stride) {
    return {.data = data,
            .row_stride = 1,
            .column_stride = column_stride,
            .block_stride = static_cast<ptrdiff_t>(columns_per_block) * column_stride};
  }
  // Returns the layout of [depth, columns] weights. They are packed in blocks of 32 columns, or row-major if `columns`
  // isn't a multiple of 32.
  static right_matrix packed_weights(const half* data, size_t depth, size_t columns) {
    if (columns % columns_per_block != 0) return row_major(data, static_cast<ptrdiff_t>(columns));
    return {.data = data,
            .row_stride = columns_per_block,
            .column_stride = 1,
            .block_stride = static_cast<ptrdiff_t>(columns_per_block * depth)};
  }
};

struct panel_product {
  const float* left;                         // a panel with `depth` columns
  size_t depth;
  right_matrix right;                        // [depth, columns]
  size_t columns;
  float* out;                                // a panel with `columns` columns
  bool accumulate = false;                   // adds the products to the old values in `out`
};
// Computes out = left * right, and rounds the sums to fp16 once. Products are added in ascending order of k.
void multiply_panel(const panel_product& product);

// `load_panel` copies up to 64 fp16 rows to a panel, and leaves the remaining rows of the panel unchanged.
// `store_panel` copies rows of a panel to an fp16 or fp32 matrix. Its `buffer` must have panel_rows * round_up(columns,
// 8) elements.
void load_panel(const half* in, ptrdiff_t row_stride, size_t rows, size_t columns, float* panel);
void store_panel(const float* panel, size_t rows, size_t columns, VELTDataType type, void* out, ptrdiff_t row_stride,
                 float* buffer);

// Sets every row of a panel to the bias.
void fill_panel_with_bias(const half* bias, size_t columns, float* panel);

}  // namespace velt
