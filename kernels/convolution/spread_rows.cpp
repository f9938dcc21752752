/*
 * Computes a transposed convolution with one-row kernels by describing it as an ordinary
 * convolution and passing that to convolve, so it has no arithmetic loop of its own.
 */
#include "kernels/convolution/spread_convolution.h"

#include <new>

namespace velt {

// What an element gives to is what its results take: a convolution over elements that lie apart, its kernels backwards.
void spread_rows(const spread_convolution& of, const float* bias, const VELTActivation& activation) {
  const window_axis &rows = of.rows, &columns = of.columns;
  // With 3 input columns, step 2, window 3 and before 1, the elements span (3 - 1) * 2 + 1 = 5
  // places, and output 0 starts 3 - 1 - 1 = 1 place ahead of the first. Rows have window 1 and
  // step 1, so the step and offset of `of.rows` are not read.
  const convolution layer{.images = of.images,
                          .groups = of.groups,
                          .inputs = of.inputs,
                          .outputs = of.outputs,
                          .rows = {rows.in, rows.out, 1, 1, 1, 0},
                          .columns = {(columns.in - 1) * columns.step + 1, columns.out, columns.window, 1, 1,
                                      columns.window - 1 - columns.before},
                          .input = of.input,
                          .output = of.output,
                          .column_gap = columns.step,
                          .weights = of.weights,
                          .are_turned = true,
                          .bias = bias,
                          .activation = activation,
                          .order = term_order::channel_row_column,
                          .start = sum_start::bias,
                          .skips_outside = true,
                          .threads = of.threads};
  // Any nonzero result becomes the exception, as this function returns nothing.
  if (convolve(layer)) throw std::bad_alloc();
}

}  // namespace velt
