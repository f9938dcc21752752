// The measure of what multiplies and adds: a plain matrix product on as many threads, in the same run.
#pragma once

#include "bench/support/beside_copy.h"
#include "kernels/gemm/gemm.h"

namespace velt::bench {

// f takes `products` of two numbers; `of_gemm` is the time that as many take in a product of n x n matrices, over f's.
template <class F>
void compare_with_gemm(benchmark::State& state, double products, size_t n, bool single_thread, F&& f) {
  std::vector<float> a(n * n, 1), b(n * n, 1), c(n * n);
  const auto square = [n](std::vector<float>& data) {
    view v;
    v.rank = 2, v.size[0] = v.size[1] = n, v.stride[0] = 1, v.stride[1] = static_cast<ptrdiff_t>(n);
    v.data = data.data(), v.data_type = VELTDataTypeFloat32;
    return v;
  };
  double product = 1e9, best = 1e9;
  for (auto _ : state) {
    product = std::min(product, seconds([&] {
      if (single_thread) gemm(square(a), square(b), square(c), {}, 1, 0);
      else gemm_batch(square(a), square(b), square(c), {}, 1, 0, {});
    }));
    const double time = seconds(f);
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["GFLOP/s"] = 2e-9 * products / best;
  state.counters["of_gemm"] = product / static_cast<double>(n * n * n) / (best / products);
}

}  // namespace velt::bench
