// The matrix product (GEMM) c = a * b. All matrices are views of rank 2, with sizes and strides in the order (rows,
// columns): a is m x k, b is k x n, and c is m x n. c has to be column-major: its stride[0] is 1. a and b may have any
// strides. To transpose an operand, exchange its two sizes and its two strides.
//
// For a row-major product y = x * w, compute the transposed product: pass w as a, x as b, and y as c.
//
// Results have the same bits on every processor, for any number of threads and any strides. Products are rounded before
// they are added (no FMA). A sum over k is split into blocks of 128 products, whose sums are added to c in order.
// gemm_kernels.h defines the order of additions within a block.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"

namespace velt {

struct gemm_options {
  float alpha = 1, beta = 0;
  // m values, which are added to each column of c. There is no bias if this is null, or a view without data.
  const view* bias = nullptr;
  // Computes a product for each position of `batch`, or a single one if this is null. The strides of `batch` are the
  // offsets, in elements, from one c, a and b to the next, in this order. Its run length has to be 1. The matrices c
  // must not overlap.
  const loop_nest<3>* batch = nullptr;
  // Adds the products of each sum one by one, in the order of k. `can_add_in_order` has to be true.
  bool in_order = false;
  size_t threads = 0;                            // maximum number of threads, or 0 for all cores
};

// Computes c = alpha * a * b + beta * c + bias.
// - Each matrix may have fp32, fp16 or bf16 elements. Sums are fp32, and are rounded once to the type of c.
// - If beta is 0, the old values of c aren't read.
// - If k is 0, c is set to 0 if beta is 0, and otherwise keeps its values, without being multiplied by beta. Then the
//   bias is added.
//
// Returns 0 on success. Returns -1 without writing c if an element type isn't supported, or if c isn't column-major.
int gemm(const view& a, const view& b, const view& c, const gemm_options& options = {});

// Whether `gemm` supports the option `in_order` for an alpha of 1 and these sizes. Other operands than fp32 need sizes
// for which the order of additions is always this one.
bool can_add_in_order(size_t m, size_t n, size_t k, bool has_fp32_operands);

// Returns the dot product of two strided vectors of n elements. As in BLAS, a vector with a negative increment is read
// from its last element to its first.
float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment);

}  // namespace velt
