// Kernels of the matrix product C = A * B, where A is m x k, B is k x n, and C is m x n. Element (i, j) of C is the sum
// of A(i, p) * B(p, j) over p. C is fp32 and column-major. product_algorithms.cpp decides which parts of A and B are
// packed for these kernels and which are read in place, and in which order the tiles of C are computed.
//
// The order of additions is part of the interface: results must depend neither on the tiles nor on the processor.
// k is split into blocks of 128 values of p; the sum of each block is added to C. Within a block
//   - full groups of 8 rows and 8 columns add their products in the order of p;
//   - the last m % 8 rows and the last n % 8 columns use four sums, one for each p % 4, added as
//     (s3 + s2) + (s1 + s0), and then add the last depth % 4 products one by one;
//   - elements in both the last rows and the last columns use the order of `sdot` for contiguous vectors, which differs
//     from that for strided ones.
#pragma once

#include "foundation/kernel_builds.h"

#include <array>
#include <cstddef>

namespace velt {

inline constexpr size_t block_depth = 128;   // values of p in a block
// Packed rows of A form a panel. It consists of micropanels of 16 rows, whose 16 elements for each p are contiguous.
// Their stride is a cache line larger than their size: a power of two would map all of them to the same cache sets.
inline constexpr size_t micropanel_rows = 16;
inline constexpr size_t micropanel_stride = micropanel_rows * block_depth + 16;

// Where sums are stored, and the epilogue: C = beta * old_c + sum + bias.
struct gemm_output {
  float* c = nullptr;                        // element (i, j) at c[i + j * ldc]
  size_t ldc = 0;
  const float* old_c = nullptr;              // the old C, in place or elsewhere; null: 0
  size_t old_ldc = 0;
  float beta = 1;
  const float* bias = nullptr;               // one value for each row, or null

  // Stores plain sums, without beta and bias. With `accumulate`, the sums that are already there are continued.
  static gemm_output partial_sums(float* sums, size_t ldc, bool accumulate) {
    return {.c = sums, .ldc = ldc, .old_c = accumulate ? sums : nullptr, .old_ldc = ldc};
  }
};

// The product of one block: A (m x depth) * B (depth x n). The structs derived from it describe A.
struct gemm_block {
  size_t m = 0, n = 0, depth = 0;            // depth is at most block_depth, unless a kernel states otherwise
  const float* b = nullptr;                  // B(p, j) at b[p + j * ldb]
  size_t ldb = block_depth;
  gemm_output output;
};
struct gemm_panel : gemm_block {             // A(i, p) at a[i / 16 * a_group + i % 16 + p * a_step]
  const float* a = nullptr;
  size_t a_group = micropanel_stride, a_step = micropanel_rows;
};
struct gemm_unpacked : gemm_block {          // A in place, of the kernel's type: A(i, p) at a[i + p * a_step]
  const void* a = nullptr;
  ptrdiff_t a_step = 0;
};
struct gemm_outer_products : gemm_unpacked {
  ptrdiff_t b_row_stride = 1;                // from one p to the next in B
};

// Several products of the same size. `batch_stride` has the distances to the C, A and B of the next product, in this
// order and in elements. old_c advances like C.
struct gemm_strided_batch {
  size_t batch_count = 1;
  std::array<ptrdiff_t, 3> batch_stride{};
};
struct gemm_panel_batch : gemm_panel, gemm_strided_batch {       // the panel has the full groups of 8 rows
  const float* a_tail_rows = nullptr;        // the last m % 8: (r, p) at a_tail_rows[r * block_depth + p]; null if `a`
                                             // has them too, because A is read in place
  // If the panel isn't packed yet, `packed_a` is `a` again, and the unpacked A is described as in gemm_unpacked. Its
  // type is an index in gemm_kernels::for_type. The kernel packs A while it multiplies the first columns; n is at least
  // 8. `next_a` is the unpacked A of as many rows that are needed next, and is prefetched.
  float* packed_a = nullptr;
  const void *unpacked_a = nullptr, *next_a = nullptr;
  ptrdiff_t unpacked_a_step = 0;
  size_t unpacked_a_type = 0;
};
struct gemm_small_k : gemm_block, gemm_strided_batch {           // fp32 operands with any strides
  const float* a = nullptr;                  // A(i, p) at a[i * a_row_stride + p * a_step]
  ptrdiff_t a_row_stride = 1, a_step = 0, b_row_stride = 1;      // b_row_stride: from one p to the next in B
};

// Copies a matrix, converted to fp32 and multiplied by `scale`. Element i of column j goes to
// out[j / 8 * out_block_stride + j % 8 * out_stride + i / 16 * out_group_stride + i % 16]. Fast if column_stride or
// row_stride is 1. Columns are written in full groups of 8 elements, so up to 7 floats after each are overwritten.
struct gemm_packing {
  const void* in = nullptr;
  ptrdiff_t column_stride = 0, row_stride = 0;       // of `in`, in elements
  size_t columns = 0, rows = 0;
  float* out = nullptr;
  size_t out_stride = 0, out_group_stride = micropanel_rows;
  float scale = 1;
  size_t out_block_stride = 8 * out_stride;
};

inline constexpr size_t max_outer_product_columns = 32;

// Kernels for one type of A's elements. Integers have `pack` and `add_outer_products` only; the others are null.
struct gemm_element_kernels {
  void (*pack)(const gemm_packing&);
  // Multiplies a row-major A (a_step is the stride of its rows) by fewer than 8 columns. m is a multiple of 8, and
  // depth may be any. Reads A from memory once.
  void (*compute_dot_products)(const gemm_unpacked&);
  // Multiplies a column-major A by up to max_outer_product_columns columns. Adds the outer products of a few columns of
  // A with rows of B at a time, and so reads A once, limited only by memory. Products are added in the order of p, to
  // the sums that are there if old_c isn't null. The sum of (i, j) is at c[i / 16 * 16 * n + j * 16 + i % 16].
  void (*add_outer_products)(const gemm_outer_products&);
  // Multiplies a column-major A with few rows, a multiple of 8, by one column.
  void (*short_gemv)(const gemm_unpacked&);
  void (*convert_from_fp32)(void* out, const float* in, size_t n);     // rounds to this type
};
inline constexpr size_t gemm_type_count = 5;         // fp32, fp16, bf16, int8, int16

inline constexpr size_t max_small_k = 16;
struct gemm_kernels {
  // Multiplies, and stores C with the epilogue. This and `multiply_small_k` take their arguments by value: results
  // can't alias them, and those of a tiny product are constructed where the kernel reads them.
  void (*multiply)(gemm_panel_batch);
  // Adds the products to the sums in C one by one, in the order of p for all rows and columns. m is a multiple of 8,
  // and the output comes from gemm_output::partial_sums.
  void (*accumulate)(const gemm_panel&);
  // Like `multiply`, for a depth of 1 to max_small_k: packing the operands would take longer than multiplying them.
  void (*multiply_small_k)(gemm_small_k);
  // Stores the sums of add_outer_products in C, with the epilogue. If there are four sums for each element, one for
  // each p % 4, add_four_sums adds them first: four adjacent arrays of n floats, of which the first gets the totals.
  void (*store_outer_products)(const gemm_output&, const float* sums, size_t m, size_t n);
  void (*add_four_sums)(float* sums, size_t n);
  // Returns the dot product of x and y, which have n elements. gemm_kernels.cpp states the order of its partial sums.
  float (*sdot)(size_t n, const float* x, ptrdiff_t x_stride, const float* y, ptrdiff_t y_stride);
  gemm_element_kernels for_type[gemm_type_count];
};

VELT_BUILDS(gemm_kernels, gemm_table);

}  // namespace velt
