// Products of panels, the form in which half-precision attention computes 64 rows at a time (see panel_kernels.h).
#pragma once

#include "foundation/element.h"
#include "kernels/attention/panel_kernels.h"

namespace velt {

// The right factor of a product: (k, column) is at column / 32 * block + column % 32 * column_step + k * row_step.
struct panel_factor {
  const half* data;
  ptrdiff_t row_step, column_step, block;

  static panel_factor plain(const half* data, ptrdiff_t row_step, ptrdiff_t column_step) {
    return {data, row_step, column_step, 32 * column_step};
  }
  // Weights that were arranged in blocks of 32 columns, unless their number is no multiple of 32: [depth, columns].
  static panel_factor weights(const half* data, size_t depth, size_t columns) {
    return columns % 32 == 0 ? panel_factor{data, 32, 1, static_cast<ptrdiff_t>(32 * depth)}
                             : plain(data, static_cast<ptrdiff_t>(columns), 1);
  }
};

// sums = panel * factor, rounded once. Products are added in the order of the depth, to what `sums` holds if
// `has_begun` is set.
void multiply_panel(const float* panel, size_t depth, const panel_factor& factor, size_t columns, float* sums,
                    bool has_begun);

// Up to 64 rows of halves into a panel, whose other rows are left as they are; and out of one, as fp16 or fp32.
// `buffer` has `panel_rows` times `columns` rounded up to 8 elements.
void load_panel(const half* from, ptrdiff_t row_stride, size_t rows, size_t columns, float* panel);
void store_panel(const float* panel, size_t rows, size_t columns, VELTDataType type, void* to, ptrdiff_t row_stride,
                 float* buffer);

// Every row becomes the bias.
void fill_panel(const half* bias, size_t columns, float* panel);

}  // namespace velt
