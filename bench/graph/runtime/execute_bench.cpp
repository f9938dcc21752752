// Overhead of executing a graph, beyond the time of its kernels. Graphs have 1000 operations, and times are per
// operation.
#include "graph/ir/control_flow.h"
#include "kernels/arithmetic/arithmetic.h"
#include "ops/activation/records.h"
#include "tests/support/hand_made_graph.h"

#include <velt/context.h>

#include <benchmark/benchmark.h>

namespace velt {
namespace {

constexpr int64_t operations = 1000, elements = 64;

// Plans a single run over all 64 elements, in one chunk. N counts the operands including the
// output: 2 for relu, 3 for an addition.
template <size_t N> elementwise_runs<N> plan_one_run() {
  nest_plan<N> plan;
  plan.nest.run_length = elements;
  plan.split = make_single_chunk(1, elements);
  return serialize_plan(plan);
}

// relu(relu(...))
struct Activations : test::HandMadeGraph {
  Activations() {
    const velt_graph_activation_params params{VELTDataTypeFloat32, VELTActivationFunctionReLU, 0, 0, plan_one_run<2>()};
    auto *z = output("z", VELTDataTypeFloat32, {elements}), *x = input("x", VELTDataTypeFloat32, {elements});
    // Starting at 1 leaves the last operation to the call after the loop, which writes to z: 999 +
    // 1 = 1000.
    for (int64_t i = 1; i < operations; ++i) {
      auto* next = intermediate(VELTDataTypeFloat32, {elements});
      call(0x700, params, {next}, {x});
      x = next;
    }
    call(0x700, params, {z}, {x});
  }
};

// x + y + y + ...
struct Additions : test::HandMadeGraph {
  // A batch of -1 makes the number of rows dynamic, and `add` then picks the other kernel for
  // every operation.
  explicit Additions(int64_t batch) {
    auto *z = output("z", VELTDataTypeFloat32, {batch, elements}),
         *x = input("x", VELTDataTypeFloat32, {batch, elements}),
         *y = input("y", VELTDataTypeFloat32, {batch, elements});
    for (int64_t i = 1; i < operations; ++i) {
      auto* sum = intermediate(VELTDataTypeFloat32, {batch, elements});
      add(sum, x, y);
      x = sum;
    }
    add(z, x, y);
  }

  void add(Tensor* z, Tensor* x, Tensor* y) {
    // A negative size stands for a dimension that is unknown until execution, so no plan can be
    // stored in the parameters. The static variant stores a plan for 64 elements, which covers the
    // whole tensor only if the batch is 1.
    if (z->sizes[0] < 0) {
      const velt_graph_arithmetic_binary_dynamic_params params{VELTDataTypeFloat32, VELTArithmeticAdd, 1, 0, 0, 0};
      call(0x102, params, {z}, {x, y});
    } else {
      call(0x101,
           velt_graph_arithmetic_binary_params{VELTDataTypeFloat32, VELTArithmeticAdd, {}, {}, plan_one_run<3>()}, {z},
           {x, y});
    }
  }
};

void report_time_per_operation(benchmark::State& state, int64_t operation_count = operations) {
  // The counter is inverted, so it shows time per operation rather than operations per second: an
  // execution of 50 µs with 1000 operations shows 50 ns.
  state.counters["per_operation"] = benchmark::Counter(
      double(operation_count), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// The bare kernel on one row of 64 elements. Subtract its time from that of `additions` to get the
// overhead per operation.
void addition_kernel(benchmark::State& state) {
  const arithmetic_kernel* add = get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticAdd);
  std::vector<float> x(elements, 1), y(elements, 2);
  const void* inputs[] = {x.data(), y.data()};
  for (auto _ : state) {
    // x is both an input and the output, so its elements grow from 1 to 3, 5 and so on.
    // ClobberMemory keeps the compiler from dropping these writes.
    add->compute_elements[0](x.data(), inputs, elements);
    benchmark::ClobberMemory();
  }
  report_time_per_operation(state, 1);
}
BENCHMARK(addition_kernel);

void loop_alone(benchmark::State& state) {
  test::HandMadeGraph graph;
  // These calls have no parameters, inputs or outputs, so that what remains is the cost of
  // stepping from one operation to the next. For the same reason, the execution below gets no
  // arguments.
  for (int64_t i = 0; i < operations; ++i) graph.call(KERNEL_SUBGRAPH_OUTPUTS_SINK, {}, {});
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  for (auto _ : state) VELTGraphContextExecute_v2(context, nullptr, 0, nullptr, 0, nullptr);
  VELTGraphContextDestroy_v2(context);
  report_time_per_operation(state);
}
BENCHMARK(loop_alone);

// Adds tensors of one row. The number of rows is static, or dynamic (`open`) and the same in each run. Both should take
// the same time.
void additions(benchmark::State& state) {
  Additions graph(state.range(0) ? -1 : 1);
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  // The size is set once, before the loop, so that the measured executions don't include a change
  // of shape.
  if (state.range(0)) VELTGraphContextSetBatchSize_v2(context, nullptr, 1);
  std::vector<float> x(elements, 1), y(elements, 2), z(elements);
  // The order is that in which the graph declares its tensors: the output first, then the inputs.
  // Sizes are in bytes, 4 * 64 = 256 for a row of floats.
  velt_graph_argument_t arguments[] = {{z.data(), 4 * elements}, {x.data(), 4 * elements}, {y.data(), 4 * elements}};
  for (auto _ : state)
    if (VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr) != 0) state.SkipWithError("failed");
  VELTGraphContextDestroy_v2(context);
  report_time_per_operation(state);
}
BENCHMARK(additions)->ArgName("open")->Arg(0)->Arg(1);

void activations(benchmark::State& state) {
  Activations graph;
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  std::vector<float> x(elements, 1), z(elements);
  velt_graph_argument_t arguments[] = {{z.data(), 4 * elements}, {x.data(), 4 * elements}};
  for (auto _ : state)
    if (VELTGraphContextExecute_v2(context, nullptr, 2, arguments, 0, nullptr) != 0) state.SkipWithError("failed");
  VELTGraphContextDestroy_v2(context);
  report_time_per_operation(state);
}
BENCHMARK(activations);

// The batch size changes before each execution, so that all shapes are inferred and planned again.
void additions_with_new_shapes(benchmark::State& state) {
  Additions graph(-1);
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  VELTGraphContextSetAdvancedWorkspaceReuse(context, state.range(0) != 0);
  // Buffers have room for the larger batch of 2 rows, 2 * 64 floats or 8 * 64 = 512 bytes.
  // Executions with one row get the same buffers.
  std::vector<float> x(2 * elements, 1), y(2 * elements, 2), z(2 * elements);
  uint64_t batch = 2;
  for (auto _ : state) {
    // Alternates between 1 and 2: it starts at 2, so the first execution has 3 - 2 = 1 row, and
    // the next 3 - 1 = 2. A constant batch would leave nothing to infer again.
    batch = 3 - batch;
    velt_graph_argument_t arguments[] = {{z.data(), 8 * elements}, {x.data(), 8 * elements}, {y.data(), 8 * elements}};
    // If the batch size is refused, `||` skips the execution, which would otherwise run with the
    // earlier shape.
    if (VELTGraphContextSetBatchSize_v2(context, nullptr, batch) != 0 ||
        VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr) != 0)
      state.SkipWithError("failed");
  }
  VELTGraphContextDestroy_v2(context);
  report_time_per_operation(state);
}
BENCHMARK(additions_with_new_shapes)->Arg(0)->Arg(1);

}  // namespace
}  // namespace velt
