// From a program's text to its graph. Ten times the operations may take twelve times as long at most: compare the time
// per operation of 10,000 and of 100,000. `memory` is the most that is taken at a time, as a multiple of the text and
// the graph together; it should stay below 3.
#include "platform/qef/library_opsets.h"
#include "platform/qef/qef.h"

#include <velt/velt.hpp>

#include <benchmark/benchmark.h>

#include <malloc.h>

#include <cstdlib>
#include <fstream>
#include <random>
#include <string>

namespace {

// Each operation uses values from close by, as networks do.
std::string small_operations(int64_t count) {
  std::mt19937 random(1);
  std::string text = "qef 1\n\nfunction main(h0: fp32[16, 64]) opset tza18 {\n";
  const auto recent = [&](int64_t i) {
    return "h" + std::to_string(i - 1 - static_cast<int64_t>(random() % std::min<int64_t>(i, 20)));
  };
  for (int64_t i = 1; i <= count; ++i) {
    text += "    h" + std::to_string(i);
    switch (i % 4) {
      case 0: text += " = add(x: " + recent(i) + ", y: h" + std::to_string(i - 1) + ")\n"; break;
      case 1: text += " = relu(x: h" + std::to_string(i - 1) + ")\n"; break;
      case 2: text += " = mul(x: h" + std::to_string(i - 1) + ", y: " + recent(i) + ")\n"; break;
      case 3: text += " = maximum(x: h" + std::to_string(i - 1) + ", y: 0.5)\n"; break;
    }
  }
  return text + "    return h" + std::to_string(count) + "\n}\n";
}

// A line of /proc/self/status in bytes.
double memory_status(const std::string& name) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(name)) return 1024 * std::atof(line.c_str() + name.size() + 1);
  return 0;
}

// The graph's size; 0 after a failure.
size_t compile(const std::string& text) {
  const auto context = QEF::QEFContext::Make();
  velt::RegisterOpsets(*context);
  const auto options = QEF::ParserOptions::Make();
  auto program = QEF::Text::ParseProgram(context, *options, text);
  if (!program) return 0;
  const velt_graph_t graph = velt::GraphCompile(std::move(program), "main", {});
  std::free(const_cast<void*>(graph.data));
  return graph.size;
}

void CompileText(benchmark::State& state) {
  const std::string text = small_operations(state.range(0));
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;            // the peak starts anew
  const double before = memory_status("VmRSS");
  const size_t size = compile(text);
  if (size == 0) return state.SkipWithError("failed");
  state.counters["memory"] = (memory_status("VmHWM") - before) / double(text.size() + size);

  for (auto _ : state) compile(text);
  state.counters["per_operation"] = benchmark::Counter(
      double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(CompileText)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
