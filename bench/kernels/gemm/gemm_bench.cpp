// The matrix product beside OpenBLAS, on one thread and on all cores.
//
//   bench_kernels_gemm --benchmark_enable_random_interleaving --benchmark_repetitions=9
//
// compares both under the same conditions. OPENBLAS_CORETYPE=Sandybridge holds the other library to what this one
// may use: AVX, with products and sums rounded apart.
#include "kernels/gemm/gemm.h"

#include <benchmark/benchmark.h>
#ifdef VELT_BENCH_OPENBLAS
#include <cblas.h>
extern "C" void openblas_set_num_threads(int);
#endif

#include <string>
#include <thread>
#include <vector>

namespace velt {
namespace {

struct shape {
  const char* name;
  size_t m, n, k, count = 1;
  bool transposed = false;                           // a, the weights, as [outputs, inputs]
};

constexpr shape shapes[] = {
    {"256 cubed", 256, 256, 256},
    {"512 cubed", 512, 512, 512},
    {"1024 cubed", 1024, 1024, 1024},
    {"2048 cubed", 2048, 2048, 2048},
    {"4096 cubed", 4096, 4096, 4096},
    {"1 row x 4096 x 4096", 4096, 1, 4096},
    {"1 row x 4096 x 4096 transposed", 4096, 1, 4096, 1, true},
    {"8 rows x 4096 x 4096", 4096, 8, 4096},
    {"8 rows x 4096 x 4096 transposed", 4096, 8, 4096, 1, true},
    {"32 rows x 4096 x 4096", 4096, 32, 4096},
    {"128 rows x 4096 x 4096", 4096, 128, 4096},
    {"128 rows x 4096 x 4096 transposed", 4096, 128, 4096, 1, true},
    {"1000 times 32 cubed", 32, 32, 32, 1000},
};

view matrix_of(std::vector<float>& data, size_t rows, size_t columns, bool transposed = false) {
  view v;
  v.rank = 2;
  v.size[0] = rows;
  v.size[1] = columns;
  v.stride[transposed] = 1;
  v.stride[!transposed] = static_cast<ptrdiff_t>(transposed ? columns : rows);
  v.data = data.data();
  v.data_type = VELTDataTypeFloat32;
  return v;
}

template <class F> void measure(benchmark::State& state, const shape& s, F&& multiply) {
  std::vector<float> a(s.count * s.m * s.k, 0.5f), b(s.count * s.k * s.n, 0.25f), c(s.count * s.m * s.n);
  for (auto _ : state) {
    multiply(a, b, c);
    benchmark::DoNotOptimize(c.data());
    benchmark::ClobberMemory();
  }
  const auto each = [&](double amount) {
    return benchmark::Counter(amount * static_cast<double>(s.count), benchmark::Counter::kIsIterationInvariantRate);
  };
  state.counters["flop/s"] = each(2.0 * static_cast<double>(s.m * s.n * s.k));
  state.counters["weights byte/s"] = each(4.0 * static_cast<double>(s.m * s.k));
}

void velt_gemm(benchmark::State& state, const shape& s, size_t threads) {
  measure(state, s, [&](auto& a, auto& b, auto& c) {
    loop_nest<3> batch;
    batch.add(s.count, {static_cast<ptrdiff_t>(s.m * s.n), static_cast<ptrdiff_t>(s.m * s.k),
                        static_cast<ptrdiff_t>(s.k * s.n)});
    gemm_batch(matrix_of(a, s.m, s.k, s.transposed), matrix_of(b, s.k, s.n), matrix_of(c, s.m, s.n), {}, 1, 0, batch,
               threads);
  });
}

#ifdef VELT_BENCH_OPENBLAS
void openblas(benchmark::State& state, const shape& s, size_t threads) {
  openblas_set_num_threads(static_cast<int>(threads));
  measure(state, s, [&](auto& a, auto& b, auto& c) {
    const int m = static_cast<int>(s.m), n = static_cast<int>(s.n), k = static_cast<int>(s.k);
    for (size_t i = 0; i < s.count; ++i)
      cblas_sgemm(CblasColMajor, s.transposed ? CblasTrans : CblasNoTrans, CblasNoTrans, m, n, k, 1, &a[i * s.m * s.k],
                  s.transposed ? k : m, &b[i * s.k * s.n], k, 0, &c[i * s.m * s.n], m);
  });
}
#endif

const bool registered = [] {
  for (const size_t threads : {size_t{1}, size_t{std::thread::hardware_concurrency()}})
    for (const shape& s : shapes) {
      const auto add = [&](const char* library, auto run) {
        const std::string name = std::string(s.name) + "/" + library + "/threads:" + std::to_string(threads);
        benchmark::RegisterBenchmark(name.c_str(), run, s, threads)->UseRealTime()->Unit(benchmark::kMillisecond);
      };
      add("velt", velt_gemm);
#ifdef VELT_BENCH_OPENBLAS
      add("openblas", openblas);
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt
