// Gradients of single-threaded arithmetic functions. `single`: the second input is one element that is broadcast, so
// its gradient is a sum.
#include "bench/support/arrays.h"
#include "kernels/arithmetic/arithmetic.h"

namespace velt {
namespace {

using namespace bench;

// For each element, two inputs and the gradient of the output are read, and two gradients are
// written, hence five times the element size.
template <class T> void run_binary(benchmark::State& state, uint32_t code, bool is_single_element) {
  // Bounds of 0.5 and 2 keep the inputs positive. The gradient of pow for its exponent, a^b *
  // ln(a), needs a positive base.
  const array<T> a(in_cache, 0.5f, 2), b(in_cache, 0.5f, 2), y_delta(in_cache, -1, 1), a_delta(in_cache, 0, 0),
      b_delta(in_cache, 0, 0);
  // The mode of the second gradient is spelled out only to reach the flag after it; the first one
  // keeps the defaults of both.
  const gradient gradients[] = {{a_delta.data.get()}, {b_delta.data.get(), gradient_mode::store, is_single_element}};
  const void* in[] = {a.data.get(), b.data.get()};
  const arithmetic_backward_kernel* kernel = get_binary_arithmetic_backward_kernel(data_type_of<T>, code);
  for (auto _ : state) {
    kernel->compute_gradients(gradients, in, y_delta.data.get(), in_cache);
    benchmark::ClobberMemory();
  }
  report_throughput(state, in_cache, 5 * sizeof(T));
}

// With one input, only x, y_delta and x_delta are touched: three elements, or 12 bytes for fp32.
template <class T> void run_unary(benchmark::State& state, uint32_t code) {
  const array<T> x(in_cache, 0.5f, 2), y_delta(in_cache, -1, 1), x_delta(in_cache, 0, 0);
  const gradient x_gradient{x_delta.data.get()};
  const void* in[] = {x.data.get()};
  const arithmetic_backward_kernel* kernel = get_unary_arithmetic_backward_kernel(data_type_of<T>, code, false);
  for (auto _ : state) {
    kernel->compute_gradients(&x_gradient, in, y_delta.data.get(), in_cache);
    benchmark::ClobberMemory();
  }
  report_throughput(state, in_cache, 3 * sizeof(T));
}

const bool registered = [] {
  // The first of `arguments` is the function to run, and the rest are passed to it after the
  // state. This way the same helper serves run_binary, which takes a code and a flag, and
  // run_unary, which takes only a code.
  const auto add_benchmark = [](const char* name, auto... arguments) {
    benchmark::RegisterBenchmark(name, arguments...);
  };
  add_benchmark("backward/mul/fp32", run_binary<float>, VELTArithmeticMul, false);
  add_benchmark("backward/mul/fp16", run_binary<half>, VELTArithmeticMul, false);
  add_benchmark("backward/mul/bf16", run_binary<bf16>, VELTArithmeticMul, false);
  add_benchmark("backward/mul/fp32/single", run_binary<float>, VELTArithmeticMul, true);
  add_benchmark("backward/pow/fp32", run_binary<float>, VELTArithmeticPow, false);
  add_benchmark("backward/square/fp32", run_unary<float>, VELTArithmeticSquare);
  add_benchmark("backward/sin/fp32", run_unary<float>, VELTArithmeticSin);
  add_benchmark("backward/tanh/fp32", run_unary<float>, VELTArithmeticTanh);
  add_benchmark("backward/tanh/fp16", run_unary<half>, VELTArithmeticTanh);
  return true;
}();

}  // namespace
}  // namespace velt
