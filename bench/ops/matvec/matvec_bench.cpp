// Layers for one row and for a few, as models run them. What counts is how fast the weights arrive: `of_read` is the
// best time of a plain read of the same bytes, on as many threads and in the same run, over the layer's.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"

#include <atomic>

namespace velt {
namespace {

uint64_t read_bytes(const std::byte* from, size_t n) {
  constexpr size_t lanes = 16;
  uint64_t sums[lanes] = {};
  const auto* words = reinterpret_cast<const uint64_t*>(from);
  for (size_t i = 0; i + lanes <= n / sizeof *words; i += lanes)
    for (size_t lane = 0; lane < lanes; ++lane) sums[lane] += words[i + lane];
  uint64_t sum = 0;
  for (const uint64_t part : sums) sum += part;
  return sum;
}

void read(const std::byte* from, size_t n, bool single_thread) {
  constexpr size_t piece = size_t{1} << 20;
  std::atomic<uint64_t> sum = 0;
  if (single_thread || n < 2 * piece) sum = read_bytes(from, n);
  else
    parallel_apply((n - 1) / piece + 1,
                   [&](size_t i) { sum += read_bytes(from + i * piece, std::min(piece, n - i * piece)); });
  benchmark::DoNotOptimize(sum.load());
}

struct layer { const char *name, *operation; int64_t rows, k, n; bool weights_are_kn = false; };

void run_layer(benchmark::State& state, const layer& of, bool single_thread) {
  const size_t bytes = size_t(of.k * of.n) * sizeof(float);
  bench::memory weights(bytes);
  const std::string path = "/tmp/velt-bench-weights.bin";
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(weights.data()), std::streamsize(bytes));
  const std::string sizes = of.weights_are_kn ? std::to_string(of.k) + ", " + std::to_string(of.n)
                                              : std::to_string(of.n) + ", " + std::to_string(of.k);
  const std::string text = "function main(x: fp32[" + std::to_string(of.rows) + ", " + std::to_string(of.k) +
                           "]) opset tza18 {\nconst w = fp32[" + sizes + "] from \"velt-bench-weights.bin\" at 0\n" +
                           of.operation + "\nreturn y }";
  bench::model subject(text, {{of.rows, of.k}}, single_thread);
  std::remove(path.c_str());
  if (subject.run() == 0) return state.SkipWithError("the model failed");
  double plain = 1e9, best = 1e9;
  for (auto _ : state) {
    plain = std::min(plain, bench::seconds([&] { read(weights.data(), bytes, single_thread); }));
    const double time = bench::seconds([&] { subject.run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["best_us"] = best * 1e6;
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / best;
  state.counters["of_read"] = plain / best;
}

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
  for (const layer& each : layers)
    for (const bool single_thread : {true, false})
      benchmark::RegisterBenchmark((std::string(each.name) + "/" + std::to_string(each.rows) + "_rows/" +
                                    std::to_string(each.k) + "x" + std::to_string(each.n) +
                                    (single_thread ? "/1_thread" : "/threads"))
                                       .c_str(),
                                   run_layer, each, single_thread)
          ->UseManualTime()->Unit(benchmark::kMicrosecond)->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
