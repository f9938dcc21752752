// Nearest-neighbor search among samples with 64 features. `flops` counts three operations per feature and pair of
// samples: a subtraction, a multiplication, and an addition.
#include "bench/support/arrays.h"
#include "kernels/nearest_neighbors/distances.h"

#include <velt/nearest_neighbors.h>

namespace velt::bench {
namespace {

// Measures the distance kernel alone on a small block, and a complete search through the public
// interface. Both report their rate through a shared function that takes the number of pairs per
// iteration.
constexpr uint32_t features = 64, samples = 8192;

void report_flops(benchmark::State& state, double pair_count) {
  // With 64 features, a pair counts as 192 operations.
  state.counters["flops"] = benchmark::Counter(3 * features * pair_count, benchmark::Counter::kIsIterationInvariantRate,
                                               benchmark::Counter::kIs1000);
}

// Compares 256 samples with the queries of one pass, so the result has a distance for each such
// pair.
void distances_in_the_cache(benchmark::State& state) {
  constexpr size_t n = 256;
  const array<float> x(features * n, -1, 1), compared_to(features * queries_per_pass, -1, 1);
  array<float> distances(n * queries_per_pass, 0, 0);
  for (auto _ : state)
    select_kernels_for_cpu(distance_table)
        .fp32(x.data.get(), n, features, compared_to.data.get(), n, distances.data.get());
  report_flops(state, n * queries_per_pass);
}
BENCHMARK(distances_in_the_cache);

void lists(benchmark::State& state) {
  const array<float> x(features * samples, -1, 1);
  int32_t nearest[10];
  for (auto _ : state) {
    // The timing covers creation and destruction, too, so no state carries over between
    // iterations.
    VELTNearestNeighbors search = VELTCreateNearestNeighbors(samples, features, 10, VELTDataTypeFloat32, nullptr);
    VELTNearestNeighborsLoad(search, samples, x.data.get());
    VELTNearestNeighborsGetInfo(search, 0, nearest, nullptr);
    VELTDestroyNearestNeighbors(search);
  }
  // Each sample is compared with all samples, itself included: 8192 * 8192 = 67,108,864 pairs.
  report_flops(state, double{samples} * samples);
}
BENCHMARK(lists)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace velt::bench
