// Single-threaded elementwise functions. For large arrays, compare the bytes per second with those of `copy`. The names
// of benchmarks are function/type/library/elements. Libraries are:
// - `velt`: the fastest build of the kernels that this processor can execute; for functions with several inputs, the
//   AVX build
// - `velt_avx`: the AVX build of the kernels
// - `eigen`: a well-known expression-template library, compiled for AVX, to compare with the AVX build
#include "bench/support/arrays.h"
#include "kernels/arithmetic/kernel_tables.h"

#include <cstring>
#include <string>

#ifdef VELT_BENCH_EIGEN
#include <unsupported/Eigen/SpecialFunctions>
#endif

namespace velt {
namespace {

using namespace bench;

#ifdef __AVX__
namespace kernels = avx;
#else
namespace kernels = sse;
#endif

// Searches the rows of one element type for the kernel with this code, and ends the program if
// there is none. The result refers into `table`, so the table has to outlive its use.
const arithmetic_kernel& find_kernel(const arithmetic_kernels& table, size_t type, uint32_t code) {
  for (const auto& row : table[type])
    if (row.code == code) return row.kernel;
  std::abort();
}

// Times a kernel with one input. The table comes as a pointer, so that registration stores only an
// address and one function serves both builds. The arrays and the search stay outside the timed
// loop.
template <class T>
void run_unary(benchmark::State& state, const arithmetic_kernels* table, uint32_t code, float min, float max) {
  const array<T> x(static_cast<size_t>(state.range(0)), min, max), y(x.n, 0, 0);
  const void* in[] = {x.data.get()};
  const auto& kernel = find_kernel(*table, type_index<T>, code);
  for (auto _ : state) {
    kernel.compute_elements[0](y.data.get(), in, x.n);
    // Makes the compiler assume that all reachable memory is read and changed here, so it has to
    // complete the writes to `y` in every iteration.
    benchmark::ClobberMemory();
  }
  // Counts the bytes read and written per element: 4 + 4 = 8 for floats, 2 + 2 = 4 for the 16-bit
  // types.
  report_throughput(state, x.n, 2 * sizeof(T));
}

// Takes no table, unlike `run_unary`: the kernel comes from the build that `kernels` names at
// compile time. Both inputs get the same range, so the exponents of `pow` lie between 0.1 and 5
// like its bases.
template <class T> void run_binary(benchmark::State& state, uint32_t code, float min, float max) {
  const array<T> a(static_cast<size_t>(state.range(0)), min, max), b(a.n, min, max), y(a.n, 0, 0);
  const void* in[] = {a.data.get(), b.data.get()};
  const auto& kernel = find_kernel(kernels::binary_kernels, type_index<T>, code);
  for (auto _ : state) {
    kernel.compute_elements[0](y.data.get(), in, a.n);
    benchmark::ClobberMemory();
  }
  report_throughput(state, a.n, 3 * sizeof(T));
}

void run_less(benchmark::State& state) {
  const array<float> a(static_cast<size_t>(state.range(0)), -1, 1), b(a.n, -1, 1);
  const std::unique_ptr<boolean[]> y(new boolean[a.n]());
  const void* in[] = {a.data.get(), b.data.get()};
  const auto& kernel = find_kernel(kernels::comparison_kernels, fp32_kernels, VELTComparisonLess);
  for (auto _ : state) {
    kernel.compute_elements[0](y.get(), in, a.n);
    benchmark::ClobberMemory();
  }
  // Two floats are read and one boolean is written: 4 + 4 + 1 = 9 bytes.
  report_throughput(state, a.n, 9);
}

void run_select(benchmark::State& state) {
  const array<float> a(static_cast<size_t>(state.range(0)), -1, 1), b(a.n, -1, 1), y(a.n, 0, 0);
  const std::unique_ptr<boolean[]> condition(new boolean[a.n]());
  for (size_t i = 0; i < a.n; ++i) condition[i].value = a.data[i] > 0;
  const void* in[] = {condition.get(), a.data.get(), b.data.get()};
  for (auto _ : state) {
    kernels::select_kernels[2].compute_elements[0](y.data.get(), in, a.n);
    benchmark::ClobberMemory();
  }
  // One boolean and two floats are read, one float is written: 1 + 4 + 4 + 4 = 13 bytes.
  report_throughput(state, a.n, 13);
}

// Does no arithmetic, so its throughput shows what moving the bytes alone costs. It reads 4 and
// writes 4 bytes per element, the same as a unary function of floats.
void copy(benchmark::State& state) {
  const array<float> a(static_cast<size_t>(state.range(0)), -1, 1), y(a.n, 0, 0);
  for (auto _ : state) {
    std::memcpy(y.data.get(), a.data.get(), a.n * sizeof(float));
    benchmark::ClobberMemory();
  }
  report_throughput(state, a.n, 8);
}
BENCHMARK(copy)->Arg(in_cache)->Arg(in_memory);

#ifdef VELT_BENCH_EIGEN
// Every type other than float becomes `Eigen::half`, so bf16 must not get here; `add_unary` and
// `add_binary` exclude it.
template <class T> using eigen_type = std::conditional_t<std::is_same_v<T, float>, float, Eigen::half>;
// Views the elements in place, which requires that `T` and `eigen_type<T>` have the same layout.
// The view is writable even though `x` is const, so it also serves as the destination. It doesn't
// own the memory, so `x` must outlive it.
template <class T> auto eigen_array(const array<T>& x) {
  return Eigen::Map<Eigen::Array<eigen_type<T>, Eigen::Dynamic, 1>>(reinterpret_cast<eigen_type<T>*>(x.data.get()),
                                                                    static_cast<Eigen::Index>(x.n));
}
template <class T, class F> void run_eigen_unary(benchmark::State& state, F f, float min, float max) {
  const array<T> x(static_cast<size_t>(state.range(0)), min, max), y(x.n, 0, 0);
  for (auto _ : state) {
    // `f` only builds an expression; the assignment computes it, straight into `y`.
    eigen_array(y) = f(eigen_array(x));
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, 2 * sizeof(T));
}
template <class T, class F> void run_eigen_binary(benchmark::State& state, F f, float min, float max) {
  const array<T> a(static_cast<size_t>(state.range(0)), min, max), b(a.n, min, max), y(a.n, 0, 0);
  for (auto _ : state) {
    eigen_array(y) = f(eigen_array(a), eigen_array(b));
    benchmark::ClobberMemory();
  }
  report_throughput(state, a.n, 3 * sizeof(T));
}
#endif

// `f` has to compute the same function as `code`, or the libraries can't be compared. It stays
// unused for bf16 and in builds without Eigen.
template <class T, class F>
void add_unary(const std::string& name, uint32_t code, float min, float max, [[maybe_unused]] F f) {
  const std::string type = std::is_same_v<T, float> ? "/fp32/" : std::is_same_v<T, half> ? "/fp16/" : "/bf16/";
  const arithmetic_kernels *const fastest_build = &select_kernels_for_cpu(unary_kernels),
                           *const compared_build = &kernels::unary_kernels;
  benchmark::RegisterBenchmark((name + type + "velt").c_str(), run_unary<T>, fastest_build, code, min, max)
      ->Arg(in_cache);
  // If the fastest build is the compared build itself, a second entry would only repeat the same
  // measurement.
  if (fastest_build != compared_build)
    benchmark::RegisterBenchmark((name + type + "velt_avx").c_str(), run_unary<T>, compared_build, code, min, max)
        ->Arg(in_cache);
#ifdef VELT_BENCH_EIGEN
  // With `if constexpr`, `run_eigen_unary` isn't even instantiated for bf16, for which
  // `eigen_type` would name the wrong format.
  if constexpr (!std::is_same_v<T, bf16>)
    benchmark::RegisterBenchmark((name + type + "eigen").c_str(), run_eigen_unary<T, F>, f, min, max)->Arg(in_cache);
#endif
}
template <class F> void add_unary_of_all_types(const std::string& name, uint32_t code, float min, float max, F f) {
  add_unary<float>(name, code, min, max, f);
  add_unary<half>(name, code, min, max, f);
  add_unary<bf16>(name, code, min, max, f);
}
template <class T, class F>
void add_binary(const std::string& name, uint32_t code, float min, float max, [[maybe_unused]] F f,
                bool has_large_size) {
  const std::string type = std::is_same_v<T, float> ? "/fp32/" : std::is_same_v<T, half> ? "/fp16/" : "/bf16/";
  // `Arg` returns the benchmark it was called on, so the pointer can be kept to add the second
  // size below.
  auto* velt_benchmark =
      benchmark::RegisterBenchmark((name + type + "velt").c_str(), run_binary<T>, code, min, max)->Arg(in_cache);
  if (has_large_size) velt_benchmark->Arg(in_memory);
#ifdef VELT_BENCH_EIGEN
  if constexpr (!std::is_same_v<T, bf16>) {
    auto* eigen_benchmark =
        benchmark::RegisterBenchmark((name + type + "eigen").c_str(), run_eigen_binary<T, F>, f, min, max)
            ->Arg(in_cache);
    if (has_large_size) eigen_benchmark->Arg(in_memory);
  }
#endif
}

// Runs while static objects are initialized, before the benchmarks start; the value exists only to
// make that happen. The ranges keep results finite: `log`, `rsqrt` and `pow` start at 0.1 to avoid
// zero and negative inputs, exp(10) is about 22026 and 5 to the power 5 is 3125, both below 65504,
// the largest fp16 value.
const bool registered = [] {
  add_unary_of_all_types("exp", VELTArithmeticExp, -10, 10, [](const auto& x) { return x.exp(); });
  add_unary_of_all_types("log", VELTArithmeticLog, 0.1f, 100, [](const auto& x) { return x.log(); });
  add_unary_of_all_types("tanh", VELTArithmeticTanh, -5, 5, [](const auto& x) { return x.tanh(); });
  add_unary_of_all_types("sin", VELTArithmeticSin, -10, 10, [](const auto& x) { return x.sin(); });
  add_unary_of_all_types("cos", VELTArithmeticCos, -10, 10, [](const auto& x) { return x.cos(); });
  add_unary_of_all_types("erf", VELTArithmeticErf, -3, 3, [](const auto& x) { return x.erf(); });
  add_unary_of_all_types("rsqrt", VELTArithmeticRsqrt, 0.1f, 10, [](const auto& x) { return x.rsqrt(); });
  const auto power = [](const auto& a, const auto& b) { return a.pow(b); };
  add_binary<float>("pow", VELTArithmeticPow, 0.1f, 5, power, false);
  add_binary<half>("pow", VELTArithmeticPow, 0.1f, 5, power, false);
  add_binary<bf16>("pow", VELTArithmeticPow, 0.1f, 5, power, false);
  const auto sum = [](const auto& a, const auto& b) { return a + b; };
  add_binary<float>("add", VELTArithmeticAdd, -1, 1, sum, true);
  add_binary<half>("add", VELTArithmeticAdd, -1, 1, sum, true);
  add_binary<bf16>("add", VELTArithmeticAdd, -1, 1, sum, true);
  add_binary<float>("mul", VELTArithmeticMul, -1, 1, [](const auto& a, const auto& b) { return a * b; }, true);
  benchmark::RegisterBenchmark("less/fp32/velt", run_less)->Arg(in_cache)->Arg(in_memory);
  benchmark::RegisterBenchmark("select/fp32/velt", run_select)->Arg(in_cache)->Arg(in_memory);
  return true;
}();

}  // namespace
}  // namespace velt
