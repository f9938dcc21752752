// The overhead of parallel loops, compared with the OpenMP runtime of the compiler: for an empty loop, and for a loop
// with work while another process keeps a core busy. OpenMP uses as many threads as there are cores.
#include "platform/cores.h"
#include "platform/parallel.h"

#include <benchmark/benchmark.h>

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>

namespace {

void empty_loop_velt(benchmark::State& state) {
  for (auto _ : state) velt::parallel_apply(8, [](size_t i) { benchmark::DoNotOptimize(i); });
}
void empty_loop_openmp(benchmark::State& state) {
  const int threads = static_cast<int>(velt::platform::physical_core_count());
  for (auto _ : state) {
#pragma omp parallel for num_threads(threads)
    for (size_t i = 0; i < 8; ++i) benchmark::DoNotOptimize(i);
  }
}
BENCHMARK(empty_loop_velt)->UseRealTime();
BENCHMARK(empty_loop_openmp)->UseRealTime();

// Loops with pauses in between, in which the worker threads go to sleep.
void rare_loop_velt(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    usleep(300);
    state.ResumeTiming();
    velt::parallel_apply(8, [](size_t i) { benchmark::DoNotOptimize(i); });
  }
}
BENCHMARK(rare_loop_velt)->UseRealTime();

void do_work(size_t steps) {
  for (size_t i = 0; i < steps; ++i) benchmark::DoNotOptimize(i);
}

class busy_process {
 public:
  explicit busy_process(bool is_active) {
    if (is_active && (id_ = fork()) == 0)
      for (;;) do_work(1000);
  }
  ~busy_process() {
    if (id_ <= 0) return;
    kill(id_, SIGKILL);
    waitpid(id_, nullptr, 0);
  }
 private:
  pid_t id_ = -1;
};

constexpr size_t task_count = 512, steps_per_task = 200000;
void even_work_velt(benchmark::State& state) {
  const busy_process other(state.range(0));
  for (auto _ : state) velt::parallel_apply(task_count, [](size_t) { do_work(steps_per_task); });
}
void even_work_openmp(benchmark::State& state) {
  const busy_process other(state.range(0));
  const int threads = static_cast<int>(velt::platform::physical_core_count());
  for (auto _ : state) {
#pragma omp parallel for num_threads(threads)
    for (size_t i = 0; i < task_count; ++i) do_work(steps_per_task);
  }
}
BENCHMARK(even_work_velt)->ArgName("busy_core")->Arg(0)->Arg(1)->UseRealTime();
BENCHMARK(even_work_openmp)->ArgName("busy_core")->Arg(0)->Arg(1)->UseRealTime();

}  // namespace
