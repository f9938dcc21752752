// What the matrix product asks of the processor: C(i, j) = sum of A(i, p) * B(p, j) over p, with i < m and j < n. Here
// C is fp32, and its columns are runs of neighbours. ways.cpp decides which parts of A and B are copied into panels for
// these kernels, which are read where they lie, and which piece of C is next.
//
// The order of sums is part of the interface: results must not depend on how a product was cut, nor on the processor.
// p runs in blocks of 128, and each block adds one sum to C. Within a block
//   - full groups of 8 rows and 8 columns add their products in the order of p;
//   - the last m % 8 rows and n % 8 columns use four sums, by p % 4, added as (s3 + s2) + (s1 + s0), and then
//     the last depth % 4 products one by one;
//   - where those rows and columns meet, the order is that of `sdot` for neighbours: with gaps it has another.
#pragma once

#include "foundation/kernel_builds.h"

#include <array>
#include <cstddef>

namespace velt {

inline constexpr size_t block_depth = 128;   // values of p in a block
// A panel of A consists of slivers: 16 rows, of which each p has a run of 16 neighbours. They are a cache line further
// apart than their size: at powers of two, their lines would compete for the same places of the cache.
inline constexpr size_t micropanel_rows = 16;
inline constexpr size_t micropanel_stride = micropanel_rows * block_depth + 16;

// What becomes of the sums: C = beta * old + sum + bias.
struct gemm_output {
  float* c = nullptr;                        // element (i, j) at c[i + j * column]
  size_t ldc = 0;
  const float* old_c = nullptr;              // C before, there or elsewhere; or null
  size_t old_ldc = 0;
  float beta = 1;
  const float* bias = nullptr;               // one value for each row, or null

  // Sums that go on from what is there, or begin.
  static gemm_output partial_sums(float* sums, size_t ldc, bool accumulate) {
    return {.c = sums, .ldc = ldc, .old_c = accumulate ? sums : nullptr, .old_ldc = ldc};
  }
};

// One block of p: m x depth times depth x n. Each kernel says below where it reads A.
struct gemm_block {
  size_t m = 0, n = 0, depth = 0;            // depth is at most gemm_depth
  const float* b = nullptr;                  // B(p, j) at b[p + j * b_column]
  size_t ldb = block_depth;
  gemm_output output;
};
struct gemm_panel : gemm_block {             // (i, p) at a[i / 16 * a_group + i % 16 + p * a_step]
  const float* a = nullptr;
  size_t a_group = micropanel_stride, a_step = micropanel_rows;
};
struct gemm_unpacked : gemm_block {          // A as the caller has it, of one type: (i, p) at a[i + p * a_step]
  const void* a = nullptr;
  ptrdiff_t a_step = 0;
};
struct gemm_outer_products : gemm_unpacked {
  ptrdiff_t b_row_stride = 1;                // from one p to the next in B
};

// So many products of a kind, and how far the next one's C, A and B are. Where C is added to, `old` moves with it.
struct gemm_strided_batch {
  size_t batch_count = 1;
  std::array<ptrdiff_t, 3> batch_stride{};
};
struct gemm_panel_batch : gemm_panel, gemm_strided_batch {  // the panel has the full groups of 8 rows
  const float* a_tail_rows = nullptr;        // the last m % 8: (r, p) at a_tail_rows[r * block_depth + p]; or null,
                                             // if all rows of A lie as they are
  // Where the panel is still empty: `packed` is `a` once more, and A lies as in gemm_unpacked with elements of
  // `unpacked_type` (a place in gemm_kernels::of). The first columns, 8 at least, read it there and fill the panel for
  // the others. From `ahead` on lies what is needed next, as many rows: it is fetched.
  float* packed_a = nullptr;
  const void *unpacked_a = nullptr, *next_a = nullptr;
  ptrdiff_t unpacked_a_step = 0;
  size_t unpacked_a_type = 0;
};
struct gemm_small_k : gemm_block, gemm_strided_batch {  // operands however they lie
  const float* a = nullptr;
  // From one row of A, p of A, and p of B to the next.
  ptrdiff_t a_row_stride = 1, a_step = 0, b_row_stride = 1;
};

// Copies u lines of v elements, widened to fp32 and multiplied by `scale`: element v of line u goes to
// out[u / 8 * out_block + u % 8 * out_step + v / 16 * out_group + v % 16]. Fast where one of the two steps of the
// input is 1. Lines are written in whole groups of 8 elements, so that what follows the last one is overwritten.
struct gemm_packing {
  const void* in = nullptr;
  ptrdiff_t column_stride = 0, row_stride = 0;  // in elements
  size_t columns = 0, rows = 0;
  float* out = nullptr;
  size_t out_stride = 0, out_group_stride = micropanel_rows;
  float scale = 1;
  size_t out_block_stride = 8 * out_stride;
};

inline constexpr size_t max_outer_product_columns = 32;

// What depends on the type of A's elements. Integers have `pack` and `lines` only; the others are null.
struct gemm_element_kernels {
  void (*pack)(const gemm_packing&);
  // Fewer than 8 columns, and a multiple of 8 rows, of which the values of p are neighbours: a_step is from one to the
  // next. A is read once. Takes any depth.
  void (*compute_dot_products)(const gemm_unpacked&);
  // Up to gemm_line_columns columns, where all rows of a p are neighbours: such lines of A are read once, where they
  // lie, some at a time, and wait for nothing but memory. Every sum follows the order of p, and goes on from what is
  // there if the target has an `old` C: that of (i, j) is at c[i / 16 * 16 * n + j * 16 + i % 16].
  void (*add_outer_products)(const gemm_outer_products&);
  void (*short_gemv)(const gemm_unpacked&);  // the same lines, if short, by one last column; a multiple of 8 rows
  void (*convert_from_fp32)(void* out, const float* in, size_t n);  // rounds fp32 to this type
};
inline constexpr size_t gemm_type_count = 5;  // fp32, fp16, bf16, int8, int16

inline constexpr size_t max_small_k = 16;
struct gemm_kernels {
  // Both this and `shallow` own their block: no result can overwrite it, and a tiny one is built where it is read.
  void (*multiply)(gemm_panel_batch);
  // Products are added to the sums that C holds, one by one in the order of p, whatever the row and column. m is a
  // multiple of 8, the target a `running` one.
  void (*accumulate)(const gemm_panel&);
  // As `multiply`, for 1 to gemm_most_shallow values of p: arranging operands would take longer than their products.
  void (*multiply_small_k)(gemm_small_k);
  // The sums of `lines` go to C. Where columns have four, by p % 4, `add_quarters` makes one of them before: four times
  // n floats that follow each other.
  void (*store_outer_products)(const gemm_output&, const float* sums, size_t m, size_t n);
  void (*add_four_sums)(float* sums, size_t n);
  // The sum of x * y over n elements. Up to eight sums take turns; gemm_kernels.cpp has their order.
  float (*sdot)(size_t n, const float* x, ptrdiff_t x_stride, const float* y, ptrdiff_t y_stride);
  gemm_element_kernels for_type[gemm_type_count];
};

VELT_BUILDS(gemm_kernels, gemm_table);

}  // namespace velt
