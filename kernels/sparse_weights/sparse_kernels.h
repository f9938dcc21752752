// The numeric loops of sparse layers.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// One product of a sum: the weight, and the place of the input that it multiplies.
struct tap {
  uint32_t place;
  float weight;
};

struct sparse_kernels {
  // Sums of neighbours, such as pixels of a plane or rows of a batch, that share a list of taps: for each tap in order,
  // and all i < n, sums[i] += weight * x[place + i]. Multiply and add are rounded apart. The list is walked once for up
  // to 64 neighbours. Reads and writes as far as the next multiple of 8 behind n.
  using sum = void(const tap* taps, size_t count, const float* x, size_t n, float* sums);
  sum *sum_taps;
  sum *sum_taps_narrow;                              // each sum is rounded to half precision after every tap
};

namespace sse { extern const sparse_kernels sparse_table; }
namespace avx { extern const sparse_kernels sparse_table; }
namespace avx512 { extern const sparse_kernels sparse_table; }
inline constexpr builds sparse_table{sse::sparse_table, avx::sparse_table, avx512::sparse_table};

}  // namespace velt
