// The matrix product (GEMM) c = a * b. All matrices are views of rank 2 with sizes and strides in the order (rows,
// columns): a is m x k, b is k x n, and c is m x n. c is column-major (its stride[0] is 1). a and b have any strides,
// so a transposed operand is a view with its sizes and strides exchanged.
//
// For row-major data, y = x * w, compute the transposed product: pass w as a, x as b, and y as c.
//
// Results are the same bits on every processor, for any number of threads and any strides: products are rounded before
// they are added (no FMA), and a sum over k is split into blocks of 128 products, which are added to c in order.
// gemm_kernels.h states the order within a block.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

namespace velt {

// Computes c = alpha * a * b + beta * c + bias on one thread.
//   - bias: m values, which are added to every column; or a view without data.
//   - Elements are fp32, fp16 or bf16 in any mix. Sums are fp32, and rounded once to the type of c.
//   - beta = 0: the old c is not read.
//   - k = 0: c is cleared if beta is 0, and otherwise not scaled; the bias is added.
// Returns 0, or -1 with c unchanged: for other element types, if c isn't column-major, and if memory is exhausted.
int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta);

// Computes such a product for every position of `batch`, whose strides are the distances of successive c, a and b (in
// this order, in elements) and whose run is 1. The matrices c must not overlap. Uses up to `threads` threads, 0 for all
// cores.
int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads = 0);

// Returns the dot product of two strided vectors of n elements. As in BLAS, a vector with a negative increment is
// read from its end.
float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment);

}  // namespace velt
