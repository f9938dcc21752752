// Matrix products as models run them, beside the bare product of the same matrices on as many threads: `of_gemm` is
// that one's best time over the model's, what is missing to 1 is the way through the graph.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"
#include "kernels/gemm/gemm.h"

namespace velt {
namespace {

struct product { const char* name; int64_t batch, m, n, k; bool is_shared = false, single_thread = true; };

std::string print(const std::vector<int64_t>& sizes) {
  std::string text;
  for (const int64_t n : sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "fp32[" + text + "]";
}

view matrix(std::vector<float>& data, int64_t rows, int64_t columns) {
  view v;
  v.rank = 2, v.size[0] = size_t(rows), v.size[1] = size_t(columns), v.stride[0] = 1, v.stride[1] = rows;
  v.data = data.data(), v.data_type = VELTDataTypeFloat32;
  return v;
}

void run_product(benchmark::State& state, const product& p) {
  const std::vector<int64_t> left{p.batch, p.m, p.k},
      right = p.is_shared ? std::vector{p.k, p.n} : std::vector{p.batch, p.k, p.n};
  bench::model subject("function main(x: " + print(left) + ", y: " + print(right) +
                           ") opset tza18 { z = matmul(x: x, y: y) return z }",
                       {left, right}, p.single_thread);
  if (subject.run() == 0) return state.SkipWithError("the model failed");
  const auto floats = [&](int64_t rows, int64_t columns) {
    return std::vector<float>(size_t(p.batch * rows * columns), 1);
  };
  std::vector<float> x = floats(p.m, p.k), y = floats(p.k, p.n), z = floats(p.m, p.n);
  loop_nest<3> items;
  const int64_t rows = p.is_shared ? p.batch * p.m : p.m;
  if (!p.is_shared) items.add(size_t(p.batch), {p.m * p.n, p.k * p.n, p.m * p.k});
  const auto multiply = [&] {
    gemm_batch(matrix(y, p.n, p.k), matrix(x, p.k, rows), matrix(z, p.n, rows), {}, 1, 0, items, p.single_thread);
  };
  double plain = 1e9, best = 1e9;
  for (auto _ : state) {
    plain = std::min(plain, bench::seconds(multiply));
    const double time = bench::seconds([&] { subject.run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["best_us"] = best * 1e6;
  state.counters["GFLOP/s"] = 2e-9 * double(p.batch * p.m * p.n * p.k) / best;
  state.counters["of_gemm"] = plain / best;
}

const int registered = [] {
  static const product products[] = {
      {"one 16 x 16 x 16", 1, 16, 16, 16},
      {"one 64 x 64 x 64", 1, 64, 64, 64},
      {"one 512 x 512 x 512", 1, 512, 512, 512},
      {"1000 of 32 x 32 x 32", 1000, 32, 32, 32},
      {"1000 of 32 x 32 x 32, threads", 1000, 32, 32, 32, false, false},
      {"8 x 64 rows of 512 x 512, threads", 8, 64, 512, 512, true, false},
      {"one 1024 x 1024 x 1024, threads", 1, 1024, 1024, 1024, false, false},
  };
  for (const product& each : products)
    benchmark::RegisterBenchmark(each.name, run_product, each)
        ->UseManualTime()
        ->Unit(benchmark::kMicrosecond)
        ->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
