// Costly functions on all threads: `speedup` over one thread, beside what a loop without memory gains on this machine
// in the same moment (`machine`). On a busy machine both are small; real-time priority shows what the code can do.
#include "bench/support/beside_copy.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

using bench::seconds;

void count(size_t steps) {
  for (size_t i = 0; i < steps; ++i) benchmark::DoNotOptimize(i);
}

void threads(benchmark::State& state, uint32_t function) {
  const size_t n = size_t{1} << state.range(0);
  std::vector<float> x(n), y(n);
  for (size_t i = 0; i < n; ++i) x[i] = 0.1f + static_cast<float>(i % 1000) * 0.001f;
  const arithmetic_kernel& kernel = *get_unary_arithmetic_kernel(VELTDataTypeFloat32, function);
  view vector;
  vector.rank = vector.stride[0] = 1;
  vector.size[0] = n;
  vector.data_type = VELTDataTypeFloat32;
  std::array<view, 2> tensors{vector, vector};
  tensors[0].data = y.data();
  tensors[1].data = x.data();
  const auto run = [&](bool single_thread) {
    run_kernel(kernel, plan_elementwise<2>(tensors, run_rule::longest, true, single_thread),
               kernel_operands<2>(tensors));
  };
  constexpr size_t steps = 1 << 20, pieces = 128;
  double one = 1e9, all = 1e9, count_one = 1e9, count_all = 1e9;
  for (auto _ : state) {
    one = std::min(one, seconds([&] { run(true); }));
    count_one = std::min(count_one, seconds([&] { count(steps); }));
    count_all = std::min(count_all, seconds([&] { parallel_apply(pieces, [&](size_t) { count(steps / pieces); }); }));
    const double time = seconds([&] { run(false); });
    all = std::min(all, time);
    state.SetIterationTime(time);
  }
  state.counters["speedup"] = one / all;
  state.counters["machine"] = count_one / count_all;
}
BENCHMARK_CAPTURE(threads, sin, VELTArithmeticSin)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();
BENCHMARK_CAPTURE(threads, exp, VELTArithmeticExp)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();
BENCHMARK_CAPTURE(threads, tanh, VELTArithmeticTanh)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();

}  // namespace
}  // namespace velt
