// Kernels of the matrix product C = A * B, where A is m x k, B is k x n, and C is m x n. Element (i, j) of C is the sum
// of A(i, p) * B(p, j) over all p. C is fp32 and column-major. product_algorithms.cpp decides which parts of A and B
// are packed for these kernels, which are read in place, and in which order the tiles of C are computed.
//
// The order of additions is part of the interface, since results must not depend on the tiles or the processor. k is
// split into blocks of 128 values of p, and the sum of each block is added to C. The order within a block depends on
// the element of C:
// - Full groups of 8 rows and 8 columns: adds the products in the order of p.
// - The last m % 8 rows or the last n % 8 columns: uses four partial sums, one for each p % 4. Adds them as (s3 + s2) +
//   (s1 + s0), and then adds the last k % 4 products of the block one by one.
// - Both the last rows and the last columns: uses the order of `sdot` for contiguous vectors, which differs from its
//   order for strided vectors.
// Several products of a matrix and a single column can be computed as one. All of its columns then count as the last
// ones (`has_separate_columns`).
#pragma once

#include "foundation/kernel_builds.h"

#include <array>
#include <cstddef>

namespace velt {

inline constexpr size_t k_block_size = 128;  // length of a block of k: the number of products that are summed before
                                             // the sum is added to C
// Packed rows of A form a panel. A panel consists of micropanels of 16 rows, whose 16 elements in each column of A are
// contiguous. The stride of the micropanels is a cache line more than their size: a power of two would map all of them
// to the same cache sets.
inline constexpr size_t micropanel_rows = 16;
inline constexpr size_t micropanel_stride = micropanel_rows * k_block_size + 16;

// Where to store the sums, and the epilogue: C = beta * old_c + sum + bias.
struct gemm_output {
  float* c = nullptr;                        // element (i, j) at c[i + j * ldc]
  size_t ldc = 0;
  const float* old_c = nullptr;              // the old values of C, which may be elsewhere; null for 0
  size_t old_ldc = 0;
  float beta = 1;
  const float* bias = nullptr;               // one value for each row, or null

  // Return an output without beta and bias. `overwriting` stores the new sums in `sums`. `accumulating` adds the new
  // sums to the values that are already in `sums`. Kernels with their own layout of C need no ldc.
  static gemm_output overwriting(float* sums, size_t ldc = 0) { return {.c = sums, .ldc = ldc}; }
  static gemm_output accumulating(float* sums, size_t ldc = 0) {
    return {.c = sums, .ldc = ldc, .old_c = sums, .old_ldc = ldc};
  }
  struct sum_options {
    size_t ldc = 0;
    bool accumulate;                         // whether `sums` has values to which the new sums are added
  };
  static gemm_output partial_sums(float* sums, sum_options options) {
    return options.accumulate ? accumulating(sums, options.ldc) : overwriting(sums, options.ldc);
  }
};

// The product of one block of k: A (m x k) * B (k x n). The derived structs describe A.
struct gemm_block {
  size_t m = 0, n = 0, k = 0;                // k: at most k_block_size, unless a kernel states otherwise
  const float* b = nullptr;                  // B(p, j) at b[p + j * ldb]
  size_t ldb = k_block_size;
  gemm_output output;
  bool has_separate_columns = false;         // only for `multiply_panels` and `multiply_small_k`
  size_t full_group_columns() const { return has_separate_columns ? 0 : n / 8 * 8; }
};
// A packed panel: A(i, p) is at a[i / 16 * a_micropanel_stride + i % 16 + p * a_k_stride].
struct gemm_panel : gemm_block {
  const float* a = nullptr;
  size_t a_micropanel_stride = micropanel_stride, a_k_stride = micropanel_rows;
};
// A is read in place, and has the element type of the kernel. A(i, p) is at a[i + p * a_stride] if A is column-major,
// and at a[i * a_stride + p] if it is row-major.
struct gemm_unpacked : gemm_block {
  const void* a = nullptr;
  ptrdiff_t a_stride = 0;
};
struct gemm_outer_products : gemm_unpacked {
  ptrdiff_t b_row_stride = 1;                // floats from B(p, j) to B(p + 1, j)
};

// Several products of the same size. batch_stride has the offsets, in elements, from one C, A and B to the next, in
// this order. old_c has the same offset as C.
struct gemm_strided_batch {
  size_t batch_count = 1;
  std::array<ptrdiff_t, 3> batch_stride{};
};
struct gemm_panel_batch : gemm_panel, gemm_strided_batch {       // `a` has the first m / 8 * 8 rows of A
  // The last m % 8 rows of A: element (r, p) is at a_tail_rows[r * k_block_size + p]. If this is null, `a` has all m
  // rows, because A isn't packed but read in place.
  const float* a_tail_rows = nullptr;
  // If the panel isn't packed yet, `packed_a` is the same buffer as `a`. The kernel packs A into this buffer while it
  // multiplies the first columns. n has to be at least 8.
  // - unpacked_a and unpacked_a_k_stride describe A as in gemm_unpacked.
  // - unpacked_a_type is an index in gemm_kernels::element_kernels.
  // - next_a is the unpacked A of the next call, which is prefetched.
  float* packed_a = nullptr;
  const void *unpacked_a = nullptr, *next_a = nullptr;
  ptrdiff_t unpacked_a_k_stride = 0;
  size_t unpacked_a_type = 0;
};
struct gemm_small_k : gemm_block, gemm_strided_batch {           // fp32 operands with any strides
  const float* a = nullptr;                  // A(i, p) at a[i * a_row_stride + p * a_k_stride]
  ptrdiff_t a_row_stride = 1, a_k_stride = 0, b_row_stride = 1;  // b_row_stride: floats from B(p, j) to B(p + 1, j)
};

// The arguments for copying a matrix as fp32, multiplied by `scale`. Element i of column j is stored at out[j / 8 *
// out_eight_columns_stride + j % 8 * out_stride + i / 16 * out_micropanel_stride + i % 16]. This is fast if
// column_stride or row_stride is 1. Columns are written in full groups of 8 elements, so up to 7 floats after each
// column are overwritten.
struct gemm_packing {
  const void* in = nullptr;
  ptrdiff_t column_stride = 0, row_stride = 0;       // strides of `in`, in elements
  size_t columns = 0, rows = 0;
  float* out = nullptr;
  size_t out_stride = 0, out_micropanel_stride = micropanel_rows;
  float scale = 1;
  size_t out_eight_columns_stride = 8 * out_stride;
};

inline constexpr size_t max_outer_product_columns = 32;

// Kernels for one element type of A. Integer types only have `pack_as_fp32` and `add_outer_products`, and null for the
// other kernels.
struct gemm_element_kernels {
  void (*pack_as_fp32)(const gemm_packing&);
  // Multiplies a row-major A, whose rows are a_stride apart, by fewer than 8 columns. k may exceed k_block_size. Reads
  // A from memory once.
  void (*compute_dot_products)(const gemm_unpacked&);
  // Multiplies a column-major A by up to max_outer_product_columns columns. Adds the outer products of a few columns of
  // A and rows of B at a time. So A is read once, at the speed of memory. Products are added in the order of the
  // columns of A, to the values in `c` if old_c isn't null. The sum of element (i, j) is at c[i / 16 * 16 * n + j * 16
  // + i % 16]. Always stores full groups of 16 rows.
  void (*add_outer_products)(const gemm_outer_products&);
  // Multiplies a column-major A by one column. A has few rows, and their number is a multiple of 8.
  void (*compute_short_gemv)(const gemm_unpacked&);
  void (*convert_from_fp32)(void* out, const float* in, size_t n);     // rounds fp32 values to the element type
};
inline constexpr size_t gemm_type_count = 5;         // fp32, fp16, bf16, int8, int16

inline constexpr size_t max_small_k = 16;
struct gemm_kernels {
  // Computes a batch of products, and stores C with the epilogue. This kernel and `multiply_small_k` take their
  // arguments by value. So stores to C can't alias the arguments, and the arguments of tiny products are constructed
  // where the kernel reads them.
  void (*multiply_panels)(gemm_panel_batch);
  // Multiplies a panel of A by B, and adds the products one by one to the sums in C, in the order of the columns of A.
  // m has to be a multiple of 8, and the output has to be created by gemm_output::partial_sums.
  void (*accumulate_panel_product)(const gemm_panel&);
  // Computes products like `multiply_panels`, but for a k of 1 to max_small_k, for which packing the operands would
  // take longer than multiplying them.
  void (*multiply_small_k)(gemm_small_k);
  // Computes the same, but adds the products of all sums one by one.
  void (*multiply_small_k_in_order)(gemm_small_k);
  // store_outer_products stores the sums of add_outer_products in C, with the epilogue. The columns of C and the bias
  // must have space for full groups of 8 rows. If each element has four partial sums, one for each remainder of the
  // column index in A modulo 4, add_four_partial_sums has to add them first. It expects them as four adjacent arrays of
  // sum_count floats, and stores the totals in the first array.
  void (*store_outer_products)(const gemm_output&, const float* sums, size_t m, size_t n);
  void (*add_four_partial_sums)(float* sums, size_t sum_count);
  // Transposes sums, and stores them in C, with the epilogue. The sum of element (i, j) is at
  // sums[i * sums_stride + j]. Reads each row of sums up to the next multiple of 8.
  void (*store_transposed)(const gemm_output&, const float* sums, size_t sums_stride, size_t m, size_t n);
  // Returns the dot product of x and y, which have n elements. gemm_kernels.cpp defines the order of additions.
  float (*sdot)(size_t n, const float* x, ptrdiff_t x_stride, const float* y, ptrdiff_t y_stride);
  // For at least 8 columns, and a multiple of this number, computing the transposed product is faster than packing A.
  size_t transposed_column_multiple;
  // For n columns and a k of at least n times this length, `compute_dot_products` is faster than packing A.
  size_t min_dot_product_length_per_column;
  gemm_element_kernels element_kernels[gemm_type_count];
};

VELT_BUILDS(gemm_kernels, gemm_table);

}  // namespace velt
