// The fully connected layer: for every row of input, y = activation(w * x + bias).
//
// The order of sums is part of the interface and does not depend on the number of threads, the processor or the
// layout of the weights (fully_connected_kernels.h has it). One exception: where the k of a neuron are neighbours,
// the last rows % 4 rows of input sum their last few neurons in two or four sets of parts, unless all shall have
// `equal_sums`.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "kernels/quantization/code_factors.h"

#include <velt/functions.h>

namespace velt {

// K inputs, N neurons, M rows: x is (K, M), w (K, N), y (N, M), bias (N) or has no data. Sizes come from w and y.
// Any strides; weights are fastest where either the k of a neuron or the neurons of a k are neighbours.
//
//   x and w both int8, or both int16, without data_bias: exact products, multiplied by both data_scales at the
//     end. int8 sums are exact.
//   any other mix: as fp32, integers through their data_scale and data_bias.
//   Weights may also be integers of 1, 2 or 4 bits (exact beside int8) and indices into a table. Their values are
//   restored at every call.
//   y, bias: fp32, fp16, bf16. A value is rounded once, after the activation; softmax is applied to finished rows.
//
// `threads` is the most to use; 0 decides by the size of the layer. Answers 0, or -1: another type, an activation
// that is none for floats (with its message), or no memory (with a message). y must not overlap the rest.
int fully_connected(const view& x, const view& w, const view& bias, const view& y, const VELTActivation& activation,
                    size_t threads = 0, bool equal_sums = false);

// The layer for one row of floats and weights as codes of 8 bits, which are read where they lie: the k of a neuron are
// neighbours. All neurons have equal sums. -1, and nothing written, also where `can_multiply_codes` says so.
int fully_connected(const view& x, const view& codes, const weight_scales& factors, const view& bias, const view& y,
                    const VELTActivation& activation, size_t threads = 0);

// The same at all places of a batch, which gives offsets of y, w and x: their elements have whole bytes then. Every
// item has the bias.
int fully_connected_batch(const view& x, const view& w, const view& bias, const view& y,
                          const VELTActivation& activation, const loop_nest<3>& batch, size_t threads = 0,
                          bool equal_sums = false);

// What layers with weights of other kinds share with these: how many threads a layer of fp32 pays for, and whether an
// activation can be applied to floats (false after a message).
size_t fully_connected_threads(size_t k, size_t neurons, size_t rows);
bool check_float_activation(const VELTActivation& activation);

// The gradient of the weights: dw(i, n) = (accumulate ? dw(i, n) : 0) + the sum over rows r of x(i, r) * dy(n, r), in
// the order of rows. x is (K, M), dy (N, M), dw (K, N). x may have any type of 8 bits and more, the others are fp32,
// fp16 or bf16. Answers like the layer.
int fully_connected_weight_gradient(const view& x, const view& dy, const view& dw, bool accumulate, size_t threads = 0);

}  // namespace velt
