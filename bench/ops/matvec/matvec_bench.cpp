// Linear layers in models, for one row and for a few. Their limit is the bandwidth at which weights are read. `of_read`
// is the minimum time of a plain read of the weights, on as many threads, divided by that of the model.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"

#include <atomic>

namespace velt {
namespace {

// Each layer is measured by writing its weights to a file, building a model that refers to that
// file, and then alternating between a plain read of the same number of bytes and a run of the
// model. The minimum of both times gives the ratio, while only the model's time counts as
// iteration time. Summation makes the read observable, so it can't be optimized away. It works on
// blocks of 16 words, or 128 bytes, and leaves out an incomplete last block; the smallest weights
// here, 16 x 16 floats, are exactly 8 blocks.
uint64_t sum_words(const std::byte* data, size_t size) {
  constexpr size_t lanes = 16;
  uint64_t sums[lanes] = {};
  const auto* words = reinterpret_cast<const uint64_t*>(data);
  for (size_t i = 0; i + lanes <= size / sizeof *words; i += lanes)
    for (size_t lane = 0; lane < lanes; ++lane) sums[lane] += words[i + lane];
  uint64_t sum = 0;
  for (const uint64_t part : sums) sum += part;
  return sum;
}

// Large buffers are split into chunks of 1 MiB, the last of which may be shorter: weights of 4096
// x 4096 floats take 64 MiB and give 64 chunks. Below 2 MiB the calling thread reads everything,
// even if threads are allowed.
void read_memory(const std::byte* data, size_t size, bool single_thread) {
  constexpr size_t chunk_size = size_t{1} << 20;
  std::atomic<uint64_t> sum = 0;
  if (single_thread || size < 2 * chunk_size) sum = sum_words(data, size);
  else
    parallel_apply((size - 1) / chunk_size + 1, [&](size_t i) {
      // Each chunk is summed locally and added to the atomic once, so threads rarely contend for
      // it.
      sum += sum_words(data + i * chunk_size, std::min(chunk_size, size - i * chunk_size));
    });
  benchmark::DoNotOptimize(sum.load());
}

struct layer { const char *name, *operation; int64_t rows, k, n; bool has_transposed_weights = false; };

void measure_layer(benchmark::State& state, const layer& l, bool single_thread) {
  const size_t bytes = size_t(l.k * l.n) * sizeof(float);
  bench::initialized_buffer weights(bytes);
  const std::string path = "/tmp/velt-bench-weights.bin";
  // The temporary stream is destroyed at the end of this statement, which flushes and closes the
  // file before the model is built from it.
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(weights.data()), std::streamsize(bytes));
  // `linear` takes weights of n x k and `matmul` takes them as k x n. Both have the same number of
  // bytes.
  const std::string sizes = l.has_transposed_weights ? std::to_string(l.k) + ", " + std::to_string(l.n)
                                                     : std::to_string(l.n) + ", " + std::to_string(l.k);
  const std::string text = "function main(x: fp32[" + std::to_string(l.rows) + ", " + std::to_string(l.k) +
                           "]) opset tza18 {\nconst w = fp32[" + sizes + "] from \"velt-bench-weights.bin\" at 0\n" +
                           l.operation + "\nreturn y }";
  bench::model model(text, {{l.rows, l.k}}, single_thread);
  // The file is removed before the first run, so the model can't depend on opening it by name
  // after its construction.
  std::remove(path.c_str());
  if (model.run() == 0) return state.SkipWithError("the model failed");
  double read_time = 1e9, best = 1e9;
  for (auto _ : state) {
    read_time = std::min(read_time, bench::measure_seconds([&] { read_memory(weights.data(), bytes, single_thread); }));
    const double time = bench::measure_seconds([&] { model.run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["best_us"] = best * 1e6;
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / best;
  state.counters["of_read"] = read_time / best;
}

// Each result is the input of the next operation, so this chain needs k equal to n. The last
// result must be called y, because the model text returns that name.
constexpr const char* ten_linears =
    "a = linear(x: x, weight: w) b = linear(x: a, weight: w) c = linear(x: b, weight: w) d = linear(x: c, weight: w) "
    "e = linear(x: d, weight: w) f = linear(x: e, weight: w) g = linear(x: f, weight: w) h = linear(x: g, weight: w) "
    "i = linear(x: h, weight: w) y = linear(x: i, weight: w)";

const int registered = [] {
  static const layer layers[] = {
      {"linear", "y = linear(x: x, weight: w)", 1, 4096, 4096},
      {"linear", "y = linear(x: x, weight: w)", 8, 4096, 4096},
      {"matmul", "y = matmul(x: x, y: w)", 1, 4096, 4096, true},
      {"matmul", "y = matmul(x: x, y: w)", 8, 4096, 4096, true},
      {"linear", "y = linear(x: x, weight: w)", 1, 256, 64},
      {"linear", "y = linear(x: x, weight: w)", 4, 256, 64},
      {"linear", "y = linear(x: x, weight: w)", 8, 256, 64},
      {"linear", "y = linear(x: x, weight: w)", 15, 256, 64},
      {"linear", "y = linear(x: x, weight: w)", 8, 256, 256},
      {"linear", "y = linear(x: x, weight: w)", 8, 32, 32},
      {"matmul", "y = matmul(x: x, y: w)", 1, 256, 64, true},
      {"matmul", "y = matmul(x: x, y: w)", 4, 256, 64, true},
      {"matmul", "y = matmul(x: x, y: w)", 8, 256, 64, true},
      {"matmul", "y = matmul(x: x, y: w)", 15, 256, 64, true},
      {"matmul", "y = matmul(x: x, y: w)", 8, 256, 256, true},
      {"matmul", "y = matmul(x: x, y: w)", 8, 32, 32, true},
      {"linear", "y = linear(x: x, weight: w)", 1, 16, 16},
      {"matmul", "y = matmul(x: x, y: w)", 1, 16, 16, true},
      {"ten_linears", ten_linears, 1, 16, 16}};
  // Every layer is registered twice, with names such as "linear/8_rows/4096x4096/1_thread" and
  // "linear/8_rows/4096x4096/threads".
  for (const layer& each : layers)
    for (const bool single_thread : {true, false})
      benchmark::RegisterBenchmark((std::string(each.name) + "/" + std::to_string(each.rows) + "_rows/" +
                                    std::to_string(each.k) + "x" + std::to_string(each.n) +
                                    (single_thread ? "/1_thread" : "/threads"))
                                       .c_str(),
                                   measure_layer, each, single_thread)
          ->UseManualTime()->Unit(benchmark::kMicrosecond)->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
