// Gradients of arithmetic functions, single-threaded. `single`: one input stands still, and its gradient is a sum.
#include "bench/support/arrays.h"
#include "kernels/arithmetic/arithmetic.h"

namespace velt {
namespace {

using namespace bench;

template <class T> void binary(benchmark::State& state, uint32_t code, bool single) {
  const array<T> a(in_cache, 0.5f, 2), b(in_cache, 0.5f, 2), d(in_cache, -1, 1), a_delta(in_cache, 0, 0),
      b_delta(in_cache, 0, 0);
  const gradient g[] = {{a_delta.data.get()}, {b_delta.data.get(), gradient_mode::store, single}};
  const void* in[] = {a.data.get(), b.data.get()};
  const arithmetic_backward_kernel* kernel = get_binary_arithmetic_backward_kernel(data_type_of<T>, code);
  for (auto _ : state) {
    kernel->run(g, in, d.data.get(), in_cache);
    benchmark::ClobberMemory();
  }
  count(state, in_cache, 5 * sizeof(T));
}

template <class T> void unary(benchmark::State& state, uint32_t code) {
  const array<T> x(in_cache, 0.5f, 2), d(in_cache, -1, 1), x_delta(in_cache, 0, 0);
  const gradient g{x_delta.data.get()};
  const void* in[] = {x.data.get()};
  const arithmetic_backward_kernel* kernel = get_unary_arithmetic_backward_kernel(data_type_of<T>, code, false);
  for (auto _ : state) {
    kernel->run(&g, in, d.data.get(), in_cache);
    benchmark::ClobberMemory();
  }
  count(state, in_cache, 3 * sizeof(T));
}

const bool registered = [] {
  const auto add = [](const char* name, auto... arguments) { benchmark::RegisterBenchmark(name, arguments...); };
  add("backward/mul/fp32", binary<float>, VELTArithmeticMul, false);
  add("backward/mul/fp16", binary<half>, VELTArithmeticMul, false);
  add("backward/mul/bf16", binary<bf16>, VELTArithmeticMul, false);
  add("backward/mul/fp32/single", binary<float>, VELTArithmeticMul, true);
  add("backward/pow/fp32", binary<float>, VELTArithmeticPow, false);
  add("backward/square/fp32", unary<float>, VELTArithmeticSquare);
  add("backward/sin/fp32", unary<float>, VELTArithmeticSin);
  add("backward/tanh/fp32", unary<float>, VELTArithmeticTanh);
  add("backward/tanh/fp16", unary<half>, VELTArithmeticTanh);
  return true;
}();

}  // namespace
}  // namespace velt
