// Attention of 8 heads of 64 values in graphs. `of_gemm` is the time of its two products alone, by gemm_batch, over the
// model's; for a single query, which has little to compute, `of_reading` compares with reading keys and values.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"
#include "kernels/gemm/gemm.h"

#include <benchmark/benchmark.h>

#include <numeric>

namespace velt {
namespace {

constexpr size_t heads = 8, width = 64;

std::string print(size_t positions) {
  return "fp32[1, " + std::to_string(heads) + ", " + std::to_string(positions) + ", " + std::to_string(width) + "]";
}

view matrix(std::vector<float>& data, size_t rows, size_t columns, ptrdiff_t row_stride, ptrdiff_t column_stride) {
  view v;
  v.rank = 2, v.size[0] = rows, v.size[1] = columns, v.stride[0] = row_stride, v.stride[1] = column_stride;
  v.data = data.data(), v.data_type = VELTDataTypeFloat32;
  return v;
}

void attend(benchmark::State& state, size_t queries, size_t keys, bool single_thread) {
  const auto sizes = [](size_t n) { return std::vector<int64_t>{1, heads, static_cast<int64_t>(n), width}; };
  bench::model subject("function main(q: " + print(queries) + ", k: " + print(keys) + ", v: " + print(keys) +
                           ") opset tza18 { y = scaled_dot_product_attention(query: q, key: k, value: v) return y }",
                       {sizes(keys), sizes(queries), sizes(keys)}, single_thread);
  if (subject.run() == 0) return state.SkipWithError("the model failed");

  std::vector<float> q(heads * queries * width, 1), k(heads * keys * width, 1), scores(heads * queries * keys, 1);
  const auto s = [](size_t stride) { return static_cast<ptrdiff_t>(stride); };
  const size_t threads = single_thread ? 1 : 0;
  const auto products = [&] {
    loop_nest<3> first, second;
    first.add(heads, {s(queries * keys), s(keys * width), s(queries * width)});
    second.add(heads, {s(queries * width), s(keys * width), s(queries * keys)});
    gemm_batch(matrix(k, keys, width, width, 1), matrix(q, width, queries, 1, width),
               matrix(scores, keys, queries, 1, s(keys)), {}, 1, 0, first, threads);
    gemm_batch(matrix(k, width, keys, 1, width), matrix(scores, keys, queries, 1, s(keys)),
               matrix(q, width, queries, 1, width), {}, 1, 0, second, threads);
  };
  // Both operands once, by as many threads.
  std::vector<float> v(k.size(), 1);
  const auto read = [&] {
    std::atomic<size_t> sum = 0;
    const size_t pieces = 64, length = k.size() / pieces;
    parallel_apply(pieces, threads, [&](size_t i, size_t) {
      for (const auto* data : {&k, &v}) {
        const auto* words = reinterpret_cast<const uint64_t*>(data->data() + i * length);
        sum += std::accumulate(words, words + length / 2, uint64_t{0});
      }
    });
    benchmark::DoNotOptimize(sum.load());
  };
  const bool reads = queries == 1;
  double other = 1e9, best = 1e9;
  for (auto _ : state) {
    other = std::min(other, reads ? bench::seconds(read) : bench::seconds(products));
    const double time = bench::seconds([&] { subject.run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters[reads ? "of_reading" : "of_gemm"] = other / best;
  state.counters["GFLOP/s"] = 4e-9 * static_cast<double>(heads * queries * keys * width) / best;
}

const int registered = [] {
  for (const bool single_thread : {true, false})
    for (const auto& [queries, keys] : {std::pair<size_t, size_t>{128, 128}, {256, 256}, {1024, 1024}, {2048, 2048},
                                        {4096, 4096}, {1, 4096}})
      benchmark::RegisterBenchmark((std::to_string(queries) + "x" + std::to_string(keys) +
                                    (single_thread ? "/one_thread" : "/all_threads"))
                                       .c_str(),
                                   [=](benchmark::State& state) { attend(state, queries, keys, single_thread); })
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond);
  return 0;
}();

}  // namespace
}  // namespace velt
