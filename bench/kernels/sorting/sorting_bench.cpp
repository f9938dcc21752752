// `sort_indices`, compared with std::sort of indices, and the top-k search, compared with a plain read of the column.
#include "bench/support/arrays.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace velt::bench {
namespace {

constexpr size_t million = 1000000;

void standard_sort(benchmark::State& state) {
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4);
  std::vector<int32_t> indices(x.n);
  for (auto _ : state) {
    // Restores the initial order in each iteration, since std::sort would otherwise get indices
    // that are sorted already. This small cost is part of the measured time.
    std::iota(indices.begin(), indices.end(), 0);
    std::sort(indices.begin(), indices.end(),
              [&](int32_t i, int32_t j) { return x.data[size_t(i)] < x.data[size_t(j)]; });
  }
}
BENCHMARK(standard_sort)->Arg(100)->Arg(4096)->Arg(million);

void sorted_indices(benchmark::State& state) {
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4);
  std::vector<int32_t> indices(x.n);
  for (auto _ : state) sort_indices(VELTDataTypeFloat32, x.n, x.data.get(), 1, indices.data(), 1, true);
}
BENCHMARK(sorted_indices)->Arg(100)->Arg(4096)->Arg(million);

void read_column(benchmark::State& state) {
  const array<float> x(million, -4, 4);
  for (auto _ : state) {
    // Sixteen separate sums can be kept in vector registers without reordering floating-point
    // additions, which the compiler may not do by default.
    float sums[16] = {};
    // The bound would skip an incomplete last group, but a million is 16 x 62500, so the whole
    // column is read.
    for (size_t i = 0; i + 16 <= x.n; i += 16)
      for (size_t k = 0; k < 16; ++k) sums[k] += x.data[i + k];
    benchmark::DoNotOptimize(sums);
  }
}
BENCHMARK(read_column);

void best_of_a_million(benchmark::State& state) {
  const array<float> x(million, -4, 4);
  // Built once and reused, so that the iterations measure the search without its setup.
  top_k_search search(VELTDataTypeFloat32, false, x.n, static_cast<size_t>(state.range(0)));
  for (auto _ : state) search.search_column(x.data.get(), 1);
}
BENCHMARK(best_of_a_million)->Arg(5)->Arg(50)->Arg(500);

}  // namespace
}  // namespace velt::bench
