// Where products keep packed operands and unfinished sums: one area per thread, made at first use and kept.
#pragma once

#include "kernels/gemm/gemm_kernels.h"

namespace velt {

inline constexpr size_t gemm_rows = 512, gemm_columns = 512;   // the largest piece of C that is computed at once

struct gemm_panels {
  // Slivers are a cache line further apart than their size: at a power of two, their lines would fight for the
  // same places of the cache.
  static constexpr size_t sliver_size = gemm_sliver * gemm_depth + 16;

  alignas(64) float a[gemm_rows / gemm_sliver * sliver_size];
  alignas(64) float a_rows[8 * gemm_depth];
  alignas(64) float b[gemm_columns * gemm_depth];
  alignas(64) float bias[gemm_rows];
  alignas(64) float sums[gemm_rows * gemm_columns];            // C, while it is not fp32
};

// The calling thread's own. Nothing that uses them may start a parallel loop, whose other work could need them.
// Throws std::bad_alloc.
gemm_panels& thread_panels();

}  // namespace velt
