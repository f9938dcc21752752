// Compares compute-bound functions with a matrix product on the same number of threads.
#pragma once

#include "bench/support/beside_copy.h"
#include "kernels/gemm/gemm.h"

namespace velt::bench {

// Reports the speed of f, which does `mac_count` multiply-accumulates. `of_gemm` is its ratio to the speed of a product
// of n x n matrices.
template <class F>
void compare_with_gemm(benchmark::State& state, double mac_count, size_t n, bool single_thread, F&& f) {
  std::vector<float> a(n * n, 1), b(n * n, 1), c(n * n);
  const auto square_matrix = [n](std::vector<float>& data) {
    view v;
    v.rank = 2, v.size[0] = v.size[1] = n, v.stride[0] = 1, v.stride[1] = static_cast<ptrdiff_t>(n);
    v.data = data.data(), v.data_type = VELTDataTypeFloat32;
    return v;
  };
  double gemm_time = 1e9, best_time = 1e9;
  for (auto _ : state) {
    gemm_time = std::min(gemm_time, measure_seconds([&] {
                           gemm(square_matrix(a), square_matrix(b), square_matrix(c),
                                {.threads = single_thread ? size_t{1} : 0});
                         }));
    const double time = measure_seconds(f);
    best_time = std::min(best_time, time);
    state.SetIterationTime(time);
  }
  state.counters["GFLOP/s"] = 2e-9 * mac_count / best_time;
  state.counters["of_gemm"] = gemm_time / static_cast<double>(n * n * n) / (best_time / mac_count);
}

}  // namespace velt::bench
