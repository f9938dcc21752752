// Where products keep packed operands and unfinished sums: one area per thread, made at first use and kept.
#pragma once

#include "kernels/gemm/gemm_kernels.h"

namespace velt {

inline constexpr size_t gemm_strip = 64;                       // rows of A that are packed at a time
inline constexpr size_t gemm_rows = 512, gemm_columns = 512;   // the largest piece of C that is computed at once
inline constexpr size_t gemm_thin_rows = 4096;                 // the same with fewer than 8 columns

struct gemm_panels {
  static constexpr size_t c_column = gemm_rows + 16;           // like slivers: no power of two

  alignas(64) float a[gemm_strip / gemm_sliver * gemm_sliver_size];
  alignas(64) float a_rows[8 * gemm_depth];
  alignas(64) float b[gemm_columns * gemm_depth];
  alignas(64) float bias[gemm_thin_rows];
  alignas(64) float c[c_column * gemm_columns];                // C, while its own place does not serve
  alignas(64) float sums[4 * gemm_thin_rows * 8];
};

// The calling thread's own. Nothing that uses them may start a parallel loop, whose other work could need them.
// Throws std::bad_alloc.
gemm_panels& thread_panels();

}  // namespace velt
