// The matrix product beside OpenBLAS and Debian's kernel library for deep learning, on one thread and on all cores.
//
//   bench_kernels_gemm --benchmark_enable_random_interleaving --benchmark_repetitions=9
//
// compares them under the same conditions. On all cores, measure one after the other, with --benchmark_filter=/dnnl/:
// threads go on spinning for a while. OPENBLAS_CORETYPE=Sandybridge holds OpenBLAS to what this library may use: AVX,
// with products and sums rounded apart.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/gemm/gemm.h"

#include <benchmark/benchmark.h>
#ifdef VELT_BENCH_OPENBLAS
#include <cblas.h>
extern "C" void openblas_set_num_threads(int);
#endif

#include <string>
#include <thread>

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
    {"7 rows x 768 x 768", 768, 7, 768},
    {"7 rows x 768 x 768 transposed", 768, 7, 768, 1, true},
    {"8 rows x 4096 x 4096", 4096, 8, 4096},
    {"8 rows x 4096 x 4096 transposed", 4096, 8, 4096, 1, true},
    {"32 rows x 4096 x 4096", 4096, 32, 4096},
    {"128 rows x 4096 x 4096", 4096, 128, 4096},
    {"128 rows x 4096 x 4096 transposed", 4096, 128, 4096, 1, true},
    {"1000 times 32 cubed", 32, 32, 32, 1000},
    {"1000 times 20 cubed", 20, 20, 20, 1000},
};

view matrix_of(const bench::array<float>& data, size_t rows, size_t columns, bool transposed = false) {
  const auto line = static_cast<ptrdiff_t>(transposed ? columns : rows);
  return matrix_view(data.data.get(), VELTDataTypeFloat32, rows, columns, transposed ? line : 1, transposed ? 1 : line);
}

template <class F> void measure(benchmark::State& state, const shape& s, F&& multiply) {
  const bench::array<float> a(s.count * s.m * s.k, -1, 1), b(s.count * s.k * s.n, -1, 1), c(s.count * s.m * s.n, 0, 0);
  for (auto _ : state) {
    multiply(a, b, c);
    benchmark::DoNotOptimize(c.data.get());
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
      cblas_sgemm(CblasColMajor, s.transposed ? CblasTrans : CblasNoTrans, CblasNoTrans, m, n, k, 1,
                  &a.data[i * s.m * s.k], s.transposed ? k : m, &b.data[i * s.k * s.n], k, 0, &c.data[i * s.m * s.n],
                  m);
  });
}
#endif

#ifdef VELT_BENCH_DNNL
// Its weights, a, are brought into the order that it likes best beforehand, as constant ones may be.
void dnnl_matmul(benchmark::State& state, const shape& s, size_t threads) {
  using dnnl::memory;
  using tag = memory::format_tag;
  omp_set_num_threads(static_cast<int>(threads));
  const auto matrix = [](size_t rows, size_t columns, tag order) {
    return memory::desc({static_cast<memory::dim>(rows), static_cast<memory::dim>(columns)}, memory::data_type::f32,
                        order);
  };
  const dnnl::matmul::primitive_desc plan(
      {matrix(s.n, s.k, tag::ab), matrix(s.k, s.m, tag::any), matrix(s.n, s.m, tag::ab)}, bench::dnnl_engine());
  const dnnl::matmul work(plan);
  const memory weights(plan.weights_desc(), bench::dnnl_engine());
  std::fill_n(static_cast<float*>(weights.get_data_handle()), plan.weights_desc().get_size() / sizeof(float), 0.5f);
  measure(state, s, [&](auto&, auto& b, auto& c) {
    bench::run_dnnl(work, {{DNNL_ARG_SRC, {plan.src_desc(), bench::dnnl_engine(), b.data.get()}},
                           {DNNL_ARG_WEIGHTS, weights},
                           {DNNL_ARG_DST, {plan.dst_desc(), bench::dnnl_engine(), c.data.get()}}});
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
#ifdef VELT_BENCH_DNNL
      if (s.count == 1) add("dnnl", dnnl_matmul);
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt
