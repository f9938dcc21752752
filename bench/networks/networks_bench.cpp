// Whole networks in fp32 and fp16, on one thread and on all. The counters are:
//   least_ms    minimum time of a run
//   of_layers   minimum time of a run, divided by the sum of the times of its operations, each of which is repeated
//               alone. If the weights exceed the caches, they are flushed before each repetition, so that they are
//               read from memory, as in a run of the network
//   planned_MB  memory that is planned for intermediate tensors
//   alive_MB    maximum size of the intermediate tensors that are live at the same time
//   compile_s   time to compile the network in memory
// If the environment has VELT_BENCH_OPERATIONS=1, prints the minimum time of each operation, within the network and
// alone, and the time of Debian's kernel library for deep learning for each convolution.
#include "bench/networks/beside_dnnl.h"
#include "graph/ir/access.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/entry.h"
#include "graph/runtime/run_operations.h"
#include "platform/parallel.h"
#include "tests/support/networks.h"

#include <velt/velt.hpp>

#include <benchmark/benchmark.h>

#include <immintrin.h>

#include <chrono>
#include <functional>
#include <map>
#include <numeric>

namespace velt {
namespace {

template <class F> double seconds(F&& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

class network {
 public:
  network(networks::program program, VELTDataType type, bool single_thread) : single_thread_(single_thread) {
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    if (type == VELTDataTypeFloat16) VELTGraphCompileOptionsSetDownconvertMode(options, type);
    VELTGraphCompileOptionsSetTargetSingleThread(options, single_thread);
    compile_seconds = seconds([&] { graph_ = GraphCompile(*program, "main", options); });
    VELTGraphCompileOptionsDestroy(options);
    context_ = VELTGraphContextMake(graph_);
    with_locked_context(context_, "networks", [&](GraphInternal& graph) { return make_arguments(graph); });
  }
  ~network() {
    VELTGraphContextDestroy_v2(context_);
    std::free(const_cast<void*>(graph_.data));
  }
  network(const network&) = delete;

  int run() {
    return VELTGraphContextExecute_v2(context_, "main", arguments_.size(), arguments_.data(), 0, nullptr);
  }
  double planned_bytes() const { return static_cast<double>(VELTGraphContextGetWorkspaceSize_v2(context_, "main")); }

  // Returns the sum of the minimum times of all operations, each of which is repeated before the next one runs.
  double sum_of_operation_seconds(int runs) {
    std::vector<double> alone_seconds, network_seconds;
    for (int i = 0; i < runs; ++i) measure_operations(1, network_seconds);
    measure_operations(5, alone_seconds);
    if (std::getenv("VELT_BENCH_OPERATIONS")) print_operations(network_seconds, alone_seconds);
    return std::accumulate(alone_seconds.begin(), alone_seconds.end(), 0.0);
  }

  double peak_live_bytes() {
    double peak = 0;
    with_locked_context(context_, "networks", [&](GraphInternal& graph) {
      // index of a tensor -> first and last operation that uses it
      std::map<uint64_t, std::pair<uint64_t, uint64_t>> lifetimes;
      const auto [begin, end] = graph.subgraphs[find_function(graph, "main")->top_subgraph].operations();
      for (uint64_t i = begin; i < end; ++i)
        for (const IR::TensorId id : get_op_operands(graph, graph.operations[i])) {
          const IR::SerializedTensor* tensor = &get_tensor(graph, id);
          while (tensor->id.storage() == IR::Storage::view) tensor = &get_tensor(graph, tensor->target());
          if (tensor->id.storage() == IR::Storage::workspace)
            lifetimes.try_emplace(tensor->id.index(), i, i).first->second.second = i;
        }
      for (uint64_t i = begin; i < end; ++i) {
        double live = 0;
        for (const auto& [index, lifetime] : lifetimes)
          if (lifetime.first <= i && i <= lifetime.second)
            live += static_cast<double>(get_tensor_byte_size(graph, graph.tensors[index]));
        peak = std::max(peak, live);
      }
      return 0;
    });
    return peak;
  }

  double compile_seconds = 0;

 private:
  const bool single_thread_;
  void print_operations(const std::vector<double>& network_seconds, const std::vector<double>& alone_seconds) {
    with_locked_context(context_, "networks", [&](GraphInternal& graph) {
      const auto [begin, end] = graph.subgraphs[find_function(graph, "main")->top_subgraph].operations();
      const auto operations = graph.operations.subspan(begin, end - begin);
      double velt_total = 0, dnnl_total = 0;                   // of all convolutions
      for (size_t i = 0; i < operations.size(); ++i) {
        if (alone_seconds[i] == 0) continue;                   // it was fused into an operation before it
        const double dnnl_seconds = bench::dnnl_seconds(graph, operations.subspan(i), single_thread_);
        dnnl_total += dnnl_seconds, velt_total += dnnl_seconds > 0 ? std::min(network_seconds[i], alone_seconds[i]) : 0;
        std::printf("%4zu %8.1f us, %8.1f alone, %8.1f dnnl: %s\n", i, network_seconds[i] * 1e6, alone_seconds[i] * 1e6,
                    dnnl_seconds * 1e6, get_kernel_name(operations[i].kernel_id));
      }
      std::printf("convolutions %.1f ms, dnnl %.1f ms\n", velt_total * 1e3, dnnl_total * 1e3);
      return 0;
    });
  }

  // Stores the minimum time of each operation over some repetitions. Operations that are fused count as the first one
  // of them; the others get 0.
  void measure_operations(int repetitions, std::vector<double>& min_seconds) {
    with_locked_context(context_, "networks", [&](GraphInternal& graph) {
      const IR::SerializedFunction& main = *find_function(graph, "main");
      if (const int result = set_args(graph, arguments_, main)) return result;
      std::span<std::byte> scratch;
      get_function_scratch(graph, main, scratch);
      const auto [begin, end] = graph.subgraphs[main.top_subgraph].operations();
      min_seconds.resize(end - begin, 1e9);
      for (size_t i = begin, operation_count = 1; i < end; i += operation_count)
        for (int repetition = 0; repetition < repetitions; ++repetition) {
          if (repetitions > 1) flush_weights(graph, graph.operations[i]);
          const OpCall call{graph, graph.operations[i], scratch};
          const KernelInfo* const row = find_kernel(call.op.kernel_id);
          double& best = min_seconds[i - begin];
          best = std::min(best, seconds([&] {
            operation_count =
                row && row->run_fused ? row->run_fused(call, graph.operations.subspan(i + 1, end - i - 1)) : 0;
            if (operation_count == 0) operation_count = 1, execute_op(call, row);
          }));
          for (size_t k = 1; k < operation_count; ++k) min_seconds[i - begin + k] = 0;
        }
      graph.bound_arguments = {};
      return 0;
    });
  }

  // Flushes the constants and arguments that an operation reads from the caches, if the graph is larger than the
  // caches.
  void flush_weights(const GraphInternal& graph, const IR::SerializedOperationV3& op) const {
    constexpr size_t largest_cache = size_t{64} << 20, line_size = 64;
    if (graph_.size < largest_cache) return;
    for (size_t i = op.output_count; i < op.output_count + op.input_count; ++i) {
      const IR::SerializedTensor& tensor = get_op_tensor(graph, op, i);
      const IR::SerializedTensor* owner = &tensor;
      while (owner->id.storage() == IR::Storage::view) owner = &get_tensor(graph, owner->target());
      const view v = make_tensor_shape_view(graph, tensor);
      if (owner->id.storage() == IR::Storage::workspace) continue;
      const char* const data = static_cast<const char*>(get_tensor_data(graph, tensor));
      for (size_t offset = 0; offset < spanned_elements(v).value_or(0) * element_bytes(v.data_type);
           offset += line_size)
        _mm_clflush(data + offset);
    }
    for (int i = 0; i < 100; ++i)                  // wakes up the other threads, which went to sleep during the flush
      parallel_apply(64, [](size_t) { _mm_mfence(); });
  }

  int make_arguments(GraphInternal& graph) {
    const IR::SerializedFunction& main = *find_function(graph, "main");
    for (uint64_t i = 0; i < main.output_count + main.input_count; ++i) {
      const int64_t bytes = get_tensor_byte_size(graph, graph.tensors[main.first_tensor + i]);
      argument_data_.emplace_back(static_cast<size_t>(bytes) / sizeof(float), 0.5f);
    }
    for (std::vector<float>& data : argument_data_) arguments_.push_back({data.data(), data.size() * sizeof(float)});
    return 0;
  }

  velt_graph_t graph_;
  velt_graph_context_t context_;
  std::vector<std::vector<float>> argument_data_;
  std::vector<velt_graph_argument_t> arguments_;
};

using network_maker = std::function<networks::program(const networks::context&)>;

void measure_network(benchmark::State& state, const network_maker& make, VELTDataType type, bool single_thread) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  network net(make(context), type, single_thread);
  double min_seconds = 1e9;
  for (auto _ : state) {
    const double time = seconds([&] {
      if (net.run() != 0) state.SkipWithError("it failed");
    });
    min_seconds = std::min(min_seconds, time);
    state.SetIterationTime(time);
  }
  state.counters["least_ms"] = min_seconds * 1e3;
  state.counters["of_layers"] = min_seconds / net.sum_of_operation_seconds(static_cast<int>(state.iterations()) / 2);
  state.counters["planned_MB"] = net.planned_bytes() * 1e-6;
  state.counters["alive_MB"] = net.peak_live_bytes() * 1e-6;
  state.counters["compile_s"] = net.compile_seconds;
}

const bool registered = [] {
  struct entry { const char* name; int runs; network_maker make; };
  const entry entries[] = {
      {"residual", 100, [](const auto& c) { return networks::residual_images(c, 1, 224, 64, {3, 4, 6, 3}, 1000); }},
      {"mobile", 100, [](const auto& c) { return networks::mobile_images(c, 1, 224, 8, 1000); }},
      {"encoder", 100, [](const auto& c) { return networks::encoder(c, 128, 768, 12, 12); }},
      {"decoder", 100, [](const auto& c) { return networks::decoder_step(c, 512, 768, 12, 12, 32000); }},
      {"speech", 100, [](const auto& c) { return networks::speech(c, 200, 80, 512, 32); }},
      {"text", 100, [](const auto& c) { return networks::text_detector(c, 320, 16); }},
      {"segmentation", 10, [](const auto& c) { return networks::segmentation(c, 256, 64, 4, 21); }}};
  for (const auto& [name, runs, make] : entries)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
      for (const bool single_thread : {true, false}) {
        const std::string title = std::string(name) + (type == VELTDataTypeFloat16 ? "/fp16" : "/fp32") +
                                  (single_thread ? "/one thread" : "/all threads");
        benchmark::RegisterBenchmark(
            title.c_str(), [=](benchmark::State& state) { measure_network(state, make, type, single_thread); })
            ->UseManualTime()
            ->Iterations(runs)
            ->Unit(benchmark::kMillisecond);
      }
  return true;
}();

}  // namespace
}  // namespace velt
