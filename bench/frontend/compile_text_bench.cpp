// From a program's text to its graph. Ten times the operations may take twelve times as long at most: compare the time
// per operation of 10,000 and of 100,000. `memory` is the most that is taken at a time, as a multiple of the text and
// the graph together; it should stay below 3.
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

// Programs by their parameters, their lines, and what they return.
struct Program {
  std::string inputs, lines, result;
  std::string text() const {
    return "qef 1\n\nfunction main(" + inputs + ") opset tza18 {\n" + lines + "    return " + result + "\n}\n";
  }
};
using Shape = Program (*)(int64_t count);
std::string numbered(const char* name, int64_t i) { return name + std::to_string(i); }

// Each operation uses values from close by, as networks do.
Program small_operations(int64_t count) {
  std::mt19937 random(1);
  std::string text;
  const auto recent = [&](int64_t i) {
    return numbered("h", i - 1 - static_cast<int64_t>(random() % std::min<int64_t>(i, 20)));
  };
  for (int64_t i = 1; i <= count; ++i) {
    const std::string last = numbered("h", i - 1);
    text += "    " + numbered("h", i);
    switch (i % 4) {
      case 0: text += " = add(x: " + recent(i) + ", y: " + last + ")\n"; break;
      case 1: text += " = relu(x: " + last + ")\n"; break;
      case 2: text += " = mul(x: " + last + ", y: " + recent(i) + ")\n"; break;
      case 3: text += " = maximum(x: " + last + ", y: 0.5)\n"; break;
    }
  }
  return {"h0: fp32[16, 64]", text, numbered("h", count)};
}

// Programs that repeat some lines: "#" is the number of the repetition, "@" the one before it.
template <int64_t operations>
Program repeated(int64_t count, const char* inputs, const char* first, const char* lines, const char* result) {
  std::string text = first;
  for (int64_t i = 1; i <= count / operations; ++i)
    for (const char* at = lines; *at; ++at) {
      if (*at == '#') text += std::to_string(i);
      else if (*at == '@') text += std::to_string(i - 1);
      else text += *at;
    }
  return {inputs, std::move(text), numbered(result, count / operations)};
}
Program linear_layers(int64_t count) {
  return repeated<2>(count, "h0: fp32[16, 2]", "    const w = fp32[2, 2]{1, 2, 3, 4}\n",
                     "    l# = linear(x: h@, weight: w)\n    h# = relu(x: l#)\n", "h");
}
Program readers_of_one_tensor(int64_t count) {
  return repeated<2>(count, "x: fp32[16, 8], s0: fp32[16, 8]", "",
                     "    r# = relu(x: x)\n    s# = add(x: s@, y: r#)\n", "s");
}
Program states(int64_t count) {
  return repeated<4>(count, "x: fp32[16, 8], s: state(fp32[16, 8])", "",
                     "    r# = read_state(input: s)\n    a# = add(x: r#, y: x)\n    b# = relu(x: a#)\n"
                     "    write_state(input: s, data: b#)\n", "b");
}
Program conditionals(int64_t count) {
  return repeated<5>(count, "p: bool, x: fp32[16, 8], h0: fp32[16, 8]", "",
                     "    h# = cond(pred: p) do { a = add(x: h@, y: x) b = relu(x: a) return b }"
                     " do { c = mul(x: h@, y: x) d = tanh(x: c) return d }\n", "h");
}
Program reshapes(int64_t count) {
  return repeated<4>(count, "h0: fp32[16, 8]", "",
                     "    a# = reshape(x: h@, shape: [8, 16])\n    b# = relu(x: a#)\n"
                     "    c# = reshape(x: b#, shape: [16, 8])\n    h# = relu(x: c#)\n", "h");
}
Program joins(int64_t count) {
  return repeated<2>(count, "x: fp32[16, 8], h0: fp32[16, 8]", "",
                     "    c# = concat(values: (h@, x), axis: 0)\n"
                     "    h# = slice_by_index(x: c#, begin: [8, 0], end: [24, 8])\n", "h");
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

void CompileText(benchmark::State& state, Shape shape) {
  const std::string text = shape(state.range(0)).text();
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
