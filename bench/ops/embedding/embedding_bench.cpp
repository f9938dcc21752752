// Looks up and trains rows of an embedding table that is larger than all caches, compared with a memcpy of each row.
#include "bench/support/arrays.h"
#include "tests/support/descriptors.h"

#include <velt/velt.h>

#include <vector>

namespace velt::bench {
namespace {

using test::shaped;

constexpr size_t row_count = size_t{1} << 20, width = 64, batch = 16384;

struct EmbeddingTable {
  array<float> table{row_count * width, -1, 1}, rows{batch * width, -1, 1};
  std::vector<int32_t> indices = std::vector<int32_t>(batch);
  embedding_layer_parameters layer{};
  std::mt19937 random{1};

  EmbeddingTable() {
    layer.i_desc = shaped(VELTDataLayoutVector, {batch}, VELTDataTypeInt32);
    layer.o_desc = shaped(VELTDataLayout2DLastMajor, {width, batch}, VELTDataTypeFloat32, rows.data.get());
    layer.dictionary = shaped(VELTDataLayout2DLastMajor, {width, row_count}, VELTDataTypeFloat32, table.data.get());
    layer.padding_index = -1;
  }
  // Draws new indices while the timer is paused, so that the rows aren't cached.
  void draw_indices(benchmark::State& state) {
    state.PauseTiming();
    for (int32_t& index : indices) index = static_cast<int32_t>(random() % row_count);
    state.ResumeTiming();
  }
};

void copy_rows(benchmark::State& state) {
  EmbeddingTable embedding;
  for (auto _ : state) {
    embedding.draw_indices(state);
    for (size_t i = 0; i < batch; ++i)
      std::memcpy(&embedding.rows.data[i * width],
                  &embedding.table.data[static_cast<size_t>(embedding.indices[i]) * width], width * sizeof(float));
    benchmark::ClobberMemory();
  }
  report_throughput(state, batch, 2 * width * sizeof(float));
}
BENCHMARK(copy_rows);

void look_up_rows(benchmark::State& state) {
  EmbeddingTable embedding;
  const VELTFilter filter = VELTFilterCreateLayerEmbedding(&embedding.layer, nullptr);
  for (auto _ : state) {
    embedding.draw_indices(state);
    VELTFilterApplyBatch(filter, 1, embedding.indices.data(), 0, embedding.rows.data.get(), 0);
  }
  VELTFilterDestroy(filter);
  report_throughput(state, batch, 2 * width * sizeof(float));
}
BENCHMARK(look_up_rows);

// For each element, the optimizer reads and writes the weight and two moments, and reads the gradient.
void adam_step_on_rows(benchmark::State& state) {
  EmbeddingTable embedding;
  const optimizer_adam_fields fields = {0.001f, 0.9f, 0.999f, 0, 1e-8f, 1, 0, false, 0, 0, 0};
  const VELTFilter filter = VELTFilterCreateLayerSparseEmbedding(&embedding.layer, 2, &fields, nullptr);
  sparse_tensor gradient{};
  gradient.count = batch;
  gradient.indices = shaped(VELTDataLayoutVector, {1}, VELTDataTypeInt32, embedding.indices.data());
  gradient.indices_stride = 1;
  gradient.values = shaped(VELTDataLayout1DLastMajor, {width}, VELTDataTypeFloat32, embedding.rows.data.get());
  gradient.values_stride = width;
  for (auto _ : state) {
    embedding.draw_indices(state);
    VELTSparseEmbeddingOptimizerStep(filter, &gradient, nullptr);
  }
  VELTFilterDestroy(filter);
  report_throughput(state, batch, 7 * width * sizeof(float));
}
BENCHMARK(adam_step_on_rows);

}  // namespace
}  // namespace velt::bench
