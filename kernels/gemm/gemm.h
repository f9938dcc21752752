// The matrix product. All matrices are views of rank 2 whose sizes and strides are listed as (rows, columns):
// a is m x k, b is k x n, c is m x n with its rows side by side (stride[0] is 1). A transposed operand is a view
// with its sizes and strides exchanged. Whoever holds row-major data, y = x * w, passes the transposes: w as a,
// x as b.
//
// Results are the same bits whatever the processor, the number of threads and the strides: products and sums are
// rounded apart, p runs in blocks of 128, each adds one sum to c, in order. gemm_kernels.h has the order within
// a block.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

namespace velt {

// c = alpha * a * b + beta * c, then + bias (m values, or no data) in every column. Elements are fp32, fp16 or
// bf16 in any mix; sums are fp32 and rounded once. With beta 0 the old c is not read; with k = 0 it is cleared
// by beta 0 and stays as it is otherwise. One thread. Answers 0, or -1 with c untouched: another element type, c
// not as above, or no memory.
int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta);

// The same for every position of `batch`, whose strides (in elements, dimensions fastest first) belong to c, a
// and b in this order and whose run is 1. Uses up to `threads` threads, 0 for all cores; the products must not
// overlap in c.
int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads = 0);

// Sum of x[i] * y[i] for i < n. A vector with a negative increment is walked from its far end.
float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment);

}  // namespace velt
