// Matrix products, compared with OpenBLAS and with Debian's kernel library for deep learning (`dnnl`), on one thread
// and on all cores.
//
//   bench_kernels_gemm --benchmark_enable_random_interleaving --benchmark_repetitions=9
//
// measures all libraries under the same conditions. On all cores, measure each library in a process of its own, for
// example with --benchmark_filter=/dnnl/: its threads spin for a while after each call, and would slow down the next
// library. OPENBLAS_CORETYPE=Sandybridge restricts OpenBLAS to AVX without fused multiply-add, like the AVX build of
// the kernels.
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/gemm/gemm.h"

#include <benchmark/benchmark.h>
#ifdef VELT_BENCH_OPENBLAS
#include <cblas.h>
// Compares matrix products for cubes, for few rows times a large weight matrix, and for batches of
// small matrices. A static initializer registers each shape per library, on one thread and on all
// hardware threads. The function for a library prepares what may stay outside the timing and
// passes a lambda to a shared function, which allocates a, b and c, repeats the lambda and
// computes the rates. All buffers are column-major with the products of a batch one after another,
// except for a, which can be transposed.
extern "C" void openblas_set_num_threads(int);
#endif

#include <string>
#include <thread>

namespace velt {
namespace {

// The product is c = a * b with a of m x k, b of k x n and c of m x n elements. The rows in the
// names are the columns of b and c, so "7 rows x 768 x 768" has n = 7.
struct shape {
  const char* name;
  size_t m, n, k, batch_size = 1;
  bool is_transposed = false;                        // whether a, which holds the weights, is [outputs, inputs]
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
    {"32 rows x 4096 x 4096 transposed", 4096, 32, 4096, 1, true},
    {"128 rows x 4096 x 4096", 4096, 128, 4096},
    {"128 rows x 4096 x 4096 transposed", 4096, 128, 4096, 1, true},
    {"1000 times 32 cubed", 32, 32, 32, 1000},
    {"1000 times 20 cubed", 20, 20, 20, 1000},
};

view make_matrix(const bench::array<float>& data, size_t rows, size_t columns, bool is_transposed = false) {
  // The flag changes only the strides, not the sizes. The 768 x 7 matrix b gets a stride of 1
  // between rows and 768 between columns, whereas a transposed a gets 768 between rows and 1
  // between columns.
  const auto leading_dimension = static_cast<ptrdiff_t>(is_transposed ? columns : rows);
  return matrix_view(data.data.get(), VELTDataTypeFloat32, rows, columns, is_transposed ? leading_dimension : 1,
                     is_transposed ? 1 : leading_dimension);
}

template <class F> void measure(benchmark::State& state, const shape& s, F&& multiply) {
  const bench::array<float> a(s.batch_size * s.m * s.k, -1, 1), b(s.batch_size * s.k * s.n, -1, 1),
      c(s.batch_size * s.m * s.n, 0, 0);
  for (auto _ : state) {
    multiply(a, b, c);
    // Makes the result observable, so that the compiler can't drop a product whose elements nobody
    // reads.
    benchmark::DoNotOptimize(c.data.get());
    benchmark::ClobberMemory();
  }
  // The counter multiplies by the iterations itself, so it needs the amount of a single iteration,
  // which includes the whole batch. For 1000 times 32 cubed, that is 2 * 32,768 * 1000 =
  // 65,536,000 operations.
  const auto make_rate = [&](double amount_per_product) {
    return benchmark::Counter(amount_per_product * static_cast<double>(s.batch_size),
                              benchmark::Counter::kIsIterationInvariantRate);
  };
  state.counters["flop/s"] = make_rate(2.0 * static_cast<double>(s.m * s.n * s.k));
  state.counters["weights byte/s"] = make_rate(4.0 * static_cast<double>(s.m * s.k));
}

void run_velt(benchmark::State& state, const shape& s, size_t threads) {
  measure(state, s, [&](auto& a, auto& b, auto& c) {
    loop_nest<3> batch;
    // The strides between products are in the order c, a, b, unlike the arguments of gemm, which
    // are a, b, c. They count elements. Swapping them would go unnoticed with the cubes, where all
    // three are equal.
    batch.add_dimension(s.batch_size, {static_cast<ptrdiff_t>(s.m * s.n), static_cast<ptrdiff_t>(s.m * s.k),
                                       static_cast<ptrdiff_t>(s.k * s.n)});
    gemm(make_matrix(a, s.m, s.k, s.is_transposed), make_matrix(b, s.k, s.n), make_matrix(c, s.m, s.n),
         {.batch = &batch, .threads = threads});
  });
}

#ifdef VELT_BENCH_OPENBLAS
void run_openblas(benchmark::State& state, const shape& s, size_t threads) {
  openblas_set_num_threads(static_cast<int>(threads));
  measure(state, s, [&](auto& a, auto& b, auto& c) {
    const int m = static_cast<int>(s.m), n = static_cast<int>(s.n), k = static_cast<int>(s.k);
    // Products run one after another, so threads can share only the work within a product. A
    // transposed a is stored as k x m and therefore has the leading dimension k.
    for (size_t i = 0; i < s.batch_size; ++i)
      cblas_sgemm(CblasColMajor, s.is_transposed ? CblasTrans : CblasNoTrans, CblasNoTrans, m, n, k, 1,
                  &a.data[i * s.m * s.k], s.is_transposed ? k : m, &b.data[i * s.k * s.n], k, 0, &c.data[i * s.m * s.n],
                  m);
  });
}
#endif

#ifdef VELT_BENCH_DNNL
// Packs the weights (a) into the fastest layout before the measurement, which is possible for constant weights.
void run_dnnl_matmul(benchmark::State& state, const shape& s, size_t threads) {
  using dnnl::memory;
  using tag = memory::format_tag;
  omp_set_num_threads(static_cast<int>(threads));
  const auto describe_matrix = [](size_t rows, size_t columns, tag layout) {
    return memory::desc({static_cast<memory::dim>(rows), static_cast<memory::dim>(columns)}, memory::data_type::f32,
                        layout);
  };
  // Computes the transposed product: n x k inputs times k x m weights. A row-major n x k matrix
  // has the same memory layout as the column-major k x n matrix b, and likewise for c, so both
  // buffers can be used without a copy. The tag `any` leaves the layout of the weights to the
  // library, which is why is_transposed has no effect here.
  const dnnl::matmul::primitive_desc plan(
      {describe_matrix(s.n, s.k, tag::ab), describe_matrix(s.k, s.m, tag::any), describe_matrix(s.n, s.m, tag::ab)},
      bench::dnnl_engine());
  const dnnl::matmul primitive(plan);
  const memory weights(plan.weights_desc(), bench::dnnl_engine());
  // Fills the packed buffer directly. Its size comes from the descriptor, as the chosen layout may
  // need more than k * m floats.
  std::fill_n(static_cast<float*>(weights.get_data_handle()), plan.weights_desc().get_size() / sizeof(float), 0.5f);
  // Ignores the a of the shared function, since the packed weights replace it. The memory objects
  // for b and c only wrap existing pointers.
  measure(state, s, [&](auto&, auto& b, auto& c) {
    bench::run_dnnl(primitive, {{DNNL_ARG_SRC, {plan.src_desc(), bench::dnnl_engine(), b.data.get()}},
                                {DNNL_ARG_WEIGHTS, weights},
                                {DNNL_ARG_DST, {plan.dst_desc(), bench::dnnl_engine(), c.data.get()}}});
  });
}
#endif

const bool registered = [] {
  for (const size_t threads : {size_t{1}, size_t{std::thread::hardware_concurrency()}})
    for (const shape& s : shapes) {
      const auto add_benchmark = [&](const char* library, auto run) {
        const std::string name = std::string(s.name) + "/" + library + "/threads:" + std::to_string(threads);
        benchmark::RegisterBenchmark(name.c_str(), run, s, threads)->UseRealTime()->Unit(benchmark::kMillisecond);
      };
      add_benchmark("velt", run_velt);
#ifdef VELT_BENCH_OPENBLAS
      add_benchmark("openblas", run_openblas);
#endif
#ifdef VELT_BENCH_DNNL
      // The descriptors above have two dimensions and no batch, so the two shapes with 1000
      // products are left out.
      if (s.batch_size == 1) add_benchmark("dnnl", run_dnnl_matmul);
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt
