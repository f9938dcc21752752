// Offsets that the memory planner assigns to workspace tensors.
#include "graph/ir/control_flow.h"
#include "graph/ir/memory_plan.h"
#include "ops/activation/records.h"
#include "tests/support/hand_made_graph.h"

#include <gtest/gtest.h>

#include <random>

using namespace velt;
using namespace velt::test;

namespace {

// With elements of one byte, the sizes in these tests are also numbers of bytes.
constexpr VELTDataType bytes = VELTDataTypeUInt8;

// Keeps the size of a plan together with the view from which the offsets are read.
struct planned_graph {
  GraphView view;
  uint64_t size;
  // The position of the tensor in the builder's list serves as its index in the view, so both must
  // have the same order. The tensor must belong to this graph, or the index lies past the end.
  uint64_t offset(const HandMadeGraph::Tensor* tensor, HandMadeGraph& graph) const {
    const auto found = std::ranges::find(graph.builder.tensors, tensor, [](const auto& t) { return t.get(); });
    return view.tensors[size_t(found - graph.builder.tensors.begin())].data_offset;
  }
};
// Plans subgraph 0, the top block, and returns the size of its workspace. A graph can be planned
// more than once with different modes.
planned_graph plan_graph(HandMadeGraph& graph, uint32_t mode = 2) {
  planned_graph result;
  init_graph_view(result.view, graph.image().data, graph.image().size);
  EXPECT_EQ(result.view.status, ViewStatus::valid);
  std::vector<uint64_t> capacities;
  result.size = plan_subgraph_workspace(make_workspace_plan(result.view, capacities, {}), 0, mode);
  return result;
}

// In the first graph, both tensors are in use from the first operation to the second. a takes 1000
// bytes, the next multiple of 64 is 1024, and b ends at 1024 + 600 = 1624. The end isn't rounded
// up. In the second graph, c is last read before d is written, so the larger of the two decides
// the size.
TEST(Plan, TensorsShareMemoryThatAreNotInUseTogether) {
  HandMadeGraph overlapping, disjoint;
  auto *a = overlapping.intermediate(bytes, {1000}), *b = overlapping.intermediate(bytes, {600});
  overlapping.call(0x7fff, {a, b}, {});
  overlapping.call(0x7fff, {}, {a, b});
  const planned_graph overlapping_plan = plan_graph(overlapping);
  EXPECT_EQ(overlapping_plan.offset(a, overlapping), 0u);
  EXPECT_EQ(overlapping_plan.offset(b, overlapping), 1024u);
  EXPECT_EQ(overlapping_plan.size, 1624u);

  auto *c = disjoint.intermediate(bytes, {1000}), *d = disjoint.intermediate(bytes, {600});
  disjoint.call(0x7fff, {c}, {});
  disjoint.call(0x7fff, {}, {c});
  disjoint.call(0x7fff, {d}, {});
  disjoint.call(0x7fff, {}, {d});
  EXPECT_EQ(plan_graph(disjoint).size, 1000u);
  EXPECT_EQ(plan_graph(disjoint, 0).size, 1024u + 600u);  // without sharing, each tensor has its own memory
}

// This holds for any alignment that a graph asks for.
TEST(Plan, ElementsLieAtMultiplesOfTheirSize) {
  HandMadeGraph graph;
  auto *a = graph.intermediate(bytes, {9}), *b = graph.intermediate(VELTDataTypeFloat32, {2});
  // Without a requested alignment, the element size alone decides: a ends at byte 9, and the next
  // multiple of 4 is 12. Placing b at 9 would give misaligned floats.
  a->alignment = b->alignment = 0;
  graph.call(0x7fff, {a, b}, {});
  graph.call(0x7fff, {}, {a, b});
  EXPECT_EQ(plan_graph(graph).offset(b, graph), 12u);
}

TEST(Plan, AnOutputTakesTheMemoryOfAnInputOnlyWhereTheOperationAllowsIt) {
  for (const bool in_place : {true, false}) {
    HandMadeGraph graph;
    auto *a = graph.intermediate(bytes, {900}), *b = graph.intermediate(bytes, {900});
    graph.call(0x7fff, {a}, {});
    IR::gen::Operation& op = graph.call(0x7fff, {b}, {a});
    // The flags say that the output is in use just after the operation and the input just during
    // it, so their lifetimes don't meet and 900 bytes serve both. Without flags both are in use
    // during the operation, and b starts at 960, the multiple of 64 after 900.
    if (in_place) op.layout_flags = {{b, IR::in_use_after_operation}, {a, IR::in_use_during_operation}};
    graph.call(0x7fff, {}, {b});
    EXPECT_EQ(plan_graph(graph).size, in_place ? 900u : 960u + 900u);
  }
}

// Both tensors are in use at the same time, so the largest free block often isn't that of the input.
TEST(Plan, OperationsOverwriteTheirInputAlsoThroughViews) {
  constexpr VELTDataType type = VELTDataTypeFloat32;
  velt_graph_activation_params relu{};
  relu.data_type = type, relu.function = VELTActivationFunctionReLU;
  for (const bool is_part : {false, true}) {
    HandMadeGraph graph;
    auto *a = graph.intermediate(type, {900}), *b = graph.intermediate(type, {900});
    // If the view covers just half of new_b, new_b needs 7200 bytes and b has 3600, so new_b must
    // go elsewhere. new_a must still land on a.
    auto *new_a = graph.intermediate(type, {900}), *new_b = graph.intermediate(type, {is_part ? 1800 : 900});
    auto* view = graph.intermediate(type, {900});
    view->storage = IR::Storage::view, view->target = new_b;
    graph.call(0x7fff, {a, b}, {});
    graph.call(KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC, relu, {view}, {b});
    graph.call(KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC, relu, {new_a}, {a});
    graph.call(0x7fff, {}, {new_a, new_b});
    const planned_graph result = plan_graph(graph);
    EXPECT_EQ(result.offset(new_a, graph), result.offset(a, graph));
    EXPECT_EQ(result.offset(new_b, graph) == result.offset(b, graph), !is_part);
  }
}

// The output of a conditional is declared with size 0 and stands for the memory that its branches
// need. Since one branch runs at a time, the larger need counts, and nested conditionals add up
// from the inside out.
TEST(Plan, BranchesLieInTheWorkspaceOfTheirConditional) {
  HandMadeGraph graph;
  IR::gen::Builder& builder = graph.builder;
  IR::gen::Subgraph* top = builder.current_subgraph;
  // Blocks must be added in the order of their indices. Each new block raises last_nested in all
  // of its ancestors, so that the blocks inside a block are the range from its own index to
  // last_nested.
  const auto add_block = [&](IR::gen::Subgraph* parent, uint32_t index) {
    IR::gen::Subgraph* subgraph = builder.subgraphs.emplace_back(std::make_unique<IR::gen::Subgraph>()).get();
    subgraph->parent = parent;
    subgraph->index = subgraph->last_nested = index;
    subgraph->is_control_flow_body = true;
    parent->children.push_back(subgraph);
    for (; parent; parent = parent->parent) parent->last_nested = index;
    return subgraph;
  };
  // A conditional whose first branch contains another conditional.
  auto* flag = graph.input("flag", VELTDataTypeBoolean, {});
  auto* before = graph.intermediate(bytes, {512});
  auto* outer = graph.intermediate(untyped_bytes, {0});
  graph.call(0x7fff, {before}, {});
  // The parameters name the branches by their index, here 1 and 4, before those blocks are added
  // below.
  graph.call(KERNEL_SUBGRAPH_COND, cond_params{1, 4}, {outer}, {flag});
  graph.call(0x7fff, {}, {before});
  IR::gen::Subgraph* then_branch = builder.current_subgraph = add_block(top, 1);
  auto *in_then = graph.intermediate(bytes, {256}), *inner = graph.intermediate(untyped_bytes, {0});
  graph.call(0x7fff, {in_then}, {});
  graph.call(KERNEL_SUBGRAPH_COND, cond_params{2, 3}, {inner}, {flag});
  graph.call(0x7fff, {}, {in_then});
  builder.current_subgraph = add_block(then_branch, 2);
  auto* innermost = graph.intermediate(bytes, {300});
  graph.call(0x7fff, {innermost}, {});
  // Block 3 stays empty, so the inner conditional needs just the 300 bytes of block 2.
  builder.current_subgraph = add_block(then_branch, 3);
  builder.current_subgraph = add_block(top, 4);
  auto* in_else = graph.intermediate(bytes, {100});
  graph.call(0x7fff, {in_else}, {});
  // The top block is made current again before the graph is written and planned.
  builder.current_subgraph = top;

  const planned_graph result = plan_graph(graph);
  const uint64_t outer_offset = result.offset(outer, graph), inner_offset = result.offset(inner, graph);
  // The inner conditional lies at the start of the outer one, and in_then follows it at 320.
  // Offsets of nested tensors count from the start of the whole workspace, not from that of their
  // block.
  EXPECT_EQ(inner_offset - outer_offset, 0u);
  // The first branch needs 300 bytes, and 256 bytes from the next multiple of 64 on.
  EXPECT_EQ(result.offset(before, graph), 320u + 256u);
  // The tensor named before is in use across the conditional, so it can't share the 576 bytes of
  // the branches. The second branch needs just 100 bytes and adds nothing.
  EXPECT_EQ(result.size, 320u + 256u + 512u);
  EXPECT_EQ(result.offset(in_else, graph), outer_offset);
  EXPECT_EQ(result.offset(innermost, graph), inner_offset);
  EXPECT_EQ(result.offset(in_then, graph), outer_offset + 320u);
}

TEST(Plan, RandomGraphsNeverOverlap) {
  // The seed is fixed, so a failing round fails again in the next run.
  std::mt19937 random(7);
  for (int round = 0; round < 200; ++round) {
    HandMadeGraph graph;
    std::vector<HandMadeGraph::Tensor*> tensors;
    // For tensor i, the first number is the operation that writes it, which is also i, and the
    // second is the last one that reads it.
    std::vector<std::pair<size_t, size_t>> lifetimes;
    const size_t operations = 5 + random() % 60, max_distance = 1 + random() % operations;
    for (size_t i = 0; i < operations; ++i) {
      std::vector<HandMadeGraph::Tensor*> inputs;
      // Operation 0 has no earlier tensors to read. Without the test of i, the remainder below
      // would be taken of 0.
      for (size_t k = random() % 3; k > 0 && i > 0; --k) {
        // The result lies between 0 and i - 1. A small max_distance gives short lifetimes and much
        // reuse, a large one keeps many tensors in use together. The same input may be drawn
        // twice.
        const size_t input_index = i - 1 - random() % std::min(max_distance, i);
        inputs.push_back(tensors[input_index]);
        // Operations are made in ascending order, so this can't shorten a lifetime.
        lifetimes[input_index].second = i;
      }
      tensors.push_back(graph.intermediate(bytes, {int64_t(1 + random() % (random() % 2 ? 3000 : 300))}));
      lifetimes.push_back({i, i});
      graph.call(0x7fff, {tensors.back()}, inputs);
    }
    const planned_graph result = plan_graph(graph);
    ASSERT_NE(result.size, IR::none);
    for (size_t a = 0; a < operations; ++a)
      for (size_t b = 0; b < a; ++b) {
        const uint64_t offset_a = result.offset(tensors[a], graph), offset_b = result.offset(tensors[b], graph);
        const bool overlap = offset_a < offset_b + uint64_t(tensors[b]->sizes[0]) &&
                             offset_b < offset_a + uint64_t(tensors[a]->sizes[0]);
        // Since b is less than a, tensor b is written first, and one comparison tells whether the
        // lifetimes meet. Equality counts as meeting: an operation's output must not overlap its
        // inputs, as these operations carry no flags that allow it.
        ASSERT_FALSE(overlap && lifetimes[a].first <= lifetimes[b].second) << "round " << round;
      }
  }
}

}  // namespace
