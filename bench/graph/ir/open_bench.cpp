// Opening a graph takes one pass over its records, whatever the size of its weights. Writing a graph should take as
// long as copying its weights.
#include "tests/support/hand_made_graph.h"

#include <benchmark/benchmark.h>
#include <sys/mman.h>

using namespace velt;
using namespace velt::test;

namespace {

// Weights that are never written, so that their pages aren't allocated.
class UnwrittenWeights : public IR::gen::DataSource {
 public:
  bool read_into(std::span<std::byte>) const override { return true; }
  uint64_t hash() const override { return 0; }
  bool equals(const DataSource& other) const override { return this == &other; }
};

// Builds a chain of operations, each of which has a constant. All intermediate tensors share the same memory.
void make_chain(HandMadeGraph& graph, int64_t operations, int64_t weight_bytes,
                std::shared_ptr<const IR::gen::DataSource> data = nullptr) {
  auto* last = graph.input("x", VELTDataTypeFloat32, {64});
  for (int64_t i = 0; i < operations; ++i) {
    auto* weight = graph.constant(VELTDataTypeInt8, {weight_bytes}, {});
    weight->data = data ? data : std::make_shared<UnwrittenWeights>();
    auto* next = i + 1 < operations ? graph.intermediate(VELTDataTypeFloat32, {64})
                                    : graph.output("z", VELTDataTypeFloat32, {64});
    graph.call(0x7fff, std::array<uint64_t, 4>{}, {next}, {last, weight});
    last = next;
  }
  graph.finalize_builder();
}

void OpenGraph(benchmark::State& state) {
  HandMadeGraph graph;
  make_chain(graph, state.range(0), state.range(1) / state.range(0));
  IR::gen::GraphWriter writer(graph.builder, false);
  const uint64_t size = writer.compute_max_size()->graph;
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  auto* image = static_cast<std::byte*>(memory);
  writer.write(image, nullptr);
  auto& header = *reinterpret_cast<IR::SerializedHeader*>(image);
  reinterpret_cast<IR::SerializedFunction*>(image + header.function_offset)->workspace_size = 256;
  IR::gen::mark_graph_complete(image);
  for (auto _ : state) {
    GraphView view;
    init_graph_view(view, image, size);
    if (view.status != ViewStatus::valid) state.SkipWithError("refused");
  }
  munmap(memory, size);
}
BENCHMARK(OpenGraph)->Args({10'000, 1 << 20})->Args({10'000, int64_t{2} << 30})->Unit(benchmark::kMillisecond);

// Writes a graph with 256 MB of weights into memory. `CopyWeights` copies as many bytes.
void WriteGraph(benchmark::State& state) {
  const auto data = std::make_shared<Bytes>(std::vector<std::byte>(4 << 20, std::byte{1}));
  HandMadeGraph graph;
  graph.builder.deduplication_mode = 0;
  make_chain(graph, 64, 4 << 20, data);
  IR::gen::GraphWriter writer(graph.builder, false);
  const uint64_t size = writer.compute_max_size()->graph;
  std::vector<std::byte> image(size);
  for (auto _ : state) writer.write(image.data(), nullptr);
  state.SetBytesProcessed(int64_t(state.iterations() * size));
}
BENCHMARK(WriteGraph)->Unit(benchmark::kMillisecond);

void CopyWeights(benchmark::State& state) {
  std::vector<std::byte> from(4 << 20, std::byte{1}), to(256 << 20);
  for (auto _ : state)
    for (size_t offset = 0; offset < to.size(); offset += from.size())
      std::memcpy(to.data() + offset, from.data(), from.size());
  state.SetBytesProcessed(int64_t(state.iterations() * to.size()));
}
BENCHMARK(CopyWeights)->Unit(benchmark::kMillisecond);

}  // namespace
