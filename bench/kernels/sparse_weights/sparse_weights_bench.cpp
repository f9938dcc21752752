// Layers with sparse weights beside our dense ones, for as many rows and with as many threads: 4096 x 4096 weights, of
// which nine tenths are zero.
#include "foundation/element.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/sparse_weights/sparse_weights.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <string>
#include <vector>

namespace velt {
namespace {

constexpr size_t k = 4096, neurons = 4096;

struct weights {
  const char* name;
  VELTDataType type;
  size_t group, slots;                               // so many weights in each group of inputs; else at random
};
constexpr weights kinds[] = {{"fp32", VELTDataTypeFloat32, 0, 0},
                             {"fp16", VELTDataTypeFloat16, 0, 0},
                             {"fp16 14:16", VELTDataTypeFloat16, 16, 2}};

struct operands {
  std::vector<float> x, y;
  std::vector<char> w;
  VELTNDArrayDescriptor dense{}, sparse{};

  operands(const weights& kind, size_t rows) : x(k * rows, 0.5f), y(neurons * rows), w(k * neurons * 4) {
    std::mt19937 random(1);
    const auto set = [&](size_t i) {
      if (kind.type == VELTDataTypeFloat32) reinterpret_cast<float*>(w.data())[i] = 0.25f;
      else reinterpret_cast<half*>(w.data())[i] = to_half(0.25f);
    };
    if (kind.group == 0)
      for (size_t i = 0; i < k * neurons; ++i) random() % 10 == 0 ? set(i) : void();
    else
      for (size_t i = 0; i < k * neurons; i += kind.group / kind.slots) set(i + random() % (kind.group / kind.slots));
    dense.layout = VELTDataLayoutRowMajorMatrix;
    dense.size[0] = k;
    dense.size[1] = neurons;
    dense.data = w.data();
    dense.data_type = kind.type;
    filter_parameters parameters{};
    parameters.flags = 0x300000;
    if (sparsify_weights(&dense, &sparse, {.batch_size = 1, .parameters = &parameters}) != 0) std::abort();
  }
  ~operands() { std::free(sparse.data); }
};

view matrix_of(void* data, VELTDataType type, size_t inner, size_t outer) {
  view v;
  v.rank = 2;
  v.size[0] = inner;
  v.size[1] = outer;
  v.stride[0] = 1;
  v.stride[1] = static_cast<ptrdiff_t>(inner);
  v.data = data;
  v.data_type = type;
  return v;
}

enum class layer { dense, sparse, narrow };

void compute(benchmark::State& state, const weights& kind, size_t rows, layer as, size_t threads) {
  operands of(kind, rows);
  const view x = matrix_of(of.x.data(), VELTDataTypeFloat32, k, rows),
             y = matrix_of(of.y.data(), VELTDataTypeFloat32, neurons, rows),
             w = matrix_of(of.w.data(), kind.type, k, neurons);
  for (auto _ : state) {
    if (as == layer::dense) fully_connected(x, w, {}, y, {}, threads);
    else sparse_fully_connected(x, sparse_weights_at(of.sparse.data), {}, y, {}, as == layer::narrow, threads);
    benchmark::ClobberMemory();
  }
  state.counters["weight bytes"] = as == layer::dense ? double(k * neurons * element_bytes(kind.type))
                                                      : double(of.sparse.stride[0]);
}

[[maybe_unused]] const bool registered = [] {
  for (const size_t threads : {size_t{1}, size_t{0}})
    for (const size_t rows : {1, 8, 64})
      for (const weights& kind : kinds)
        for (const auto& [name, as] :
             {std::pair{"dense", layer::dense}, {"sparse", layer::sparse}, {"narrow", layer::narrow}}) {
          if (as == layer::narrow && kind.type == VELTDataTypeFloat32) continue;
          const std::string title = std::string(threads == 1 ? "one thread/" : "all threads/") + std::to_string(rows) +
                                    " rows/" + kind.name + "/" + name;
          benchmark::RegisterBenchmark(title.c_str(), [=, &kind](benchmark::State& state) {
            compute(state, kind, rows, as, threads);
          })->Unit(benchmark::kMicrosecond)->UseRealTime();
        }
  return true;
}();

}  // namespace
}  // namespace velt
