// The fully connected layer: y = activation(w * x + bias) for each row of input.
//
// The order of additions is part of the interface, and fully_connected_kernels.h describes it. It doesn't depend on the
// number of threads, on the processor, or on the layout of the weights, with one exception. If the weights of a neuron
// are contiguous, the last neurons use two or four interleaved sets of partial sums in the last rows % 4 rows of input.
// With `uniform_sum_order`, all neurons have the same order of additions.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/quantization/code_scales.h"

#include <velt/functions.h>

namespace velt {

// Computes a layer with K inputs, N neurons and M rows of input. The shapes are (K, M) for x, (K, N) for w, (N, M) for
// y, and (N) for bias, which may also have no data. The sizes are read from w and y. All strides are supported. The
// layer is fastest if w has stride 1 in one of its dimensions.
//
// - If x and w are both int8 or both int16, without data_bias, their products are exact. Sums are multiplied by both
//   data_scales at the end. int8 sums are exact, too.
// - All other combinations are computed in fp32. Integers are converted with their data_scale and data_bias.
// - Weights may also be palette indices, or integers of 1, 2 or 4 bits. They are dequantized in each call. With int8
//   inputs, products of such integers are exact.
// - y and bias are fp32, fp16 or bf16. Each value is rounded once, after the activation. Softmax is applied to rounded
//   rows.
//
// Uses up to `threads` threads. If `threads` is 0, the size of the layer determines their number. y must not overlap
// the other operands.
//
// Returns 0, or -1 if a type isn't supported. Also returns -1, after logging an error, if the activation isn't defined
// for floating-point values.
int fully_connected(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation,
                    size_t threads = 0, bool uniform_sum_order = false);

// Returns the maximum number of input rows for the following function.
size_t max_quantized_layer_rows();

// Computes a fully connected layer for a few rows of floating-point inputs, with int8 or uint8 weights that are
// dequantized in registers. The weights of a neuron must be contiguous. All neurons have the same order of additions.
// If `scales.code_values` isn't null, the weights are packed 4-bit codes, and the stride between neurons is in bytes.
// Returns the same values as the function above. Also returns -1, without writing y, if the scales aren't supported,
// for example because a dequantized weight could overflow (see `can_multiply_codes`).
int fully_connected(const view& x, const view& quantized_weights, const weight_scales& scales, const view& bias,
                    const view& y, const VELTActivation& activation, size_t threads = 0);

// Computes a fully connected layer for each item of a batch. `batch` has the strides of y, w and x, in this order.
// Elements of these operands must have at least 8 bits. All items have the same bias.
int fully_connected_batch(const view& x, const view& w, const view& bias, const view& y,
                          const VELTActivation& activation, const loop_nest<3>& batch, size_t threads = 0,
                          bool uniform_sum_order = false);

// Functions for layers with other kinds of weights, such as sparse ones. `fully_connected_thread_count` returns the
// number of threads that is fastest for an fp32 layer. `check_float_activation` logs an error and returns false if an
// activation isn't defined for floating-point values.
size_t fully_connected_thread_count(size_t input_count, size_t neurons, size_t rows);
bool check_float_activation(const VELTActivation& activation);

// Computes the gradient of a fully connected layer's weights: dw(i, n) is the sum of x(i, r) * dy(n, r) over the rows
// r, added in this order. If `accumulate` is set, the sum is added to the old value. The shapes are (K, M) for x, (N,
// M) for dy, and (K, N) for dw. x may have any type of at least 8 bits; dy and dw are fp32, fp16 or bf16. Returns the
// same values as `fully_connected`.
int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads = 0);

}  // namespace velt
