// Fused operations in fp16 on all threads: rotary embeddings, compared with a copy of as many bytes, and attention,
// compared with its two matrix products by `gemm`.
#include "bench/support/beside_copy.h"
#include "foundation/config.h"
#include "kernels/gemm/gemm.h"
#include "tests/graph/runtime/test_context.h"

#include <benchmark/benchmark.h>

namespace velt {
namespace {

// Builds graphs of a single operation by hand and times them through a test context, next to a
// baseline measured in the same benchmark. Only one operand is an input of the graph; the tables,
// keys and values are constants, so any preparation the context makes for them can happen before
// the timing. Buffers are passed to `run` with the output first, then the input. One untimed run
// checks that the operation works.
constexpr VELTDataType fp16 = VELTDataTypeFloat16;

std::vector<half> make_halves(int64_t n) { return std::vector<half>(static_cast<size_t>(n), to_half(0.5f)); }

void rotate(benchmark::State& state) {
  const int64_t heads = state.range(0), positions = 1024, width = 64, n = heads * positions * width;
  test::HandMadeGraph graph;
  // The tables have no dimension for heads: all heads share one pair of 1024 x 64.
  const std::vector<int64_t> shape = {heads, positions, width}, table_shape = {positions, width};
  auto *z = graph.output("z", fp16, shape), *x = graph.input("x", fp16, shape);
  graph.call(0x1d72, {z}, {x, graph.constant(table_shape, make_halves(positions * width)),
                           graph.constant(table_shape, make_halves(positions * width))});
  test::Context context(graph);
  std::vector<half> in = make_halves(n), out = make_halves(n);
  if (context.run({test::bytes_of(out), test::bytes_of(in)}) != 0) return state.SkipWithError("the operation failed");
  // Counts the input and the output but not the tables: 2 MiB for 8 heads, 64 MiB for 256.
  bench::compare_with_copy(state, 2 * in.size() * sizeof(half), false,
                           [&] { context.run({test::bytes_of(out), test::bytes_of(in)}); });
}
BENCHMARK(rotate)->Arg(8)->Arg(256)->UseManualTime()->Unit(benchmark::kMillisecond);

void attend(benchmark::State& state) {
  const int64_t heads = 8, n = state.range(0), width = 64;
  const auto threads = static_cast<int64_t>(get_global_config().default_thread_count);
  test::HandMadeGraph graph;
  const std::vector<int64_t> shape = {heads, n, width};
  auto *z = graph.output("z", fp16, shape), *q = graph.input("q", fp16, shape);
  // The intermediate buffer has a row of 64 * (width + n) elements for each thread, 136 KiB of
  // fp16 for n = 1024, so its size must follow the configured number of threads. The keys are
  // passed already transposed, as width x n per head, while the values have the shape of the
  // queries.
  graph.call(0x1d70, {z, graph.intermediate(fp16, {threads, 64 * (width + n)})},
             {q, graph.constant({heads, width, n}, make_halves(heads * n * width)),
              graph.constant(shape, make_halves(heads * n * width))});
  test::Context context(graph);
  std::vector<half> in = make_halves(heads * n * width), out = in, k = in, scores = make_halves(heads * n * n);
  if (context.run({test::bytes_of(out), test::bytes_of(in)}) != 0) return state.SkipWithError("the operation failed");
  // The first index is the contiguous one. A view of width x n therefore describes the same memory
  // as n positions of `width` features stored one after another.
  const auto make_matrix = [](std::vector<half>& data, int64_t rows, int64_t columns) {
    view v;
    v.data = data.data(), v.data_type = fp16, v.rank = 2;
    v.size[0] = static_cast<size_t>(rows), v.size[1] = static_cast<size_t>(columns);
    v.stride[0] = 1, v.stride[1] = rows;
    return v;
  };
  // Steps from one head to the next, in elements. They list the result first and then the two
  // operands, unlike the arguments of `gemm`, where the result comes last: scores advance by n *
  // n, the other matrices by n * width.
  loop_nest<3> score_batch, value_batch;
  score_batch.add_dimension(static_cast<size_t>(heads), {n * n, n * width, n * width});
  value_batch.add_dimension(static_cast<size_t>(heads), {n * width, n * width, n * n});
  double gemm_time = 1e9, best = 1e9;
  for (auto _ : state) {
    gemm_time = std::min(
        gemm_time, bench::measure_seconds([&] {
          gemm(make_matrix(k, n, width), make_matrix(in, width, n), make_matrix(scores, n, n), {.batch = &score_batch});
          gemm(make_matrix(k, width, n), make_matrix(scores, n, n), make_matrix(in, width, n), {.batch = &value_batch});
        }));
    const double time = bench::measure_seconds([&] { context.run({test::bytes_of(out), test::bytes_of(in)}); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  // Two products with 2 operations per multiply-accumulate. For n = 1024 that makes 2.1e9
  // operations, so 10 ms would be 215 GFLOP/s.
  state.counters["GFLOP/s"] = 4e-9 * static_cast<double>(heads * n * n * width) / best;
  // At 1 the whole attention, softmax included, takes no longer than its two products alone.
  state.counters["of_gemm"] = gemm_time / best;
}
BENCHMARK(attend)->Arg(256)->Arg(1024)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace velt
