// Corrupted graphs are rejected or fail, but never access memory outside of their own.
#include "graph/ir/control_flow.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/graph/runtime/test_kernels.h"
#include "tests/support/messages.h"
#include "tests/support/mutation.h"
#include "tests/support/small_memory.h"

#include <gtest/gtest.h>

using namespace velt;
using namespace velt::test;

namespace {

// Builds a graph with dynamic sizes, a conditional, a call, a subgraph that is planned during execution, and shared and
// scratch memory.
void build_graph(HandMadeGraph& graph) {
  // The order z, last, x, pred, length is the order of the shape and argument arrays in
  // execute_image, so change them together. A size of -1 is dynamic.
  auto *z = graph.output("z", fp32, {-1, 3}), *last = graph.output("last", VELTDataTypeInt32, {-1});
  auto *x = graph.input("x", fp32, {-1, 3}), *pred = graph.input("pred", VELTDataTypeBoolean, {1});
  auto *length = graph.input("length", VELTDataTypeInt32, {1}), *one = graph.constant<float>({1}, {1});
  auto *a = graph.intermediate(fp32, {-1, 3}), *b = graph.intermediate(fp32, {-1, 3}),
       *workspace = graph.intermediate(untyped_bytes, {0});
  graph.call(ADD, {a}, {x, one});
  cond_params params;
  // Operations added until end_block() belong to the branch. Both branches write b, so the call
  // after the conditional has its input whichever one runs.
  params.then_branch = graph.begin_block();
  auto* t = graph.intermediate(fp32, {-1, 3});
  graph.call(ADD, {t}, {a, one});
  graph.call(ADD, {b}, {t, a});
  graph.end_block();
  params.else_branch = graph.begin_block();
  graph.call(ADD, {b}, {a, a});
  graph.end_block();
  graph.call(KERNEL_SUBGRAPH_COND, params, {b, workspace}, {pred, a});
  // The length counts the five characters of the name, which zeros pad to eight bytes. It must
  // match the function begun as "twice" below.
  struct { uint64_t length = 5; char name[8] = "twice"; } callee;
  graph.call(KERNEL_CALL, callee, {z}, {b});

  const uint32_t part = graph.begin_block(false);
  // The output was created before this block, but VALUE_LENGTH writes it in here, so its owner
  // becomes the subgraph that is current now.
  last->owner = graph.builder.current_subgraph;
  graph.call(VALUE_LENGTH, {last}, {length});
  graph.end_block();
  auto* plan = graph.intermediate(untyped_bytes, {1});
  // Planning and execution name the same part, and the plan written here is the first input of the
  // next call.
  graph.call(KERNEL_SUBGRAPH_DYNAMIC_PLANNING, subgraph_params{part}, {plan}, {length});
  graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{part}, {last}, {plan, length});

  graph.begin_function("twice");
  auto *d = graph.output("d", fp32, {-1, 3}), *c = graph.input("c", fp32, {-1, 3}), *s = graph.intermediate(fp32, {1});
  // 1000 bytes hold 250 floats, while execute_image passes at most 9 elements.
  graph.call(SCRATCH_SUM, {s}, {c}).scratch_size = 1000;
  graph.call(ADD, {d}, {c, c});
}

// Returns the number of successful executions, or -1 if no context could be created.
int execute_image(velt_graph_t image) {
  const velt_graph_context_t context = VELTGraphContextMakeWithLogging(image, nullptr, nullptr);
  if (!context.data) return -1;
  // Lives until the function returns, so it outlasts the context that allocates from it, which is
  // destroyed explicitly before that.
  SmallMemory memory;
  memory.set_as_allocator(context);
  int completed = 0;
  // Sizes grow from batch to batch, and pred is 1, 0, 1, so both branches get their turn.
  for (uint64_t batch = 1; batch < 4; ++batch) {
    std::vector<float> x(3 * batch, 1);
    std::vector<uint8_t> pred = {uint8_t(batch % 2)};
    std::vector<int32_t> length = {int32_t(batch)};
    uint64_t x_shape[8] = {batch, 3, 1, 1, 1, 1, 1, 1};
    velt_graph_shape_t shapes[] = {{}, {}, {2, x_shape}, {}, {}};
    VELTGraphContextSetDynamicShapes_v2(context, "main", 5, shapes);
    velt_graph_argument_t arguments[] = {{nullptr, 0}, {nullptr, 0}, bytes_of(x), bytes_of(pred), bytes_of(length)};
    completed += VELTGraphContextExecute_v2(context, "main", 5, arguments, 0, nullptr) == 0;
  }
  VELTGraphContextDestroy_v2(context);
  return completed;
}

TEST(Mutation, DamagedGraphsDoNoHarmWhenTheyRun) {
  HandMadeGraph graph;
  build_graph(graph);
  const std::vector original(graph.bytes().begin(), graph.bytes().end());
  // The undamaged image must complete all three batches, or the damaged rounds would say little.
  ASSERT_EQ(execute_image(graph.image()), 3);
  const uint64_t records_end =
      reinterpret_cast<const IR::SerializedHeader*>(original.data())->operation_param_section_offset + 64;
  const size_t rounds = velt::test::mutation_budget(5000);
  velt::test::Mutator mutator;
  LogCapture log;
  size_t completed = 0;
  for (size_t round = 0; round < rounds; ++round) {
    // Each round starts from a fresh copy, so damage doesn't add up.
    std::vector<std::byte> image = original;
    mutator.words(image, records_end);
    completed += execute_image({image.data(), image.size()}) > 0;
    log.take();
  }
  // For 5000 rounds, more than 50 images must complete at least one batch.
  EXPECT_GT(completed, rounds / 100) << "too few graphs run to say much";
}

}  // namespace
