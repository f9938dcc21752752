// Compiles a program from its text to a graph. Compare the times per operation of 10,000 and 100,000 operations: the
// latter may be 1.2 times as long at most. `memory` is the peak memory of the compilation, divided by the size of text
// and graph. It should stay below 3.
#include "qef/library_opsets.h"

#include <velt/qef/text.h>
#include <velt/velt.hpp>

#include <benchmark/benchmark.h>

#include <malloc.h>

#include <cstdlib>
#include <fstream>
#include <random>
#include <string>

namespace {

// Text of the parameters, the operations, and the result of a program.
struct Program {
  std::string inputs, lines, result;
  std::string text() const {
    return "qef 1\n\nfunction main(" + inputs + ") opset tza18 {\n" + lines + "    return " + result + "\n}\n";
  }
};
using ProgramMaker = Program (*)(int64_t count);
std::string numbered_name(const char* name, int64_t i) { return name + std::to_string(i); }

// Each operation reads results of the last 20 operations, since distances in networks are short, too.
Program small_operations(int64_t count) {
  std::mt19937 random(1);
  std::string text;
  const auto recent_value = [&](int64_t i) {
    return numbered_name("h", i - 1 - static_cast<int64_t>(random() % std::min<int64_t>(i, 20)));
  };
  for (int64_t i = 1; i <= count; ++i) {
    const std::string last = numbered_name("h", i - 1);
    text += "    " + numbered_name("h", i);
    switch (i % 4) {
      case 0: text += " = add(x: " + recent_value(i) + ", y: " + last + ")\n"; break;
      case 1: text += " = relu(x: " + last + ")\n"; break;
      case 2: text += " = mul(x: " + last + ", y: " + recent_value(i) + ")\n"; break;
      case 3: text += " = maximum(x: " + last + ", y: 0.5)\n"; break;
    }
  }
  return {"h0: fp32[16, 64]", text, numbered_name("h", count)};
}

// Returns a program that repeats `lines`. "#" stands for the number of the repetition, and "@" for the number before
// it.
template <int64_t operations_per_repetition>
Program repeat_lines(int64_t count, const char* inputs, const char* first, const char* lines, const char* result) {
  std::string text = first;
  for (int64_t i = 1; i <= count / operations_per_repetition; ++i)
    for (const char* c = lines; *c; ++c) {
      if (*c == '#') text += std::to_string(i);
      else if (*c == '@') text += std::to_string(i - 1);
      else text += *c;
    }
  return {inputs, std::move(text), numbered_name(result, count / operations_per_repetition)};
}
Program linear_layers(int64_t count) {
  return repeat_lines<2>(count, "h0: fp32[16, 2]", "    const w = fp32[2, 2]{1, 2, 3, 4}\n",
                         "    l# = linear(x: h@, weight: w)\n    h# = relu(x: l#)\n", "h");
}
Program readers_of_one_tensor(int64_t count) {
  return repeat_lines<2>(count, "x: fp32[16, 8], s0: fp32[16, 8]", "",
                         "    r# = relu(x: x)\n    s# = add(x: s@, y: r#)\n", "s");
}
Program states(int64_t count) {
  return repeat_lines<4>(count, "x: fp32[16, 8], s: state(fp32[16, 8])", "",
                         "    r# = read_state(input: s)\n    a# = add(x: r#, y: x)\n    b# = relu(x: a#)\n"
                         "    write_state(input: s, data: b#)\n", "b");
}
Program conditionals(int64_t count) {
  return repeat_lines<5>(count, "p: bool, x: fp32[16, 8], h0: fp32[16, 8]", "",
                         "    h# = cond(pred: p) do { a = add(x: h@, y: x) b = relu(x: a) return b }"
                         " do { c = mul(x: h@, y: x) d = tanh(x: c) return d }\n", "h");
}
Program reshapes(int64_t count) {
  return repeat_lines<4>(count, "h0: fp32[16, 8]", "",
                         "    a# = reshape(x: h@, shape: [8, 16])\n    b# = relu(x: a#)\n"
                         "    c# = reshape(x: b#, shape: [16, 8])\n    h# = relu(x: c#)\n", "h");
}
Program joins(int64_t count) {
  return repeat_lines<2>(count, "x: fp32[16, 8], h0: fp32[16, 8]", "",
                         "    c# = concat(values: (h@, x), axis: 0)\n"
                         "    h# = slice_by_index(x: c#, begin: [8, 0], end: [24, 8])\n", "h");
}

// Returns a size from /proc/self/status, in bytes.
double read_memory_status(const std::string& name) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(name)) return 1024 * std::atof(line.c_str() + name.size() + 1);
  return 0;
}

// Returns the size of the graph in bytes, or 0 after an error.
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

void CompileText(benchmark::State& state, ProgramMaker make_program) {
  const std::string text = make_program(state.range(0)).text();
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;            // resets the peak, VmHWM
  const double memory_before = read_memory_status("VmRSS");
  const size_t size = compile(text);
  if (size == 0) return state.SkipWithError("failed");
  state.counters["memory"] = (read_memory_status("VmHWM") - memory_before) / double(text.size() + size);

  for (auto _ : state) compile(text);
  state.counters["per_operation"] = benchmark::Counter(
      double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
#define VELT_PROGRAM(shape) \
  BENCHMARK_CAPTURE(CompileText, shape, shape)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)
VELT_PROGRAM(small_operations);
VELT_PROGRAM(linear_layers);
VELT_PROGRAM(readers_of_one_tensor);
VELT_PROGRAM(states);
VELT_PROGRAM(conditionals);
VELT_PROGRAM(reshapes);
VELT_PROGRAM(joins);

}  // namespace
