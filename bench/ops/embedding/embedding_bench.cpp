// Rows of a dictionary that no cache holds: looked up beside one memcpy for each, and trained.
#include "bench/support/arrays.h"
#include "tests/support/descriptors.h"

#include <velt/velt.h>

#include <vector>

namespace velt::bench {
namespace {

using test::shaped;

constexpr size_t row_count = size_t{1} << 20, width = 64, batch = 16384;

struct Dictionary {
  array<float> table{row_count * width, -1, 1}, items{batch * width, -1, 1};
  std::vector<int32_t> in = std::vector<int32_t>(batch);
  embedding_layer_parameters layer{};
  std::mt19937 random{1};

  Dictionary() {
    layer.i_desc = shaped(VELTDataLayoutVector, {batch}, VELTDataTypeInt32);
    layer.o_desc = shaped(VELTDataLayout2DLastMajor, {width, batch}, VELTDataTypeFloat32, items.data.get());
    layer.dictionary = shaped(VELTDataLayout2DLastMajor, {width, row_count}, VELTDataTypeFloat32, table.data.get());
    layer.padding_index = -1;
  }
  // Other rows each time, while nobody measures.
  void draw(benchmark::State& state) {
    state.PauseTiming();
    for (int32_t& index : in) index = static_cast<int32_t>(random() % row_count);
    state.ResumeTiming();
  }
};

void copy_rows(benchmark::State& state) {
  Dictionary d;
  for (auto _ : state) {
    d.draw(state);
    for (size_t i = 0; i < batch; ++i)
      std::memcpy(&d.items.data[i * width], &d.table.data[static_cast<size_t>(d.in[i]) * width], width * sizeof(float));
    benchmark::ClobberMemory();
  }
  count(state, batch, 2 * width * sizeof(float));
}
BENCHMARK(copy_rows);

void look_up_rows(benchmark::State& state) {
  Dictionary d;
  const VELTFilter filter = VELTFilterCreateLayerEmbedding(&d.layer, nullptr);
  for (auto _ : state) {
    d.draw(state);
    VELTFilterApplyBatch(filter, 1, d.in.data(), 0, d.items.data.get(), 0);
  }
  VELTFilterDestroy(filter);
  count(state, batch, 2 * width * sizeof(float));
}
BENCHMARK(look_up_rows);

// A row and two moments are read and written, and the gradient is read.
void adam_step_on_rows(benchmark::State& state) {
  Dictionary d;
  const optimizer_adam_fields fields = {0.001f, 0.9f, 0.999f, 0, 1e-8f, 1, 0, false, 0, 0, 0};
  const VELTFilter filter = VELTFilterCreateLayerSparseEmbedding(&d.layer, 2, &fields, nullptr);
  sparse_tensor gradient{};
  gradient.count = batch;
  gradient.indices = shaped(VELTDataLayoutVector, {1}, VELTDataTypeInt32, d.in.data());
  gradient.indices_stride = 1;
  gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeFloat32, d.items.data.get());
  gradient.values_stride = width;
  for (auto _ : state) {
    d.draw(state);
    VELTSparseEmbeddingOptimizerStep(filter, &gradient, nullptr);
  }
  VELTFilterDestroy(filter);
  count(state, batch, 7 * width * sizeof(float));
}
BENCHMARK(adam_step_on_rows);

}  // namespace
}  // namespace velt::bench
