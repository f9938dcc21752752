// The fully connected layer: y = activation(w * x + bias) for every row of input.
//
// The order of additions is part of the interface. fully_connected_kernels.h states it. It doesn't depend on the number
// of threads, the processor or the layout of the weights, with one exception: if the weights of a neuron are
// contiguous, the last rows % 4 rows of input add the products of their last few neurons in two or four interleaved
// sets of partial sums. With `uniform_sums`, all neurons have the same order.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/quantization/code_scales.h"

#include <velt/functions.h>

namespace velt {

// Computes a layer with K inputs, N neurons and M rows: x is (K, M), w (K, N), y (N, M), and bias (N) or has no data.
// The sizes are taken from w and y. Strides may be any; weights are fastest if w has stride 1 in either of its
// dimensions.
// - If x and w are both int8 or both int16, without data_bias, products are exact and multiplied by both data_scales at
//   the end. int8 sums are exact, too.
// - All other mixes are computed in fp32. Integers are converted with their data_scale and data_bias.
// - Weights may also be integers of 1, 2 or 4 bits, which are exact if x is int8, and palette indices. They are
//   dequantized at every call.
// - y and bias are fp32, fp16 or bf16. A value is rounded once, after the activation; softmax is applied to rounded
//   rows.
//
// Uses up to `threads` threads; 0 chooses their number by the size of the layer. Returns 0, or -1 if a type isn't
// supported, if the activation isn't defined for floats (after logging an error), or if memory is exhausted (after
// logging an error). y must not overlap the other operands.
int fully_connected(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation,
                    size_t threads = 0, bool uniform_sums = false);

// Computes a layer for one row of floats with int8 or uint8 weights, which are dequantized in registers. The weights of
// a neuron have to be contiguous. All neurons have the same order of additions. Returns -1 without writing y also if
// `can_multiply_codes` is false.
int fully_connected(const view& x, const view& codes, const weight_scales& scales, const view& bias, const view& y,
                    const VELTActivation& activation, size_t threads = 0);

// Computes a layer for each position of `batch`, whose strides are those of y, w and x, in this order. Batched operands
// can't have elements of less than a byte. All batch items have the same bias.
int fully_connected_batch(const view& x, const view& w, const view& bias, const view& y,
                          const VELTActivation& activation, const loop_nest<3>& batch, size_t threads = 0,
                          bool uniform_sums = false);

// Shared with layers that have other kinds of weights. The first function returns the number of threads that pay for an
// fp32 layer. The second one logs an error and returns false if an activation can't be applied to floats.
size_t fully_connected_thread_count(size_t k, size_t neurons, size_t rows);
bool check_float_activation(const VELTActivation& activation);

// Computes the gradient of the weights: dw(i, n) = (accumulate ? dw(i, n) : 0) + the sum of x(i, r) * dy(n, r) over the
// rows r, added in the order of rows. x is (K, M), dy is (N, M), and dw is (K, N). x may have any type of at least 8
// bits; dy and dw are fp32, fp16 or bf16. Returns the same codes as `fully_connected`.
int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads = 0);

}  // namespace velt
