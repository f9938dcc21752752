// Fully connected layers beside OpenBLAS. What counts for few rows is how fast the weights arrive, so the rate of
// weight bytes stands beside that of operations. See gemm_bench.cpp for how to compare.
#include "kernels/fully_connected/fully_connected.h"

#include <benchmark/benchmark.h>
#ifdef VELT_BENCH_OPENBLAS
#include <cblas.h>
extern "C" void openblas_set_num_threads(int);
#endif

#include <string>
#include <thread>
#include <vector>

namespace velt {
namespace {

struct shape {
  const char* name;
  size_t k, neurons, rows;
  bool neurons_are_neighbours = false;               // weights [K, N]
  VELTDataType type = VELTDataTypeFloat32;
};

constexpr shape shapes[] = {
    {"1 row", 4096, 4096, 1},
    {"1 row, weights [K, N]", 4096, 4096, 1, true},
    {"1 row, fp16 weights", 4096, 4096, 1, false, VELTDataTypeFloat16},
    {"1 row, int8", 4096, 4096, 1, false, VELTDataTypeInt8},
    {"8 rows", 4096, 4096, 8},
    {"8 rows, weights [K, N]", 4096, 4096, 8, true},
    {"128 rows", 4096, 4096, 128},
    {"small", 256, 64, 1},
};

// Operands lie as those of a graph do.
struct aligned_floats {
  std::vector<float> memory;
  explicit aligned_floats(size_t n) : memory(n + 64) {}
  float* data() { return memory.data() + (-reinterpret_cast<uintptr_t>(memory.data()) / sizeof(float) & 63); }
};

view matrix_of(aligned_floats& data, size_t inner, size_t outer, VELTDataType type, bool swapped = false) {
  view v;
  v.rank = 2;
  v.size[0] = inner;
  v.size[1] = outer;
  v.stride[swapped] = 1;
  v.stride[!swapped] = static_cast<ptrdiff_t>(swapped ? outer : inner);
  v.data = data.data();
  v.data_type = type;
  return v;
}

template <class F> void measure(benchmark::State& state, const shape& s, F&& apply) {
  aligned_floats x(s.k * s.rows), w(s.k * s.neurons), y(s.neurons * s.rows);
  for (auto _ : state) {
    apply(x, w, y);
    benchmark::ClobberMemory();
  }
  const double weights = static_cast<double>(s.k * s.neurons);
  const auto rate = benchmark::Counter::kIsIterationInvariantRate;
  state.counters["flop/s"] = benchmark::Counter(2 * weights * static_cast<double>(s.rows), rate);
  state.counters["weight byte/s"] = benchmark::Counter(weights * (s.type & 0xfff) / 8, rate);
}

void velt_layer(benchmark::State& state, const shape& s, size_t threads) {
  const VELTDataType input = s.type == VELTDataTypeInt8 ? s.type : VELTDataType{VELTDataTypeFloat32};
  measure(state, s, [&](auto& x, auto& w, auto& y) {
    fully_connected(matrix_of(x, s.k, s.rows, input), matrix_of(w, s.k, s.neurons, s.type, s.neurons_are_neighbours),
                    {}, matrix_of(y, s.neurons, s.rows, VELTDataTypeFloat32), {}, threads);
  });
}

#ifdef VELT_BENCH_OPENBLAS
void openblas(benchmark::State& state, const shape& s, size_t threads) {
  openblas_set_num_threads(static_cast<int>(threads));
  const int k = static_cast<int>(s.k), n = static_cast<int>(s.neurons), m = static_cast<int>(s.rows);
  measure(state, s, [&](auto& x, auto& w, auto& y) {
    if (m == 1 && s.neurons_are_neighbours)
      cblas_sgemv(CblasColMajor, CblasNoTrans, n, k, 1, w.data(), n, x.data(), 1, 0, y.data(), 1);
    else if (m == 1) cblas_sgemv(CblasColMajor, CblasTrans, k, n, 1, w.data(), k, x.data(), 1, 0, y.data(), 1);
    else
      cblas_sgemm(CblasColMajor, s.neurons_are_neighbours ? CblasNoTrans : CblasTrans, CblasNoTrans, n, m, k, 1,
                  w.data(), s.neurons_are_neighbours ? n : k, x.data(), k, 0, y.data(), n);
  });
}
#endif

const bool registered = [] {
  for (const size_t threads : {size_t{1}, size_t{std::thread::hardware_concurrency()}})
    for (const shape& s : shapes) {
      const auto add = [&](const char* library, auto run) {
        const std::string name = std::string(s.name) + "/" + library + "/threads:" + std::to_string(threads);
        benchmark::RegisterBenchmark(name.c_str(), run, s, threads)->UseRealTime()->Unit(benchmark::kMicrosecond);
      };
      add("velt", velt_layer);
#ifdef VELT_BENCH_OPENBLAS
      if (s.type == VELTDataTypeFloat32) add("openblas", openblas);
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt
