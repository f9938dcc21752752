// Random tensors, compared with filling as much memory with zeros.
#include "bench/support/arrays.h"
#include "ops/random/generator.h"

namespace velt::bench {
namespace {

// Both benchmarks write the same number of floats into an array allocated before the timed loop,
// so their throughputs can be compared directly. The memory clobber keeps the compiler from
// dropping a memset whose result is never read.
void fill_with_zeros(benchmark::State& state) {
  const array<float> x(in_memory, 0, 0);
  for (auto _ : state) {
    std::memset(x.data.get(), 0, x.n * sizeof(float));
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, sizeof(float));
}
BENCHMARK(fill_with_zeros);

template <random_distribution kind> void fill(benchmark::State& state) {
  const array<float> x(in_memory, 0, 0);
  // The stream is created once with a fixed seed, outside the loop, so its setup isn't measured.
  random_stream stream(VELTRandomGeneratorMethodKeystream, 1);
  for (auto _ : state) fill_floats(stream, vector_view(x), static_cast<size_t>(state.range(0)), {kind, 0, 1, true});
  report_throughput(state, x.n, sizeof(float));
}
// Rates are based on elapsed time, because the CPU time of the calling thread would leave out work
// done on other threads.
BENCHMARK(fill<random_distribution::uniform>)->Arg(1)->Arg(8)->UseRealTime();
BENCHMARK(fill<random_distribution::normal>)->Arg(1)->Arg(8)->UseRealTime();

}  // namespace
}  // namespace velt::bench
