// What the matrix product asks of the processor. Operands come packed, as fp32; gemm.cpp decides what is packed
// when, and for which piece of C.
//
// The order of sums is part of the interface: results must not depend on how a product was cut, nor on the
// processor. p runs in blocks of 128, and each adds one sum to C. Within a block
//   - full groups of 8 rows and 8 columns add their products in the order of p;
//   - the last m % 8 rows and n % 8 columns use four sums, by p % 4, added as (s3 + s2) + (s1 + s0), and then
//     the last depth % 4 products one by one;
//   - where those rows and columns meet, the order is that of `sdot`.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t gemm_depth = 128;    // values of p whose sum is formed apart from C
inline constexpr size_t gemm_sliver = 16;    // rows of A that lie side by side in a panel
// Slivers are a cache line further apart than their size: a power of two would make their lines compete for the
// same places of the cache.
inline constexpr size_t gemm_sliver_size = gemm_sliver * gemm_depth + 16;

// What becomes of the sums: C = beta * old + sums + bias.
struct gemm_target {
  float* c = nullptr;                        // element (i, j) at c[i + j * column]
  size_t column = 0;
  const float* old = nullptr;                // C before, there or elsewhere; or null
  size_t old_column = 0;
  float beta = 1;
  const float* bias = nullptr;               // one value for each row, or null

  // Sums that go on from what is there, or begin.
  static gemm_target running(float* sums, size_t column, bool has_begun) {
    return {.c = sums, .column = column, .old = has_begun ? sums : nullptr, .old_column = column};
  }
};

inline constexpr size_t gemm_most_shallow = 16;

// One block: m x depth times depth x n.
struct gemm_block {
  size_t m = 0, n = 0, depth = 0;            // depth is at most gemm_depth
  // Full groups of 8 rows: (i, p) at a[i / 16 * a_group + i % 16 + p * a_step].
  const float* a = nullptr;
  size_t a_group = gemm_sliver_size, a_step = gemm_sliver;
  const float* a_rows = nullptr;             // the last m % 8 rows: (r, p) at a_rows[r * gemm_depth + p]
  const float* b = nullptr;                  // (p, j) at b[p + j * b_column]
  size_t b_column = gemm_depth;
  gemm_target to;
  // For `shallow` alone, which reads operands however they lie: the distance of A's rows, and that of p in B.
  ptrdiff_t a_row = 1, b_row = 1;
  // `a` again if it is still to be packed: the first columns, 8 at least, do so in passing. Until then it lies as
  // (i, p) at lying[i + p * lying_step], as floats of a type listed in `of`. Meanwhile as many rows are fetched from
  // `ahead` on.
  float* packed = nullptr;
  const void *lying = nullptr, *ahead = nullptr;
  size_t lying_type = 0, lying_step = 0;
};

// All of k for fewer than 8 columns, where the values of p are neighbours: A is read where it lies, once.
struct gemm_thin {
  size_t m = 0, n = 0, k = 0;                // m is a multiple of 8
  const void* a = nullptr;
  ptrdiff_t a_step = 0;                      // distance of rows, in elements
  const float* b = nullptr;                  // (p, j) at b[p + j * b_column]
  size_t b_column = 0;
  gemm_target to;
};

// Up to some dozens of columns, where rows are neighbours: lines of A are read where they lie, once, four at a time,
// and wait for nothing but memory. Every sum follows the order of p.
inline constexpr size_t gemm_line_columns = 32;
struct gemm_lines {
  size_t m = 0, n = 0, depth = 0;            // n is at most gemm_line_columns
  const void* a = nullptr;
  ptrdiff_t a_step = 0;                      // distance of the values of p, in elements
  const float* b = nullptr;                  // (p, j) at b[p * b_step + j * gemm_depth]
  size_t b_step = 1;
  float* sums = nullptr;                     // (i, j) at sums[i / 16 * 16 * n + j * 16 + i % 16]: running sums
  bool keep = false;                         // else they begin
};

// Copies a matrix of u by v elements, widened to fp32 and multiplied by `scale`: element (u, v) goes to
// out[u / 8 * out_block + u % 8 * out_step + v / 16 * out_group + v % 16]. Fast where one of the two steps of the
// input is 1. Whole groups of 8 values of v are written, so that what follows the last one is overwritten.
struct gemm_packing {
  const void* in = nullptr;
  ptrdiff_t u_step = 0, v_step = 0;          // in elements
  size_t u = 0, v = 0;
  float* out = nullptr;
  size_t out_step = 0, out_group = gemm_sliver;
  float scale = 1;
  size_t out_block = 8 * out_step;
};

// What depends on an element type. Integers have no thin products, but lines, and are never written.
struct gemm_element_kernels {
  void (*pack)(const gemm_packing&);
  void (*thin)(const gemm_thin&);
  void (*lines)(const gemm_lines&);
  void (*column)(const gemm_lines&);         // short lines and n = 1: by four sums, as last columns are; begins them
  void (*narrow)(void* out, const float* in, size_t n);
};
inline constexpr size_t gemm_types = 5;      // fp32, fp16, bf16, int8, int16

struct gemm_kernels {
  void (*multiply)(const gemm_block&);
  // C has running sums instead, and every product is added to them in the order of p, whatever the row and column.
  // m is a multiple of 8; beta and bias are not read.
  void (*accumulate)(const gemm_block&);
  // As `multiply`, for 1 to gemm_most_shallow values of p: arranging operands would take longer than their products.
  void (*shallow)(const gemm_block&);
  // What gemm_lines has summed: as C, and before that, the sums by p % 4 as one. Those are n floats, part_step apart.
  void (*take_lines)(const gemm_target&, const float* sums, size_t m, size_t n);
  void (*add_quarters)(float* sums, size_t part_step, size_t n);
  float (*sdot)(size_t n, const float* x, ptrdiff_t x_step, const float* y, ptrdiff_t y_step);
  gemm_element_kernels of[gemm_types];
};

namespace sse { extern const gemm_kernels gemm_table; }
namespace avx { extern const gemm_kernels gemm_table; }
namespace avx512 { extern const gemm_kernels gemm_table; }
inline constexpr builds gemm_table{sse::gemm_table, avx::gemm_table, avx512::gemm_table};

}  // namespace velt
