// Fully connected layers with sparse weights, compared with dense layers for the same rows and threads. About nine
// tenths of the 4096 x 4096 weights are zero.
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

struct weight_format {
  const char* name;
  VELTDataType type;
  size_t group_size, nonzeros_per_group;             // nonzero weights in each group of adjacent inputs; group size 0:
                                                     // a random tenth of all weights
};
constexpr weight_format weight_formats[] = {{"fp32", VELTDataTypeFloat32, 0, 0},
                                            {"fp16", VELTDataTypeFloat16, 0, 0},
                                            {"fp16 14:16", VELTDataTypeFloat16, 16, 2}};

struct operands {
  std::vector<float> x, y;
  std::vector<char> w;
  VELTNDArrayDescriptor dense{}, sparse{};

  // Four bytes per weight suffice for fp32, and fp16 uses the first half. The vector starts out as
  // zeros, which the code below relies on: it stores just the nonzero weights.
  operands(const weight_format& format, size_t rows) : x(k * rows, 0.5f), y(neurons * rows), w(k * neurons * 4) {
    std::mt19937 random(1);
    const auto set_weight = [&](size_t i) {
      if (format.type == VELTDataTypeFloat32) reinterpret_cast<float*>(w.data())[i] = 0.25f;
      else reinterpret_cast<half*>(w.data())[i] = to_half(0.25f);
    };
    // A group size of 0 must take the first branch, since the other one would divide by zero. For
    // 2 nonzero weights in 16, the second branch sets one weight at a random place in each run of
    // 8, so an eighth of the weights is nonzero.
    if (format.group_size == 0)
      for (size_t i = 0; i < k * neurons; ++i) random() % 10 == 0 ? set_weight(i) : void();
    else
      for (size_t i = 0; i < k * neurons; i += format.group_size / format.nonzeros_per_group)
        set_weight(i + random() % (format.group_size / format.nonzeros_per_group));
    dense.layout = VELTDataLayoutRowMajorMatrix;
    dense.size[0] = k;
    dense.size[1] = neurons;
    dense.data = w.data();
    dense.data_type = format.type;
    filter_parameters parameters{};
    parameters.flags = 0x300000;
    // Must follow the loops above, because it encodes the weights as they are at this point. The
    // result goes to `sparse`, whose data the destructor frees.
    if (sparsify_weights(&dense, &sparse, {.batch_size = 1, .parameters = &parameters}) != 0) std::abort();
  }
  ~operands() { std::free(sparse.data); }
};

// Elements along `inner` are adjacent, and consecutive rows are `inner` elements apart. For the
// weights, the inputs of one neuron are thus contiguous.
view make_matrix(void* data, VELTDataType type, size_t inner, size_t outer) {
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

enum class layer_kind { dense, sparse, fp16_sums };

void measure_layer(benchmark::State& state, const weight_format& format, size_t rows, layer_kind layer,
                   size_t threads) {
  // The weights are generated and encoded before the loop, outside the measured time.
  operands tensors(format, rows);
  const view x = make_matrix(tensors.x.data(), VELTDataTypeFloat32, k, rows),
             y = make_matrix(tensors.y.data(), VELTDataTypeFloat32, neurons, rows),
             w = make_matrix(tensors.w.data(), format.type, k, neurons);
  for (auto _ : state) {
    if (layer == layer_kind::dense) fully_connected(x, w, {}, y, {}, threads);
    else
      sparse_fully_connected(x, encoded_weights_span(tensors.sparse.data), {}, y, {}, layer == layer_kind::fp16_sums,
                             threads);
    // Makes the compiler treat the output as read, so that it can't drop the stores.
    benchmark::ClobberMemory();
  }
  // Dense weights take 67,108,864 bytes in fp32 and half of that in fp16. For sparse weights, the
  // size is taken from the first stride of the encoded descriptor.
  state.counters["weight bytes"] = layer == layer_kind::dense ? double(k * neurons * element_bytes(format.type))
                                                              : double(tensors.sparse.stride[0]);
}

[[maybe_unused]] const bool registered = [] {
  // A thread count of 0 stands for all threads, as the title below shows.
  for (const size_t threads : {size_t{1}, size_t{0}})
    for (const size_t rows : {1, 8, 64})
      for (const weight_format& format : weight_formats)
        for (const auto& [name, layer] : {std::pair{"dense", layer_kind::dense}, {"sparse", layer_kind::sparse},
                                          {"narrow", layer_kind::fp16_sums}}) {
          // This leaves two layers for fp32 and three for each of the two fp16 formats, so 8 for
          // each number of rows and threads, and 48 in total.
          if (layer == layer_kind::fp16_sums && format.type == VELTDataTypeFloat32) continue;
          const std::string title = std::string(threads == 1 ? "one thread/" : "all threads/") + std::to_string(rows) +
                                    " rows/" + format.name + "/" + name;
          // The function runs long after this loop ends. The reference to `format` stays valid
          // because it refers to an element of a constant array with static lifetime; the other
          // variables are copied.
          benchmark::RegisterBenchmark(title.c_str(), [=, &format](benchmark::State& state) {
            measure_layer(state, format, rows, layer, threads);
          })->Unit(benchmark::kMicrosecond)->UseRealTime();
        }
  return true;
}();

}  // namespace
}  // namespace velt
