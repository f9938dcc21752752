// Fully connected layers, compared with OpenBLAS. With few rows, the time depends on the bandwidth at which weights are
// read, so benchmarks report the bytes of weights per second, too. gemm_bench.cpp describes how to compare libraries.
#include "kernels/fully_connected/fully_connected.h"

#include <benchmark/benchmark.h>
#ifdef VELT_BENCH_OPENBLAS
#include <cblas.h>
// Measures products of input rows and a weight matrix for several sizes, weight types and weight
// layouts. A static initializer pairs each shape with one thread and with the number of hardware
// threads. The function for a library wraps its call in a lambda and hands it to a shared
// function, which owns the buffers, repeats the call and derives the rates. Both libraries
// therefore work on buffers of the same size and alignment. Only shapes with fp32 weights go to
// OpenBLAS.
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
  bool has_contiguous_neurons = false;               // whether weights are [K, N] instead of [N, K]
  VELTDataType type = VELTDataTypeFloat32;
};

constexpr shape shapes[] = {
    {"1 row", 4096, 4096, 1},
    {"1 row, weights [K, N]", 4096, 4096, 1, true},
    {"1 row, fp16 weights", 4096, 4096, 1, false, VELTDataTypeFloat16},
    {"1 row, int8", 4096, 4096, 1, false, VELTDataTypeInt8},
    {"1 row, few inputs", 32, 50000, 1},
    {"8 rows", 4096, 4096, 8},
    {"8 rows, weights [K, N]", 4096, 4096, 8, true},
    {"128 rows", 4096, 4096, 128},
    {"128 rows, int8", 4096, 4096, 128, false, VELTDataTypeInt8},
    {"small", 256, 64, 1},
};

// Floats that are aligned to 256 bytes, since the tensors of a graph are aligned, too.
struct aligned_floats {
  std::vector<float> storage;
  // The 64 extra floats leave room for the shift in data(), which is at most 63 floats. The
  // elements start as zeros.
  explicit aligned_floats(size_t n) : storage(n + 64) {}
  // Negating the address gives the distance to the next multiple of 256 bytes, modulo 256. An
  // address that ends in 0x10 needs 240 bytes, so the result starts 60 floats into the storage.
  float* data() { return storage.data() + (-reinterpret_cast<uintptr_t>(storage.data()) / sizeof(float) & 63); }
};

view make_matrix(aligned_floats& data, size_t inner, size_t outer, VELTDataType type, bool is_transposed = false) {
  view v;
  v.rank = 2;
  v.size[0] = inner;
  v.size[1] = outer;
  // The flag picks the dimension whose elements are adjacent, and the other one steps over a whole
  // line of them. With 32 x 50000 elements, the strides are {1, 32}, or {50000, 1} if transposed.
  v.stride[is_transposed] = 1;
  v.stride[!is_transposed] = static_cast<ptrdiff_t>(is_transposed ? outer : inner);
  v.data = data.data();
  v.data_type = type;
  return v;
}

template <class F> void measure(benchmark::State& state, const shape& s, F&& run_layer) {
  // Buffers have one float per element for narrower types as well, so fp16 and int8 matrices use
  // only the front of theirs.
  aligned_floats x(s.k * s.rows), w(s.k * s.neurons), y(s.neurons * s.rows);
  for (auto _ : state) {
    run_layer(x, w, y);
    benchmark::ClobberMemory();
  }
  const double weights = static_cast<double>(s.k * s.neurons);
  const auto rate = benchmark::Counter::kIsIterationInvariantRate;
  state.counters["flop/s"] = benchmark::Counter(2 * weights * static_cast<double>(s.rows), rate);
  // The low 12 bits of the data type are its width in bits. For 4096 x 4096 weights in fp32, this
  // is 67,108,864 bytes per iteration, however many rows there are.
  state.counters["weight byte/s"] = benchmark::Counter(weights * (s.type & 0xfff) / 8, rate);
}

void run_velt(benchmark::State& state, const shape& s, size_t threads) {
  // Inputs are int8 only together with int8 weights. Weights in fp16 still meet fp32 inputs, and
  // results are fp32 in all cases.
  const VELTDataType input_type = s.type == VELTDataTypeInt8 ? s.type : VELTDataType{VELTDataTypeFloat32};
  measure(state, s, [&](auto& x, auto& w, auto& y) {
    fully_connected(make_matrix(x, s.k, s.rows, input_type),
                    make_matrix(w, s.k, s.neurons, s.type, s.has_contiguous_neurons), {},
                    make_matrix(y, s.neurons, s.rows, VELTDataTypeFloat32), {}, threads);
  });
}

#ifdef VELT_BENCH_OPENBLAS
void run_openblas(benchmark::State& state, const shape& s, size_t threads) {
  openblas_set_num_threads(static_cast<int>(threads));
  const int k = static_cast<int>(s.k), n = static_cast<int>(s.neurons), m = static_cast<int>(s.rows);
  measure(state, s, [&](auto& x, auto& w, auto& y) {
    // In column-major terms, contiguous neurons make an n x k matrix that is used as it is, while
    // the default layout is k x n and needs the transposition. A single row becomes a
    // matrix-vector product. The factor 0 for y makes each call overwrite the last result.
    if (m == 1 && s.has_contiguous_neurons)
      cblas_sgemv(CblasColMajor, CblasNoTrans, n, k, 1, w.data(), n, x.data(), 1, 0, y.data(), 1);
    else if (m == 1) cblas_sgemv(CblasColMajor, CblasTrans, k, n, 1, w.data(), k, x.data(), 1, 0, y.data(), 1);
    else
      cblas_sgemm(CblasColMajor, s.has_contiguous_neurons ? CblasNoTrans : CblasTrans, CblasNoTrans, n, m, k, 1,
                  w.data(), s.has_contiguous_neurons ? n : k, x.data(), k, 0, y.data(), n);
  });
}
#endif

const bool registered = [] {
  for (const size_t threads : {size_t{1}, size_t{std::thread::hardware_concurrency()}})
    for (const shape& s : shapes) {
      const auto add_benchmark = [&](const char* library, auto run) {
        const std::string name = std::string(s.name) + "/" + library + "/threads:" + std::to_string(threads);
        benchmark::RegisterBenchmark(name.c_str(), run, s, threads)->UseRealTime()->Unit(benchmark::kMicrosecond);
      };
      add_benchmark("velt", run_velt);
#ifdef VELT_BENCH_OPENBLAS
      // The OpenBLAS functions used here take only floats, so shapes with other weight types have
      // no counterpart.
      if (s.type == VELTDataTypeFloat32) add_benchmark("openblas", run_openblas);
#endif
    }
  return true;
}();

}  // namespace
}  // namespace velt
