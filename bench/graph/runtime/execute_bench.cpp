// What an execution costs beside its kernels. Graphs of 1000 operations; times are per operation.
#include "graph/runtime/shape_routines.h"
#include "kernels/arithmetic/arithmetic.h"
#include "tests/support/hand_made_graph.h"

#include <velt/context.h>

#include <benchmark/benchmark.h>

namespace velt {
namespace {

constexpr uint32_t NOTHING = 1, ADD = 2;
constexpr int64_t operations = 1000, elements = 64;

int execute_nothing(const OpCall&) { return 0; }

const arithmetic_kernel* const add = get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticAdd);

// The number of elements stands in the record, or is taken from the output where shapes are open.
int execute_add(const OpCall& call) {
  size_t count = op_params<uint64_t>(call);
  if (count == 0) count = static_cast<size_t>(get_tensor_byte_size(call.context, call.output())) / sizeof(float);
  void* output = get_tensor_data(call.context, call.output());
  const void* inputs[] = {get_tensor_data(call.context, call.input(0)), get_tensor_data(call.context, call.input(1))};
  if (!output || !inputs[0] || !inputs[1]) return -1;
  add->run[0](output, inputs, count);
  return 0;
}

constexpr kernel_row rows[] = {
    plain_kernel(NOTHING, "NOTHING", 0, 0, execute_nothing),
    plain_kernel(ADD, "ADD", 1, 2, execute_add, deduce_broadcast_shape),
};

}  // namespace

// In place of the library's own table, which the linker then leaves out.
const kernel_row* find_kernel(uint32_t id) { return id - 1 < std::size(rows) ? &rows[id - 1] : nullptr; }
const char* get_kernel_name(uint32_t) { return ""; }
std::span<const std::span<const kernel_row>> kernel_tables() { return {}; }

namespace {

// x + y + y + ...
struct Additions : test::HandMadeGraph {
  explicit Additions(int64_t batch) {
    auto *z = output("z", VELTDataTypeFloat32, {batch, elements}), *x = input("x", VELTDataTypeFloat32, {batch, elements}),
         *y = input("y", VELTDataTypeFloat32, {batch, elements});
    const uint64_t count = batch < 0 ? 0 : uint64_t(batch * elements);
    for (int64_t i = 1; i < operations; ++i) {
      auto* sum = intermediate(VELTDataTypeFloat32, {batch, elements});
      call(ADD, count, {sum}, {x, y});
      x = sum;
    }
    call(ADD, count, {z}, {x, y});
  }
};

void per_operation(benchmark::State& state, int64_t count = operations) {
  state.counters["per_operation"] =
      benchmark::Counter(double(count), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void addition_kernel(benchmark::State& state) {
  std::vector<float> x(elements, 1), y(elements, 2);
  const void* inputs[] = {x.data(), y.data()};
  for (auto _ : state) {
    add->run[0](x.data(), inputs, elements);
    benchmark::ClobberMemory();
  }
  per_operation(state, 1);
}
BENCHMARK(addition_kernel);

void loop_alone(benchmark::State& state) {
  test::HandMadeGraph graph;
  for (int64_t i = 0; i < operations; ++i) graph.call(NOTHING, {}, {});
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  for (auto _ : state) VELTGraphContextExecute_v2(context, nullptr, 0, nullptr, 0, nullptr);
  VELTGraphContextDestroy_v2(context);
  per_operation(state);
}
BENCHMARK(loop_alone);

void additions(benchmark::State& state) {
  Additions graph(1);
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  std::vector<float> x(elements, 1), y(elements, 2), z(elements);
  velt_graph_argument_t arguments[] = {{z.data(), 4 * elements}, {x.data(), 4 * elements}, {y.data(), 4 * elements}};
  for (auto _ : state)
    if (VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr) != 0) state.SkipWithError("failed");
  VELTGraphContextDestroy_v2(context);
  per_operation(state);
}
BENCHMARK(additions);

// New shapes for every execution: everything is deduced and planned again.
void additions_with_new_shapes(benchmark::State& state) {
  Additions graph(-1);
  const velt_graph_context_t context = VELTGraphContextMake(graph.image());
  VELTGraphContextSetAdvancedWorkspaceReuse(context, state.range(0) != 0);
  std::vector<float> x(2 * elements, 1), y(2 * elements, 2), z(2 * elements);
  uint64_t batch = 2;
  for (auto _ : state) {
    batch = 3 - batch;
    velt_graph_argument_t arguments[] = {{z.data(), 8 * elements}, {x.data(), 8 * elements}, {y.data(), 8 * elements}};
    if (VELTGraphContextSetBatchSize_v2(context, nullptr, batch) != 0 ||
        VELTGraphContextExecute_v2(context, nullptr, 3, arguments, 0, nullptr) != 0)
      state.SkipWithError("failed");
  }
  VELTGraphContextDestroy_v2(context);
  per_operation(state);
}
BENCHMARK(additions_with_new_shapes)->Arg(0)->Arg(1);

}  // namespace
}  // namespace velt
