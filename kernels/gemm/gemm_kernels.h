// What the matrix product asks of the processor: one product of at most 128 values of p, added to C, and the
// routine that brings operands into the form it reads.
//
// Within such a block, full groups of 8 rows and 8 columns sum their products in the order of p. The last m % 8
// rows and n % 8 columns use four sums, by p % 4, added as (s3 + s2) + (s1 + s0), and then the last depth % 4
// products one by one; where these rows and columns meet, the order is that of `strided_sdot`. These orders are
// part of the interface: results must not depend on how a product was cut.
#pragma once

#include <cstddef>

namespace velt {

inline constexpr size_t gemm_depth = 128;    // values of p whose sum is formed apart from C
inline constexpr size_t gemm_sliver = 16;    // rows of A that lie side by side in a panel

struct gemm_block {
  size_t m = 0, n = 0, depth = 0;            // depth: 1 to 128
  // The full groups of 8 rows: element (i, p) of A lies at a[i / 16 * a_sliver + i % 16 + p * a_step].
  const float* a = nullptr;
  size_t a_sliver = 0, a_step = 0;
  const float* a_rows = nullptr;             // the last m % 8 rows, each with its values of p side by side,
                                             // gemm_depth apart
  const float* b = nullptr;                  // element (p, j) at b[p + j * b_column]
  size_t b_column = 0;
  float* c = nullptr;                        // element (i, j) at c[i + j * c_column]
  size_t c_column = 0;
  // C = (keep ? beta * C : 0) + sums + bias
  bool keep = false;
  float beta = 1;
  const float* bias = nullptr;               // m values, or null
};

// Copies a matrix of u by v elements, widened to fp32 and multiplied by `scale`: element (u, v) goes to
// out[u * out_step + v / 16 * out_group + v % 16]. Fast where one of the two steps of the input is 1. Whole
// groups of 8 values of v are written, so that what follows the last one is overwritten.
struct gemm_packing {
  const void* in = nullptr;
  ptrdiff_t u_step = 0, v_step = 0;          // in elements
  size_t u = 0, v = 0;
  float* out = nullptr;
  size_t out_step = 0, out_group = gemm_sliver;
  float scale = 1;
};

struct gemm_kernels {
  void (*multiply)(const gemm_block&);
  void (*pack_fp32)(const gemm_packing&);
  void (*pack_fp16)(const gemm_packing&);
  void (*pack_bf16)(const gemm_packing&);
  void (*narrow_to_fp16)(void* out, const float* in, size_t n);
  void (*narrow_to_bf16)(void* out, const float* in, size_t n);
  float (*sdot)(size_t n, const float* x, ptrdiff_t x_step, const float* y, ptrdiff_t y_step);
};

namespace sse { extern const gemm_kernels gemm_table; }
namespace avx { extern const gemm_kernels gemm_table; }

}  // namespace velt
