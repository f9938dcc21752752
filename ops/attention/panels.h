// Matrix products of panels. A panel holds 64 rows as fp32 values in column-major order (see panel_kernels.h). Fused
// fp16 attention processes its rows in this format.
#pragma once

#include "foundation/element.h"
#include "kernels/attention/panel_kernels.h"

namespace velt {

// The right operand of a matrix product. Element (k, column) is at column / 32 * block_stride + column % 32 *
// column_stride + k * row_stride.
struct right_matrix {
  const half* data;
  ptrdiff_t row_stride, column_stride, block_stride;

  static right_matrix unpacked(const half* data, ptrdiff_t row_stride, ptrdiff_t column_stride) {
    return {data, row_stride, column_stride, 32 * column_stride};
  }
  // Returns the layout of [depth, columns] weights. They are packed in blocks of 32 columns, or row-major if `columns`
  // isn't a multiple of 32.
  static right_matrix packed_weights(const half* data, size_t depth, size_t columns) {
    return columns % 32 == 0 ? right_matrix{data, 32, 1, static_cast<ptrdiff_t>(32 * depth)}
                             : unpacked(data, static_cast<ptrdiff_t>(columns), 1);
  }
};

// Computes sums = panel * right, and rounds the sums to fp16 once. Products are added in ascending order of k. If
// `accumulate` is set, the products are added to the old values in `sums`.
void multiply_panel(const float* panel, size_t depth, const right_matrix& right, size_t columns, float* sums,
                    bool accumulate);

// `load_panel` copies up to 64 fp16 rows to a panel, and leaves the remaining rows of the panel unchanged.
// `store_panel` copies rows of a panel to an fp16 or fp32 matrix. Its `buffer` must have panel_rows * round_up(columns,
// 8) elements.
void load_panel(const half* in, ptrdiff_t row_stride, size_t rows, size_t columns, float* panel);
void store_panel(const float* panel, size_t rows, size_t columns, VELTDataType type, void* out, ptrdiff_t row_stride,
                 float* buffer);

// Sets every row of a panel to the bias.
void fill_panel_with_bias(const half* bias, size_t columns, float* panel);

}  // namespace velt
