// The matrix product c = a * b. All matrices are views of rank 2 whose sizes and strides are listed as (rows, columns):
// a is m x k, b is k x n and c is m x n. The elements of a column of c are neighbours (its stride[0] is 1); a and b lie
// anyhow, so that a transposed operand is a view with its sizes and strides exchanged.
//
// Whoever holds row-major data, y = x * w, asks for the transposed product: w as a, x as b, and y as c.
//
// Results are the same bits whatever the processor, the number of threads and the strides: products and sums are
// rounded apart, and a sum over k is formed in blocks of 128 products, which are added to c in order. Within a block
// the order is that of gemm_kernels.h.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

namespace velt {

// c = alpha * a * b + beta * c + bias, on one thread. The bias has m values, which every column gets, or no data.
// Elements are fp32, fp16 or bf16 in any mix; sums are fp32 and rounded once. With beta 0 the old c is not read. With
// k = 0 there are no products, and beta doesn't multiply: 0 clears c, any other leaves it, and the bias is added.
//
// Answers 0, or -1 with c untouched: for another element type, for another c than above, and without memory.
int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta);

// The same for every position of `batch`: its strides say how far c, a and b move, in this order and in elements, and
// its run is 1. Products must not overlap in c. Uses up to `threads` threads, 0 for all cores.
int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads = 0);

// Sum of x[i] * y[i] for i < n. A vector with a negative increment is walked from its far end.
float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment);

}  // namespace velt
