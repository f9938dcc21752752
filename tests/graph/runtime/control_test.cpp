// Conditionals, loops, calls, and subgraphs whose memory is planned during execution.
#include "graph/ir/control_flow.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/graph/runtime/test_kernels.h"
#include "tests/support/small_memory.h"

#include <velt/velt.hpp>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace velt;
using namespace velt::test;
using testing::ElementsAre;

namespace {

constexpr VELTDataType boolean_type = VELTDataTypeBoolean;

TEST(ControlFlow, AConditionalRunsOneBranch) {
  HandMadeGraph graph;
  graph.debug_info = true;
  auto* z = graph.output("z", fp32, {2});
  auto *pred = graph.input("pred", boolean_type, {1}), *x = graph.input("x", fp32, {2}),
       *one = graph.constant<float>({1}, {1});
  auto* workspace = graph.intermediate(untyped_bytes, {0});
  cond_params params;
  // The blocks are recorded before the operation that runs them, because its parameters need their
  // numbers. Both write z: the first gives x + 2, the second 2x, so {5, 7} becomes {7, 9} or {10,
  // 14}.
  params.then_branch = graph.begin_block();
  auto* t = graph.intermediate(fp32, {2});
  graph.call(ADD, {t}, {x, one});
  graph.call(ADD, {z}, {t, one});
  graph.end_block();
  params.else_branch = graph.begin_block();
  graph.call(ADD, {z}, {x, x});
  graph.end_block();
  graph.call(KERNEL_SUBGRAPH_COND, params, {z, workspace}, {pred, x});

  Context context(graph);
  std::vector<float> x_data = {5, 7}, z_data(2);
  for (const uint8_t value : {1, 0, 2, 1}) {          // all values except 1 are false
    std::vector<uint8_t> predicate = {value};
    ASSERT_EQ(context.run({bytes_of(z_data), bytes_of(predicate), bytes_of(x_data)}), 0) << context.last_message;
    EXPECT_THAT(z_data, value == 1 ? ElementsAre(7, 9) : ElementsAre(10, 14));
  }

  VELTGraphContextEnableNanAndInfChecks(context, 1);       // they find a NaN in either branch
  // A NaN in x reaches z through either branch. The check reports it on stdout, while the run
  // still returns 0.
  x_data[1] = NAN;
  for (const uint8_t value : {0, 1}) {
    std::vector<uint8_t> predicate = {value};
    testing::internal::CaptureStdout();
    ASSERT_EQ(context.run({bytes_of(z_data), bytes_of(predicate), bytes_of(x_data)}), 0) << context.last_message;
    // Buffered output has to be flushed before the captured text is fetched.
    std::fflush(stdout);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("Tensor [z]")) << int{value};
  }
}

// Computes while (last(x) < limit) x = step(x), for a variable with `size` elements.
struct LoopGraph : HandMadeGraph {
  // A negative size makes the variable dynamic. Its loop then gets a subgraph of its own, whose
  // memory is planned during execution, with the workspace and both blocks inside.
  LoopGraph(int64_t size, TestKernel step) {
    const bool is_dynamic = size < 0;
    auto* x = output("x", fp32, {size});
    auto *start = input("start", fp32, {size}), *limit = input("limit", fp32, {1}), *one = constant<float>({1}, {1});
    while_params params{.variable_count = 1,
                        .cond_block = 0,
                        .body_block = 0,
                        .own_subgraph = while_params::none,
                        .single_thread = 0,
                        .padding = {}};
    if (is_dynamic) params.own_subgraph = begin_block(false);
    auto* workspace = intermediate(untyped_bytes, {0});
    params.cond_block = begin_block();
    auto* flag = intermediate(boolean_type, {1});
    // The condition is computed from x and the body writes `next`, so an iteration never
    // overwrites the variable it is reading.
    call(LESS, {flag}, {x, limit});
    end_block();
    params.body_block = begin_block();
    auto* next = intermediate(fp32, {size});
    // ADD needs the constant as its second operand, while the other step kernels take x alone.
    if (step == ADD) call(step, {next}, {x, one});
    else call(step, {next}, {x});
    end_block();
    // Closes the enclosing subgraph, which must happen after both blocks have ended and before the
    // loop is added to the main function.
    if (is_dynamic) end_block();
    // The order of the operands matters: first x, where the result is left, then the body's
    // result, the flag and the workspace. `start` provides the initial value of x.
    call(KERNEL_SUBGRAPH_WHILE, params, {x, next, flag, workspace}, {start, limit});
  }
};

TEST(ControlFlow, ALoopCounts) {
  LoopGraph graph(2, ADD);
  Context context(graph);
  std::vector<float> x(2), start = {10, 0}, limit = {5};
  ASSERT_EQ(context.run({bytes_of(x), bytes_of(start), bytes_of(limit)}), 0) << context.last_message;
  // The last element decides: it goes from 0 to 5 in five steps, which also take the first element
  // from 10 to 15.
  EXPECT_THAT(x, ElementsAre(15, 5));
  limit = {-1};                                        // then the body isn't executed
  ASSERT_EQ(context.run({bytes_of(x), bytes_of(start), bytes_of(limit)}), 0);
  // Even without an iteration, x receives the start value.
  EXPECT_THAT(x, ElementsAre(10, 0));
}

TEST(ControlFlow, TheDebugLoopTellsIterationsApart) {
  LoopGraph graph(1, ADD);
  graph.debug_info = true;
  // The flag is the only boolean tensor of this graph, so its type identifies it. The text after
  // "while_loop:", including the brace, reappears in the printed prefix "__wl_x}".
  for (const auto& tensor : graph.builder.tensors)
    if (tensor->data_type == boolean_type) tensor->name = "more{cond_var for while_loop:x}";
  Context context(graph);
  const VELTDebugIntermediateValueMap nothing;
  VELTGraphContextSetDebugIntermediates_v3(context, &nothing);
  std::vector<float> x(1), start = {0}, limit = {1};
  testing::internal::CaptureStdout();
  ASSERT_EQ(context.run({bytes_of(x), bytes_of(start), bytes_of(limit)}), 0) << context.last_message;
  std::fflush(stdout);
  const std::string printed = testing::internal::GetCapturedStdout();
  // From 0 with limit 1, the condition holds once: the body runs in iteration 0, and the condition
  // of iteration 1 ends the loop. So there must be no second body.
  for (const char* block : {"_cond_itr0__", "_body_itr0__", "_cond_itr1__"})
    EXPECT_THAT(printed, testing::HasSubstr(std::string("__wl_x}") + block + ": exec op ")) << block;
  EXPECT_THAT(printed, testing::Not(testing::HasSubstr("_body_itr1__")));
}

TEST(ControlFlow, ALoopVariableGrows) {
  LoopGraph graph(-1, APPEND);
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  // The same context handles a small, a large and again a small result.
  for (const float last : {3.0f, 2000.0f, 2.0f}) {
    std::vector<float> start = {0}, limit = {last};
    // x is passed without shape or data, and the run fills in both.
    VELTTensor x = {}, start_tensor = tensor(start, {1}), limit_tensor = tensor(limit, {1});
    ASSERT_EQ(context.run({{&x, 0}, {&start_tensor, 0}, {&limit_tensor, 0}}), 0) << context.last_message;
    // APPEND adds the current length as a value, so {0} grows to 0, 1, 2, 3 for limit 3, which is
    // limit + 1 elements.
    ASSERT_EQ(x.size[0], int64_t(last) + 1);
    for (int64_t i = 0; i < x.size[0]; ++i) ASSERT_EQ(static_cast<float*>(x.data)[i], float(i));
  }
}

TEST(ControlFlow, ACallRunsAnotherFunction) {
  HandMadeGraph graph;                                 // main: z = twice(x + y) + y
  auto* z = graph.output("z", fp32, {-1});
  auto *x = graph.input("x", fp32, {-1}), *y = graph.input("y", fp32, {1});
  auto *sum = graph.intermediate(fp32, {-1}), *doubled = graph.intermediate(fp32, {-1});
  // The name of the called function is stored as its length, without the terminator, followed by
  // the characters.
  struct { uint64_t length = 5; char name[8] = "twice"; } record;
  graph.call(ADD, {sum}, {x, y});
  graph.call(KERNEL_CALL, record, {doubled}, {sum});
  graph.call(ADD, {z}, {doubled, y});
  // Tensors and operations from here on belong to the called function.
  graph.begin_function("twice");
  auto* b = graph.output("b", fp32, {-1});
  auto *a = graph.input("a", fp32, {-1}), *zero = graph.constant<float>({1}, {0}), *t = graph.intermediate(fp32, {-1});
  // Adding zero doesn't change the values, but it gives the called function an intermediate result
  // that needs workspace of its own.
  graph.call(ADD, {t}, {a, zero});
  graph.call(ADD, {b}, {t, a});

  Context context(graph);
  const auto run = [&](std::vector<float> values, std::span<std::byte> workspace) {
    std::vector<float> result(values.size()), one = {1};
    uint64_t size = values.size();
    // Only x gets a shape here. The entries of z and y stay empty: y has a fixed shape, and that
    // of z follows from the inputs.
    velt_graph_shape_t shapes[] = {{}, {1, &size}, {}};
    EXPECT_GE(VELTGraphContextSetDynamicShapes_v2(context, "main", 3, shapes), 0);
    velt_graph_argument_t arguments[] = {bytes_of(result), bytes_of(values), bytes_of(one)};
    // An empty span passes size 0 and a null pointer, so these runs work without memory from the
    // caller.
    EXPECT_EQ(VELTGraphContextExecute_v2(context, "main", 3, arguments, workspace.size(), workspace.data()), 0)
        << context.last_message;
    return result;
  };
  // With y = 1, the sums are 2, 3, 4, the called function doubles them to 4, 6, 8, and adding y
  // gives 5, 7, 9.
  EXPECT_THAT(run({1, 2, 3}, {}), ElementsAre(5, 7, 9));
  // A caller's workspace of the required size is large enough for both functions.
  const auto size = static_cast<size_t>(VELTGraphContextGetWorkspaceSize_v2(context, "main"));
  EXPECT_GT(size, 4096u);
  // Set other sizes for the called function in between.
  uint64_t less = 1;
  velt_graph_shape_t shapes[] = {{}, {1, &less}};
  EXPECT_EQ(VELTGraphContextSetDynamicShapes_v2(context, "twice", 2, shapes), 0);
  // Shapes set for "twice" on its own must not change what "main" needs for its calls of it.
  EXPECT_EQ(VELTGraphContextGetWorkspaceSize_v2(context, "main"), int64_t(size));
  // std::aligned_alloc expects a size that is a multiple of the alignment, hence the rounding, and
  // its memory must be released with std::free. The graph is told the unrounded size.
  const std::unique_ptr<std::byte, decltype(&std::free)> workspace(
      static_cast<std::byte*>(std::aligned_alloc(4096, align_up(size, size_t{4096}))), std::free);
  EXPECT_THAT(run({4, 5, 6}, {workspace.get(), size}), ElementsAre(11, 13, 15));
  EXPECT_THAT(run({1}, {}), ElementsAre(5));
}

// Long chains of calls would overflow the stack, and functions that call the next one twice would take exponential
// time.
TEST(ControlFlow, CallsComeToAnEnd) {
  const struct {
    int functions, calls;
    // With two calls per function, 10 functions run the last one 2^9 = 512 times, but 64 would run
    // it 2^63 times.
    bool valid;
  } cases[] = {{64, 1, true}, {5000, 1, false}, {10, 2, true}, {64, 2, false}};
  for (const auto& [functions, calls, valid] : cases) {
    HandMadeGraph graph;
    for (int i = 1;; ++i) {
      auto *z = graph.output("z", fp32, {1}), *x = graph.input("x", fp32, {1});
      // The last function calls nothing, which ends the chain. Each earlier one calls the function
      // that is begun right after it.
      if (i == functions) {
        graph.call(ADD, {z}, {x, x});
        break;
      }
      struct { uint64_t length; char name[8] = {}; } callee;
      callee.length = static_cast<uint64_t>(std::snprintf(callee.name, sizeof callee.name, "f%d", i));
      for (int k = 0; k < calls; ++k) graph.call(KERNEL_CALL, callee, {z}, {x});
      graph.begin_function(callee.name);
    }
    // The graph is only checked, never executed, so the invalid cases cost neither stack nor time.
    GraphView view;
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status == ViewStatus::valid, valid) << functions << " " << calls;
  }
}

// Functions modify their states, but constants can be in a read-only file.
TEST(ControlFlow, NoConstantIsAState) {
  for (const bool is_constant : {false, true}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {2}), *x = graph.input("x", fp32, {2});
    struct { uint64_t length = 4; char name[8] = "step"; } callee;
    // The called function declares its input as a state. It merely reads it here, but the
    // declaration is enough to rule out a constant as the argument.
    graph.call(KERNEL_CALL, callee, {z}, {is_constant ? graph.constant<float>({2}, {0, 0}) : x});
    graph.begin_function("step");
    auto *y = graph.output("y", fp32, {2}), *state = graph.streaming_state("state", fp32, {2}, 4);
    graph.call(ADD, {y}, {state, state});
    GraphView view;
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, is_constant ? ViewStatus::invalid : ViewStatus::valid);
  }
}

// Otherwise, blocks that execute the next one twice would take exponential time.
TEST(ControlFlow, EveryBlockIsRunByOneOperation) {
  for (const int times : {1, 2}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {2}), *x = graph.input("x", fp32, {2});
    const uint32_t block = graph.begin_block();
    graph.call(ADD, {z}, {x, x});
    graph.end_block();
    // The second operation refers to the same block number, which makes the graph invalid.
    for (int i = 0; i < times; ++i) graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{block}, {z}, {x});
    GraphView view;
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, times == 1 ? ViewStatus::valid : ViewStatus::invalid);
  }
}

// A block uses the workspace of the enclosing function. A subgraph that is planned during execution has its own
// workspace, and needs a dynamic shape.
TEST(ControlFlow, BlocksAreNoParts) {
  // Only the first case is valid: the second has a block instead of a subgraph of its own, and the
  // third has a fixed shape.
  for (const auto& [size, is_block] : {std::pair(-1, false), {-1, true}, {2, false}}) {
    HandMadeGraph graph;
    auto *z = graph.output("z", fp32, {size}), *x = graph.input("x", fp32, {size});
    auto* plan = graph.intermediate(untyped_bytes, {1});
    const uint32_t part = graph.begin_block(is_block);
    graph.call(ADD, {z}, {x, x});
    graph.end_block();
    graph.call(KERNEL_SUBGRAPH_DYNAMIC_PLANNING, subgraph_params{part}, {plan}, {x});
    // The plan is an input of the operation that executes the part, so planning comes first.
    graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{part}, {z}, {plan, x});
    GraphView view;
    init_graph_view(view, graph.image().data, graph.image().size);
    EXPECT_EQ(view.status, size < 0 && !is_block ? ViewStatus::valid : ViewStatus::invalid);
  }
}

// Unlike a view of a part, a version of a tensor represents the whole tensor, so writing it can enlarge the memory.
TEST(ControlFlow, AVersionGrowsWithItsTensor) {
  HandMadeGraph graph;
  auto *z = graph.output("z", VELTDataTypeInt32, {-1}), *length = graph.input("length", VELTDataTypeInt32, {1});
  auto *lengths = graph.intermediate(VELTDataTypeInt32, {-1}), *next = graph.intermediate(VELTDataTypeInt32, {-1});
  // `next` is version 1 of `lengths`, and no operation writes `lengths` directly. Its memory must
  // therefore grow when `next` is written.
  next->storage = IR::Storage::view;
  next->target = lengths;
  next->version = 1;
  graph.call(VALUE_LENGTH, {next}, {length});
  graph.call(VALUE_LENGTH, {z}, {next});
  Context context(graph);
  std::vector<int32_t> number{100000}, result(100000);
  ASSERT_EQ(context.run({bytes_of(result), bytes_of(number)}), 0) << context.last_message;
  // VALUE_LENGTH writes n elements of value n. `next` gets 100000 elements, and its value in turn
  // gives z the same length.
  EXPECT_EQ(result.back(), 100000);
}

TEST(ControlFlow, APartIsPlannedWhenItsValuesAreKnown) {
  HandMadeGraph graph;                                 // the length of z is a value of the input
  auto* z = graph.output("z", VELTDataTypeInt32, {-1});
  auto *length = graph.input("length", VELTDataTypeInt32, {1}), *plan = graph.intermediate(untyped_bytes, {1});
  const uint32_t part = graph.begin_block(false);
  auto* lengths = graph.intermediate(VELTDataTypeInt32, {-1});
  // z is an output of the main function but is computed in the part. Its owner must be set while
  // the part is the current subgraph, that is, before end_block().
  z->owner = graph.builder.current_subgraph;
  graph.call(VALUE_LENGTH, {lengths}, {length});
  graph.call(VALUE_LENGTH, {z}, {lengths});
  graph.end_block();
  graph.call(KERNEL_SUBGRAPH_DYNAMIC_PLANNING, subgraph_params{part}, {plan}, {length});
  graph.call(KERNEL_SUBGRAPH_IN_ORDER, subgraph_params{part}, {z}, {plan, length});

  // Declared before the context and so destroyed after it, since the context may still use this
  // allocator when it is destroyed.
  SmallMemory memory;
  Context context(graph);
  VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor);
  // The length grows from 3 to 5000 and then drops to 1, with a new plan needed for each run.
  for (const int32_t value : {3, 5000, 1}) {
    if (value == 1) memory.set_as_allocator(context);      // then the memory of the previous, longer result is released
    int32_t number = value;
    // `result` starts without shape or data, which the run provides. `input` refers to `number`, a
    // single int32 of 4 bytes.
    VELTTensor result = {}, input = {};
    input.data_type = VELTDataTypeInt32;
    input.rank = 1;
    input.size[0] = 1;
    input.data = &number;
    input.data_size_in_bytes = 4;
    ASSERT_EQ(context.run({{&result, 0}, {&input, 0}}), 0) << context.last_message;
    ASSERT_EQ(result.size[0], value);
    // The last element is checked because it lies at the end of the memory that was planned for
    // this length.
    EXPECT_EQ(static_cast<int32_t*>(result.data)[value - 1], value);
  }
}

}  // namespace
