// Checks that the time of a compilation is proportional to the number of operations, for graphs of several shapes.
// Compare the times per operation of 10,000 and 100,000 operations.
#include "frontend/passes/passes.h"
#include "ops/data_movement/insert_copy.h"
#include "tests/support/compiler_graph.h"

#include <benchmark/benchmark.h>

using namespace velt;
using namespace velt::test;

namespace {

// It reports that it can be folded whatever its inputs are, so a caller must first make sure that
// both inputs are constants: constexpr_replace_op casts them without a check. Where it isn't
// folded, generate_ir emits it as an ordinary kernel call.
class foldable_op : public plain_op {
 public:
  foldable_op() : plain_op("work") {}
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override {
    auto folded = std::make_unique<TensorConstant>(*output("output"));
    // The generator ignores its inputs and writes 16 fixed bytes, so folding costs almost nothing
    // by itself, but the output needs room for 16 bytes. Passing the sources of both inputs links
    // each folded constant to those it came from.
    folded->set_generator([](const ConstantDescriptor& output, std::span<const ConstantDescriptor>,
                             const GeneratorParams*) { return std::fill_n(output.data, 16, std::byte{1}), true; },
                          {static_cast<const TensorConstant*>(input("input0"))->source,
                           static_cast<const TensorConstant*>(input("input1"))->source});
    std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> result;
    result.emplace(output("output"), std::move(folded));
    return result;
  }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) override {
    return emit_kernel_call(builder, *this, ir_tensors, 0x7fff, std::array<uint64_t, 8>{}, {"output"},
                            {"input0", "input1"});
  }
};

struct graph : graph_builder {
  Tensor *x = input("x"), *c = constant("c", {1, 2, 3, 4});
  Tensor* add_operation(Tensor* a, Tensor* b) {
    Tensor* result = tensor("t");
    op<foldable_op>(result, {a, b});
    return result;
  }
};
using graph_maker = Tensor* (*)(graph&, int);

Tensor* chain(graph& g, int n) {                       // all operations read the same constant
  Tensor* last = g.x;
  for (int i = 0; i < n; ++i) last = g.add_operation(last, g.c);
  return last;
}
// Joining n / 2 leaves in pairs takes n / 2 - 1 more operations. For n = 10, the levels have 5, 3,
// 2 and 1 tensors, which makes 5 + 2 + 1 + 1 = 9 operations. n must be at least 2, since level[0]
// needs a leaf.
Tensor* wide(graph& g, int n) {                        // a tree: half of all results are live at the same time
  std::vector<Tensor*> level;
  for (int i = 0; i < n / 2; ++i) level.push_back(g.add_operation(g.x, g.c));
  while (level.size() > 1) {
    std::vector<Tensor*> next;
    for (size_t i = 0; i + 1 < level.size(); i += 2) next.push_back(g.add_operation(level[i], level[i + 1]));
    // An odd tensor at the end moves up unpaired; otherwise its whole subtree would be missing
    // from the result.
    if (level.size() % 2) next.push_back(level.back());
    level = std::move(next);
  }
  return level[0];
}
// The way back also reads x, the first entry of `results`, so n = 4 gives 2 operations forward and
// 3 back.
Tensor* there_and_back(graph& g, int n) {              // like a training step: results are read in reverse order
  std::vector<Tensor*> results{g.x};
  for (int i = 0; i < n / 2; ++i) results.push_back(g.add_operation(results.back(), g.c));
  Tensor* last = g.x;
  while (!results.empty()) last = g.add_operation(last, results.back()), results.pop_back();
  return last;
}
Tensor* constants(graph& g, int n) {                   // half of the operations can be folded
  Tensor *folded = g.c, *last = g.x;
  // `folded` starts from a constant and only ever meets constants, so each of its operations can
  // be folded after the one before. `last` starts from x, which is an input, so its operations
  // remain.
  for (int i = 0; i < n / 2; ++i) folded = g.add_operation(folded, g.c), last = g.add_operation(last, folded);
  return last;
}
Tensor* views(graph& g, int n) {                       // copies that become views
  Tensor* last = g.x;
  for (int i = 0; i < n / 2; ++i) {
    Tensor* copy = g.tensor("t");
    insert_copy(*g.function, {"identity", "identity", ""}, g.add_operation(last, g.c), copy);
    last = copy;
  }
  // The last operation reads the final copy, so that no copy is itself the output of the function.
  return g.add_operation(last, g.c);
}
Tensor* states(graph& g, int n) {                      // each state is read and written once
  Tensor* last = g.x;
  // Each repetition adds three operations: a read, an addition and a write. n = 10,000 gives 3333
  // repetitions, or 9999 operations.
  for (int i = 0; i < n / 3; ++i) {
    Tensor *state = g.function->add_tensor(g.tensor("s")->to_mutable_tensor()), *read = g.tensor("r");
    g.function->add_input(state);
    insert_copy(*g.function, {"read_state", "", ""}, state, read);
    last = g.add_operation(read, last);
    // The write produces a new version of the state, not the tensor that was read. Its control
    // dependencies name the old state and the read explicitly, in addition to the path through
    // `last`.
    Operation* write = insert_copy(*g.function, {"write_state", "", ""}, last, state->as_state()->add_version());
    write->add_control_dependency(state);
    write->add_control_dependency(read);
  }
  return last;
}

void Compile(benchmark::State& state, graph_maker make_graph) {
  for (auto _ : state) {
    // The passes work on the program in place, so each iteration needs a new graph. The measured
    // time therefore includes building it.
    graph g;
    g.program.function_names = {"main"};
    g.function->add_output(make_graph(g, int(state.range(0))));
    if (!run_passes(g.program, compiler_passes()))
      state.SkipWithError(g.messages.empty() ? "failed" : g.messages[0].text.c_str());
  }
  state.counters["per_operation"] = benchmark::Counter(
      double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
#define VELT_GRAPH(name) BENCHMARK_CAPTURE(Compile, name, name)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)
VELT_GRAPH(chain);
VELT_GRAPH(wide);
VELT_GRAPH(there_and_back);
VELT_GRAPH(constants);
VELT_GRAPH(views);
VELT_GRAPH(states);

// Measures the pass that matches patterns, on operations where many patterns begin, but none is complete.
void FindNoPattern(benchmark::State& state) {
  // One graph serves all iterations, which is valid only while the pass leaves it unchanged.
  graph g;
  Tensor* last = g.x;
  for (int i = 0; i < state.range(0); ++i) {
    Tensor* sum = g.tensor("t");
    g.op(sum, {last, g.c}, i % 2 ? "add" : "sigmoid");
    last = sum;
  }
  g.function->add_output(last);
  for (auto _ : state) benchmark::DoNotOptimize(fusion_opt_pass(g.program));
  state.counters["per_operation"] = benchmark::Counter(
      double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(FindNoPattern)->Arg(10)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
