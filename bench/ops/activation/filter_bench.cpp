// Classic activation layers, single-threaded, from small vectors to arrays that no cache holds. The names of benchmarks
// are function/library/elements. Compare
// - `layer` with `eigen`, an expression-template library that is compiled for the same instructions
// - relu on large arrays with `copy`
// - softmax, of rows of 1000 elements, with `exponential`, which only computes e^x of the same elements
// - fully connected layers that have a bias and an activation with those that have neither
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

// Builds a filter for a layer, then hands it to `measure_filter`, which applies it over and over
// to one batch and destroys it. Activation and fully connected layers share that path. The
// exponential kernel and the Eigen expressions run in loops of their own, over inputs built with
// the same bounds of -4 and 4, so that results compare. The initializer of `registered` adds the
// benchmarks that need computed names or extra arguments before `main` starts.
constexpr filter_parameters single_thread{0, 1, nullptr, nullptr};

// Only weights and biases pass `data`. Descriptors of inputs and outputs keep a null pointer,
// since their buffers are arguments of `VELTFilterApplyBatch`. The value-initialized struct leaves
// the fields that aren't set here at zero.
VELTNDArrayDescriptor vector_descriptor(size_t n, const void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = n;
  d.data_type = VELTDataTypeFloat32;
  d.data = const_cast<void*>(data);
  return d;
}

// Takes ownership of `filter`: callers create it in the argument list and must not use it
// afterwards. The strides between rows equal the row sizes, so batches are packed without gaps.
void measure_filter(benchmark::State& state, VELTFilter filter, size_t batch_size, size_t input_size,
                    size_t output_size) {
  const array<float> x(batch_size * input_size, -4, 4), y(batch_size * output_size, 0, 0);
  for (auto _ : state) {
    if (VELTFilterApplyBatch(filter, batch_size, x.data.get(), input_size, y.data.get(), output_size) != 0)
      state.SkipWithError("refused");
    benchmark::ClobberMemory();
  }
  // Counts outputs, each with 4 bytes read and 4 written. That matches an activation, where input
  // and output have the same size. For a fully connected layer it is a rate of outputs, 128 * 4096
  // = 524288 per iteration, and not its real memory traffic.
  report_throughput(state, y.n, 2 * sizeof(float));
  VELTFilterDestroy(filter);
}

// The benchmark's argument is the number of elements in the whole batch, so it must be a multiple
// of `batch_size`: 100000 elements in 100 rows make vectors of 1000.
void run_activation_layer(benchmark::State& state, VELTActivationFunction function, size_t batch_size) {
  const size_t n = static_cast<size_t>(state.range(0)) / batch_size;
  const activation_layer_parameters parameters{
      vector_descriptor(n), vector_descriptor(n), {function, 0.7978846f, 0.044715f, {}}, 0};
  measure_filter(state, VELTFilterCreateLayerActivation(&parameters, &single_thread), batch_size, n, n);
}

BENCHMARK(copy)->Arg(in_cache)->Arg(in_memory);

// Shared by `exponential` and the softmax benchmarks, which are comparable only while both work on
// these 100000 elements.
constexpr size_t rows = 100, row_length = 1000;

void exponential(benchmark::State& state) {
  const array<float> x(rows * row_length, -4, 4), y(x.n, 0, 0);
  const arithmetic_kernel* const kernel = get_unary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticExp);
  for (auto _ : state) {
    // One call per row rather than one for the whole array, so that the kernel gets pieces as long
    // as the rows that softmax normalizes.
    for (size_t i = 0; i < x.n; i += row_length) {
      const void* in[] = {x.data.get() + i};
      kernel->compute_elements[0](y.data.get() + i, in, row_length);
    }
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, 2 * sizeof(float));
}
BENCHMARK(exponential);

// The layer has 256 inputs and 4096 outputs for each of 128 rows. With so few multiply-accumulates per output, the
// epilogue takes a large part of the time.
void run_fully_connected(benchmark::State& state, bool has_bias, VELTActivationFunction function) {
  constexpr size_t input_size = 256, output_size = 4096;
  const array<float> weights(input_size * output_size, -0.1f, 0.1f), bias(output_size, -1, 1);
  // The weights start as a vector of 256, which sets `size[0]` to the number of inputs; the lines
  // below turn them into a matrix of 256 x 4096. A null bias pointer is what makes the layer one
  // without bias. `weights` and `bias` live until `measure_filter` has destroyed the filter, so
  // these pointers stay valid for its whole life.
  fully_connected_layer_parameters parameters{vector_descriptor(input_size),
                                              vector_descriptor(input_size, weights.data.get()),
                                              vector_descriptor(output_size),
                                              vector_descriptor(output_size, has_bias ? bias.data.get() : nullptr),
                                              {function, 0, 0, {}}};
  parameters.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  parameters.w_desc.size[1] = output_size;
  measure_filter(state, VELTFilterCreateLayerFullyConnected(&parameters, &single_thread), 128, input_size, output_size);
}

#ifdef VELT_BENCH_EIGEN
template <class F> void run_eigen(benchmark::State& state, F f) {
  using eigen_array = Eigen::Map<Eigen::ArrayXf>;
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  const auto size = static_cast<Eigen::Index>(x.n);
  for (auto _ : state) {
    // `f` returns an unevaluated expression, and the assignment computes it straight into `y`
    // without a temporary array. The map over `x` is a temporary that lives until the end of this
    // statement, thus long enough.
    eigen_array(y.data.get(), size) = f(eigen_array(x.data.get(), size));
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, 2 * sizeof(float));
}
#endif

// `f` has a generic parameter, so its body is compiled only when `run_eigen` calls it. Without
// Eigen the lambdas are passed here but never instantiated, and their calls of `logistic` or `erf`
// need no header.
template <class F> void add_benchmarks(const std::string& name, VELTActivationFunction function, [[maybe_unused]] F f) {
  for (const size_t n : {size_t{64}, in_cache, in_memory}) {
    const auto elements = static_cast<int64_t>(n);
    benchmark::RegisterBenchmark((name + "/layer").c_str(), run_activation_layer, function, 1)->Arg(elements);
#ifdef VELT_BENCH_EIGEN
    benchmark::RegisterBenchmark((name + "/eigen").c_str(), run_eigen<F>, f)->Arg(elements);
#endif
  }
}

const bool registered = [] {
  add_benchmarks("relu", VELTActivationFunctionReLU, [](const auto& x) { return x.max(0.0f); });
  add_benchmarks("sigmoid", VELTActivationFunctionSigmoid, [](const auto& x) { return x.logistic(); });
  add_benchmarks("silu", VELTActivationFunctionSiLU, [](const auto& x) { return x * x.logistic(); });
  add_benchmarks("tanh", VELTActivationFunctionTanh, [](const auto& x) { return x.tanh(); });
  add_benchmarks("gelu", VELTActivationFunctionGELU,
                 [](const auto& x) { return 0.5f * x * (1.0f + (x * 0.70710677f).erf()); });
  const auto elements = static_cast<int64_t>(rows * row_length);
  benchmark::RegisterBenchmark("softmax/layer", run_activation_layer, VELTActivationFunctionSoftmax, rows)
      ->Arg(elements);
  benchmark::RegisterBenchmark("log_softmax/layer", run_activation_layer, VELTActivationFunctionLogSoftmax, rows)
      ->Arg(elements);
  // No `Arg` here, because `run_fully_connected` has fixed sizes and doesn't read `state.range`.
  // Each of the first three variants adds one thing to the one before, so a difference in time is
  // the cost of the bias or of relu; sigmoid replaces relu in the last.
  const auto add_fully_connected = [](const char* name, auto... arguments) {
    benchmark::RegisterBenchmark(name, run_fully_connected, arguments...);
  };
  add_fully_connected("fully_connected", false, VELTActivationFunctionIdentity);
  add_fully_connected("fully_connected/bias", true, VELTActivationFunctionIdentity);
  add_fully_connected("fully_connected/bias/relu", true, VELTActivationFunctionReLU);
  add_fully_connected("fully_connected/bias/sigmoid", true, VELTActivationFunctionSigmoid);
  return true;
}();

}  // namespace
}  // namespace velt
