// Single-threaded activation functions. Compare relu on large arrays with `copy`, and softmax (rows of 1000 elements)
// with `exponential`, which only computes e^x of the same elements. The names of benchmarks are
// function/type/library/elements. Libraries are:
// - `velt`: the fastest build of the kernels that this processor can execute
// - `velt_avx`: the AVX build of the kernels
// - `dnnl`: Debian's kernel library for deep learning, to compare with `velt`
// - `eigen`: a well-known expression-template library, compiled for AVX, to compare with `velt_avx`
#include "bench/support/arrays.h"
#include "bench/support/dnnl.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/kernel_tables.h"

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

// Looks the kernel up by element type and function code. All functions get the same three
// parameters; the last two are the constants of the tanh approximation of GELU, as in the Eigen
// expression for gelu_tanh below.
template <class T> void run_activation(benchmark::State& state, const activation_kernels* kernels, int function) {
  const array<T> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  for (auto _ : state) {
    kernels[type_index<T>][static_cast<size_t>(function)](y.data.get(), x.data.get(), x.n, 0, 0.7978846f, 0.044715f);
    benchmark::ClobberMemory();
  }
  // Each element is read once and written once, hence twice its size.
  report_throughput(state, x.n, 2 * sizeof(T));
}

BENCHMARK(copy)->Arg(in_memory);

void exponential(benchmark::State& state) {
  const array<float> x(1000, -4, 4), y(1000, 0, 0);
  const void* in[] = {x.data.get()};
  for (auto _ : state) {
    // The kernel is searched for by its code within the timed loop, so the time includes a pass
    // over the table for every 1000 elements.
    for (const auto& row : kernels::unary_kernels[fp32_kernels])
      if (row.code == VELTArithmeticExp) row.kernel.compute_elements[0](y.data.get(), in, 1000);
    benchmark::ClobberMemory();
  }
  report_throughput(state, 1000, 2 * sizeof(float));
}
BENCHMARK(exponential);

template <class T> void softmax(benchmark::State& state) {
  const array<T> x(1000, -4, 4), y(1000, 0, 0);
  for (auto _ : state) {
    // One row of 1000 elements, the same number as in `exponential`, so that the two times can be
    // compared directly.
    kernels::softmax_table.across_rows[type_index<T>](softmax_kind::softmax, y.data.get(), x.data.get(), 1, 1000, 1000);
    benchmark::ClobberMemory();
  }
  report_throughput(state, 1000, 2 * sizeof(T));
}
BENCHMARK(softmax<float>);
BENCHMARK(softmax<half>);
BENCHMARK(softmax<bf16>);

void softmax_columns(benchmark::State& state) {
  // 64,000 elements are 1000 rows of 64 columns. The softmax runs down the columns, so elements of
  // one sum aren't adjacent in memory.
  const array<float> x(64000, -4, 4), y(64000, 0, 0);
  for (auto _ : state) {
    kernels::softmax_table.columns[activation_fp32](softmax_kind::softmax, y.data.get(), x.data.get(), 1000, 64, 64, 64,
                                                    {});
    benchmark::ClobberMemory();
  }
  report_throughput(state, 64000, 2 * sizeof(float));
}
BENCHMARK(softmax_columns);

#ifdef VELT_BENCH_DNNL
void run_dnnl_eltwise(benchmark::State& state, dnnl::algorithm function) {
  using namespace dnnl;
  // The library may otherwise spread the work over several OpenMP threads, while the other
  // benchmarks here use one.
  omp_set_num_threads(1);
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  const memory::desc desc({state.range(0)}, memory::data_type::f32, memory::format_tag::a);
  // These objects refer to the buffers of x and y without copying them, so both arrays must
  // outlive them.
  const memory in(desc, dnnl_engine(), x.data.get()), out(desc, dnnl_engine(), y.data.get());
#if DNNL_VERSION_MAJOR >= 3
  // Version 3 dropped the separate operation descriptor, and takes the descriptors of source and
  // destination directly. Version 2 wraps the arguments in braces and has one descriptor for both.
  const eltwise_forward::primitive_desc plan(dnnl_engine(), prop_kind::forward_inference, function, desc, desc);
#else
  const eltwise_forward::primitive_desc plan({prop_kind::forward_inference, function, desc}, dnnl_engine());
#endif
  // The primitive is created before the loop, so that its setup isn't part of the measured time.
  const eltwise_forward primitive(plan);
  for (auto _ : state) run_dnnl(primitive, {{DNNL_ARG_SRC, in}, {DNNL_ARG_DST, out}});
  report_throughput(state, x.n, 2 * sizeof(float));
}
#endif

#ifdef VELT_BENCH_EIGEN
// Views the arrays as Eigen's element type without conversion. Every T except float is treated as
// Eigen::half, so T must be float or a type with the same 16-bit format; bf16 would be misread.
template <class T, class F> void run_eigen(benchmark::State& state, F f) {
  using element = std::conditional_t<std::is_same_v<T, float>, float, Eigen::half>;
  using eigen_array = Eigen::Map<Eigen::Array<element, Eigen::Dynamic, 1>>;
  const array<T> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  const auto size = static_cast<Eigen::Index>(x.n);
  for (auto _ : state) {
    // f returns an unevaluated expression. The assignment computes it element by element straight
    // into y, so no temporary array is measured.
    eigen_array(reinterpret_cast<element*>(y.data.get()), size) =
        f(eigen_array(reinterpret_cast<element*>(x.data.get()), size)).template cast<element>();
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, 2 * sizeof(T));
}
#endif

// Registers one function for each element type and build. f is the Eigen counterpart of the kernel
// and is unused when Eigen is disabled.
template <class F>
void add_benchmarks(const std::string& name, int function, [[maybe_unused]] F f, size_t n = in_cache) {
  // The first entry depends on the processor at run time, the second on the flags this file is
  // compiled with.
  const activation_kernels* const builds[] = {select_kernels_for_cpu(activation_tables), kernels::activation_tables};
  for (const auto kernels : builds) {
    const std::string library = kernels == builds[0] ? "velt" : "velt_avx";
    const auto size = static_cast<int64_t>(n);
    benchmark::RegisterBenchmark((name + "/fp32/" + library).c_str(), run_activation<float>, kernels, function)
        ->Arg(size);
    benchmark::RegisterBenchmark((name + "/fp16/" + library).c_str(), run_activation<half>, kernels, function)
        ->Arg(size);
    benchmark::RegisterBenchmark((name + "/bf16/" + library).c_str(), run_activation<bf16>, kernels, function)
        ->Arg(size);
    // If the processor's best build is the one compiled in, both entries are the same table. A
    // second round would then register the same names again, since the label is chosen by
    // comparing with the first entry.
    if (builds[0] == builds[1]) break;
  }
#ifdef VELT_BENCH_EIGEN
  benchmark::RegisterBenchmark((name + "/fp32/eigen").c_str(), run_eigen<float, F>, f)->Arg(static_cast<int64_t>(n));
  benchmark::RegisterBenchmark((name + "/fp16/eigen").c_str(), run_eigen<half, F>, f)->Arg(static_cast<int64_t>(n));
#endif
}

// The initializer runs before main, so the benchmarks are registered by the time the library looks
// for them. The value itself has no meaning.
const bool registered = [] {
  // Eigen doesn't mix scalar types in an expression, so constants are converted to the type of x,
  // which is Eigen::half for fp16.
  const auto constant = [](const auto& x, float v) {
    return static_cast<typename std::decay_t<decltype(x)>::Scalar>(v);
  };
  const auto relu = [=](const auto& x) { return x.max(constant(x, 0)); };
  add_benchmarks("relu", VELTActivationFunctionReLU, relu);
  // Both registrations share their names; the number of elements, which the library appends, tells
  // them apart.
  add_benchmarks("relu", VELTActivationFunctionReLU, relu, in_memory);
#ifdef VELT_BENCH_EIGEN
  add_benchmarks("sigmoid", VELTActivationFunctionSigmoid, [](const auto& x) { return x.logistic(); });
  add_benchmarks("silu", VELTActivationFunctionSiLU, [](const auto& x) { return x * x.logistic(); });
#endif
  add_benchmarks("tanh", VELTActivationFunctionTanh, [](const auto& x) { return x.tanh(); });
  // The exact form, x / 2 * (1 + erf(x / sqrt(2))), where 0.70710677 is 1 / sqrt(2). For x = 1,
  // erf(0.7071) is about 0.6827, which gives 0.8413.
  add_benchmarks("gelu", VELTActivationFunctionGELU, [=](const auto& x) {
    return constant(x, 0.5f) * x * (constant(x, 1) + (x * constant(x, 0.70710677f)).erf());
  });
  // Replaces erf by a tanh of a cubic polynomial. For x = 1, it is tanh(0.7978846 * 1.044715) =
  // tanh(0.8336), about 0.6824, which gives 0.8412, close to the exact form.
  add_benchmarks("gelu_tanh", VELTActivationFunctionGELUApproxTanh, [=](const auto& x) {
    return constant(x, 0.5f) * x *
           (constant(x, 1) + (constant(x, 0.7978846f) * x * (constant(x, 1) + constant(x, 0.044715f) * x * x)).tanh());
  });
#ifdef VELT_BENCH_DNNL
  const auto add_dnnl = [](const char* name, dnnl::algorithm function) {
    benchmark::RegisterBenchmark(name, run_dnnl_eltwise, function)->Arg(in_cache);
  };
  add_dnnl("sigmoid/fp32/dnnl", dnnl::algorithm::eltwise_logistic);
  add_dnnl("tanh/fp32/dnnl", dnnl::algorithm::eltwise_tanh);
  add_dnnl("gelu/fp32/dnnl", dnnl::algorithm::eltwise_gelu_erf);
  add_dnnl("gelu_tanh/fp32/dnnl", dnnl::algorithm::eltwise_gelu_tanh);
#endif
  return true;
}();

}  // namespace
}  // namespace velt
