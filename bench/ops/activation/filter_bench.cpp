// The classic activation layer, single-threaded, from one small call to tensors that fill the memory. Names are
// function/who/elements. Compare `layer` with `eigen`, an expression-template library that is compiled for the same
// instructions; relu in memory with `copy`; softmax over rows of 1000 with `exponential`, one pass of e^x over the same
// rows; and fully connected layers with a bias and an activation with those that have neither.
#include "bench/support/arrays.h"
#include "kernels/arithmetic/arithmetic.h"

#include <velt/velt.h>

#include <string>

#ifdef VELT_BENCH_EIGEN
#include <unsupported/Eigen/SpecialFunctions>
#endif

namespace velt {
namespace {

using namespace bench;

constexpr filter_parameters one_thread{0, 1, nullptr, nullptr};

VELTNDArrayDescriptor vector(size_t n, const void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = n;
  d.data_type = VELTDataTypeFloat32;
  d.data = const_cast<void*>(data);
  return d;
}

void apply(benchmark::State& state, VELTFilter filter, size_t batch_size, size_t in, size_t out) {
  const array<float> x(batch_size * in, -4, 4), y(batch_size * out, 0, 0);
  for (auto _ : state) {
    if (VELTFilterApplyBatch(filter, batch_size, x.data.get(), in, y.data.get(), out) != 0)
      state.SkipWithError("refused");
    benchmark::ClobberMemory();
  }
  count(state, y.n, 2 * sizeof(float));
  VELTFilterDestroy(filter);
}

void layer(benchmark::State& state, VELTActivationFunction function, size_t batch_size) {
  const size_t n = static_cast<size_t>(state.range(0)) / batch_size;
  const activation_layer_parameters description{vector(n), vector(n), {function, 0.7978846f, 0.044715f, {}}, 0};
  apply(state, VELTFilterCreateLayerActivation(&description, &one_thread), batch_size, n, n);
}

BENCHMARK(copy)->Arg(in_cache)->Arg(in_memory);

constexpr size_t rows = 100, row_length = 1000;

void exponential(benchmark::State& state) {
  const array<float> x(rows * row_length, -4, 4), y(x.n, 0, 0);
  const arithmetic_kernel* const kernel = get_unary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticExp);
  for (auto _ : state) {
    for (size_t i = 0; i < x.n; i += row_length) {
      const void* in[] = {x.data.get() + i};
      kernel->run[0](y.data.get() + i, in, row_length);
    }
    benchmark::ClobberMemory();
  }
  count(state, x.n, 2 * sizeof(float));
}
BENCHMARK(exponential);

// 128 rows of 256 inputs and 4096 outputs: little to multiply, much to write.
void fully_connected(benchmark::State& state, bool has_bias, VELTActivationFunction function) {
  constexpr size_t in = 256, out = 4096;
  const array<float> weights(in * out, -0.1f, 0.1f), bias(out, -1, 1);
  fully_connected_layer_parameters description{vector(in), vector(in, weights.data.get()), vector(out),
                                               vector(out, has_bias ? bias.data.get() : nullptr),
                                               {function, 0, 0, {}}};
  description.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  description.w_desc.size[1] = out;
  apply(state, VELTFilterCreateLayerFullyConnected(&description, &one_thread), 128, in, out);
}

#ifdef VELT_BENCH_EIGEN
template <class F> void eigen(benchmark::State& state, F f) {
  using view = Eigen::Map<Eigen::ArrayXf>;
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  const auto size = static_cast<Eigen::Index>(x.n);
  for (auto _ : state) {
    view(y.data.get(), size) = f(view(x.data.get(), size));
    benchmark::ClobberMemory();
  }
  count(state, x.n, 2 * sizeof(float));
}
#endif

template <class F> void add(const std::string& name, VELTActivationFunction function, [[maybe_unused]] F f) {
  for (const size_t n : {size_t{64}, in_cache, in_memory}) {
    const auto elements = static_cast<int64_t>(n);
    benchmark::RegisterBenchmark((name + "/layer").c_str(), layer, function, 1)->Arg(elements);
#ifdef VELT_BENCH_EIGEN
    benchmark::RegisterBenchmark((name + "/eigen").c_str(), eigen<F>, f)->Arg(elements);
#endif
  }
}

const bool registered = [] {
  add("relu", VELTActivationFunctionReLU, [](const auto& x) { return x.max(0.0f); });
  add("sigmoid", VELTActivationFunctionSigmoid, [](const auto& x) { return x.logistic(); });
  add("silu", VELTActivationFunctionSiLU, [](const auto& x) { return x * x.logistic(); });
  add("tanh", VELTActivationFunctionTanh, [](const auto& x) { return x.tanh(); });
  add("gelu", VELTActivationFunctionGELU,
      [](const auto& x) { return 0.5f * x * (1.0f + (x * 0.70710677f).erf()); });
  const auto elements = static_cast<int64_t>(rows * row_length);
  benchmark::RegisterBenchmark("softmax/layer", layer, VELTActivationFunctionSoftmax, rows)->Arg(elements);
  benchmark::RegisterBenchmark("log_softmax/layer", layer, VELTActivationFunctionLogSoftmax, rows)->Arg(elements);
  const auto connected = [](const char* name, auto... arguments) {
    benchmark::RegisterBenchmark(name, fully_connected, arguments...);
  };
  connected("fully_connected", false, VELTActivationFunctionIdentity);
  connected("fully_connected/bias", true, VELTActivationFunctionIdentity);
  connected("fully_connected/bias/relu", true, VELTActivationFunctionReLU);
  connected("fully_connected/bias/sigmoid", true, VELTActivationFunctionSigmoid);
  return true;
}();

}  // namespace
}  // namespace velt
