// Activation functions beside a well-known expression-template library compiled for the same instructions.
// Single-threaded. Names are function/type/who/elements; compare `velt` with `eigen`, relu in memory with `copy`,
// and softmax (rows of 1000) with `exponential`, one pass of e^x over the same data.
#include "foundation/element.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/arithmetic/kernel_tables.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>

#ifdef VELT_BENCH_EIGEN
#include <unsupported/Eigen/SpecialFunctions>
#endif

namespace velt {
namespace {

#ifdef __AVX__
namespace kernels = avx;
#else
namespace kernels = sse;
#endif

constexpr size_t in_cache = 4096, in_memory = size_t{1} << 24;

template <class T> constexpr activation_type type_of = std::is_same_v<T, float>  ? activation_fp32
                                                       : std::is_same_v<T, half> ? activation_fp16
                                                                                 : activation_bf16;

template <class T> struct array {
  size_t n;
  std::unique_ptr<T[]> data{new T[n]};
  explicit array(size_t count) : n(count) {
    std::mt19937 random(1);
    for (size_t i = 0; i < n; ++i) data[i] = from_float<T>(static_cast<float>(random()) * 0x1p-29f - 4);
  }
};

template <class T> void count(benchmark::State& state, size_t n) {
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * n));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * n * 2 * sizeof(T)));
}

template <class T> void velt(benchmark::State& state, int code) {
  const array<T> x(static_cast<size_t>(state.range(0))), y(x.n);
  for (auto _ : state) {
    kernels::activations[type_of<T>][static_cast<size_t>(code)](y.data.get(), x.data.get(), x.n, 0, 0.7978846f,
                                                                0.044715f);
    benchmark::ClobberMemory();
  }
  count<T>(state, x.n);
}

void copy(benchmark::State& state) {
  const array<float> x(static_cast<size_t>(state.range(0))), y(x.n);
  for (auto _ : state) {
    std::memcpy(y.data.get(), x.data.get(), x.n * sizeof(float));
    benchmark::ClobberMemory();
  }
  count<float>(state, x.n);
}
BENCHMARK(copy)->Arg(in_memory);

void exponential(benchmark::State& state) {
  const array<float> x(1000), y(1000);
  const void* in[] = {x.data.get()};
  for (auto _ : state) {
    for (const auto& row : kernels::unary_kernels[fp32_kernels])
      if (row.code == VELTArithmeticExp) row.kernel.run[0](y.data.get(), in, 1000);
    benchmark::ClobberMemory();
  }
  count<float>(state, 1000);
}
BENCHMARK(exponential);

template <class T> void softmax(benchmark::State& state) {
  const array<T> x(1000), y(1000);
  for (auto _ : state) {
    kernels::softmaxes.rows[type_of<T>][0](y.data.get(), x.data.get(), 1, 1000, 1000);
    benchmark::ClobberMemory();
  }
  count<T>(state, 1000);
}
BENCHMARK(softmax<float>);
BENCHMARK(softmax<half>);
BENCHMARK(softmax<bf16>);

void softmax_columns(benchmark::State& state) {
  const array<float> x(64000), y(64000);
  for (auto _ : state) {
    kernels::softmaxes.columns[activation_fp32][0](y.data.get(), x.data.get(), 1000, 64, 64, 64);
    benchmark::ClobberMemory();
  }
  count<float>(state, 64000);
}
BENCHMARK(softmax_columns);

#ifdef VELT_BENCH_EIGEN
template <class T, class F> void eigen(benchmark::State& state, F f) {
  using element = std::conditional_t<std::is_same_v<T, float>, float, Eigen::half>;
  using view = Eigen::Map<Eigen::Array<element, Eigen::Dynamic, 1>>;
  const array<T> x(static_cast<size_t>(state.range(0))), y(x.n);
  const auto size = static_cast<Eigen::Index>(x.n);
  for (auto _ : state) {
    view(reinterpret_cast<element*>(y.data.get()), size) =
        f(view(reinterpret_cast<element*>(x.data.get()), size)).template cast<element>();
    benchmark::ClobberMemory();
  }
  count<T>(state, x.n);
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
