// How expensive elementwise functions scale with threads. `speedup` is the time on one thread divided by the time on
// all. `machine` is the same ratio for a loop that doesn't access memory, measured in turns. Other load on the machine
// lowers both; real-time priority avoids that.
#include "bench/support/beside_copy.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

using bench::measure_seconds;

void count_up(size_t steps) {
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
  const auto run_function = [&](bool single_thread) {
    run_kernel(kernel,
               plan_elementwise<2>(tensors, axis_merge_order::any,
                                   {.is_transcendental = true, .single_thread = single_thread}),
               kernel_operands<2>(tensors));
  };
  constexpr size_t steps = 1 << 20, chunks = 128;
  double time_of_one = 1e9, time_of_all = 1e9, count_time_of_one = 1e9, count_time_of_all = 1e9;
  for (auto _ : state) {
    time_of_one = std::min(time_of_one, measure_seconds([&] { run_function(true); }));
    count_time_of_one = std::min(count_time_of_one, measure_seconds([&] { count_up(steps); }));
    count_time_of_all =
        std::min(count_time_of_all,
                 measure_seconds([&] { parallel_apply(chunks, [&](size_t) { count_up(steps / chunks); }); }));
    const double time = measure_seconds([&] { run_function(false); });
    time_of_all = std::min(time_of_all, time);
    state.SetIterationTime(time);
  }
  state.counters["speedup"] = time_of_one / time_of_all;
  state.counters["machine"] = count_time_of_one / count_time_of_all;
}
BENCHMARK_CAPTURE(threads, sin, VELTArithmeticSin)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();
BENCHMARK_CAPTURE(threads, exp, VELTArithmeticExp)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();
BENCHMARK_CAPTURE(threads, tanh, VELTArithmeticTanh)->Arg(17)->Arg(20)->Arg(23)->UseManualTime();

}  // namespace
}  // namespace velt
