// Activation functions beside a well-known expression-template library compiled for the same instructions.
// Single-threaded. Names are function/type/who/elements; compare `velt` with `eigen`, relu in memory with `copy`,
// and softmax (rows of 1000) with `exponential`, one pass of e^x over the same data.
#include "bench/support/arrays.h"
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

template <class T> void velt(benchmark::State& state, int code) {
  const array<T> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  for (auto _ : state) {
    kernels::activations[type_index<T>][static_cast<size_t>(code)](y.data.get(), x.data.get(), x.n, 0, 0.7978846f,
                                                                0.044715f);
    benchmark::ClobberMemory();
  }
  count(state, x.n, 2 * sizeof(T));
}

BENCHMARK(copy)->Arg(in_memory);

void exponential(benchmark::State& state) {
  const array<float> x(1000, -4, 4), y(1000, 0, 0);
  const void* in[] = {x.data.get()};
  for (auto _ : state) {
    for (const auto& row : kernels::unary_kernels[fp32_kernels])
      if (row.code == VELTArithmeticExp) row.kernel.run[0](y.data.get(), in, 1000);
    benchmark::ClobberMemory();
  }
  count(state, 1000, 2 * sizeof(float));
}
BENCHMARK(exponential);

template <class T> void softmax(benchmark::State& state) {
  const array<T> x(1000, -4, 4), y(1000, 0, 0);
  for (auto _ : state) {
    kernels::softmaxes.rows[type_index<T>][0](y.data.get(), x.data.get(), 1, 1000, 1000);
    benchmark::ClobberMemory();
  }
  count(state, 1000, 2 * sizeof(T));
}
BENCHMARK(softmax<float>);
BENCHMARK(softmax<half>);
BENCHMARK(softmax<bf16>);

void softmax_columns(benchmark::State& state) {
  const array<float> x(64000, -4, 4), y(64000, 0, 0);
  for (auto _ : state) {
    kernels::softmaxes.columns[activation_fp32][0](y.data.get(), x.data.get(), 1000, 64, 64, 64);
    benchmark::ClobberMemory();
  }
  count(state, 64000, 2 * sizeof(float));
}
BENCHMARK(softmax_columns);

#ifdef VELT_BENCH_EIGEN
template <class T, class F> void eigen(benchmark::State& state, F f) {
  using element = std::conditional_t<std::is_same_v<T, float>, float, Eigen::half>;
  using view = Eigen::Map<Eigen::Array<element, Eigen::Dynamic, 1>>;
  const array<T> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  const auto size = static_cast<Eigen::Index>(x.n);
  for (auto _ : state) {
    view(reinterpret_cast<element*>(y.data.get()), size) =
        f(view(reinterpret_cast<element*>(x.data.get()), size)).template cast<element>();
    benchmark::ClobberMemory();
  }
  count(state, x.n, 2 * sizeof(T));
}
#endif

template <class F> void add(const std::string& name, int code, F f, size_t n = in_cache) {
  benchmark::RegisterBenchmark((name + "/fp32/velt").c_str(), velt<float>, code)->Arg(static_cast<int64_t>(n));
  benchmark::RegisterBenchmark((name + "/fp16/velt").c_str(), velt<half>, code)->Arg(static_cast<int64_t>(n));
  benchmark::RegisterBenchmark((name + "/bf16/velt").c_str(), velt<bf16>, code)->Arg(static_cast<int64_t>(n));
#ifdef VELT_BENCH_EIGEN
  benchmark::RegisterBenchmark((name + "/fp32/eigen").c_str(), eigen<float, F>, f)->Arg(static_cast<int64_t>(n));
  benchmark::RegisterBenchmark((name + "/fp16/eigen").c_str(), eigen<half, F>, f)->Arg(static_cast<int64_t>(n));
#endif
}

const bool registered = [] {
  const auto of = [](const auto& x, float v) { return static_cast<typename std::decay_t<decltype(x)>::Scalar>(v); };
  const auto relu = [=](const auto& x) { return x.max(of(x, 0)); };
  add("relu", VELTActivationFunctionReLU, relu);
  add("relu", VELTActivationFunctionReLU, relu, in_memory);
#ifdef VELT_BENCH_EIGEN
  add("sigmoid", VELTActivationFunctionSigmoid, [](const auto& x) { return x.logistic(); });
  add("silu", VELTActivationFunctionSiLU, [](const auto& x) { return x * x.logistic(); });
#endif
  add("tanh", VELTActivationFunctionTanh, [](const auto& x) { return x.tanh(); });
  add("gelu", VELTActivationFunctionGELU,
      [=](const auto& x) { return of(x, 0.5f) * x * (of(x, 1) + (x * of(x, 0.70710677f)).erf()); });
  add("gelu_tanh", VELTActivationFunctionGELUApproxTanh, [=](const auto& x) {
    return of(x, 0.5f) * x * (of(x, 1) + (of(x, 0.7978846f) * x * (of(x, 1) + of(x, 0.044715f) * x * x)).tanh());
  });
  return true;
}();

}  // namespace
}  // namespace velt
