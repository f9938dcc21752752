// The feed-forward block of a transformer as one fused operation. `of_gemm` is twice the time of its first matrix
// product, which has as many multiply-accumulates as the second one, divided by the time of the block.
#include "bench/support/beside_copy.h"
#include "foundation/config.h"
#include "kernels/gemm/gemm.h"
#include "tests/graph/runtime/test_context.h"

#include <benchmark/benchmark.h>

namespace velt {
namespace {

// Times a fused block of two matrix products with biases against a single gemm on equally large
// operands. The block is built as a graph with one call, run once to check that it works, and then
// takes turns with gemm in the loop. make_matrix wraps vectors for gemm with the first dimension
// innermost, and those vectors must outlive the views.
view make_matrix(std::vector<half>& data, size_t rows, size_t columns) {
  view v;
  v.data = data.data(), v.data_type = VELTDataTypeFloat16;
  v.rank = 2, v.size[0] = rows, v.size[1] = columns, v.stride[0] = 1, v.stride[1] = static_cast<ptrdiff_t>(rows);
  return v;
}

void feed_forward(benchmark::State& state) {
  constexpr VELTDataType fp16 = VELTDataTypeFloat16;
  const int64_t rows = state.range(0), width = 512, hidden = 2048;
  const auto threads = static_cast<int64_t>(get_global_config().default_thread_count);
  const std::vector<half> first_bias(static_cast<size_t>(hidden)), second_bias(static_cast<size_t>(width));
  // Serves as both weight constants, since {64, 512, 32} and {16, 2048, 32} each hold 512 * 2048 =
  // 1048576 elements.
  std::vector<half> w(static_cast<size_t>(width * hidden), to_half(0.01f));
  test::HandMadeGraph graph;
  auto *z = graph.output("z", fp16, {rows, width}), *x = graph.input("x", fp16, {rows, width});
  // One row of 64 * (512 + 2048) = 163840 elements for each default thread.
  auto* scratch = graph.intermediate(fp16, {threads, 64 * (width + hidden)});
  graph.call(0x1d71, {z, scratch},
             {x, graph.constant({hidden}, first_bias), graph.constant({hidden / 32, width, 32}, w),
              graph.constant({width}, second_bias), graph.constant({width / 32, hidden, 32}, w)});
  test::Context context(graph);
  std::vector<half> in(static_cast<size_t>(rows * width), to_half(0.5f)), out(in.size()),
      hidden_values(static_cast<size_t>(rows * hidden));
  if (context.run({test::bytes_of(out), test::bytes_of(in)}) != 0) return state.SkipWithError("the operation failed");
  // The product is hidden x width times width x rows, so it takes rows * width * hidden
  // multiply-accumulates.
  const view a = make_matrix(w, size_t(hidden), size_t(width)), b = make_matrix(in, size_t(width), size_t(rows)),
             c = make_matrix(hidden_values, size_t(hidden), size_t(rows));
  double gemm_time = 1e9, best = 1e9;
  for (auto _ : state) {
    gemm_time = std::min(gemm_time, bench::measure_seconds([&] { gemm(a, b, c); }));
    const double time = bench::measure_seconds([&] { context.run({test::bytes_of(out), test::bytes_of(in)}); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  // The 4 is two products with a multiplication and an addition per step, and 1e-9 scales to giga.
  // For 64 rows that is 4 * 64 * 512 * 2048 = 268435456 operations, without the biases.
  state.counters["GFLOP/s"] = 4e-9 * static_cast<double>(rows * width * hidden) / best;
  state.counters["of_gemm"] = 2 * gemm_time / best;
}
BENCHMARK(feed_forward)->Arg(64)->Arg(2048)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(0.3);

}  // namespace
}  // namespace velt
