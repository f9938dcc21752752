// Whole networks, once on one thread and once on eight. Beside the time of a run:
//   of_layers   the run's time, divided by the sum of what its operations take when each runs alone, again and again;
//               where no cache holds all weights, they come from memory each time, as they do when the network runs
//   planned_MB  memory planned for what lies between the operations, and alive_MB the most that is in use at once
//   compile_s   a compilation in memory
// With VELT_BENCH_OPERATIONS=1 in the environment it also prints the least time of every operation among the others,
// when it runs alone, and what the best library takes for a convolution.
#include "bench/networks/beside_dnnl.h"
#include "graph/ir/access.h"
#include "graph/ir/kernel_row.h"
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
    with_context(context_, "networks", [&](GraphInternal& held) { return make_arguments(held); });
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

  // The sum of the least times of every operation, run several times before the next one begins.
  double layers_seconds(int runs) {
    std::vector<double> alone, among_others;
    for (int i = 0; i < runs; ++i) measure_operations(1, among_others);
    measure_operations(5, alone);
    if (std::getenv("VELT_BENCH_OPERATIONS")) print_operations(among_others, alone);
    return std::accumulate(alone.begin(), alone.end(), 0.0);
  }

  double alive_bytes() {
    double most = 0;
    with_context(context_, "networks", [&](GraphInternal& held) {
      std::map<uint64_t, std::pair<uint64_t, uint64_t>> uses;          // of each tensor: the first and the last one
      const auto [begin, end] = held.subgraphs[find_function(held, "main")->top_subgraph].operations();
      for (uint64_t i = begin; i < end; ++i)
        for (const IR::TensorId id : get_op_operands(held, held.operations[i])) {
          const IR::SerializedTensor* tensor = &get_tensor(held, id);
          while (tensor->id.storage() == IR::Storage::view) tensor = &get_tensor(held, tensor->target());
          if (tensor->id.storage() == IR::Storage::workspace)
            uses.try_emplace(tensor->id.index(), i, i).first->second.second = i;
        }
      for (uint64_t i = begin; i < end; ++i) {
        double alive = 0;
        for (const auto& [index, use] : uses)
          if (use.first <= i && i <= use.second)
            alive += static_cast<double>(get_tensor_byte_size(held, held.tensors[index]));
        most = std::max(most, alive);
      }
      return 0;
    });
    return most;
  }

  double compile_seconds = 0;

 private:
  const bool single_thread_;
  void print_operations(const std::vector<double>& among_others, const std::vector<double>& alone) {
    with_context(context_, "networks", [&](GraphInternal& held) {
      const auto [begin, end] = held.subgraphs[find_function(held, "main")->top_subgraph].operations();
      const auto all = held.operations.subspan(begin, end - begin);
      double ours = 0, theirs = 0;                             // for convolutions
      for (size_t i = 0; i < all.size(); ++i) {
        if (alone[i] == 0) continue;                           // it is a part of the one before
        const double beside = bench::dnnl_seconds(held, all.subspan(i), single_thread_);
        theirs += beside, ours += beside > 0 ? std::min(among_others[i], alone[i]) : 0;
        std::printf("%4zu %8.1f us, %8.1f alone, %8.1f dnnl: %s\n", i, among_others[i] * 1e6, alone[i] * 1e6,
                    beside * 1e6, get_kernel_name(all[i].kernel_id));
      }
      std::printf("convolutions %.1f ms, dnnl %.1f ms\n", ours * 1e3, theirs * 1e3);
      return 0;
    });
  }

  // Runs every operation, or those that are joined, several times in its place, and keeps the least time.
  void measure_operations(int times, std::vector<double>& least) {
    with_context(context_, "networks", [&](GraphInternal& held) {
      const IR::SerializedFunction& main = *find_function(held, "main");
      if (const int result = set_args(held, arguments_, main)) return result;
      std::span<std::byte> scratch;
      find_scratch(held, main, scratch);
      const auto [begin, end] = held.subgraphs[main.top_subgraph].operations();
      least.resize(end - begin, 1e9);
      for (size_t i = begin, done = 1; i < end; i += done)
        for (int time = 0; time < times; ++time) {
          if (times > 1) forget_weights(held, held.operations[i]);
          const OpCall call{held, held.operations[i], scratch};
          const KernelRow* const row = find_kernel(call.op.kernel_id);
          double& best = least[i - begin];
          best = std::min(best, seconds([&] {
            done = row && row->run_fused ? row->run_fused(call, held.operations.subspan(i + 1, end - i - 1)) : 0;
            if (done == 0) done = 1, execute_op(call, row);
          }));
          for (size_t k = 1; k < done; ++k) least[i - begin + k] = 0;
        }
      held.bound_arguments = {};
      return 0;
    });
  }

  // Takes constants and arguments of an operation out of the caches if those of the whole network don't fit there.
  void forget_weights(const GraphInternal& held, const IR::SerializedOperationV3& op) const {
    constexpr size_t largest_cache = size_t{64} << 20, line = 64;
    if (graph_.size < largest_cache) return;
    for (size_t i = op.output_count; i < op.output_count + op.input_count; ++i) {
      const IR::SerializedTensor& tensor = get_op_tensor(held, op, i);
      const IR::SerializedTensor* owner = &tensor;
      while (owner->id.storage() == IR::Storage::view) owner = &get_tensor(held, owner->target());
      const view v = make_tensor_shape_view(held, tensor);
      if (owner->id.storage() == IR::Storage::workspace) continue;
      const char* const data = static_cast<const char*>(get_tensor_data(held, tensor));
      for (size_t at = 0; at < spanned_elements(v).value_or(0) * element_bytes(v.data_type); at += line)
        _mm_clflush(data + at);
    }
    for (int i = 0; i < 100; ++i)                  // the other threads sleep by now
      parallel_apply(64, [](size_t) { _mm_mfence(); });
  }

  int make_arguments(GraphInternal& held) {
    const IR::SerializedFunction& main = *find_function(held, "main");
    for (uint64_t i = 0; i < main.output_count + main.input_count; ++i) {
      const int64_t bytes = get_tensor_byte_size(held, held.tensors[main.first_tensor + i]);
      memory_.emplace_back(static_cast<size_t>(bytes) / sizeof(float), 0.5f);
    }
    for (std::vector<float>& memory : memory_) arguments_.push_back({memory.data(), memory.size() * sizeof(float)});
    return 0;
  }

  velt_graph_t graph_;
  velt_graph_context_t context_;
  std::vector<std::vector<float>> memory_;
  std::vector<velt_graph_argument_t> arguments_;
};

using maker = std::function<networks::program(const networks::context&)>;

void run_network(benchmark::State& state, const maker& make, VELTDataType type, bool single_thread) {
  const auto context = QEF::QEFContext::Make();
  RegisterOpsets(*context);
  network net(make(context), type, single_thread);
  double least = 1e9;
  for (auto _ : state) {
    const double time = seconds([&] {
      if (net.run() != 0) state.SkipWithError("it failed");
    });
    least = std::min(least, time);
    state.SetIterationTime(time);
  }
  state.counters["least_ms"] = least * 1e3;
  state.counters["of_layers"] = least / net.layers_seconds(static_cast<int>(state.iterations()) / 2);
  state.counters["planned_MB"] = net.planned_bytes() * 1e-6;
  state.counters["alive_MB"] = net.alive_bytes() * 1e-6;
  state.counters["compile_s"] = net.compile_seconds;
}

const bool registered = [] {
  struct entry { const char* name; int runs; maker make; };
  const entry all[] = {
      {"residual", 100, [](const auto& c) { return networks::residual_images(c, 1, 224, 64, {3, 4, 6, 3}, 1000); }},
      {"mobile", 100, [](const auto& c) { return networks::mobile_images(c, 1, 224, 8, 1000); }},
      {"encoder", 100, [](const auto& c) { return networks::encoder(c, 128, 768, 12, 12); }},
      {"decoder", 100, [](const auto& c) { return networks::decoder_step(c, 512, 768, 12, 12, 32000); }},
      {"speech", 100, [](const auto& c) { return networks::speech(c, 200, 80, 512, 32); }},
      {"text", 100, [](const auto& c) { return networks::text_detector(c, 320, 16); }},
      {"segmentation", 10, [](const auto& c) { return networks::segmentation(c, 256, 64, 4, 21); }}};
  for (const auto& [name, runs, make] : all)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
      for (const bool single_thread : {true, false}) {
        const std::string title = std::string(name) + (type == VELTDataTypeFloat16 ? "/fp16" : "/fp32") +
                                  (single_thread ? "/one thread" : "/all threads");
        benchmark::RegisterBenchmark(
            title.c_str(), [=](benchmark::State& state) { run_network(state, make, type, single_thread); })
            ->UseManualTime()
            ->Iterations(runs)
            ->Unit(benchmark::kMillisecond);
      }
  return true;
}();

}  // namespace
}  // namespace velt
