// New samples among many of 64 features: three operations per feature and pair are what the processor has to do.
#include "bench/support/arrays.h"
#include "kernels/nearest_neighbors/distances.h"

#include <velt/nearest_neighbors.h>

namespace velt::bench {
namespace {

constexpr uint32_t features = 64, samples = 8192;

void count_operations(benchmark::State& state, double pairs) {
  state.counters["flops"] =
      benchmark::Counter(3 * features * pairs, benchmark::Counter::kIsIterationInvariantRate, benchmark::Counter::kIs1000);
}

void distances_in_the_cache(benchmark::State& state) {
  constexpr size_t n = 256;
  const array<float> x(features * n, -1, 1), compared(features * compared_samples, -1, 1);
  array<float> to(n * compared_samples, 0, 0);
  for (auto _ : state)
    for_this_processor(distance_table).floats(x.data.get(), n, features, compared.data.get(), n, to.data.get());
  count_operations(state, n * compared_samples);
}
BENCHMARK(distances_in_the_cache);

void lists(benchmark::State& state) {
  const array<float> x(features * samples, -1, 1);
  int32_t nearest[10];
  for (auto _ : state) {
    VELTNearestNeighbors object = VELTCreateNearestNeighbors(samples, features, 10, VELTDataTypeFloat32, nullptr);
    VELTNearestNeighborsLoad(object, samples, x.data.get());
    VELTNearestNeighborsGetInfo(object, 0, nearest, nullptr);
    VELTDestroyNearestNeighbors(object);
  }
  count_operations(state, double{samples} * samples);
}
BENCHMARK(lists)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace velt::bench
